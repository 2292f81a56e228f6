// Writes records the way logs and fatal messages show them:
//
//   DebugText("Point").field("x", "1.5").finish()      "Point { x: 1.5 }"
//
// A record that leaves fields out says so: "Style { display: Some(Flex), .. }".
#pragma once
#include <string>
#include <string_view>

namespace vantor {

class DebugText {
 public:
  explicit DebugText(std::string_view name) : text_(name) {}

  DebugText& field(std::string_view name, std::string_view value) {
    text_ += any_ ? ", " : " { ";
    text_ += name;
    text_ += ": ";
    text_ += value;
    any_ = true;
    return *this;
  }
  /// A field that is left out.
  DebugText& skip() {
    skipped_ = true;
    return *this;
  }

  std::string finish() {
    if (skipped_) return text_ + (any_ ? ", .. }" : " { .. }");
    return any_ ? text_ + " }" : text_;
  }

 private:
  std::string text_;
  bool any_ = false;
  bool skipped_ = false;
};

/// A float with a point or an exponent in it: "1.0".
std::string debug_text(float value);
/// A text between double quotes.
std::string debug_text(std::string_view text);
inline std::string debug_text(bool value) {
  return value ? "true" : "false";
}

}  // namespace vantor
