/*
 * Takes a URL apart and writes it out again. read_url cleans the text, takes off scheme, fragment
 * and query, and hands the rest to read_file, read_relative or read_absolute. They all fill the
 * same Url, and the helpers look at its scheme to tell web rules from others, so it has to be set
 * before them. Paths grow segment by segment in add_segments, which resolves "." and ".." on the
 * way. A host or port that can't be read makes the whole URL fail.
 */
#include "base/unicode/url.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <charconv>

#include "base/ascii.h"
#include "base/byte_set.h"
#include "base/percent.h"
#include "base/utf8.h"

namespace base {

namespace {

/// The schemes of the web. They need a host and take "\" for "/".
struct WebScheme {
  std::string_view name;
  uint16_t port;
};
constexpr std::array<WebScheme, 6> web_schemes{
    {{"http", 80}, {"https", 443}, {"ws", 80}, {"wss", 443}, {"ftp", 21}, {"file", 0}}};

const WebScheme* web_scheme(std::string_view name) {
  auto found = std::ranges::find(web_schemes, name, &WebScheme::name);
  return found == web_schemes.end() ? nullptr : &*found;
}

bool is_web(const Url& url) {
  return web_scheme(url.scheme) != nullptr;
}

/// "mailto:x" has a path without segments: nothing can be relative to it.
bool has_opaque_path(const Url& url) {
  return url.host.kind == HostKind::None && !url.path.starts_with('/');
}

/// What people and editors leave in a URL: blanks around it, and line breaks within.
std::string without_blanks(std::string_view text) {
  // Control characters count as blanks here. Without the cast, bytes from 0x80 up could be
  // negative and be cut off, too.
  auto is_outer = [](char c) { return static_cast<unsigned char>(c) <= ' '; };
  while (!text.empty() && is_outer(text.front())) text.remove_prefix(1);
  while (!text.empty() && is_outer(text.back())) text.remove_suffix(1);
  std::string kept = repair_utf8(text);
  std::erase_if(kept, [](char c) { return c == '\t' || c == '\n' || c == '\r'; });
  return kept;
}

/// Takes the scheme and its colon off the text; empty where there is none.
std::string take_scheme(std::string_view& text) {
  size_t colon = text.find(':');
  // The text is left as it was wherever no scheme is found: "a/b:c" fails at the slash and stays a
  // relative path.
  if (colon == text.npos || !is_ascii_letter(text[0])) return {};
  std::string scheme(text.substr(0, colon));
  for (char& c : scheme) {
    if (!is_ascii_letter_or_digit(c) && c != '+' && c != '-' && c != '.') return {};
    c = ascii_lower(c);
  }
  text.remove_prefix(colon + 1);
  return scheme;
}

/// Takes what follows the first `mark` off the text, and the mark.
std::optional<std::string_view> take_after(std::string_view& text, char mark) {
  size_t at = text.find(mark);
  if (at == text.npos) return std::nullopt;
  std::string_view after = text.substr(at + 1);
  text = text.substr(0, at);
  return after;
}

constexpr ByteSet web_slashes("/\\");
// Elsewhere than on the web, "\" is a character like others.
const ByteSet& slashes(const Url& url) {
  static constexpr ByteSet slash("/");
  return is_web(url) ? web_slashes : slash;
}

/// How many slashes the text begins with.
size_t leading_slashes(const Url& url, std::string_view text) {
  size_t count = 0;
  while (count < text.size() && slashes(url).contains(text[count])) ++count;
  return count;
}

/// "C:" or "C|".
bool is_drive(std::string_view text) {
  return text.size() == 2 && is_ascii_letter(text[0]) && (text[1] == ':' || text[1] == '|');
}

bool starts_with_drive(std::string_view text) {
  // "C:/x" and "C|" begin with a drive, "C:x" doesn't.
  return is_drive(text.substr(0, web_slashes.find_in(text)));
}

/// "/C:" of "/C:/work"; empty where the path has no drive.
std::string_view drive_of(std::string_view path) {
  // The search starts at 1 to pass the slash in front.
  std::string_view first = path.substr(0, path.find('/', 1));
  return first.size() == 3 && is_drive(first.substr(1)) && first[2] == ':' ? first : "";
}

void leave_folder(Url& url) {
  // "/C:/a" becomes "/C:" and stays there; "/a" becomes empty.
  if (url.scheme == "file" && !url.path.empty() && drive_of(url.path) == url.path) return;
  size_t slash = url.path.rfind('/');
  if (slash != url.path.npos) url.path.resize(slash);
}

/// How many dots "." and ".." have; 0 for any other segment. "%2e" is a dot, too.
int dots(std::string_view segment) {
  int count = 0;
  while (!segment.empty()) {
    bool is_encoded = segment.starts_with("%2e") || segment.starts_with("%2E");
    // One other character makes it a plain name: ".a" has 0 dots, ".%2E" has 2.
    if (!is_encoded && segment[0] != '.') return 0;
    segment.remove_prefix(is_encoded ? 3 : 1);
    if (++count > 2) return 0;
  }
  return count;
}

/// Goes on from the folder that the URL's path is in.
void add_segments(Url& url, std::string_view text) {
  // Between segments the path has no slash at its end, as each segment brings its own in front.
  // From an empty path, "a/../b" goes through "/a" and "" to "/b", and the empty last segment of
  // "a/" gives "/a/".
  for (;;) {
    size_t end = slashes(url).find_in(text);
    std::string_view segment = text.substr(0, end);
    int dot_count = dots(segment);
    if (dot_count == 2) leave_folder(url);
    if (dot_count == 0) {
      bool is_first_drive = url.scheme == "file" && url.path.empty() && is_drive(segment);
      url.path += '/';
      url.path += percent_encode(segment, PercentSet::Path);
      // Turns "C|" into "C:".
      if (is_first_drive) url.path.back() = ':';
    } else if (end == text.npos) {
      // Dots at the end name a folder, so "a/b/.." becomes "/a/" and not "/a".
      url.path += '/';
    }
    if (end == text.npos) return;
    text.remove_prefix(end + 1);
  }
}

/// The path behind a host, or one that begins with a slash.
void set_path(Url& url, std::string_view text) {
  // Web URLs have at least "/" as their path; others may have none.
  if (text.empty() && !is_web(url)) return;
  // add_segments puts this slash back with the first segment.
  if (leading_slashes(url, text) > 0) text.remove_prefix(1);
  add_segments(url, text);
}

bool read_port(Url& url, std::string_view text) {
  // "host:" is the same as "host".
  if (text.empty()) return true;
  uint16_t port = 0;
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), port);
  // Numbers above 65535 fail as out of range, and anything behind the digits fails, too.
  if (error != std::errc{} || end != text.data() + text.size()) return false;
  const WebScheme* scheme = web_scheme(url.scheme);
  if (!scheme || scheme->port != port) url.port = port;
  return true;
}

