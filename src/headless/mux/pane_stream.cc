/*
 * Carries one pane's frames both ways. Writers take the input lock, fill its batch and call
 * write_frames(), which notes in the state what the frames change before the connection gets them.
 * The connection calls frame() and closed(), which update the ResendStore, answer paste waiters
 * and tell the mirror the rest. Handles record stream number, connection and generation, and go
 * stale when one of them changes. Nothing here resets closed or ended once set.
 */
#include "headless/mux/pane_stream.h"

#include <fmt/format.h>

#include <algorithm>

#include "headless/mux/connection.h"

namespace headless {

using base::ErrorKind;
using mux_proto::kind_of;

PaneStream::PaneStream(std::string pane_id, const std::shared_ptr<MuxConnection>& connection,
                       std::shared_ptr<ResendStore> resend, std::shared_ptr<PaneMirror> mirror)
    : pane_id_(std::move(pane_id)),
      resend_(std::move(resend)),
      mirror_(std::move(mirror)),
      clock_(connection->clock()) {
  state_.connection = connection;
  state_.pane_ = this;
}

// ---- Who may use it ----

void PaneStream::attach(uint32_t stream) {
  StateLock state = lock_state();
  state->stream = stream;
  ++state->generation_;
}

void PaneStream::renew_generation() {
  ++lock_state()->generation_;
}

PaneHandle PaneStream::handle() {
  StateLock state = lock_state();
  PaneHandle handle;
  handle.pane_ = weak_from_this();
  handle.connection_ = state->connection;
  handle.generation_ = state->generation_;
  handle.stream_ = state->stream;
  return handle;
}

bool PaneStream::stream_is_current(const PaneHandle& handle) {
  StateLock state = lock_state();
  if (handle.pane_.lock().get() != this || state->closed || state->ended) return false;
  if (state->stream == 0 || handle.stream_ != state->stream) return false;
  std::shared_ptr<MuxConnection> connection = state->connection.lock();
  // Number and connection may be the same while a pause, resume or refresh has moved the
  // generation on, so all three are compared.
  return handle.generation_ == state->generation_ && connection &&
         handle.connection_.lock() == connection && !connection->is_lost();
}

bool PaneHandle::is_live() const {
  std::shared_ptr<PaneStream> pane = pane_.lock();
  return pane && pane->stream_is_current(*this);
}

PaneStream::InputLock PaneStream::lock_input() {
  constexpr size_t most_kept = 64 << 10;
  InputLock input{std::unique_lock(input_lock_), batch_};
  batch_.clear();
  if (batch_.capacity() > most_kept) batch_.shrink_to_fit();
  return input;
}

PaneStream::StateLock PaneStream::lock_state() {
  return {std::unique_lock(state_lock_), state_};
}

// ---- Writing ----

static bool is_input(uint8_t kind) {
  return kind == kind_of<mux_proto::Input>() || kind == kind_of<mux_proto::Text>();
}

// Follows what this side sends. Pause sets paused, Resume and Refresh unset it, and all three move
// the generation on, so handles made earlier go stale.
void PaneStream::State::note_written(uint8_t kind) {
  if (kind == kind_of<mux_proto::Close>()) closed = true;
  bool pauses = kind == kind_of<mux_proto::Pause>();
  if (pauses || kind == kind_of<mux_proto::Resume>() || kind == kind_of<mux_proto::Refresh>()) {
    paused = pauses;
    ++generation_;
  }
}

/// A paste that is typed between marks or not at all; the flags follow its number.
static bool needs_fence(const mux_proto::Frame& frame) {
  // The number takes the first 8 bytes of the body, so the flags are at index 8, and a body of 8
  // bytes or fewer has none.
  return frame.kind == kind_of<mux_proto::Text>() && frame.body.size() > sizeof(uint64_t) &&
         (frame.body[sizeof(uint64_t)] & mux_proto::Text::fenced);
}

base::Result<> PaneStream::write_frames(const InputLock&, std::string_view batch) {
  std::shared_ptr<MuxConnection> connection;
  std::optional<std::string> allowed;  // the batch without the pastes that are refused
  std::string_view rest = batch;
  {
    StateLock state = lock_state();
    connection = state->connection.lock();
    if (!connection) return base::fail(ErrorKind::NotConnected, "the connection is gone");
    while (auto frame = mux_proto::take_frame(rest)) {
      if (state->closed) {
        return base::fail(ErrorKind::NotConnected, fmt::format("pane {} is closed", pane_id_));
      }
      if (needs_fence(*frame) && !connection->promises_paste_fence()) {
        // Starts the copy with what precedes the first refused paste; later frames are appended
        // below. With 100 bytes in the batch, 40 left and a paste of 25, the first 35 are kept.
        if (!allowed) allowed = batch.substr(0, batch.size() - rest.size() - frame->size());
        continue;
      }
      state->note_written(frame->kind);
      if (is_input(frame->kind)) connection->note_input_written(state->stream);
      if (allowed) mux_proto::append_raw_frame(*allowed, frame->stream, frame->kind, frame->body);
    }
  }
  if (!rest.empty()) return base::fail(ErrorKind::UnexpectedEnd, "the multiplexer ended mid-frame");
  if (allowed) {
    mirror_->apply_output(mux_proto::InputDropped{
        .text = "a paste that may not be typed without bracketed paste was not sent: this mux's "
                "brain does not promise to fence it"});
  }
  return connection->write_frames(allowed ? *allowed : batch);
}

RequestResult PaneStream::request(std::string_view method, json::Value params) {
  // The state lock is released at the end of this statement, so nobody is held up by it while the
  // request waits.
  std::shared_ptr<MuxConnection> connection = lock_state()->connection.lock();
  if (connection) return connection->request(method, std::move(params), std::chrono::minutes(1));
  return std::unexpected(
      RequestError{RequestError::NotAsked{std::string(method), "the connection is gone"}});
}

// Takes the input lock so that Close follows any batch in progress. Clearing the waiters closes
// their channels. The exchange lets the first call alone send Close; a repeated call just tells
// the mirror again.
void PaneStream::close() {
  InputLock input = lock_input();
  std::shared_ptr<MuxConnection> connection;
  uint32_t stream = 0;
  {
    StateLock state = lock_state();
    state->waiters_.clear();
    if (!std::exchange(state->closed, true)) connection = state->connection.lock();
    stream = state->stream;
  }
  // Written straight to the connection, as this class's own write_frames() refuses frames once
  // closed is set.
  if (connection) {
    // A connection that takes no more has closed the stream already.
    (void)connection->write_frames(mux_proto::encode_frame(mux_proto::Close{}, stream));
    connection->unsubscribe(stream);
  }
  mirror_->set_input_paused(false);
  mirror_->set_end({});
}

// ---- Pastes ----

void PaneStream::State::await_verdict(uint64_t seq, base::Sender<PasteVerdict> waiter) {
  waiters_.insert_or_assign(seq, std::move(waiter));
  pane_->resend_->record_unrepeatable(pane_->pane_id_, seq, pane_->clock_.now());
}

// Takes the waiters from first to last out under the lock and answers them after it. With waiters
// 3, 5 and 9, an ack of 7 answers 3 and 5 and returns false; an ack of 5 returns true, and frame()
// then keeps it from the mirror.
bool PaneStream::tell_waiters(uint64_t first, uint64_t last, const PasteVerdict& verdict) {
  std::map<uint64_t, base::Sender<PasteVerdict>> told;
  {
    StateLock state = lock_state();
    auto& waiters = state->waiters_;
    for (auto at = waiters.lower_bound(first); at != waiters.end() && at->first <= last;)
      told.insert(waiters.extract(at++));
  }
  for (auto& [seq, waiter] : told) waiter.try_send(PasteVerdict(verdict));
  return told.contains(last);
}

// ---- From the brain ----

void PaneStream::frame(const mux_proto::Message& message) {
  if (const auto* ack = std::get_if<mux_proto::InputAck>(&message)) {
    resend_->acknowledge(pane_id_, ack->input_seq);
    // It stands for all that was typed before, too.
    if (tell_waiters(0, ack->input_seq, {.typed = true})) return;
  } else if (const auto* dropped = std::get_if<mux_proto::InputDropped>(&message)) {
    resend_->forget(pane_id_, dropped->input_seq);
    if (tell_waiters(dropped->input_seq, dropped->input_seq,
                     {false, dropped->text, dropped->limit})) {
      return;
    }
  } else if (const auto* end = std::get_if<mux_proto::StreamEnd>(&message)) {
    // The store hears of the upgrade either way. If the connection is upgrading too, the mirror is
    // paused and doesn't get the StreamEnd; if not, the stream finishes like any other.
    if (end->is_upgrade()) {
      resend_->mark_upgrade(pane_id_, clock_.now());
      if (is_upgrading()) return wait_for_upgrade();
    }
    finish();
  } else if (std::holds_alternative<mux_proto::Snapshot>(message)) {
    resend_->clear_upgrade(pane_id_);
  }
  mirror_->apply_output(message);
}

// During an upgrade the pane waits; otherwise the store marks it broken. finish() is false if the
// stream had ended before or this side closed it, so the mirror isn't given a second ending.
void PaneStream::closed(const std::string& reason) {
  if (is_upgrading()) {
    resend_->mark_upgrade(pane_id_, clock_.now());
    wait_for_upgrade();
  } else {
    resend_->mark_broken(pane_id_);
    if (finish()) mirror_->set_end(reason);
  }
}

bool PaneStream::is_upgrading() {
  std::shared_ptr<MuxConnection> connection = lock_state()->connection.lock();
  return connection && connection->is_upgrading();
}

void PaneStream::wait_for_upgrade() {
  if (finish()) mirror_->set_input_paused(true);
}

/// Nothing more will come. False when that is known already.
bool PaneStream::finish() {
  StateLock state = lock_state();
  state->waiters_.clear();
  return !std::exchange(state->ended, true) && !state->closed;
}

// ---- All panes ----

void PaneRegistry::add(const std::shared_ptr<PaneStream>& pane) {
  std::lock_guard lock(lock_);
  // Pruned here, since the registry holds weak pointers and nothing else removes the expired ones.
  std::erase_if(panes_, [](const auto& known) { return known.expired(); });
  panes_.push_back(pane);
}

// A pane may be listed with several streams, and the first live one wins. is_live() takes the
// pane's state lock, so it is asked after the registry's lock is released.
std::optional<PaneHandle> PaneRegistry::find_live(std::string_view pane_id) {
  std::vector<std::shared_ptr<PaneStream>> candidates;
  {
    std::lock_guard lock(lock_);
    for (const auto& weak : panes_) {
      std::shared_ptr<PaneStream> pane = weak.lock();
      if (pane && pane->pane_id() == pane_id) candidates.push_back(std::move(pane));
    }
  }
  for (const auto& pane : candidates) {
    PaneHandle handle = pane->handle();
    if (handle.is_live()) return handle;
  }
  return {};
}

}  // namespace headless
