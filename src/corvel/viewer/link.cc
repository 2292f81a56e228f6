/*
 * Sorts a link into a web address, a file with an optional fragment, or nothing. What isn't
 * accepted as a web address is read as a path. linked_file then resolves that path from the folder
 * of the document with the link, and line_of_fragment reads a line number.
 */
#include "corvel/viewer/link.h"

#include <algorithm>

#include "base/ascii.h"
#include "base/control_chars.h"
#include "base/decimal.h"
#include "base/unicode/url.h"
#include "base/utf8.h"
#include "corvel/files/remote_path.h"

namespace corvel {

std::optional<std::string> percent_decode_link(std::string_view text) {
  std::string decoded;
  for (size_t at = 0; at < text.size(); ++at) {
    if (text[at] != '%') {
      decoded += text[at];
      continue;
    }
    // Needs two characters after the sign: in "a%4", 1 + 2 reaches the size of 3, so there is
    // none.
    if (at + 2 >= text.size()) return std::nullopt;
    auto high = base::hex_value(text[at + 1]), low = base::hex_value(text[at + 2]);
    if (!high || !low) return std::nullopt;
    decoded += static_cast<char>(*high << 4 | *low);
    at += 2;
  }
  // Checked after decoding, since "%0A" only then becomes a control character.
  if (!base::is_valid_utf8(decoded) || base::has_control(decoded)) return std::nullopt;
  return decoded;
}

static std::optional<WebLink> read_web_link(std::string_view text) {
  if (base::has_control(text)) return std::nullopt;
  std::optional<base::Url> url = base::read_url(text);
  if (!url || (url->scheme != "http" && url->scheme != "https") || url->host.text.empty() ||
      !url->username.empty() || !url->password.empty())
    return std::nullopt;
  return WebLink{url->text()};
}

LinkTarget read_link(std::string_view text) {
  if (auto web = read_web_link(text)) return *std::move(web);
  // Split before decoding, so that "%23" stays part of a file name.
  const size_t sign = std::min(text.find('#'), text.size());
  std::optional<std::string> path = percent_decode_link(text.substr(0, sign));
  FileLink link;
  if (sign < text.size()) {
    link.fragment = percent_decode_link(text.substr(sign + 1));
    if (!link.fragment) return {};
  }
  if (!path || (path->empty() && !link.fragment)) return {};
  // Comes before the tests below, so that two leading backslashes count as "//" too.
  std::ranges::replace(*path, '\\', '/');
  const bool has_drive = is_drive_path(*path);
  // A colon refuses the link, as in "mailto:x"; behind a drive the search starts at 2, past the
  // drive's own colon.
  const bool leads_elsewhere =
      path->starts_with("//") || path->find(':', has_drive ? 2 : 0) != path->npos;
  if (leads_elsewhere) return {};
  link.path = *std::move(path);
  return link;
}

ViewerLocation linked_file(const ViewerLocation& from, std::string_view path) {
  return {.origin = from.origin,
          .cwd = from.cwd,
          .path = resolve_against_cwd(from.folder(), path).value_or(std::string(path)),
          .may_lack_ending = true};
}

std::optional<uint64_t> line_of_fragment(std::string_view fragment) {
  // "L12" and "L+12" give 12, "L12-20" gives none.
  if (!fragment.starts_with('L')) return std::nullopt;
  std::string_view digits = fragment.substr(1);
  if (digits.starts_with('+')) digits.remove_prefix(1);
  if (!std::ranges::all_of(digits, base::is_digit)) return std::nullopt;
  return base::decimal<uint64_t>(digits);
}

}  // namespace corvel
