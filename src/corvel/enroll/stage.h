// The steps of the private helper, by which its answer names the one that failed.
#pragma once
#include <expected>
#include <string_view>

namespace corvel::stage {

inline constexpr std::string_view request = "request";
inline constexpr std::string_view endpoint = "endpoint";
inline constexpr std::string_view profile = "profile";
inline constexpr std::string_view dial = "dial";
inline constexpr std::string_view enrollment = "enrollment";
inline constexpr std::string_view pipe = "pipe";
/// The server's own brain can't be reached.
inline constexpr std::string_view own_place = "v1";
/// A brain is another one than was expected.
inline constexpr std::string_view identity = "identity";
/// There is no list of the server's machines.
inline constexpr std::string_view machines = "v2";
/// A machine isn't in that list.
inline constexpr std::string_view catalog = "catalog";
/// A machine can't be reached.
inline constexpr std::string_view place = "place";

/// A result, or the step that failed.
template <class T = void>
using Step = std::expected<T, std::string_view>;

inline std::unexpected<std::string_view> failed(std::string_view step) {
  return std::unexpected(step);
}

}  // namespace corvel::stage
