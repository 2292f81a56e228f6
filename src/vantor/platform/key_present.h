// How long a key press takes to reach the screen: one line of comma-separated
// values for each, in the file named by ONDREL_TRACE_KEY_PRESENT. Without that
// variable every call below costs one comparison. Any thread may call them.
#pragma once
#include <cstdint>
#include <deque>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "vantor/platform/dispatcher.h"

namespace vantor {

namespace key_present {

bool is_enabled();
/// A message with a key press has come, after waiting this long in the system's queue.
void note_key_message(std::optional<uint32_t> queued_ms);
/// A message with a typed character has come, and was handled.
void note_char_message();
void clear_key_stamp();
/// The main window sends typed text to its terminal.
void note_input();
/// The window has taken over the terminal's screen, drawn it, and shown the frame.
void mark_echo();
void mark_drawn();
void mark_presented();

}  // namespace key_present

/// The trace behind them, for one thread at a time.
class KeyPresentTrace {
 public:
  static constexpr std::string_view header =
      "seq,key_unix_ms,queued_ms,handled_ms,echo_ms,drawn_ms,present_ms,local_drawn_ms,"
      "local_present_ms\n";

  /// `write` is given whole lines. `unix_ms` is the date and time at `start`.
  KeyPresentTrace(std::function<void(std::string_view)> write, Instant start, double unix_ms);

  void note_key_message(std::optional<uint32_t> queued_ms, Instant now) { key_ = {queued_ms, now}; }
  void note_char_message(Instant now) {
    if (!key_) key_ = {std::nullopt, now};
  }
  void clear_key_stamp() { key_.reset(); }
  void note_input(Instant now);
  void mark_echo(Instant now);
  void mark_drawn(Instant now);
  void mark_presented(Instant now);

 private:
  struct KeyStamp {
    std::optional<uint32_t> queued_ms;
    Instant time;
  };
  struct Record {
    uint64_t seq = 0;
    Instant key;
    std::optional<uint32_t> queued_ms;
    std::optional<Instant> handled, echo, drawn, present;
  };

  void write_first();

  std::function<void(std::string_view)> write_;
  Instant start_;
  double unix_ms_;
  std::optional<KeyStamp> key_;
  std::deque<Record> records_;
  uint64_t next_seq_ = 1;
};

}  // namespace vantor
