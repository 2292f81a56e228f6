// Paths as they are typed for whoever reads them in a pane: nothing in a name may have a meaning.
#pragma once
#include <cstdint>
#include <expected>
#include <span>
#include <string>

namespace corvel {

enum class PathReader : uint8_t {
  Posix,
  PowerShell,
  Agent,  // takes each path as it is
};

/// In one line. An error where a path can't be typed safely, or where it gets too long.
std::expected<std::string, std::string> quote_paths(std::span<const std::string> paths,
                                                    PathReader reader);

}  // namespace corvel
