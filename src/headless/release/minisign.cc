/*
 * Reads Ed25519 public keys in their text form and checks signatures with them. The second line of
 * a key file is decoded into an id and a raw key. A signature is split into four lines; its id
 * must be the key's, and then two checks follow: one over the digest of the bytes, one over the
 * first signature with the comment behind it. The comment is handed out only after both hold, and
 * nothing is kept between calls.
 */
#include "headless/release/minisign.h"

#include <openssl/evp.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "base/base64.h"
#include "base/control_chars.h"
#include "base/utf8.h"

namespace headless {

using base::ErrorKind;
using base::Result;

namespace {

constexpr std::string_view untrusted = "untrusted comment: ";
constexpr std::string_view trusted = "trusted comment: ";
constexpr size_t longest_key_file = 65'536;
constexpr size_t signature_size = 64;

std::unexpected<base::Error> refuse(std::string text) {
  return base::fail(ErrorKind::InvalidData, std::move(text));
}

/// A line feed at the very end begins no further line.
std::vector<std::string_view> lines_of(std::string_view text) {
  std::vector<std::string_view> lines;
  while (!text.empty()) {
    // Without a line feed find gives npos, and the minimum takes the whole rest as the last line.
    const size_t end = std::min(text.find('\n'), text.size());
    std::string_view line = text.substr(0, end);
    if (end < text.size() && line.ends_with('\r')) line.remove_suffix(1);
    lines.push_back(line);
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return lines;
}

/// Of a whole text.
std::string blake2b(std::string_view bytes) {
  std::string digest(64, '\0');
  unsigned size = 0;
  if (!EVP_Digest(bytes.data(), bytes.size(), reinterpret_cast<unsigned char*>(digest.data()),
                  &size, EVP_blake2b512(), nullptr)) {
    // An empty digest means that hashing failed; verify_minisign must test for it before it checks
    // a signature.
    return {};
  }
  return digest;
}

// Ed25519 has its hash built in, so no digest type is named and the bytes go in with a single
// call. Results are compared with 1 because OpenSSL may report a failure as 0 or as a negative
// number.
bool is_signed_by(const MinisignKey& key, std::string_view bytes, std::string_view signature) {
  std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> loaded(
      EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, key.key.data(), key.key.size()),
      EVP_PKEY_free);
  std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(),
                                                                  EVP_MD_CTX_free);
  auto data = [](std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
  };
  return loaded && context &&
         EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, loaded.get()) == 1 &&
         EVP_DigestVerify(context.get(), data(signature), signature.size(), data(bytes),
                          bytes.size()) == 1;
}

}  // namespace

Result<MinisignKey> decode_minisign_key(std::string_view base64) {
  auto bytes = base::decode_base64(base64);
  MinisignKey key;
  // "Ed", 8 bytes of id and 32 of key make 42 bytes, which are 56 digits of base64. The size is
  // checked first, since the copies below rely on it.
  if (!bytes || bytes->size() != 2 + key.id.size() + key.key.size() || !bytes->starts_with("Ed"))
    return refuse("this is no public key");
  std::copy_n(bytes->begin() + 2, key.id.size(), key.id.begin());
  std::copy_n(bytes->begin() + 2 + key.id.size(), key.key.size(), key.key.begin());
  return key;
}

Result<MinisignKey> read_minisign_key(std::string_view text) {
  if (text.size() > longest_key_file || !base::is_valid_utf8(text))
    return refuse("this is no public key file");
  const std::vector<std::string_view> lines = lines_of(text);
  if (lines.size() != 2 || !lines[0].starts_with(untrusted) ||
      lines[0].size() == untrusted.size() || base::has_control(lines[0])) {
    return refuse("this is no public key file");
  }
  return decode_minisign_key(lines[1]);
}

Result<std::string> verify_minisign(std::string_view bytes, std::string_view signature,
                                    const MinisignKey& key) {
  const std::vector<std::string_view> lines = lines_of(signature);
  if (!base::is_valid_utf8(signature) || lines.size() != 4 || !lines[0].starts_with(untrusted) ||
      !lines[2].starts_with(trusted)) {
    return refuse("this is no signature");
  }
  const auto first = base::decode_base64(lines[1]);
  const auto second = base::decode_base64(lines[3]);
  // "ED" marks a signature of the digest, "Ed" the older form. The first part has 2 + 8 + 64 = 74
  // bytes, the second is a bare signature of 64.
  if (!first || first->size() != 2 + key.id.size() + signature_size || !first->starts_with("ED") ||
      !second || second->size() != signature_size) {
    return refuse("this is no signature of a digest");
  }
  const std::string_view id = std::string_view(*first).substr(2, key.id.size());
  const std::string_view of_bytes = std::string_view(*first).substr(2 + key.id.size());
  const std::string_view comment = lines[2].substr(trusted.size());
  const std::string digest = blake2b(bytes);
  // The id may hold bytes above 127, which are negative where char is signed, so they are made
  // unsigned before they are compared. The second signature covers the first one and the comment
  // together: a comment taken from another signature of the same key fails here.
  if (!std::ranges::equal(id, key.id, {}, [](char c) { return static_cast<unsigned char>(c); }) ||
      digest.empty() || !is_signed_by(key, digest, of_bytes) ||
      !is_signed_by(key, std::string(of_bytes).append(comment), *second)) {
    return refuse("the signature is of another key or of other bytes");
  }
  return std::string(comment);
}

}  // namespace headless
