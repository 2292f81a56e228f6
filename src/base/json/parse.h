// JSON text to a value tree. Every malformed text gives an error that ends in
// its place: "expected value at line 3 column 7".
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "base/json/value.h"
#include "base/result.h"

namespace json {

inline constexpr int depth_limit = 128;
/// A value takes some fifty times the memory of its shortest text.
inline constexpr int value_limit = 1'000'000;

enum class Duplicates {
  /// The last value of a key counts, at the place of the first.
  LastWins,
  /// All members stay, for a reader that refuses a key given twice.
  Kept,
};

base::Result<Value> parse(std::string_view text, Duplicates duplicates = Duplicates::LastWins);

/// Turns a value that was parsed with `Kept` into what `LastWins` would have given,
/// for the free-form part of a record whose own keys are checked.
void merge_duplicates(Value& value);

/// `what` with the line and column of a place in the text, both counted from 1.
base::Error error_at(std::string_view text, uint32_t offset, std::string_view what);

}  // namespace json
