/*
 * Stores a JSON value in a variant and offers typed access to it. The accessors answer with an
 * empty optional or a null pointer when another type is held, so callers can probe one type after
 * another. Object members sit in a vector, and lookup, replacement and removal scan it by key in
 * linear time.
 */
#include "base/json/value.h"

#include <algorithm>
#include <limits>

namespace json {

Value::Value() noexcept = default;
Value::Value(Truth truth) : held_(truth.is_true) {}
Value::Value(Whole number) {
  // A negative number arrives as its 64-bit pattern: -1 comes as 2^64 - 1, and the cast gives -1
  // back.
  if (number.is_negative) {
    held_ = static_cast<int64_t>(number.bits);
  } else {
    held_ = number.bits;
  }
}
Value::Value(double number) : held_(number) {}
Value::Value(std::string text) : held_(std::move(text)) {}
Value::Value(Array elements) : held_(std::move(elements)) {}
Value::Value(Object members) : held_(std::move(members)) {}

Value::~Value() = default;
Value::Value(const Value&) = default;
Value::Value(Value&&) noexcept = default;
Value& Value::operator=(const Value&) = default;
Value& Value::operator=(Value&&) noexcept = default;

bool operator==(const Value& a, const Value& b) {
  // Variants are equal only with the same alternative inside, so 1 and 1.0 differ, and so do
  // objects with the same members in another order.
  return a.held_ == b.held_;
}

std::optional<bool> Value::boolean() const {
  const bool* truth = std::get_if<bool>(&held_);
  return truth ? std::optional(*truth) : std::nullopt;
}

std::optional<uint64_t> Value::u64() const {
  const auto* number = std::get_if<uint64_t>(&held_);
  return number ? std::optional(*number) : std::nullopt;
}

std::optional<int64_t> Value::i64() const {
  if (const auto* number = std::get_if<int64_t>(&held_)) return *number;
  auto number = u64();
  // 2^63 - 1 still fits; 2^63 gives nullopt instead of wrapping to a negative number.
  if (number && *number <= uint64_t{std::numeric_limits<int64_t>::max()}) return *number;
  return std::nullopt;
}

std::optional<double> Value::f64() const {
  if (const auto* number = std::get_if<double>(&held_)) return *number;
  // Integers beyond 2^53 may be rounded here.
  if (const auto* number = std::get_if<int64_t>(&held_)) return *number;
  if (const auto* number = std::get_if<uint64_t>(&held_)) return *number;
  return std::nullopt;
}

const Value* Value::find(std::string_view key) const {
  const Object* members = object();
  if (!members) return nullptr;
  // Where a key occurs twice, the first member wins.
  auto found = std::ranges::find(*members, key, &Member::key);
  return found == members->end() ? nullptr : &found->value;
}

Value* Value::find(std::string_view key) {
  return const_cast<Value*>(std::as_const(*this).find(key));
}

const std::string* Value::find_string(std::string_view key) const {
  const Value* member = find(key);
  return member ? member->string() : nullptr;
}

void Value::set(std::string_view key, Value value) {
  if (is_null()) held_ = Object();
  // A replaced member keeps its position. On an array, string, number or boolean nothing is
  // stored.
  if (Value* present = find(key)) {
    *present = std::move(value);
  } else if (Object* members = object()) {
    members->push_back({std::string(key), std::move(value)});
  }
}

bool Value::remove(std::string_view key) {
  Object* members = object();
  // Erases all members with the key, duplicates included.
  return members &&
         std::erase_if(*members, [&](const Member& member) { return member.key == key; }) > 0;
}

}  // namespace json
