/*
 * Matches typed keys with the markers that answer them on the screen. Keys wait in a queue; `scan`
 * pairs the oldest with the newest fitting marker and keeps that until `note_painted`, which
 * writes it as a line of JSON if the painted rows show it.
 */
#include "corvel/screen/bench_recorder.h"

#include <charconv>

#include "base/json/write.h"
#include "base/trim.h"
#include "corvel/screen/screen_rows.h"

namespace corvel {
namespace {

constexpr bool is_marked(char c) {
  return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9');
}

std::optional<Marker> parse_marker(std::string_view text, std::string_view prefix) {
  if (!text.starts_with(prefix)) return std::nullopt;
  std::string_view number = text.substr(prefix.size());
  if (number.starts_with('+')) number.remove_prefix(1);
  Marker marker{.text = std::string(text)};
  const char* end = number.data() + number.size();
  auto [rest, error] = std::from_chars(number.data(), end, marker.number);
  // Exactly a colon and one character may follow the number; a number too large for 64 bits is an
  // error.
  bool is_marker = error == std::errc() && end - rest == 2 && rest[0] == ':' && is_marked(rest[1]);
  return is_marker ? std::optional(std::move(marker)) : std::nullopt;
}

}  // namespace

std::optional<Marker> scan_text_rows(std::span<const headless::ScreenRow> rows,
                                     std::string_view prefix, uint64_t last,
                                     std::optional<char> wanted) {
  std::optional<Marker> found;
  for (const headless::ScreenRow& row : rows) {
    const std::string text = row_text(row);
    std::optional<Marker> marker = parse_marker(base::trim(text), prefix);
    // With equal numbers the lower row wins.
    if (!marker || marker->number <= last || (found && marker->number < found->number)) continue;
    if (!wanted || marker->text.back() == *wanted) found = std::move(marker);
  }
  return found;
}

void BenchRecorder::note_typed(std::string_view text) {
  if (text.size() == 1 && is_marked(text[0])) typed_.push_back(text[0]);
}

void BenchRecorder::scan(std::span<const headless::ScreenRow> rows) {
  // What nobody typed is passed over.
  const auto wanted = typed_.empty() ? std::nullopt : std::optional(typed_.front());
  std::optional<Marker> marker = scan_text_rows(rows, prefix_, last_number_, wanted);
  if (!marker) return;
  // Raised even when no key waits, so that this marker isn't taken for the answer to a later key.
  last_number_ = marker->number;
  if (!wanted) return;
  typed_.pop_front();
  found_ = std::move(marker);
}

void BenchRecorder::note_painted(std::span<const headless::ScreenRow> rows, std::string_view pane) {
  std::optional<Marker> expected = std::exchange(found_, std::nullopt);
  // One less lets the expected marker itself be found. If the rows already show a higher one, the
  // two differ and nothing is written.
  if (!expected || scan_text_rows(rows, prefix_, expected->number - 1) != expected) return;
  write_(json::write(json::Object{{"pane", pane}, {"marker", expected->text}}) + "\n");
}

}  // namespace corvel
