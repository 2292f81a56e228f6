/*
 * Makes a TLS server's identity from nothing and tells the fingerprint of one that exists.
 * create_tls_identity draws a P-256 key, has make_certificate issue a certificate signed with that
 * same key, and writes both into one PEM text, the key first. certificate_fingerprint reads such a
 * text back, so what the first returns can go straight into the second. Where OpenSSL fails,
 * certificate_failure puts the library's reason behind our words.
 */
#include "platform/web/certificate.h"

#include <fmt/format.h>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include "platform/os/random.h"
#include "platform/web/openssl.h"

namespace platform {

using base::Result;

namespace {

std::unexpected<base::Error> certificate_failure(const char* what) {
  return base::fail(base::ErrorKind::InvalidData,
                    fmt::format("{}: {}", what, openssl::last_reason()));
}

bool add_extension(X509* certificate, int kind, const std::string& value) {
  openssl::Owned<X509_EXTENSION, X509_EXTENSION_free> extension(
      X509V3_EXT_conf_nid(nullptr, nullptr, kind, value.c_str()));
  return extension && X509_add_ext(certificate, extension.get(), -1) == 1;
}

/// Good for ten years from yesterday: clocks differ.
Result<openssl::Certificate> make_certificate(EVP_PKEY* key, const std::string& host) {
  constexpr long day = 24 * 60 * 60;
  openssl::Certificate certificate(X509_new());
  X509* x509 = certificate.get();
  std::string serial = TRY(random_bytes(8));
  // BN_bin2bn takes the first byte as the highest, so this leaves a number below 2^63, which fits
  // in eight bytes with its sign bit clear.
  serial[0] &= 0x7F;  // the number is positive
  openssl::Owned<BIGNUM, BN_free> number(
      BN_bin2bn(reinterpret_cast<const unsigned char*>(serial.data()),
                static_cast<int>(serial.size()), nullptr));
  X509_NAME* name = X509_get_subject_name(x509);
  bool is_address = host.find_first_not_of("0123456789.") == host.npos || host.contains(':');
  // The chain stops at the first step that fails. The issuer is a copy of the subject, so the name
  // has to be filled in before it, and the signature covers all the rest, so it comes last.
  bool made =
      X509_set_version(x509, X509_VERSION_3) &&
      BN_to_ASN1_INTEGER(number.get(), X509_get_serialNumber(x509)) &&
      X509_gmtime_adj(X509_getm_notBefore(x509), -day) &&
      X509_gmtime_adj(X509_getm_notAfter(x509), 3650 * day) && X509_set_pubkey(x509, key) &&
      X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_UTF8,
                                 reinterpret_cast<const unsigned char*>(host.c_str()), -1, -1, 0) &&
      X509_set_issuer_name(x509, name) &&
      add_extension(x509, NID_basic_constraints, "critical,CA:TRUE") &&
      add_extension(x509, NID_subject_alt_name, (is_address ? "IP:" : "DNS:") + host) &&
      X509_sign(x509, key, EVP_sha256()) > 0;
  if (!made) return certificate_failure("no certificate could be made");
  return certificate;
}

}  // namespace

Result<TlsIdentity> create_tls_identity(std::string_view host) {
  openssl::Key key(EVP_EC_gen("P-256"));
  if (!key) return certificate_failure("no key could be made");
  openssl::Certificate certificate = TRY(make_certificate(key.get(), std::string(host)));
  openssl::Bio text(BIO_new(BIO_s_mem()));
  if (!PEM_write_bio_PrivateKey(text.get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr) ||
      !PEM_write_bio_X509(text.get(), certificate.get())) {
    return certificate_failure("no certificate could be written");
  }
  char* bytes = nullptr;
  // The bytes still belong to the BIO: they have to be copied while it lives.
  long size = BIO_get_mem_data(text.get(), &bytes);
  return TlsIdentity{std::string(bytes, static_cast<size_t>(size))};
}

Result<std::string> certificate_fingerprint(std::string_view pem) {
  openssl::Certificate certificate = openssl::next_certificate(openssl::read_from(pem).get());
  if (!certificate) return certificate_failure("this is no certificate");
  return openssl::fingerprint(certificate.get());
}

}  // namespace platform
