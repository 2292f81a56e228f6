// A text that nobody may find in memory later: a key, or what somebody said. Its bytes are
// overwritten before they are given back, also where it moves or grows.
#pragma once
#include <string>
#include <string_view>
#include <utility>

#include "platform/os/secrets.h"

namespace platform {

class Secret {
 public:
  Secret() = default;
  explicit Secret(std::string text) : text_(std::move(text)) { wipe(text); }
  explicit Secret(std::string_view text) : text_(text) {}
  // A short text stays behind in what it was moved from.
  Secret(Secret&& other) noexcept : text_(std::move(other.text_)) { wipe(other.text_); }
  Secret& operator=(Secret&& other) noexcept {
    if (this == &other) return *this;
    wipe(text_);
    text_ = std::move(other.text_);
    wipe(other.text_);
    return *this;
  }
  ~Secret() { wipe(text_); }

  Secret copy() const { return Secret(std::string_view(text_)); }

  std::string_view text() const { return text_; }
  /// The same for who needs a std::string.
  const std::string& string() const { return text_; }
  bool empty() const { return text_.empty(); }
  void clear() { wipe(text_); }
  void reserve(size_t size) {
    if (size <= text_.capacity()) return;
    std::string larger;
    larger.reserve(size);
    larger.append(text_);
    wipe(text_);
    text_ = std::move(larger);
  }
  void append(std::string_view more) {
    if (text_.size() + more.size() > text_.capacity()) reserve(2 * (text_.size() + more.size()));
    text_.append(more);
  }

 private:
  std::string text_;
};

}  // namespace platform
