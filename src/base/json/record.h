// Structs and enumerations as JSON, each described by one table.
//
//   struct Task { std::string title; std::optional<int> percent; bool done = false; };
//
//   const json::Record& describe(json::For<Task>) {     // beside the struct
//     static constexpr json::Field fields[] = {
//         json::required<&Task::title>("title"),
//         json::optional<&Task::percent>("percent"),
//         json::defaulted<&Task::done>("done"),
//     };
//     static constexpr json::Record record{"struct Task", json::Unknown::Refused, fields};
//     return record;
//   }
//
//   base::Result<Task> task = json::from_text<Task>(text);
//   std::string text = json::to_text(*task);
//
// A record reads from an object, and from an array with the fields in their
// order. Enumerations are described by `Names` (an enum) or `Choices` (a
// std::variant of records). Members may be numbers, text, other described
// types, and optional, vector, set, array and map of them; a type with rules of its
// own brings `bool read_json(const json::Value&, T&, json::Problem&)` and
// `json::Value write_json(const T&)`.
#pragma once
#include <array>
#include <concepts>
#include <cstdint>
#include <limits>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <unordered_map>
#include <variant>
#include <vector>

#include "base/json/parse.h"
#include "base/json/value.h"
#include "base/json/write.h"
#include "base/result.h"

