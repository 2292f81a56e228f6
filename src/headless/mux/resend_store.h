// Typed input that the brain has not confirmed yet. When a brain makes way for a
// newer one, its panes come back within seconds on a new connection, and what
// was typed meanwhile is typed then: all of it, once and in order, or nothing. A
// command that lacks its beginning must never run.
#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/channel.h"  // base::Instant

namespace headless {

/// The next number for a piece of input: one counter for the process, which
/// starts at the time of day, so that numbers grow across restarts too.
uint64_t next_input_seq();

struct PendingInput {
  uint64_t seq = 0;
  std::string bytes;
};

/// Shared by all panes of a brain, and kept when its connection is replaced. Any
/// thread may use it; no call waits for a connection.
class ResendStore {
 public:
  static constexpr std::chrono::seconds lifetime{10};
  static constexpr size_t most_bytes = 4 << 20;
  static constexpr size_t most_inputs = 4096;

  /// Keeps a piece of input that is about to be written. What is too old or too
  /// much to keep is dropped, and remembered as missing until it is confirmed.
  void record(std::string_view pane, uint64_t seq, std::string_view bytes, base::Instant now);
  /// The same for input that can't be sent again, such as a paste.
  void record_unrepeatable(std::string_view pane, uint64_t seq, base::Instant now);
  /// From this number on nothing was written, and the person knows.
  void give_up(std::string_view pane, uint64_t seq);

  /// The brain typed everything up to this number.
  void acknowledge(std::string_view pane, uint64_t seq);
  /// The brain refused this one.
  void forget(std::string_view pane, uint64_t seq);

  /// The pane's stream ended because its brain makes way for a newer one.
  void mark_upgrade(std::string_view pane, base::Instant now);
  /// The connection broke, and nobody knows what became of unconfirmed input. A
  /// pane that is still on its way back from an upgrade keeps it.
  void mark_broken(std::string_view pane);
  /// The same for all panes that nobody looked after when the connection broke: what was confirmed
  /// since they were closed isn't known. What is older than a silent connection has arrived.
  void mark_closed_broken(base::Instant now);
  /// The pane is back.
  void clear_upgrade(std::string_view pane);
  enum class Loss { None, Typing, Paste };
  /// Something typed may be lost, and nobody has told the person: whoever asks does it now. A paste
  /// may have been cut, and its program then waits for the end.
  Loss take_loss(std::string_view pane);
  /// Will input that can't be written now be sent when the pane is opened again?
  bool in_upgrade_window(std::string_view pane, base::Instant now) const;

  struct Unacknowledged {
    std::vector<PendingInput> inputs;
    /// Something typed may be lost, and nothing is sent again: take_loss() tells of it.
    bool lost = false;
  };
  /// What to type on a pane's new stream: nothing, unless its brain was replaced.
  /// The inputs stay here until they are confirmed.
  Unacknowledged take_unacknowledged(std::string_view pane, base::Instant now);

 private:
  struct Record {
    PendingInput input;
    base::Instant written;
    bool repeatable = true;
  };
  /// Kept for as long as the store, so that typing needs no new memory.
  struct ResendEntry {
    std::vector<Record> queue;
    size_t bytes = 0;
    // The highest numbers that are neither here nor confirmed; 0 for none.
    uint64_t dropped = 0;
    uint64_t given_up = 0;  // the person knows
    bool gave_up_paste = false;
    std::optional<base::Instant> upgrade_mark;
    bool reopened = false;  // its input was taken to be sent again
    bool back = false;      // the new brain has shown it
    bool broken = false;
    Loss untold = Loss::None;

    void add(Record record);
    /// Without being confirmed.
    void drop_oldest(size_t count);
    template <class Condition>
    void remove_if(Condition condition);
    void prune(base::Instant now);
    Unacknowledged take(base::Instant now);
    /// The end of a paste is here.
    bool ends_paste() const;
    /// Begins anew.
    Unacknowledged lose();
    void end_upgrade();
    bool in_time(base::Instant now) const;
  };

  ResendEntry& entry(std::string_view pane);

  mutable std::mutex lock_;
  std::map<std::string, ResendEntry, std::less<>> entries_;
};

}  // namespace headless
