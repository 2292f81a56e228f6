// The client's end of one pane's stream: who may write to it, what becomes of
// typed input, and which messages reach the pane's mirror.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/channel.h"
#include "base/result.h"
#include "headless/mux/pane_mirror.h"
#include "headless/mux/requests.h"
#include "headless/mux/resend_store.h"
#include "headless/mux/stream_sink.h"
#include "platform/os/clock.h"

namespace headless {

/// What the brain says to one paste.
struct PasteVerdict {
  bool typed = false;
  /// Why not, and the limit that the paste broke; 0 when it was something else.
  std::string text;
  uint32_t limit = 0;
};

class PaneStream;

/// Names a pane's stream as it was when the handle was made. Keeps nothing alive.
class PaneHandle {
 public:
  PaneHandle() = default;

  /// Is that very stream still open, on a connection that isn't lost?
  bool is_live() const;
  uint32_t stream() const { return stream_; }
  /// Null once the pane is gone.
  std::shared_ptr<PaneStream> pane() const { return pane_.lock(); }

 private:
  friend class PaneStream;
  std::weak_ptr<PaneStream> pane_;
  std::weak_ptr<MuxConnection> connection_;
  uint64_t generation_ = 0;
  uint32_t stream_ = 0;
};

/// Made by open_pane(). Any thread may use it. The input lock is taken before the
/// state lock, and whoever holds a terminal's lock takes neither; the mirror is
/// never called under the state lock.
class PaneStream : public StreamSink, public std::enable_shared_from_this<PaneStream> {
 public:
  PaneStream(std::string pane_id, const std::shared_ptr<MuxConnection>& connection,
             std::shared_ptr<ResendStore> resend, std::shared_ptr<PaneMirror> mirror);

  const std::string& pane_id() const { return pane_id_; }
  const std::shared_ptr<ResendStore>& resend() const { return resend_; }

  /// Gives the stream its number on the connection.
  void attach(uint32_t stream);
  /// Every handle made so far stops being live.
  void renew_generation();
  PaneHandle handle();
  bool stream_is_current(const PaneHandle& handle);

  // ---- Writing ----

  /// One writer at a time, so that the numbers of inputs reach the brain in order.
  struct InputLock {
    std::unique_lock<std::mutex> held;
    /// An empty text to put frames together in. It keeps its memory.
    std::string& batch;
  };
  InputLock lock_input();

  /// Writes a batch of whole frames for this pane. A paste that needs marks around
  /// it is left out, with a notice, when the brain doesn't promise them.
  base::Result<> write_frames(const InputLock& input, std::string_view batch);
  base::Result<> write_frames(std::string_view batch) { return write_frames(lock_input(), batch); }

  /// A request about the pane, over its connection; waits up to a minute.
  RequestResult request(std::string_view method, json::Value params);

  /// Tells the brain to close the stream. The pane itself lives on there.
  void close();

  // ---- Pastes, whose writer waits for the brain's word ----

  class State {
   public:
    uint32_t stream = 0;  // 0: not attached
    std::weak_ptr<MuxConnection> connection;
    bool closed = false;  // by this side
    bool ended = false;   // by the brain, or with the connection
    bool paused = false;  // no output until it is resumed

    /// Call it before the paste is written, under the same input lock. The receiver
    /// gets one verdict, or sees its channel close when none will come.
    void await_verdict(uint64_t seq, base::Sender<PasteVerdict> waiter);
    void forget_verdict(uint64_t seq) { waiters_.erase(seq); }

   private:
    friend class PaneStream;
    void note_written(uint8_t kind);

    PaneStream* pane_ = nullptr;
    uint64_t generation_ = 1;
    std::map<uint64_t, base::Sender<PasteVerdict>> waiters_;
  };
  struct StateLock {
    std::unique_lock<std::mutex> held;
    State& state;
    State* operator->() const { return &state; }
  };
  StateLock lock_state();

  // ---- Called by the connection ----

  void frame(const mux_proto::Message& message) override;
  void closed(const std::string& reason) override;

 private:
  bool is_upgrading();
  /// Whether the last of these numbers was a paste's.
  bool tell_waiters(uint64_t first, uint64_t last, const PasteVerdict& verdict);
  void wait_for_upgrade();
  bool finish();

  const std::string pane_id_;
  const std::shared_ptr<ResendStore> resend_;
  const std::shared_ptr<PaneMirror> mirror_;
  const platform::Clock& clock_;

  std::mutex input_lock_;
  std::string batch_;  // under the input lock
  std::mutex state_lock_;
  State state_;
};

/// The pane streams of one connection.
class PaneRegistry {
 public:
  void add(const std::shared_ptr<PaneStream>& pane);
  /// The live stream of a pane; none when it has none.
  std::optional<PaneHandle> find_live(std::string_view pane_id);

 private:
  std::mutex lock_;
  std::vector<std::weak_ptr<PaneStream>> panes_;
};

}  // namespace headless
