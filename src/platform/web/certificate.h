// Who a TLS server is: its key and its certificate.
#pragma once
#include <string>
#include <string_view>

#include "base/result.h"

namespace platform {

struct TlsIdentity {
  /// A private key and the certificate for it, as PEM blocks. Whoever reads them can pass for
  /// this server.
  std::string pem;
};

/// A new key with a certificate for this host that nobody but itself vouches for.
base::Result<TlsIdentity> create_tls_identity(std::string_view host = "localhost");

/// SHA-256 of the first certificate among PEM blocks, in 64 lower-case hexadecimal digits.
base::Result<std::string> certificate_fingerprint(std::string_view pem);

}  // namespace platform
