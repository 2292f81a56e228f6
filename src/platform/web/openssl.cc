#include "platform/web/openssl.h"

#include <openssl/err.h>
#include <openssl/pem.h>

#include "base/sha256.h"

namespace platform::openssl {

/// Threads with connections may still run while the program ends: the library must not take itself
/// apart under them. Only its first use can tell it so.
[[maybe_unused]] static const int stays_whole =
    OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);

Bio read_from(std::string_view text) {
  return Bio(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())));
}

Certificate next_certificate(BIO* pem) {
  return Certificate(PEM_read_bio_X509(pem, nullptr, nullptr, nullptr));
}

std::string fingerprint(const X509* certificate) {
  unsigned char* bytes = nullptr;
  int size = i2d_X509(certificate, &bytes);
  if (size < 0) return {};
  std::string text = base::sha256_hex({reinterpret_cast<char*>(bytes), static_cast<size_t>(size)});
  OPENSSL_free(bytes);
  return text;
}

std::string last_reason() {
  unsigned long error = ERR_peek_last_error();
  const char* reason = ERR_reason_error_string(error);
  ERR_clear_error();
  return reason ? reason : "unknown error";
}

}  // namespace platform::openssl
