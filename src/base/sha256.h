#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace base {

using Sha256 = std::array<uint8_t, 32>;

Sha256 sha256(std::string_view bytes);
/// Makes the digest of bytes that come in pieces.
class Sha256Stream {
 public:
  Sha256Stream();
  ~Sha256Stream();

  void add(std::string_view bytes);
  /// The digest of all bytes that were added. Nothing can be added after it.
  Sha256 finish();

 private:
  struct Context;
  const std::unique_ptr<Context> context_;
};

std::string to_hex(const Sha256& digest);
/// The digest as 64 lower-case hexadecimal digits.
std::string sha256_hex(std::string_view bytes);

}  // namespace base
