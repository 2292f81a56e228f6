// Which file a viewer shows, and what its window is called.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace corvel {

struct ViewerLocation {
  /// How people call the machine.
  std::string origin;
  /// The folder that a relative path is meant from.
  std::string cwd;
  std::string path;
  /// From 1. There is a column only with a line.
  std::optional<uint64_t> line;
  std::optional<uint64_t> column;
  /// The path comes from a link that may leave out ".md".
  bool may_lack_ending = false;

  void set_line(std::optional<uint64_t> new_line, std::optional<uint64_t> new_column);

  /// With the separator at its end.
  std::string_view folder() const;
  std::string_view name() const;
  /// ":12:3"
  std::string position() const;
  /// "build / /srv/app/main.cc:12 — Просмотр Corvel"
  std::string title() const;
  /// Stays the same for every name that a file has.
  std::string file_key() const;
};

}  // namespace corvel
