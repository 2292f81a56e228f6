// Signatures in the form of the program minisign: Ed25519 over the BLAKE2b digest of a file, with a
// comment that is signed, too.
//
//   MinisignKey key = TRY(read_minisign_key(text));
//   std::string comment = TRY(verify_minisign(sums, signature, key));
#pragma once
#include <array>
#include <string>
#include <string_view>

#include "base/result.h"

namespace headless {

struct MinisignKey {
  std::array<unsigned char, 8> id{};
  std::array<unsigned char, 32> key{};
};

/// Of a public key file: a comment, and the key below it.
base::Result<MinisignKey> read_minisign_key(std::string_view text);
/// Of the key alone, in base64.
base::Result<MinisignKey> decode_minisign_key(std::string_view base64);

/// The signed comment, once the signature is found to be the key's and the bytes' own. The older
/// form that signs the bytes themselves is refused.
base::Result<std::string> verify_minisign(std::string_view bytes, std::string_view signature,
                                          const MinisignKey& key);

}  // namespace headless
