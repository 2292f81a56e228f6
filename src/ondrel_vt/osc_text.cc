/*
 * Turns the text inside reports into checked values and keeps no state between calls. The URL
 * readers find the path with after_host and then decode it by the rules of their scheme; hosts and
 * shell paths also pass through the checked functions, which trim and refuse control characters.
 * Input that can't be used gives none, so callers must test each result. Pairs of views point into
 * the caller's text, while strings are copies.
 */
#include "ondrel_vt/osc_text.h"

#include <algorithm>
#include <charconv>

#include "base/ascii.h"
#include "base/control_chars.h"
#include "base/decimal.h"
#include "base/percent.h"
#include "base/trim.h"
#include "base/utf8.h"

namespace ondrel_vt {
namespace {

constexpr size_t command_line_limit = 1024;
constexpr size_t host_limit = 253;
constexpr std::string_view file_scheme = "file://";
constexpr std::string_view shell_scheme = "kitty-shell-cwd://";

/// The byte that two hexadecimal digits at the start of `text` name.
std::optional<char> hex_byte(std::string_view text) {
  if (text.size() < 2) return std::nullopt;
  unsigned value = 0;
  auto [end, error] = std::from_chars(text.data(), text.data() + 2, value, 16);
  // from_chars stops at the first character that is no digit, so "4g" reads as 4 but ends too
  // early and is refused.
  if (error != std::errc{} || end != text.data() + 2) return std::nullopt;
  return static_cast<char>(value);
}

std::string without_drive_slash(std::string path) {
  // "/C:/work" becomes "C:/work"; "/home" has no colon in third place and stays.
  if (path.size() >= 3 && path[0] == '/' && base::is_ascii_letter(path[1]) && path[2] == ':')
    path.erase(0, 1);
  return path;
}

/// What follows the host, from its "/" on.
std::optional<std::string_view> after_host(std::string_view url, std::string_view scheme) {
  if (!url.starts_with(scheme)) return std::nullopt;
  // The search begins behind the scheme, whose own slashes would be found first.
  size_t slash = url.find('/', scheme.size());
  if (slash == url.npos) return std::nullopt;
  return url.substr(slash);
}

}  // namespace

std::optional<std::pair<std::string_view, std::string_view>> split_once(std::string_view text,
                                                                        char separator) {
  size_t at = text.find(separator);
  if (at == text.npos) return std::nullopt;
  return std::pair(text.substr(0, at), text.substr(at + 1));
}

std::string percent_decoded(std::string_view text) {
  // Escapes can name bytes that aren't UTF-8, so the repair has to come after decoding.
  return base::repair_utf8(base::percent_decode(text));
}

std::string backslash_decoded(std::string_view text) {
  std::string bytes;
  for (size_t at = 0; at < text.size(); ++at) {
    std::string_view rest = text.substr(at);
    std::optional<char> byte;
    if (rest.starts_with("\\x") || rest.starts_with("\\X")) byte = hex_byte(rest.substr(2));
    bytes += byte.value_or(text[at]);
    if (byte) {
      // With the loop's own step this passes the four characters of `\x41`.
      at += 3;
    } else if (rest.starts_with("\\\\")) {
      // Skips the second backslash, so that `\\x41` stays the text `\x41` and isn't decoded to
      // "A".
      at += 1;
    }
  }
  return base::repair_utf8(bytes);
}

std::optional<std::string> checked_path(std::string_view text) {
  text = base::trim(text);
  if (text.empty() || base::has_control(text)) return std::nullopt;
  return std::string(text);
}

std::optional<std::string> checked_host(std::string_view text) {
  if (auto user_and_host = split_once(text, '@')) text = user_and_host->second;
  text = base::trim(text);
  // Bytes of the form 10xxxxxx continue a character, so the limit counts characters and not bytes.
  auto starts_character = [](unsigned char byte) { return (byte & 0xC0) != 0x80; };
  if (std::ranges::count_if(text, starts_character) > std::ptrdiff_t{host_limit})
    return std::nullopt;
  if (base::has_control(text)) return std::nullopt;
  return std::string(text);
}

std::optional<std::string> file_url_path(std::string_view url) {
  auto path = after_host(url, file_scheme);
  if (!path) return std::nullopt;
  // The query is cut off before decoding; a "%3F" in a folder's name would otherwise end the path.
  return without_drive_slash(percent_decoded(first_field(*path, '?')));
}

std::optional<std::string> shell_url_path(std::string_view url) {
  auto rest = after_host(url, shell_scheme);
  if (!rest) return std::nullopt;
  return checked_path(*rest).transform(without_drive_slash);
}

std::optional<std::string> url_host(std::string_view url) {
  for (std::string_view scheme : {file_scheme, shell_scheme}) {
    if (auto path = after_host(url, scheme)) {
      return checked_host(url.substr(scheme.size(), url.size() - scheme.size() - path->size()));
    }
  }
  return std::nullopt;
}

std::optional<std::string> cleaned_command_line(std::string_view text) {
  std::string line = base::without_controls(text);
  // Controls go first, so they neither shield spaces from trimming nor count towards the limit.
  // `cut` points into `line` and is copied before that goes away.
  std::string_view cut = base::cut_utf8(base::trim(line), command_line_limit);
  if (cut.empty()) return std::nullopt;
  return std::string(cut);
}

std::optional<uint8_t> percent(std::string_view text) {
  auto number = base::decimal<unsigned>(text);
  // 100 is still valid; 101 gives none instead of being clamped.
  if (!number || *number > 100) return std::nullopt;
  return static_cast<uint8_t>(*number);
}

}  // namespace ondrel_vt
