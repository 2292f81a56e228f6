// The form that a Russian noun has behind a number: "1 строка", "23 строки", "12 строк".
#pragma once
#include <cstdint>
#include <string_view>

namespace base {

struct NounForms {
  std::string_view one;
  std::string_view few;
  std::string_view many;
};

constexpr std::string_view counted_form(uint64_t count, const NounForms& noun) {
  if (count % 100 >= 11 && count % 100 <= 14) return noun.many;
  if (count % 10 == 1) return noun.one;
  return count % 10 >= 2 && count % 10 <= 4 ? noun.few : noun.many;
}

}  // namespace base
