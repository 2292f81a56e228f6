// Lets other parts of the application follow a pane without owning its mirror. None does so far:
// only tests listen.
#pragma once
#include <atomic>
#include <cstdint>
#include <memory>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/channel.h"
#include "headless/mux/terminal_target.h"

namespace headless {

/// `epoch` tells one attachment of a pane from the next, `change` counts the
/// changes of its terminal. Bytes are shared by all listeners.
struct PaneEvent {
  using Bytes = std::shared_ptr<const std::string>;

  struct Output {
    uint64_t epoch = 0;
    uint64_t change = 0;
    Bytes bytes;
    /// A synchronized update ran out of time and was shown.
    bool flushed = false;
  };
  /// The whole screen, as an escape stream.
  struct Screen {
    uint64_t epoch = 0;
    uint64_t change = 0;
    uint16_t cols = 0;
    uint16_t rows = 0;
    Bytes bytes;
  };
  struct Size {
    uint64_t epoch = 0;
    uint64_t change = 0;
    uint16_t cols = 0;
    uint16_t rows = 0;
  };
  struct Ended {
    uint64_t epoch = 0;
  };

  std::variant<Output, Screen, Size, Ended> what;
};

/// Any thread may use it. Publishing never waits, and costs one comparison while
/// nobody listens to any pane.
class PaneListenerRegistry {
 public:
  /// `wake` is offered a value after each event. The listener goes when its
  /// receiver does, or when its channel is full.
  void add(TerminalBackend backend, std::string pane_id, base::Sender<PaneEvent> events,
           base::Sender<std::monostate> wake = {});

  bool has_listener(const TerminalBackend& backend, std::string_view pane_id) const;

  void publish_output(const TerminalBackend& backend, std::string_view pane_id, uint64_t epoch,
                      uint64_t change, std::string_view bytes, bool flushed);
  void publish_screen(const TerminalBackend& backend, std::string_view pane_id, uint64_t epoch,
                      uint64_t change, uint16_t cols, uint16_t rows, std::string_view bytes);
  void publish_size(const TerminalBackend& backend, std::string_view pane_id, uint64_t epoch,
                    uint64_t change, uint16_t cols, uint16_t rows);
  void publish_ended(const TerminalBackend& backend, std::string_view pane_id, uint64_t epoch);

 private:
  struct PaneListener {
    TerminalBackend backend;
    std::string pane_id;
    base::Sender<PaneEvent> events;
    base::Sender<std::monostate> wake;

    bool hears(const TerminalBackend& of, std::string_view pane) const {
      return pane_id == pane && backend == of;
    }
  };

  template <class MakeEvent>
  void publish(const TerminalBackend& backend, std::string_view pane_id, MakeEvent make_event);

  mutable std::shared_mutex lock_;
  std::vector<std::shared_ptr<PaneListener>> listeners_;
  std::atomic<size_t> count_ = 0;
};

/// The one registry of the process.
PaneListenerRegistry& pane_listeners();

}  // namespace headless
