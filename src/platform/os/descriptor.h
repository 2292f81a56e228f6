// An open descriptor of the system: a file, a folder, a socket, an end of a
// pipe. One object owns it and closes it; no child process ever inherits it.
#pragma once
#include <utility>

#include "base/result.h"

namespace platform {

class Descriptor {
 public:
  Descriptor() = default;
  explicit Descriptor(int number) : number_(number) {}
  Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    std::swap(number_, other.number_);
    return *this;
  }
  ~Descriptor();

  explicit operator bool() const { return number_ >= 0; }
  /// For the system's own calls and for libraries that take a number; -1 when empty.
  int number() const { return number_; }
  int release() { return std::exchange(number_, -1); }

  /// A second descriptor of the same open object.
  base::Result<Descriptor> duplicate() const;

 private:
  int number_ = -1;
};

/// The error that the last system call left behind, in the system's own words.
std::unexpected<base::Error> last_failure();

}  // namespace platform