bool read_host(Url& url, std::string_view text) {
  std::optional<UrlHost> host = is_web(url) ? read_web_host(text) : read_opaque_host(text);
  if (host) url.host = *std::move(host);
  return host.has_value();
}

/// "user:password@host:port"
bool read_authority(Url& url, std::string_view text) {
  // The last "@" counts: "a@b@c" has the user "a@b" and the host "c".
  if (size_t at = text.rfind('@'); at != text.npos) {
    std::string_view user = text.substr(0, at);
    // The password goes first, because take_after shortens `user` to the name: "u:p" leaves "u".
    url.password = percent_encode(take_after(user, ':').value_or(""), PercentSet::UserInfo);
    url.username = percent_encode(user, PercentSet::UserInfo);
    text.remove_prefix(at + 1);
    if (text.empty()) return false;
  }
  size_t bracket = text.find(']');
  // In "[::1]:80" the search starts at the bracket, or a colon of the address would be taken for
  // the port's.
  size_t colon = text.find(':', text.starts_with('[') && bracket != text.npos ? bracket : 0);
  if (colon == 0 || (text.empty() && is_web(url))) return false;
  if (colon != text.npos && !read_port(url, text.substr(colon + 1))) return false;
  return read_host(url, text.substr(0, colon));
}

bool read_authority_and_path(Url& url, std::string_view text) {
  size_t end = std::min(slashes(url).find_in(text), text.size());
  if (!read_authority(url, text.substr(0, end))) return false;
  set_path(url, text.substr(end));
  return true;
}

/// A reference without a path is to the page itself, with another query or fragment.
void refer_to_page(Url& url, const Url& page) {
  url.path = page.path;
  // "#x" keeps the page's query, while a bare "?" replaces it with an empty one.
  if (!url.query) url.query = page.query;
}

