/*
 * Gets random bytes from the kernel and turns them into hexadecimal digits or names. Both text
 * forms build on random_bytes() and pass on its error.
 */
#include "platform/os/random.h"

#include <fmt/format.h>
#include <sys/random.h>

#include <cerrno>
#include <cstdint>
#include <string_view>

#include "platform/os/descriptor.h"

namespace platform {

base::Result<std::string> random_bytes(size_t count) {
  std::string bytes(count, '\0');
  for (size_t filled = 0; filled < count;) {
    // May give fewer bytes than asked for, so the loop asks for the rest. A call interrupted by a
    // signal is simply repeated.
    ssize_t more = getrandom(bytes.data() + filled, count - filled, 0);
    if (more < 0 && errno != EINTR) return last_failure();
    if (more > 0) filled += static_cast<size_t>(more);
  }
  return bytes;
}

base::Result<std::string> random_hex(size_t bytes) {
  std::string digits;
  // The byte is taken as unsigned and padded: 10 gives "0a", 255 gives "ff".
  for (char byte : TRY(random_bytes(bytes)))
    fmt::format_to(std::back_inserter(digits), "{:02x}", uint8_t(byte));
  return digits;
}

base::Result<std::string> random_name(size_t length) {
  constexpr std::string_view alphabet =
      "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789";
  std::string name = TRY(random_bytes(length));
  // As a signed char, a byte from 128 on would be a negative index. 200 % 62 is 14, which gives
  // "o".
  for (char& c : name) c = alphabet[uint8_t(c) % alphabet.size()];
  return name;
}

}  // namespace platform
