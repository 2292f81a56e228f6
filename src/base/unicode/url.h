// URLs, read and written as browsers do, so that what we check and show is where a click leads:
//
//   std::optional<Url> page = read_url("HTTPS://Пример.org:443/a/../б?q");
//   page->host.text                  // "xn--e1afmkfd.org"
//   page->text()                     // "https://xn--e1afmkfd.org/%D0%B1?q"
//   read_url("img.png", &*page)      // "https://xn--e1afmkfd.org/img.png"
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/unicode/url_host.h"

namespace base {

/// Every part is ASCII and percent-encoded as it stands in the URL, without the signs around it.
struct Url {
  /// In lower case.
  std::string scheme;
  std::string username;
  std::string password;
  UrlHost host;
  /// None where it is the usual one of the scheme.
  std::optional<uint16_t> port;
  std::string path;
  /// What comes after "?" and "#". Both can be there and empty.
  std::optional<std::string> query;
  std::optional<std::string> fragment;

  std::string text() const;
  friend bool operator==(const Url&, const Url&) = default;
};

/// None where the text isn't a URL. A relative one needs the URL of the page it stands on.
std::optional<Url> read_url(std::string_view text, const Url* base = nullptr);

}  // namespace base
