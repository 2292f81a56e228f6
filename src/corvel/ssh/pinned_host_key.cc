/*
 * Turns a key's type and Base64 text into one canonical line and its SHA-256 fingerprint. The
 * decoded bytes have to parse as the claimed type down to the last one before either is built. A
 * stored key is checked by sending its line through the same path again and comparing the outcome,
 * so both functions share one notion of a good key.
 */
#include "corvel/ssh/pinned_host_key.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/base64.h"
#include "base/sha256.h"
#include "corvel/ssh/wire.h"

namespace corvel {

using base::ErrorKind;
using base::Result;

namespace {

std::unexpected<base::Error> unreadable() {
  return base::fail(ErrorKind::InvalidData, "Повреждён или не поддерживается открытый ключ SSH");
}

// What follows the type in a key's bytes.

bool is_ed25519(WireReader& fields) {
  auto point = fields.string();
  return point && point->size() == 32;
}

struct Curve {
  std::string_view type;
  std::string_view name;
  // One marker byte and two coordinates: 1 + 2 * 32 = 65 for nistp256, while 521 bits round up to
  // 66 bytes each and give 133.
  size_t point_size;
};
constexpr Curve curves[] = {
    {"ecdsa-sha2-nistp256", "nistp256", 65},
    {"ecdsa-sha2-nistp384", "nistp384", 97},
    {"ecdsa-sha2-nistp521", "nistp521", 133},
};
bool is_ecdsa(const Curve& curve, WireReader& fields) {
  constexpr char uncompressed = 4;
  if (fields.string() != curve.name) return false;
  auto point = fields.string();
  return point && point->size() == curve.point_size && point->front() == uncompressed;
}

/// Whether these are the bytes of a number above 0, as few as it can have.
bool is_positive_integer(const std::optional<std::string_view>& bytes) {
  if (!bytes || bytes->empty()) return false;
  auto is_high = [](char byte) { return (byte & 0x80) != 0; };
  // A leading zero is there only to keep the number positive: 00 80 01 passes, 00 01 is longer
  // than needed, and 80 alone would be negative.
  if (bytes->front() == 0) return bytes->size() > 1 && is_high((*bytes)[1]);
  return !is_high(bytes->front());
}
bool is_rsa(WireReader& fields) {
  return is_positive_integer(fields.string()) && is_positive_integer(fields.string());
}

bool is_key(std::string_view type, std::string_view bytes) {
  WireReader fields(bytes);
  if (fields.string() != type) return false;
  const auto* curve = std::ranges::find(curves, type, &Curve::type);
  bool good = curve != std::end(curves) ? is_ecdsa(*curve, fields)
              : type == "ssh-ed25519"   ? is_ed25519(fields)
                                        : type == "ssh-rsa" && is_rsa(fields);
  // Leftover bytes would give the same key a second spelling and another fingerprint.
  return good && fields.rest().empty();
}

std::string fingerprint_of(std::string_view bytes) {
  base::Sha256 digest = base::sha256(bytes);
  std::string text =
      base::encode_base64({reinterpret_cast<const char*>(digest.data()), digest.size()});
  // 32 bytes of digest make 44 characters with one '=' at the end, so 43 remain.
  text.resize(text.find('='));
  return "SHA256:" + text;
}

}  // namespace

Result<HostKey> normalize_host_key(std::string_view type, std::string_view base64) {
  constexpr size_t longest = 16'384;
  if (base64.size() > longest) return unreadable();
  auto bytes = base::decode_base64(base64, base::Base64Padding::Optional);
  if (!bytes || !is_key(type, *bytes)) return unreadable();
  return HostKey{fmt::format("{} {}", type, base::encode_base64(*bytes)), fingerprint_of(*bytes)};
}

Result<> check_pinned_host_key(const HostKey& key) {
  std::string_view line = key.line;
  size_t blank = line.find(' ');
  if (blank == line.npos) return unreadable();
  // A comment after the key stays in the Base64 part, where it is refused.
  if (TRY(normalize_host_key(line.substr(0, blank), line.substr(blank + 1))) == key) return {};
  return base::fail(ErrorKind::InvalidData, "Закреплённый ключ SSH не совпадает с отпечатком");
}

}  // namespace corvel
