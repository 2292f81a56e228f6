/*
 * Follows typed input through echo, drawing and presentation, and writes one line for each. A key
 * message leaves a stamp, `note_input` turns it into a record, and each mark fills in its time
 * where the stage before has been reached. Records leave from the front, in order of `seq`, once
 * presented, too old or too many. The free functions pass their calls to one shared trace, under a
 * lock and with the current time.
 */
#include "vantor/platform/key_present.h"

#include <fmt/format.h>

#include <mutex>

#include "base/log.h"
#include "platform/os/environment.h"
#include "vantor/platform/trace_file.h"

namespace vantor {

using namespace std::chrono_literals;

namespace {

constexpr size_t record_limit = 256;
constexpr Duration record_age = 2s;
constexpr const char* variable = "ONDREL_TRACE_KEY_PRESENT";

double milliseconds(Duration duration) {
  return std::chrono::duration<double, std::milli>(std::max(duration, Duration::zero())).count();
}

}  // namespace

KeyPresentTrace::KeyPresentTrace(std::function<void(std::string_view)> write, Instant start,
                                 double unix_ms)
    : write_(std::move(write)), start_(start), unix_ms_(unix_ms) {
  write_(header);
}

void KeyPresentTrace::note_input(Instant now) {
  while (!records_.empty() && now - records_.front().key >= record_age) write_first();
  // Makes room first, so no more than 256 records wait.
  if (records_.size() >= record_limit) write_first();

  Record record{.seq = next_seq_++, .key = now};
  // Takes the stamp away: a second input from the same key starts from its own time, with no queue
  // or handling time.
  std::optional<KeyStamp> key = std::exchange(key_, std::nullopt);
  if (key && key->time <= now && now - key->time < record_age) {
    record.key = key->time;
    record.queued_ms = key->queued_ms;
    record.handled = now;
  }
  records_.push_back(record);
}

void KeyPresentTrace::mark_echo(Instant now) {
  for (Record& record : records_) {
    if (!record.echo) record.echo = now;
  }
}

void KeyPresentTrace::mark_drawn(Instant now) {
  for (Record& record : records_) {
    // A frame drawn before the echo doesn't count for the input.
    if (record.echo && !record.drawn) record.drawn = now;
  }
}

void KeyPresentTrace::mark_presented(Instant now) {
  for (Record& record : records_) {
    // Earlier records are at least as far along as later ones, so looking at the front is enough
    // to find the finished ones.
    if (record.drawn && !record.present) record.present = now;
  }
  while (!records_.empty() && records_.front().present) write_first();
  while (!records_.empty() && now - records_.front().key >= record_age) write_first();
}

void KeyPresentTrace::write_first() {
  const Record& record = records_.front();
  std::string line =
      fmt::format("{},{:.3f},{}", record.seq, unix_ms_ + milliseconds(record.key - start_),
                  record.queued_ms ? std::to_string(*record.queued_ms) : "");
  // Times count from the key: a key at 100 ms echoed at 108 ms gives 8.000. A stage that wasn't
  // reached leaves its column empty.
  for (const auto& stamp : {record.handled, record.echo, record.drawn, record.present}) {
    line += ',';
    if (stamp) line += fmt::format("{:.3f}", milliseconds(*stamp - record.key));
  }
  // The two local columns of the header stay empty.
  write_(line + ",,\n");
  records_.pop_front();
}

namespace key_present {
namespace {

std::mutex trace_lock;

/// Made on first use; null when the trace is off.
KeyPresentTrace* trace() {
  // Runs once, even with several threads. A failure to open the file is kept too, so the warning
  // comes once.
  static const std::unique_ptr<KeyPresentTrace> made = []() -> std::unique_ptr<KeyPresentTrace> {
    std::optional<std::string> path = platform::environment_variable(variable);
    if (!path || path->empty()) return nullptr;
    auto file = create_trace_file(*path);
    if (!file) {
      base::log(base::LogLevel::Warn, "vantor::key_present", "{}: cannot write {}: {}", variable,
                *path, file.error().text);
      return nullptr;
    }
    base::log(base::LogLevel::Info, "vantor::key_present", "{}: tracing keys to {}", variable,
              *path);
    // Read beside the steady clock, so that a key's date is this value plus the time since the
    // start.
    double unix_ms = std::chrono::duration<double, std::milli>(
                         std::chrono::system_clock::now().time_since_epoch())
                         .count();
    return std::make_unique<KeyPresentTrace>(*std::move(file), std::chrono::steady_clock::now(),
                                             std::max(unix_ms, 0.0));
  }();
  return made.get();
}

template <class F>
void traced(F&& f) {
  KeyPresentTrace* on = trace();
  if (!on) return;
  std::lock_guard lock(trace_lock);
  // The time is read under the lock, so calls from several threads reach the trace in order of
  // time.
  f(*on, std::chrono::steady_clock::now());
}

}  // namespace

bool is_enabled() {
  return trace() != nullptr;
}
void note_key_message(std::optional<uint32_t> queued_ms) {
  traced([&](KeyPresentTrace& trace, Instant now) { trace.note_key_message(queued_ms, now); });
}
void note_char_message() {
  traced([](KeyPresentTrace& trace, Instant now) { trace.note_char_message(now); });
}
void clear_key_stamp() {
  traced([](KeyPresentTrace& trace, Instant) { trace.clear_key_stamp(); });
}
void note_input() {
  traced([](KeyPresentTrace& trace, Instant now) { trace.note_input(now); });
}
void mark_echo() {
  traced([](KeyPresentTrace& trace, Instant now) { trace.mark_echo(now); });
}
void mark_drawn() {
  traced([](KeyPresentTrace& trace, Instant now) { trace.mark_drawn(now); });
}
void mark_presented() {
  traced([](KeyPresentTrace& trace, Instant now) { trace.mark_presented(now); });
}

}  // namespace key_present
}  // namespace vantor