bool read_relative(Url& url, std::string_view text, const Url& base) {
  size_t slash_count = leading_slashes(url, text);
  // Two slashes bring a new host, and only the scheme is kept from the page. On the web further
  // slashes are skipped.
  if (slash_count > 1)
    return read_authority_and_path(url, text.substr(is_web(url) ? slash_count : 2));
  url.username = base.username;
  url.password = base.password;
  url.host = base.host;
  url.port = base.port;
  if (text.empty()) {
    refer_to_page(url, base);
  } else if (slash_count == 1) {
    set_path(url, text);
  } else {
    // "c" on a page at "/a/b" leaves "/a" and becomes "/a/c".
    url.path = base.path;
    leave_folder(url);
    add_segments(url, text);
  }
  return true;
}

bool read_file_host(Url& url, std::string_view text) {
  size_t end = std::min(slashes(url).find_in(text), text.size());
  std::string_view host = text.substr(0, end);
  if (is_drive(host)) {
    add_segments(url, text);
    return true;
  }
  if (!host.empty() && !read_host(url, host)) return false;
  if (url.host.text == "localhost") url.host.text.clear();
  set_path(url, text.substr(end));
  return true;
}

/// Files have no ports and users, but drives, which ".." never leaves.
bool read_file(Url& url, std::string_view text, const Url* base) {
  // Even with an empty host, this kind makes text() write the "//".
  url.host.kind = HostKind::Domain;
  size_t slash_count = leading_slashes(url, text);
  if (slash_count > 1) return read_file_host(url, text.substr(2));
  if (base) url.host = base->host;
  if (base && text.empty()) {
    refer_to_page(url, *base);
    return true;
  }
  // A drive in the reference starts a path of its own. Otherwise "/x" on "/C:/a" keeps the drive
  // and gives "/C:/x", and "x" goes on from the page's folder.
  if (base && !starts_with_drive(text.substr(slash_count))) {
    url.path = slash_count == 1 ? drive_of(base->path) : base->path;
    if (slash_count == 0) leave_folder(url);
  }
  add_segments(url, text.substr(slash_count));
  return true;
}

bool read_absolute(Url& url, std::string_view text) {
  size_t slash_count = leading_slashes(url, text);
  if (is_web(url)) return read_authority_and_path(url, text.substr(slash_count));
  if (slash_count > 1) return read_authority_and_path(url, text.substr(2));
  if (slash_count == 1) {
    set_path(url, text);
  } else {
    // Without a slash the path is opaque, so dots and slashes in it aren't resolved.
    url.path = percent_encode(text, PercentSet::Control);
  }
  return true;
}

}  // namespace

std::optional<Url> read_url(std::string_view text, const Url* base) {
  std::string input = without_blanks(text);
  std::string_view rest = input;
  Url url;
  url.scheme = take_scheme(rest);
  bool is_reference = url.scheme.empty();
  if (is_reference) {
    // To a page such as "mailto:x" only a fragment can be added.
    if (!base || (has_opaque_path(*base) && !rest.starts_with('#'))) return std::nullopt;
    url.scheme = base->scheme;
  } else if (base && (base->scheme != url.scheme || !is_web(url))) {
    // A scheme of its own makes a URL absolute, except that "https:x" on an https page is still
    // relative to it.
    base = nullptr;
  }
  // The fragment goes first, as it may contain "?": "a#b?c" has no query.
  auto fragment = take_after(rest, '#');
  auto query = take_after(rest, '?');
  if (fragment) url.fragment = percent_encode(*fragment, PercentSet::Fragment);
  if (query)
    url.query = percent_encode(*query, is_web(url) ? PercentSet::SpecialQuery : PercentSet::Query);

  // The query has to be in place by now, since refer_to_page takes the page's where there is none.
  bool is_read = url.scheme == "file" ? read_file(url, rest, base)
                 : base               ? read_relative(url, rest, *base)
                                      : read_absolute(url, rest);
  return is_read ? std::optional(std::move(url)) : std::nullopt;
}

// Writes what read_url can read back to the same parts. A path "//x" without a host comes out as
// "foo:/.//x", where reading drops the dot again.
std::string Url::text() const {
  std::string out = scheme + ":";
  if (host.kind != HostKind::None) {
    out += "//" + username;
    if (!password.empty()) out += ":" + password;
    if (!username.empty() || !password.empty()) out += "@";
    out += host.text;
    if (port) out += fmt::format(":{}", *port);
  } else if (path.starts_with("//")) {
    // Or the path would be read as a host.
    out += "/.";
  }
  out += path;
  if (query) out += "?" + *query;
  if (fragment) out += "#" + *fragment;
  return out;
}

}  // namespace base
