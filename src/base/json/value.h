// A JSON value as a tree. Integers stay apart from numbers with a fraction or
// an exponent, and the members of an object keep their order.
#pragma once
#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace json {

class Value;

/// A template only so that `Value` can hold members of its own type.
template <class T>
struct Named {
  std::string key;
  T value;
  friend bool operator==(const Named&, const Named&) = default;
};

using Member = Named<Value>;
using Array = std::vector<Value>;
using Object = std::vector<Member>;

class Value {
 public:
  Value() noexcept;  // null
  Value(std::nullptr_t) noexcept : Value() {}
  template <std::same_as<bool> T>
  Value(T truth) : Value(Truth{truth}) {}
  /// Any integer; one that fits is held as unsigned, so equal numbers are equal values.
  template <std::integral T>
    requires(!std::same_as<T, bool>)
  Value(T number) : Value(Whole{static_cast<uint64_t>(number), std::cmp_less(number, 0)}) {}
  Value(double number);
  Value(std::string text);
  Value(std::string_view text) : Value(std::string(text)) {}
  Value(const char* text) : Value(std::string(text)) {}
  Value(Array elements);
  Value(Object members);

  // Defined in value.cc: they take the compiler long, and half of all files include this one.
  ~Value();
  Value(const Value&);
  Value(Value&&) noexcept;
  Value& operator=(const Value&);
  Value& operator=(Value&&) noexcept;

  bool is_null() const { return std::holds_alternative<std::monostate>(held_); }
  std::optional<bool> boolean() const;
  /// The number if it is an integer in range.
  std::optional<uint64_t> u64() const;
  std::optional<int64_t> i64() const;
  /// Any number.
  std::optional<double> f64() const;
  // Null where the value is of another type.
  const std::string* string() const { return std::get_if<std::string>(&held_); }
  const Array* array() const { return std::get_if<Array>(&held_); }
  const Object* object() const { return std::get_if<Object>(&held_); }
  std::string* string() { return std::get_if<std::string>(&held_); }
  Array* array() { return std::get_if<Array>(&held_); }
  Object* object() { return std::get_if<Object>(&held_); }

  /// The member with this key; null where there is none or this is no object.
  const Value* find(std::string_view key) const;
  Value* find(std::string_view key);
  /// The text of the member with this key; null where there is none.
  const std::string* find_string(std::string_view key) const;
  /// Puts a member in place of the one with its key, or at the end. Turns null into an object.
  void set(std::string_view key, Value value);
  /// Takes the member with this key away; false where there is none.
  bool remove(std::string_view key);

  /// Where the value stood in the text that it was parsed from.
  uint32_t offset() const { return offset_; }
  void set_offset(uint32_t offset) { offset_ = offset; }

  /// Compares content, not places.
  friend bool operator==(const Value& a, const Value& b);

 private:
  struct Truth {
    bool is_true;
  };
  struct Whole {
    uint64_t bits;
    bool is_negative;
  };
  explicit Value(Truth truth);
  explicit Value(Whole number);

  std::variant<std::monostate, bool, uint64_t, int64_t, double, std::string, Array, Object> held_;
  uint32_t offset_ = 0;
};

}  // namespace json
