// What a pane wrote lately, by its place in everything that it ever wrote.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace brain {

class OutputLog {
 public:
  /// At least this much of the newest output is there.
  static constexpr size_t kept = 1 << 20;

  void append(std::string_view bytes);

  /// The place of the oldest byte that is still here, and that of the next one.
  uint64_t begin() const { return begin_; }
  uint64_t end() const { return begin_ + bytes_.size(); }
  /// The output from a place between the two on. Valid until more is added.
  std::string_view from(uint64_t place) const {
    return std::string_view(bytes_).substr(place - begin_);
  }

 private:
  std::string bytes_;
  uint64_t begin_ = 0;
};

}  // namespace brain
