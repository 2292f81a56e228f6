// Short texts for the user. The status bar shows them for two seconds, in place of the name and
// folder of the terminal.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <utility>

namespace corvel {

class Notices {
 public:
  /// Shown until `end` is called with the number that this gives, two seconds later, or until
  /// another one takes its place.
  uint64_t flash(std::string text) {
    flashed_ = std::move(text);
    return ++last_;
  }
  /// False where there is a newer one, which stays.
  bool end(uint64_t number) {
    return number == last_ && std::exchange(flashed_, std::nullopt).has_value();
  }

  /// None where there is nothing to tell.
  const std::optional<std::string>& shown() const { return flashed_; }

 private:
  std::optional<std::string> flashed_;
  uint64_t last_ = 0;
};

}  // namespace corvel