namespace json {

/// Names a type in a call to `describe`.
template <class T>
struct For {};

enum class Unknown { Refused, Ignored };

/// Why a value was refused, and where it stood.
struct Problem {
  std::string text;
  uint32_t offset = 0;
  /// Ignored: no record refuses members that it doesn't know.
  Unknown unknown = Unknown::Refused;
};

// ---- Tables ----

struct Field {
  enum class Absent {
    Refused,       ///< an error
    Unset,         ///< allowed in an object, but an array must reach the field
    KeepsDefault,  ///< allowed in both
  };
  enum class LeftOut { Never, WhenNull, WhenEmptyText };
  std::string_view key;
  Absent absent;
  bool (*read)(const Value&, void* record, Problem&);
  /// Null: the field is read, but never written.
  Value (*write)(const void* record);
  LeftOut left_out = LeftOut::Never;
};

struct Record {
  /// As errors name it: "struct PaneKey", "struct variant Step::Act".
  std::string_view name;
  Unknown unknown;
  std::span<const Field> fields;  // at most 64
  /// The value of the only field stands for the whole record, without an object around it.
  bool bare = false;
};

/// The names of an enum whose enumerators count from 0, in their order.
struct Names {
  std::span<const std::string_view> names;
  /// Any other name reads as the enumerator after the last named one.
  bool others_allowed = false;
};

/// The names of a std::variant's alternatives, in their order. Each is a
/// described record; one without fields is written as its bare name, and needs
/// no description unless it ignores what stands beside its tag.
struct Choices {
  struct Alternative {
    const Record& (*record)();
    bool (*read)(const Value&, void* variant, Problem&, std::string_view tag);
    Value (*write)(const void* variant);
  };
  /// The key that names the alternative, beside its fields. Empty: the
  /// alternative is the value of an object's one member, which has its name.
  std::string_view tag;
  std::span<const std::string_view> names;
  std::span<const Alternative> alternatives;
  /// What errors expect in place of a value that can't hold a tag.
  std::string_view expected = "a map";
};

// ---- What tables are read and written by ----

bool read_record(const Record&, const Value&, void* record, Problem&, std::string_view tag = {});
Value write_record(const Record&, const void* record);
bool read_name(const Names&, const Value&, size_t& index, Problem&);
bool read_choice(const Choices&, const Value&, void* variant, Problem&);
Value write_choice(const Choices&, size_t index, const void* variant);

/// "invalid type: {}, expected {}" and "invalid value: {}, expected {}"; always false.
bool refuse_type(const Value& found, std::string_view expected, Problem&);
bool refuse_value(const Value& found, std::string_view expected, Problem&);
/// "unknown variant `{}`, expected {}"; always false.
bool refuse_name(std::string_view found, std::span<const std::string_view> expected,
                 const Value& where, Problem&);

template <class T>
bool read(const Value& value, T& out, Problem& problem);
template <class T>
Value to_value(const T& from);

// ---- How each type of member reads and writes ----

template <class T>
struct Form {
  static bool read(const Value& value, T& out, Problem& problem) {
    if constexpr (requires { read_json(value, out, problem); }) {
      return read_json(value, out, problem);
    } else if constexpr (std::is_enum_v<T>) {
      size_t index = 0;
      if (!read_name(describe(For<T>{}), value, index, problem)) return false;
      out = static_cast<T>(index);
      return true;
    } else {
      return read_record(describe(For<T>{}), value, &out, problem);
    }
  }
  static Value write(const T& from) {
    if constexpr (requires { write_json(from); }) {
      return write_json(from);
    } else if constexpr (std::is_enum_v<T>) {
      const Names& names = describe(For<T>{});
      auto index = static_cast<size_t>(from);
      return index < names.names.size() ? Value(names.names[index]) : Value();
    } else {
      return write_record(describe(For<T>{}), &from);
    }
  }
};

template <std::integral T>
struct Form<T> {
  static constexpr std::string_view name() {
    constexpr std::string_view names[2][4] = {{"u8", "u16", "u32", "u64"},
                                              {"i8", "i16", "i32", "i64"}};
    return names[std::is_signed_v<T>][sizeof(T) == 1   ? 0
                                      : sizeof(T) == 2 ? 1
                                      : sizeof(T) == 4 ? 2
                                                       : 3];
  }
  static bool read(const Value& value, T& out, Problem& problem) {
    auto natural = value.u64();
    auto integer = value.i64();
    if (!natural && !integer) return refuse_type(value, name(), problem);
    if (natural ? !std::in_range<T>(*natural) : !std::in_range<T>(*integer)) {
      return refuse_value(value, name(), problem);
    }
    out = natural ? static_cast<T>(*natural) : static_cast<T>(*integer);
    return true;
  }
  static Value write(T from) { return from; }
};

template <>
struct Form<bool> {
  static bool read(const Value& value, bool& out, Problem& problem) {
    if (!value.boolean()) return refuse_type(value, "a boolean", problem);
    out = *value.boolean();
    return true;
  }
  static Value write(bool from) { return from; }
};

double shortest_double(float number);

template <std::floating_point T>
struct Form<T> {
  static bool read(const Value& value, T& out, Problem& problem) {
    if (!value.f64()) return refuse_type(value, sizeof(T) == 4 ? "f32" : "f64", problem);
    out = static_cast<T>(*value.f64());
    return true;
  }
  /// As the shortest decimal that gives the number back: 14.1f is 14.1.
  static Value write(T from) {
    if constexpr (sizeof(T) == 4) return shortest_double(from);
    return static_cast<double>(from);
  }
};

template <>
struct Form<std::string> {
  static bool read(const Value& value, std::string& out, Problem& problem) {
    if (!value.string()) return refuse_type(value, "a string", problem);
    out = *value.string();
    return true;
  }
  static Value write(const std::string& from) { return from; }
};

template <>
struct Form<Value> {
  static bool read(const Value& value, Value& out, Problem&) {
    out = value;
    return true;
  }
  static Value write(const Value& from) { return from; }
};

template <class T>
struct Form<std::optional<T>> {
  static bool read(const Value& value, std::optional<T>& out, Problem& problem) {
    if (value.is_null()) {
      out.reset();
      return true;
    }
    return json::read(value, out.emplace(), problem);
  }
  static Value write(const std::optional<T>& from) { return from ? to_value(*from) : Value(); }
};

template <class T>
struct Form<std::vector<T>> {
  static bool read(const Value& value, std::vector<T>& out, Problem& problem) {
    const Array* elements = value.array();
    if (!elements) return refuse_type(value, "a sequence", problem);
    out.clear();
    out.reserve(elements->size());
    for (const Value& element : *elements) {
      T next{};
      if (!json::read(element, next, problem)) return false;
      out.push_back(std::move(next));
    }
    return true;
  }
  static Value write(const std::vector<T>& from) {
    Array elements;
    elements.reserve(from.size());
    for (const T& element : from) elements.push_back(to_value(element));
    return elements;
  }
};

template <class T>
struct Form<std::set<T>> {
  static bool read(const Value& value, std::set<T>& out, Problem& problem) {
    std::vector<T> elements;
    if (!json::read(value, elements, problem)) return false;
    out = std::set<T>(std::make_move_iterator(elements.begin()),
                      std::make_move_iterator(elements.end()));
    return true;
  }
  static Value write(const std::set<T>& from) {
    Array elements;
    for (const T& element : from) elements.push_back(to_value(element));
    return elements;
  }
};

bool refuse_length(const Value& found, size_t length, std::string_view expected, Problem&);

template <class T, size_t N>
struct Form<std::array<T, N>> {
  static bool read(const Value& value, std::array<T, N>& out, Problem& problem) {
    std::string expected = "an array of length " + std::to_string(N);
    const Array* elements = value.array();
    if (!elements) return refuse_type(value, expected, problem);
    if (elements->size() != N) return refuse_length(value, elements->size(), expected, problem);
    for (size_t i = 0; i < N; ++i) {
      if (!json::read((*elements)[i], out[i], problem)) return false;
    }
    return true;
  }
  static Value write(const std::array<T, N>& from) {
    Array elements;
    for (const T& element : from) elements.push_back(to_value(element));
    return elements;
  }
};

template <class Map>
struct MapForm {
  static bool read(const Value& value, Map& out, Problem& problem) {
    const Object* members = value.object();
    if (!members) return refuse_type(value, "a map", problem);
    out.clear();
    for (const Member& member : *members) {
      typename Map::mapped_type element{};
      if (!json::read(member.value, element, problem)) return false;
      out.insert_or_assign(member.key, std::move(element));
    }
    return true;
  }
  static Value write(const Map& from) {
    Object members;
    for (const auto& [key, value] : from) members.push_back({key, to_value(value)});
    return members;
  }
};
template <class T>
struct Form<std::map<std::string, T>> : MapForm<std::map<std::string, T>> {};
template <class T>
struct Form<std::unordered_map<std::string, T>> : MapForm<std::unordered_map<std::string, T>> {};

template <class... Alternatives>
struct Form<std::variant<Alternatives...>> {
  using Variant = std::variant<Alternatives...>;
  static bool read(const Value& value, Variant& out, Problem& problem) {
    return read_choice(describe(For<Variant>{}), value, &out, problem);
  }
  static Value write(const Variant& from) {
    return write_choice(describe(For<Variant>{}), from.index(), &from);
  }
};

template <class T>
bool read(const Value& value, T& out, Problem& problem) {
  return Form<T>::read(value, out, problem);
}

template <class T>
Value to_value(const T& from) {
  return Form<T>::write(from);
}

// ---- The rows of a table ----

namespace detail {
template <class Class, class Type>
Class class_of(Type Class::*);
template <class Class, class Type>
Type type_of(Type Class::*);

template <auto member>
struct Access {
  using Class = decltype(class_of(member));
  using Type = decltype(type_of(member));
  static bool read(const Value& value, void* record, Problem& problem) {
    return json::read(value, static_cast<Class*>(record)->*member, problem);
  }
  static bool read_leniently(const Value& value, void* record, Problem&) {
    Type fresh{};
    Problem dropped;
    if (json::read(value, fresh, dropped)) static_cast<Class*>(record)->*member = std::move(fresh);
    return true;
  }
  static Value write(const void* record) {
    return to_value(static_cast<const Class*>(record)->*member);
  }
};
}  // namespace detail

template <auto member>
constexpr Field required(std::string_view key) {
  return {key, Field::Absent::Refused, detail::Access<member>::read, detail::Access<member>::write};
}
template <auto member>
constexpr Field optional(std::string_view key) {
  return {key, Field::Absent::Unset, detail::Access<member>::read, detail::Access<member>::write};
}
/// Where the key is absent, the member keeps the value that a new record has.
template <auto member>
constexpr Field defaulted(std::string_view key) {
  return {key, Field::Absent::KeepsDefault, detail::Access<member>::read,
          detail::Access<member>::write};
}
/// As `defaulted`, and also where the value can't be read.
template <auto member>
constexpr Field lenient(std::string_view key) {
  return {key, Field::Absent::KeepsDefault, detail::Access<member>::read_leniently,
          detail::Access<member>::write};
}
/// The same field, but a member that would be written as null isn't written.
constexpr Field left_out_when_null(Field field) {
  field.left_out = Field::LeftOut::WhenNull;
  return field;
}
constexpr Field left_out_when_empty(Field field) {
  field.left_out = Field::LeftOut::WhenEmptyText;
  return field;
}

namespace detail {
template <class Variant, size_t index>
struct AlternativeAccess {
  using Type = std::variant_alternative_t<index, Variant>;
  static const Record& record() {
    if constexpr (std::is_empty_v<Type> && !requires { describe(For<Type>{}); }) {
      static constexpr Record nothing{"unit variant", Unknown::Refused, {}};
      return nothing;
    } else {
      return describe(For<Type>{});
    }
  }
  static bool read(const Value& value, void* variant, Problem& problem, std::string_view tag) {
    return read_record(record(), value, &static_cast<Variant*>(variant)->template emplace<index>(),
                       problem, tag);
  }
  static Value write(const void* variant) {
    return write_record(record(), &std::get<index>(*static_cast<const Variant*>(variant)));
  }
};

template <class Variant, class Indexes>
struct AlternativeTable;
template <class Variant, size_t... index>
struct AlternativeTable<Variant, std::index_sequence<index...>> {
  static constexpr Choices::Alternative rows[] = {{AlternativeAccess<Variant, index>::record,
                                                   AlternativeAccess<Variant, index>::read,
                                                   AlternativeAccess<Variant, index>::write}...};
};
}  // namespace detail

/// The description of a std::variant. `names` must outlive it.
template <class Variant, size_t count>
constexpr Choices choices(std::string_view tag, const std::string_view (&names)[count],
                          std::string_view expected = "a map") {
  static_assert(count == std::variant_size_v<Variant>);
  return {tag, names, detail::AlternativeTable<Variant, std::make_index_sequence<count>>::rows,
          expected};
}

// ---- Whole texts ----

template <class T>
base::Result<T> from_value(const Value& value, Unknown unknown = Unknown::Refused) {
  T out{};
  Problem problem{.unknown = unknown};
  if (!read(value, out, problem))
    return base::fail(base::ErrorKind::InvalidData, std::move(problem.text));
  return out;
}

/// A key given twice in one record is an error here; in a value tree the last one counted.
template <class T>
base::Result<T> from_text(std::string_view text) {
  Value value = TRY(parse(text, Duplicates::Kept));
  T out{};
  Problem problem;
  if (!read(value, out, problem))
    return std::unexpected(error_at(text, problem.offset, problem.text));
  return out;
}

template <class T>
std::string to_text(const T& from) {
  return write(to_value(from));
}

}  // namespace json
