// A function that returns a part of its text refuses one that is gone at the end of the statement:
//
//   std::string_view trim(std::string_view text);
//   std::string_view trim(TemporaryText auto&&) = delete;
//
//   std::string_view title = trim(pane.title.value_or(""));  // would show what lies there next
#pragma once
#include <concepts>
#include <string>

namespace base {

template <class Text>
concept TemporaryText = std::same_as<Text, std::string>;

}  // namespace base
