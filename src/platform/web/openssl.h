// What the sources of this folder share of OpenSSL: owners for its objects, and its errors.
#pragma once
#include <openssl/bio.h>
#include <openssl/evp.h>
#include <openssl/ssl.h>
#include <openssl/x509.h>

#include <memory>
#include <string>
#include <string_view>

namespace platform::openssl {

template <class T, auto release>
struct Release {
  void operator()(T* object) const { release(object); }
};
template <class T, auto release>
using Owned = std::unique_ptr<T, Release<T, release>>;

using Bio = Owned<BIO, BIO_free>;
using Certificate = Owned<X509, X509_free>;
using Context = Owned<SSL_CTX, SSL_CTX_free>;
using Key = Owned<EVP_PKEY, EVP_PKEY_free>;

/// The text stays the caller's.
Bio read_from(std::string_view text);
/// The next certificate among PEM blocks; null after the last one.
Certificate next_certificate(BIO* pem);
/// SHA-256 in 64 lower-case hexadecimal digits.
std::string fingerprint(const X509* certificate);

/// Why the last call failed, in the library's words: "certificate verify failed".
std::string last_reason();

}  // namespace platform::openssl
