/*
 * Checks the address and the key of a model server, and tells in one line where that server is.
 * `validate_model_address` checks the raw text before it parses it, and `model_server_line` sends
 * the stored address through the same check before `reach_of` sorts its host. The functions share
 * no state, and the place is judged from the text of the host alone.
 */
#include "corvel/server_settings/model_server.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/control_chars.h"
#include "base/trim.h"
#include "base/utf8.h"
#include "platform/os/socket.h"

namespace corvel {

using base::Result;

namespace {

// Goes by decoded characters and not bytes, since some spaces and direction marks, such as U+202E,
// take several bytes in UTF-8.
bool has_hidden_characters(std::string_view text) {
  while (!text.empty()) {
    const base::DecodedChar next = base::decode_char(text);
    if (base::is_white_space(next.code) || base::is_control(next.code) ||
        base::is_direction_control(next.code))
      return true;
    text.remove_prefix(next.length);
  }
  return false;
}

std::string_view reach_of(const base::UrlHost& host) {
  constexpr std::string_view own = "сам Headless, не эта Corvel";
  constexpr std::string_view local = "локальная сеть Headless";
  constexpr std::string_view outside = "возможна передача во внешнюю сеть";
  if (host.text == "localhost") return own;
  // The port 1 is only there because the parser reads an address together with a port. A name
  // other than localhost doesn't parse and counts as outside, even if it would lead to the local
  // network.
  auto address = platform::SocketAddress::parse(host.text + ":1");
  if (!address) return outside;
  if (address->is_loopback()) return own;
  const auto& ip = address->ip;
  const bool is_local = address->is_ipv6
                            ? (ip[0] & 0xFE) == 0xFC || (ip[0] == 0xFE && (ip[1] & 0xC0) == 0x80)
                            : ip[0] == 10 || (ip[0] == 172 && (ip[1] & 0xF0) == 16) ||
                                  (ip[0] == 192 && ip[1] == 168) || (ip[0] == 169 && ip[1] == 254);
  return is_local ? local : outside;
}

}  // namespace

Result<base::Url> validate_model_address(std::string_view text) {
  const bool is_plain = (text.starts_with("http://") || text.starts_with("https://")) &&
                        !text.contains('@') && !text.contains('\\') && !has_hidden_characters(text);
  std::optional<base::Url> url = is_plain ? base::read_url(text) : std::nullopt;
  // A query or a fragment could carry a key, and the address is shown in full by
  // `model_server_line`.
  if (url && !url->host.text.empty() && url->port != 0 && !url->query && !url->fragment)
    return *std::move(url);
  return base::fail(base::ErrorKind::InvalidData,
                    "Нужен адрес http:// или https:// без логина, ключа, запроса и фрагмента.");
}

std::string model_server_line(const headless::owner::Policy& policy) {
  const Result<base::Url> url = validate_model_address(policy.endpoint);
  if (!url) return "Проверьте адрес сервера модели.";
  return fmt::format("Сервер модели (API): {} · {}{}", policy.endpoint, reach_of(url->host),
                     url->scheme == "http" ? " · без шифрования" : "");
}

Result<> validate_model_key(std::string_view key) {
  // `all_of` is true for an empty range, hence the check before it. Bytes above ASCII fail either
  // way: as a signed char they are below the space, as an unsigned one above 0x7F.
  if (!key.empty() && std::ranges::all_of(key, [](char c) { return c > ' ' && c < 0x7F; }))
    return {};
  return base::fail(base::ErrorKind::InvalidData, "Недопустимый формат ключа API.");
}

}  // namespace corvel
