// Serves the test stand, which measures how long a key takes to be seen. Its program answers
// every key with a marker: a prefix, a number, a colon and the key. The recorder finds the
// markers on the screen, and writes down those that were painted:
//
//   recorder.note_typed("a");          // the user types
//   recorder.scan(view.content.rows);  // the screen was taken over: QX:1234abcd:7:a
//   recorder.note_painted(rows, "%3"); // {"pane":"%3","marker":"QX:1234abcd:7:a"}
#pragma once
#include <cstdint>
#include <deque>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "headless/terminal/screen_content.h"

namespace corvel {

struct Marker {
  uint64_t number = 0;
  std::string text;
  friend bool operator==(const Marker&, const Marker&) = default;
};
/// The latest marker with a higher number than `last`. With a `wanted` character only one
/// that ends in it.
std::optional<Marker> scan_text_rows(std::span<const headless::ScreenRow> rows,
                                     std::string_view prefix, uint64_t last,
                                     std::optional<char> wanted = {});

class BenchRecorder {
 public:
  /// `write` is given a line at a time.
  BenchRecorder(std::string prefix, std::function<void(std::string_view)> write)
      : prefix_(std::move(prefix)), write_(std::move(write)) {}

  /// Only single lower-case letters and digits have markers.
  void note_typed(std::string_view text);
  /// Looks for the answer to the oldest key.
  void scan(std::span<const headless::ScreenRow> rows);
  /// A frame shows the rows.
  void note_painted(std::span<const headless::ScreenRow> rows, std::string_view pane);

 private:
  const std::string prefix_;
  const std::function<void(std::string_view)> write_;
  std::deque<char> typed_;
  uint64_t last_number_ = 0;
  /// Found, and not painted yet.
  std::optional<Marker> found_;
};

}  // namespace corvel
