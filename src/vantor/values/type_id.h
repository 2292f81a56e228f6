// The identity of a type as a value, with its full name for messages.
#pragma once
#include <string_view>

namespace vantor {

struct TypeInfo {
  std::string_view name;
};

/// Two types are the same exactly when their ids are.
using TypeId = const TypeInfo*;

namespace detail {
template <class T>
constexpr std::string_view type_name() {
  // "... type_name() [T = corvel::Viewer]"
  std::string_view text = __PRETTY_FUNCTION__;
  text.remove_prefix(text.find("T = ") + 4);
  text.remove_suffix(text.size() - text.find_last_of(']'));
  return text.substr(0, text.find(';'));  // g++ lists further names behind a ";"
}

template <class T>
inline constexpr TypeInfo type_info{type_name<T>()};
}  // namespace detail

template <class T>
inline constexpr TypeId type_id = &detail::type_info<T>;

}  // namespace vantor
