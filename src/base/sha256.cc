/*
 * Computes SHA-256 with OpenSSL, in one call or piece by piece. A stream is set up by its
 * constructor, takes pieces in order and is finished once.
 */
#include "base/sha256.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <openssl/evp.h>
#include <openssl/sha.h>

#include "base/fatal.h"

namespace base {

struct Sha256Stream::Context {
  EVP_MD_CTX* state = EVP_MD_CTX_new();
  ~Context() { EVP_MD_CTX_free(state); }
};

Sha256Stream::Sha256Stream() : context_(std::make_unique<Context>()) {
  if (!EVP_DigestInit_ex(context_->state, EVP_sha256(), nullptr)) fatal("there is no SHA-256");
}

// Defaulted here, where Context is complete, because the unique_ptr has to delete it.
Sha256Stream::~Sha256Stream() = default;

void Sha256Stream::add(std::string_view bytes) {
  EVP_DigestUpdate(context_->state, bytes.data(), bytes.size());
}

Sha256 Sha256Stream::finish() {
  Sha256 digest{};
  // The length is not asked for, as this digest always fills 32 bytes.
  EVP_DigestFinal_ex(context_->state, digest.data(), nullptr);
  return digest;
}

Sha256 sha256(std::string_view bytes) {
  Sha256 digest;
  SHA256(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size(), digest.data());
  return digest;
}

std::string to_hex(const Sha256& digest) {
  // Padded to two digits, so that the byte 10 gives "0a" and the length stays 64.
  return fmt::format("{:02x}", fmt::join(digest, ""));
}

std::string sha256_hex(std::string_view bytes) {
  return to_hex(sha256(bytes));
}

}  // namespace base
