/*
 * Reads the host of a URL into one normal form, so that different spellings of a host compare
 * equal. Web hosts are decoded and mapped to ASCII first, and only then checked for forbidden
 * characters and for being an IPv4 address, because both steps can bring such characters to light.
 * Text in brackets is read as IPv6 under each scheme. Opaque hosts are only checked and encoded.
 * Whatever doesn't fit gives nullopt.
 */
#include "base/unicode/url_host.h"

#include <fmt/format.h>
#include <unicode/uidna.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <limits>
#include <memory>
#include <vector>

#include "base/ascii.h"
#include "base/byte_set.h"
#include "base/fatal.h"
#include "base/percent.h"
#include "base/utf8.h"

namespace base {

namespace {

// The length is given because the NUL in front would otherwise end the string.
constexpr ByteSet never_in_host(std::string_view("\0\t\n\r #/:<>?@[\\]^|", 17));
// Names are held to more than opaque hosts, which may contain "%" and get other control characters
// encoded.
constexpr ByteSet never_in_name = ByteSet(never_in_host).add("%\x7F").add_range(0, 0x1F);
/// DNS takes 253 bytes. The work that IDNA does grows with the square of the length.
constexpr size_t international_name_limit = 4096;

struct CloseIdna {
  void operator()(UIDNA* idna) const { uidna_close(idna); }
};

bool is_ascii(std::string_view text) {
  return std::ranges::all_of(text, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
}

// There is at least one part, and empty ones are kept: "a..b" has three. The parts are views into
// `text`.
std::vector<std::string_view> split(std::string_view text, char separator) {
  std::vector<std::string_view> parts;
  for (;;) {
    size_t end = text.find(separator);
    parts.push_back(text.substr(0, end));
    if (end == text.npos) return parts;
    text.remove_prefix(end + 1);
  }
}

std::optional<std::string> international_name(std::string_view name) {
  if (name.size() > international_name_limit) return std::nullopt;
  UErrorCode error = U_ZERO_ERROR;
  // Opened once in each thread, as loading the rules is slow.
  thread_local std::unique_ptr<UIDNA, CloseIdna> idna(
      uidna_openUTS46(UIDNA_CHECK_BIDI | UIDNA_CHECK_CONTEXTJ | UIDNA_NONTRANSITIONAL_TO_ASCII |
                          UIDNA_NONTRANSITIONAL_TO_UNICODE,
                      &error));
  if (!idna) fatal("the tables for international names are missing");
  // Only a guess. If it is too short, ICU returns the length needed and the loop goes round again.
  std::string ascii(2 * name.size() + 16, '\0');
  UIDNAInfo info = UIDNA_INFO_INITIALIZER;
  for (bool is_done = false; !is_done;) {
    // ICU would do nothing if the overflow were still set.
    error = U_ZERO_ERROR;
    int32_t length =
        uidna_nameToASCII_UTF8(idna.get(), name.data(), static_cast<int32_t>(name.size()),
                               ascii.data(), static_cast<int32_t>(ascii.size()), &info, &error);
    is_done = error != U_BUFFER_OVERFLOW_ERROR;
    ascii.resize(static_cast<size_t>(length));
  }
  // Lengths and hyphens are for DNS to judge.
  constexpr uint32_t allowed = UIDNA_ERROR_EMPTY_LABEL | UIDNA_ERROR_LABEL_TOO_LONG |
                               UIDNA_ERROR_DOMAIN_NAME_TOO_LONG | UIDNA_ERROR_LEADING_HYPHEN |
                               UIDNA_ERROR_TRAILING_HYPHEN | UIDNA_ERROR_HYPHEN_3_4;
  // A bad name is reported in `info.errors`, while `error` tells of failed calls. Both have to be
  // looked at.
  if (U_FAILURE(error) || (info.errors & ~allowed) != 0) return std::nullopt;
  return ascii;
}

std::optional<std::string> name_in_ascii(std::string_view name) {
  std::string lower = to_ascii_lower(name);
  // Plain ASCII needs no tables. Parts with "xn--" go through ICU all the same, since what they
  // encode has to be checked; lower case comes first so that "XN--" is seen, too.
  bool is_plain = is_ascii(lower) && !lower.starts_with("xn--") && !lower.contains(".xn--");
  return is_plain ? std::optional(std::move(lower)) : international_name(name);
}

/// Decimal, "0x" and hexadecimal, or "0" and octal. Too large numbers stay too large.
std::optional<uint64_t> ipv4_number(std::string_view text) {
  if (text.empty()) return std::nullopt;
  int base = 10;
  if (text.starts_with("0x")) {
    text.remove_prefix(2);
    base = 16;
  } else if (text.size() > 1 && text.starts_with('0')) {
    text.remove_prefix(1);
    base = 8;
  }
  // "0x" without digits is 0.
  if (text.empty()) return 0;
  uint64_t value = 0;
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, base);
  if (end != text.data() + text.size()) return std::nullopt;
  // from_chars passes over all digits of a number that is too large. The greatest value stands for
  // it, so it still counts as a number and fails later in read_ipv4.
  return error == std::errc{} ? value : std::numeric_limits<uint64_t>::max();
}

/// A name whose last part is a number can only be an IPv4 address.
bool ends_with_number(std::string_view name) {
  if (name.ends_with('.')) name.remove_suffix(1);
  std::string_view last = name.substr(name.rfind('.') + 1);
  // "08" is not octal and ipv4_number refuses it, but its digits still make the name an address,
  // which then fails.
  return (!last.empty() && std::ranges::all_of(last, is_digit)) || ipv4_number(last);
}

std::optional<UrlHost> read_ipv4(std::string_view name) {
  if (name.ends_with('.')) name.remove_suffix(1);
  std::vector<std::string_view> parts = split(name, '.');
  if (parts.size() > 4) return std::nullopt;
  uint64_t address = 0;
  for (size_t i = 0; i < parts.size(); ++i) {
    std::optional<uint64_t> number = ipv4_number(parts[i]);
    // The last number fills all the bytes that are left.
    size_t bytes = i + 1 == parts.size() ? 4 - i : 1;
    // "127.1" has 127 in one byte and 1 in the other three: 127.0.0.1. A lone number may fill all
    // 32 bits, hence the 64-bit sum.
    if (!number || *number >= uint64_t{1} << (8 * bytes)) return std::nullopt;
    address = address << (8 * bytes) | *number;
  }
  return UrlHost{HostKind::IPv4, fmt::format("{}.{}.{}.{}", address >> 24, address >> 16 & 255,
                                             address >> 8 & 255, address & 255)};
}

using Ipv6 = std::array<uint16_t, 8>;

/// The two groups that "1.2.3.4" stands for, in its strict form.
std::optional<std::array<uint16_t, 2>> ipv4_groups(std::string_view text) {
  std::vector<std::string_view> parts = split(text, '.');
  if (parts.size() != 4) return std::nullopt;
  uint32_t address = 0;
  for (std::string_view part : parts) {
    // No leading zeros and no hexadecimal, unlike in read_ipv4.
    bool is_number = !part.empty() && part.size() <= 3 && std::ranges::all_of(part, is_digit) &&
                     (part.size() == 1 || part[0] != '0');
    std::optional<uint64_t> number = is_number ? ipv4_number(part) : std::nullopt;
    if (!number || *number > 255) return std::nullopt;
    address = address << 8 | static_cast<uint32_t>(*number);
  }
  return std::array{static_cast<uint16_t>(address >> 16), static_cast<uint16_t>(address)};
}

/// Groups between colons; only the last ones of an address can end with an IPv4 address.
std::optional<std::vector<uint16_t>> ipv6_groups(std::string_view text, bool is_end) {
  std::vector<uint16_t> groups;
  // One side of "::" may be empty, as in "::1".
  if (text.empty()) return groups;
  std::vector<std::string_view> parts = split(text, ':');
  if (parts.size() > 8) return std::nullopt;
  for (std::string_view part : parts) {
    // The parts are views into one text, so the address of its first byte tells the last part from
    // an equal one before it.
    if (is_end && part.data() == parts.back().data() && part.contains('.')) {
      auto pair = ipv4_groups(part);
      if (!pair) return std::nullopt;
      groups.insert(groups.end(), pair->begin(), pair->end());
      continue;
    }
    uint16_t group = 0;
    auto [end, error] = std::from_chars(part.data(), part.data() + part.size(), group, 16);
    // from_chars fails on an empty part, which turns down "1:" and a second "::".
    if (part.size() > 4 || error != std::errc{} || end != part.data() + part.size())
      return std::nullopt;
    groups.push_back(group);
  }
  return groups;
}

std::optional<Ipv6> ipv6_address(std::string_view text) {
  Ipv6 address{};
  size_t gap = text.find("::");
  // Without a gap the head is the whole address, so it may end in IPv4 form.
  auto head = ipv6_groups(text.substr(0, gap), gap == text.npos);
  if (!head) return std::nullopt;
  std::vector<uint16_t> tail;
  if (gap != text.npos) {
    auto groups = ipv6_groups(text.substr(gap + 2), true);
    if (!groups) return std::nullopt;
    tail = *std::move(groups);
  }
  size_t count = head->size() + tail.size();
  // "::" stands for at least one group, so at most 7 may be written out. This check also keeps the
  // copies below within the 8 groups.
  if (gap == text.npos ? count != 8 : count > 7) return std::nullopt;
  std::ranges::copy(*head, address.begin());
  // "1::2" puts 1 in the first group and 2 in the last; the zeros between are there already.
  std::ranges::copy_backward(tail, address.end());
  return address;
}

/// The first of the longest runs of at least two zeros is left out.
std::string ipv6_text(const Ipv6& address) {
  // Starting at 1 leaves single zeros alone, and a later run has to be longer to win:
  // 1:0:0:2:0:0:3:4 becomes "1::2:0:0:3:4". A gap at the end of the array means none.
  size_t gap = address.size(), gap_length = 1;
  for (size_t i = 0; i < address.size(); ++i) {
    size_t end = i;
    while (end < address.size() && address[end] == 0) ++end;
    if (end - i > gap_length) gap = i, gap_length = end - i;
    // The group at `end` isn't zero, so the loop may step past it.
    if (end > i) i = end;
  }
  std::string text;
  for (size_t i = 0; i < address.size(); ++i) {
    if (i == gap) {
      text += "::";
      i += gap_length - 1;
      continue;
    }
    // "::" already brings the colon for the next group.
    if (!text.empty() && !text.ends_with(':')) text += ':';
    fmt::format_to(std::back_inserter(text), "{:x}", address[i]);
  }
  return text;
}

std::optional<UrlHost> read_ipv6(std::string_view text) {
  // The callers have seen the "["; a lone "[" would be too short for the cut below.
  if (text.size() < 2 || !text.ends_with(']')) return std::nullopt;
  auto address = ipv6_address(text.substr(1, text.size() - 2));
  if (!address) return std::nullopt;
  return UrlHost{HostKind::IPv6, "[" + ipv6_text(*address) + "]"};
}

}  // namespace

std::optional<UrlHost> read_web_host(std::string_view text) {
  if (text.starts_with('[')) return read_ipv6(text);
  std::string decoded;
  // `text` becomes a view of `decoded`, which therefore has to live until the end.
  if (text.contains('%')) text = decoded = repair_utf8(percent_decode(text));
  std::optional<std::string> name = name_in_ascii(text);
  // Checked after decoding, so that "a%2Fb" fails for its slash.
  if (!name || name->empty() || never_in_name.is_in(*name)) return std::nullopt;
  // ICU maps full-width digits to plain ones, so only the finished name shows whether it is an
  // address.
  if (ends_with_number(*name)) return read_ipv4(*name);
  return UrlHost{HostKind::Domain, *std::move(name)};
}

std::optional<UrlHost> read_opaque_host(std::string_view text) {
  if (text.starts_with('[')) return read_ipv6(text);
  if (never_in_host.is_in(text)) return std::nullopt;
  return UrlHost{HostKind::Opaque, percent_encode(text, PercentSet::Control)};
}

}  // namespace base
