// The form of the identifiers that a brain gives to agents, accounts and runs.
#pragma once
#include <algorithm>
#include <string_view>

namespace mux_proto {

/// 16 to 64 lower-case hexadecimal digits.
inline bool is_hex_id(std::string_view text) {
  return text.size() >= 16 && text.size() <= 64 && std::ranges::all_of(text, [](char c) {
           return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'f');
         });
}

}  // namespace mux_proto
