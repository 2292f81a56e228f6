/*
 * Runs one multiplexed connection to the brain. connect() agrees on a protocol, then starts a
 * reader and a control writer that get only weak references to it. Callers write their frames on
 * their own threads, while credit and pings gather in the mailbox and go out between slices or
 * from the control writer; writer_lock_ keeps all these writes apart. A scheduled look checks that
 * the brain still takes and answers. Failures go through mark_lost(), which keeps the first cause
 * and closes the transport, and waiting requests report that cause.
 */
#include "headless/mux/connection.h"

#include <fmt/format.h>

#include <algorithm>
#include <exception>
#include <ratio>

#include "headless/mux/frame_reader.h"
#include "headless/mux/handshake.h"

namespace headless {

using base::ErrorKind;
using base::Instant;

namespace {

constexpr size_t longest_slice = 64 << 10;
/// When to look again if something else must come first.
constexpr std::chrono::milliseconds soon{250};

std::unexpected<ConnectError> refuse(ConnectError error) {
  return std::unexpected(std::move(error));
}

/// Does the text hold whole frames within the limit, and nothing else?
bool is_batch(std::string_view batch) {
  // take_frame() shortens the view by each frame it takes, so whatever it can't take is left over
  // and makes the batch invalid. An empty batch passes.
  while (mux_proto::take_frame(batch)) {
  }
  return batch.empty();
}

/// The frames at the front that are written in one go: one, or more within the limit.
std::string_view take_slice(std::string_view& batch) {
  std::string_view rest = batch;
  size_t length = 0;
  while (auto frame = mux_proto::take_frame(rest)) {
    // Frames of 40, 20 and 10 KiB give a slice of 60 KiB, since the third would make it 70. The
    // first frame is taken at any size: otherwise one of 100 KiB would give an empty slice, and
    // write_frames() would never finish.
    if (length > 0 && length + frame->size() > longest_slice) break;
    length += frame->size();
  }
  std::string_view slice = batch.substr(0, length);
  batch.remove_prefix(length);
  return slice;
}

}  // namespace

std::string hello_failure_text(const ConnectError& error) {
  if (const auto* text = std::get_if<std::string>(&error)) return *text;
  return fmt::format("the brain and this deck do not talk: {}",
                     std::get<mux_proto::HelloVersionError>(error).text());
}

// ---- Beginning and end ----

MuxConnection::Connected MuxConnection::connect(std::shared_ptr<MuxTransport> transport,
                                                const mux_proto::ClientHello& hello,
                                                base::Sender<ConnectionNotice> notices,
                                                ConnectOptions options) {
  // The same reader later moves into the reader thread, so that whatever it holds from after the
  // hello goes along.
  FrameReader reader(transport);
  auto theirs = exchange_hellos(transport, reader, hello, options.hello_timeout);
  if (!theirs) return refuse(theirs.error());
  auto agreement = mux_proto::negotiate_hello(hello.proto.value_or(mux_proto::our_version),
                                              hello.features, theirs->proto, theirs->features);
  if (!agreement) return refuse(agreement.error());

  auto connection =
      std::make_shared<MuxConnection>(Private(), std::move(transport), *std::move(theirs),
                                      *std::move(agreement), std::move(options));
  // The connection owns the sinks and the threads. A strong reference held by them would keep it
  // alive for good, and its destructor would never run.
  Weak weak = connection;
  connection->sinks_ = std::make_shared<SinkPool>([weak](std::string reason) {
    if (auto self = weak.lock()) self->mark_lost(std::move(reason));
  });
  connection->notices_ = std::move(notices);
  // Room for one token is enough: any number of wake-ups before the writer looks become one, and
  // it then looks at the whole mailbox.
  auto [wake, woken] = base::channel<std::monostate>(1);
  connection->control_wake_ = std::move(wake);

  std::optional<std::string> failed;
  auto start = [&](const char* name, const char* what, auto body) {
    if (failed) return;
    auto thread = base::Thread::start(name, std::move(body));
    if (thread) {
      connection->threads_.push_back(*std::move(thread));
    } else {
      failed = fmt::format("cannot start the mux {}: {}", what, thread.error().text);
    }
  };
  start("ondrel-mux-control", "control writer",
        [weak, woken = std::move(woken)] { write_control(weak, woken); });
  start("ondrel-mux-read", "reader",
        [weak, reader = std::move(reader)]() mutable { read(weak, std::move(reader)); });
  // Dropping the connection here runs its destructor, which also ends a control writer that did
  // start.
  if (failed) return refuse(*failed);
  // Not possible in the constructor: look_in() needs weak_from_this(), which works only once a
  // shared_ptr owns the object.
  connection->look_in(connection->check_liveness());
  return connection;
}

MuxConnection::MuxConnection(Private, std::shared_ptr<MuxTransport> transport,
                             mux_proto::ServerHello hello, mux_proto::HelloAgreement agreement,
                             ConnectOptions options)
    : transport_(std::move(transport)),
      server_hello_(std::move(hello)),
      agreement_(std::move(agreement)),
      options_(std::move(options)),
      last_life_(options_.clock.now()),
      pace_(options_.liveness.link_rate, options_.liveness.drain_cap) {}

// The order matters. Closing first frees a thread that is stuck in the transport or held up by the
// sinks, and dropping the sender ends the control writer's recv(). Only then are the threads let
// go, and the sinks stop after them.
MuxConnection::~MuxConnection() {
  shut_down();
  control_wake_ = {};
  threads_.clear();
  sinks_->stop(std::chrono::milliseconds(100));
}

bool MuxConnection::promises_paste_fence() const {
  return server_hello_.has_feature(mux_proto::features::paste_fence);
}
bool MuxConnection::promises_close_checked() const {
  return server_hello_.has_feature(mux_proto::features::close_checked);
}

base::Result<> MuxConnection::require_open() const {
  if (is_open()) return {};
  return base::fail(ErrorKind::NotConnected, failure_text());
}

std::string MuxConnection::failure_text() const {
  std::lock_guard lock(end_lock_);
  return cause_.value_or("the connection to the brain ended");
}

// Gives back the cause that stands, which is an earlier one if there was any. It is stored before
// shut_down(), because those whom the closing wakes ask failure_text() for it.
std::string MuxConnection::mark_lost(std::string reason) {
  {
    std::lock_guard lock(end_lock_);
    if (!cause_) cause_ = std::move(reason);
    reason = *cause_;
  }
  shut_down();
  return reason;
}

void MuxConnection::shut_down() {
  // Set before the steps that wake others, so that they see it. Running all this twice is normal:
  // mark_lost() does it, and the destructor again.
  closing_ = true;
  sinks_->release_reader();
  transport_->close();
  control_wake_.try_send({});
}

bool MuxConnection::wait_lost(std::chrono::milliseconds patience) const {
  std::unique_lock lock(end_lock_);
  // Waits for lost_, which neither mark_lost() nor shut_down() sets, so this may still be false
  // while the connection is closing.
  return ended_.wait_for(lock, patience, [&] { return lost_.load(); });
}

// ---- Requests ----

std::expected<PendingRequest, RequestError> MuxConnection::start_request(
    std::string_view method, json::Value params, std::chrono::milliseconds timeout) {
  // Registered before the frame is written, as the answer may arrive before write_frames()
  // returns. A failed write must take the entry out again.
  PendingRequest pending = requests_.add(method, timeout);
  mux_proto::Request request{pending.id, pending.method, std::move(params),
                             static_cast<uint64_t>(timeout.count())};
  std::string frame = mux_proto::encode_frame(
      mux_proto::Control{mux_proto::encode_control(std::move(request))}, mux_proto::control_stream);
  if (auto written = write_frames(frame); !written) {
    requests_.forget(pending.id);
    return std::unexpected(
        RequestError{RequestError::NotAsked{pending.method, written.error().text}});
  }
  return pending;
}

RequestResult MuxConnection::request(std::string_view method, json::Value params,
                                     std::chrono::milliseconds timeout) {
  auto pending = start_request(method, std::move(params), timeout);
  if (!pending) return std::unexpected(pending.error());
  auto reply = pending->reply.recv_until(pending->deadline);
  if (reply) {
    auto outcome = mux_proto::response_outcome(*std::move(reply));
    if (outcome) return *std::move(outcome);
    return std::unexpected(RequestError{RequestError::Remote{outcome.error()}});
  }
  if (reply.error() == base::ChannelStatus::Closed) {
    return std::unexpected(
        RequestError{RequestError::NotAnswered{pending->method, failure_text()}});
  }
  // Nobody waits for this answer any more, so its entry must not stay behind. A closed channel, by
  // contrast, is reported with the connection's own cause.
  requests_.forget(pending->id);
  return std::unexpected(RequestError{RequestError::TimedOut{pending->method, timeout}});
}

std::expected<json::Value, std::string> MuxConnection::request_text_error(
    std::string_view method, json::Value params, std::chrono::milliseconds timeout) {
  RequestResult result = request(method, std::move(params), timeout);
  if (result) return *std::move(result);
  return std::unexpected(result.error().text());
}

// ---- Writing ----

base::Result<> MuxConnection::write_frames(std::string_view batch) {
  TRY(require_open());
  // Checked before anything is written: half a frame would make the brain take the next writer's
  // bytes for the rest of it.
  if (!is_batch(batch)) {
    return base::fail(ErrorKind::InvalidData,
                      "the mux write is not a batch of complete, bounded frames");
  }
  // Held for the whole batch, so that batches of different threads don't mix.
  std::lock_guard lock(writer_lock_);
  while (!batch.empty()) {
    // Done before every slice, so that credit and pings needn't wait for the end of a long batch.
    TRY(flush_control());
    // Only the write that begins a wait for an answer moves the next look forward; later ones
    // leave it alone.
    if (note_question()) look_in(options_.liveness.write_idle_ping);
    TRY(write(take_slice(batch)));
  }
  return {};
}

base::Result<> MuxConnection::write(std::string_view bytes) {
  while (!bytes.empty()) {
    // Asked again for each part, since the connection may end while an earlier one blocks. A frame
    // of 150 KiB goes out as 64, 64 and 22 KiB.
    TRY(require_open());
    std::string_view part = bytes.substr(0, longest_slice);
    bytes.remove_prefix(part.size());
    // Noted before and after the blocking call, so that check_liveness() can notice from another
    // thread that a write is stuck.
    pace_.write_starts(part.size(), clock().now());
    auto written = transport_->write_all(part);
    pace_.write_ends(part.size(), clock().now());
    if (!written) {
      // The frame may be partly out, so nothing can follow it and the connection has to end.
      mark_lost(fmt::format("the deck could not write to the brain: {}", written.error().text));
      return written;
    }
  }
  return {};
}

// A zero Instant stands for no open question. The exchange succeeds only then, so the time of the
// oldest unanswered write stays, and one caller alone gets true.
bool MuxConnection::note_question() {
  Instant none{};
  return unanswered_since_.compare_exchange_strong(none, clock().now());
}

base::Result<> MuxConnection::flush_control() {
  // The caller holds writer_lock_. The flag is cleared before the mailbox is emptied: what is
  // added meanwhile sets it anew and isn't forgotten.
  if (!control_pending_.exchange(false)) return {};
  try {
    return write_mailbox();
  } catch (const std::exception&) {
    // Answers are as long as the brain's pings: there may be no memory for them.
    mark_lost("the mux control writer stopped");
    return require_open();
  }
}

base::Result<> MuxConnection::write_mailbox() {
  control_batch_.clear();
  auto batch = mailbox_.take(control_batch_, clock().now(), signs_of_life_);
  TRY(write_control_batch(batch.ping));
  // What the mailbox held back goes with the next slice or the next wake-up, so control frames
  // can't keep data waiting without end.
  if (batch.more) wake_control_writer();
  return {};
}

base::Result<> MuxConnection::write_control_batch(std::optional<uint64_t> ping) {
  if (ping) note_question();
  TRY(write(control_batch_));
  if (!ping) return {};
  auto trip = mailbox_.ping_written(*ping, clock().now(), pace_.drained());
  if (trip) trip->trace();
  return {};
}

void MuxConnection::write_control(const Weak& connection, const Signal& wake) {
  while (wake.recv()) {
    // Taken anew for each token and dropped before the next recv(), so that an idle writer doesn't
    // keep the connection alive.
    std::shared_ptr<MuxConnection> self = connection.lock();
    if (!self) return;
    std::lock_guard lock(self->writer_lock_);
    if (self->closing_ || !self->flush_control()) return;
  }
}

void MuxConnection::wake_control_writer() {
  // The flag comes before the token; the other way round, the writer could wake, find nothing
  // pending and sleep again.
  control_pending_ = true;
  // A full channel means that it is awake already.
  control_wake_.try_send({});
}

void MuxConnection::mailbox_changed(const char* refusal) {
  if (refusal) {
    mark_lost(refusal);
  } else {
    wake_control_writer();
  }
}

void MuxConnection::queue_credit(uint32_t stream, uint32_t bytes) {
  if (bytes > 0 && !closing_) mailbox_changed(mailbox_.add_credit(stream, bytes));
}

void MuxConnection::note_input_written(uint32_t stream) {
  last_input_stream_ = stream;
  last_input_written_ = clock().now();
}

// ---- Liveness ----

/// When to ask a brain that has said nothing since: at the next beat that all connections share, so
/// that the machine wakes once for all. Its answer has the whole limit, however late it was asked.
static Instant quiet_ping(const LivenessSettings& settings, Instant last_life) {
  // Suppose settings of 15 s and 20 s: the beat is 15 + 20 / 4 = 20 s. A last life at 47 s gives
  // 47 + (20 - 7) = 60 s, and one at exactly 60 s gives 80 s, so the result is always later than
  // last_life, by one beat at most.
  const Instant::duration beat = settings.read_idle_ping + settings.stall_limit / 4;
  return last_life + (beat - last_life.time_since_epoch() % beat);
}

Instant MuxConnection::next_ping() const {
  const Instant quiet = quiet_ping(options_.liveness, last_life_);
  const Instant unanswered = unanswered_since_;
  if (unanswered == Instant()) return quiet;
  // A write without an answer brings the ping forward, but never puts it off past the quiet beat.
  return std::min(quiet, unanswered + options_.liveness.write_idle_ping);
}

// Returns how long to rest until the next look. The stuck write is judged first, because it
// doesn't depend on whether anybody reads the answers; the silence is judged only when the sinks
// let the reader go on.
Instant::duration MuxConnection::check_liveness() {
  if (closing_) return soon;
  const Instant now = clock().now();
  const Instant::duration limit = options_.liveness.stall_limit;
  const auto write_deadline = pace_.write_deadline();
  if (write_deadline && now >= *write_deadline + limit) return give_up("stopped taking mux writes");
  // The brain may have answered long ago, and nobody has read it.
  if (sinks_->is_holding_up_reader()) return soon;

  // Comes before silent_since() is asked, so that a ping written just now already counts there.
  if (now >= next_ping()) ping(now);
  const auto silent_since = mailbox_.silent_since(pace_.drained(), signs_of_life_);
  if (silent_since && now >= *silent_since + limit) return give_up("did not answer");

  // While an answer is due, the next look is when its limit ends, otherwise when the next ping is
  // due. A write under way can only make it earlier.
  Instant next = silent_since ? *silent_since + limit : next_ping();
  if (write_deadline) next = std::min(next, *write_deadline + limit);
  // Should the brain speak now, it is asked then.
  return std::min(next, quiet_ping(options_.liveness, now)) - now;
}

Instant::duration MuxConnection::give_up(const char* what) {
  // Seconds as a float keep the fraction in the text: a limit of 2500 ms reads as 2.5.
  const std::chrono::duration<float> limit = options_.liveness.stall_limit;
  mark_lost(fmt::format("{} {} for {} s: its link is down, and the deck dials it again",
                        options_.label, what, limit.count()));
  return soon;
}

/// Unless one is out already.
void MuxConnection::ping(Instant now) {
  if (!mailbox_.add_ping(now, signs_of_life_)) return;
  // Spares the control writer's thread a wake-up where that keeps nobody waiting.
  std::unique_lock lock(writer_lock_, std::try_to_lock);
  // Never waits for the lock: a writer stuck in the transport holds it, and waiting would block
  // the very check that is to notice this. The control writer sends the ping instead.
  if (!lock || !transport_->takes_at_once()) return wake_control_writer();
  control_batch_.clear();
  // Takes the ping alone; other control frames stay in the mailbox for their own turn.
  const auto number = mailbox_.take_ping(control_batch_, clock().now(), signs_of_life_);
  (void)write_control_batch(number);  // an error has ended the connection
}

void MuxConnection::look_in(Instant::duration rest) {
  using Hundredths = std::chrono::duration<int64_t, std::centi>;
  // Rounded up, never down, so that the look doesn't come before the moment it waits for: 12.341 s
  // becomes 12.35 s. The rest is a duration because this clock times the looks, while
  // check_liveness() reckons with clock().
  next_look_ = std::chrono::ceil<Hundredths>(glass_clock().now() + rest);
  glass_clock().schedule(weak_from_this(), next_look_);
}

void MuxConnection::wake_up() {
  // Without a new look_in() the chain of looks ends here.
  if (closing_) return;
  // After this process itself stood still, answers may be there that it had no
  // time to read.
  const bool is_late = glass_clock().now() - next_look_.load() > 3 * soon;
  // Over 750 ms late, it judges nothing and looks again in 250 ms, which gives the reader time to
  // take in what has arrived.
  look_in(is_late ? soon : check_liveness());
}

}  // namespace headless
