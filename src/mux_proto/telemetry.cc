/*
 * Describes the telemetry of a pane for the JSON layer and decides which of it is acceptable.
 * read_pane_telemetry first reads the structure and then calls Telemetry::is_valid, which goes
 * down through identity, readings, task and their stamps. What a reading may contain is set by one
 * table, metrics, which supplies the names for JSON as well as the permitted sources and largest
 * values. Sources and metrics are both handled as bits of an unsigned, so that sets of them can be
 * tested with a single operation.
 */
#include "mux_proto/telemetry.h"

#include <algorithm>
#include <array>

#include "mux_proto/hex_id.h"

namespace mux_proto {

using json::Names;
using json::Record;
using json::required;
using json::Unknown;

// Only the strings are listed, so each has to stand at the position of its enumerator. Swapping
// two would exchange their meaning without an error.
const Names& describe(json::For<TelemetrySource>) {
  static constexpr std::string_view names[] = {
      "claude_statusline", "claude_transcript",   "codex_rollout",
      "claude_quota",      "codex_quota",         "codex_rate_limits",
      "machine_sampler",   "explicit_task_event", "pane_roster"};
  static constexpr Names table{names};
  return table;
}

const Names& describe(json::For<TaskPhase>) {
  static constexpr std::string_view names[] = {"plan", "implement", "test", "review"};
  static constexpr Names table{names};
  return table;
}

namespace {

// Gives each enumerator the bit of its number and joins them: enumerators 0 and 2 give binary 101,
// which is 5. It needs at least one argument, and enumerators below the number of bits in an
// unsigned.
constexpr unsigned one_of(auto... sources) {
  return ((1u << static_cast<unsigned>(sources)) | ...);
}

using enum TelemetrySource;
constexpr unsigned sessions = one_of(ClaudeStatusline, ClaudeTranscript, CodexRollout);
constexpr unsigned quotas = one_of(ClaudeQuota, CodexQuota, CodexRateLimits);
constexpr unsigned machine = one_of(MachineSampler);
constexpr unsigned roster = one_of(PaneRoster);

// One basis point is a hundredth of a percent, so this is 100 %.
constexpr uint64_t whole = 10'000;  // in basis points
constexpr uint64_t day_ms = 86'400'000;

/// Every metric in the order of its enumerators: its name, which sources may
/// report it, and its largest value.
struct MetricRule {
  std::string_view name;
  unsigned sources;
  uint64_t most;
};
// Reading::is_valid uses the metric as an index into this table, so a new metric has to be put at
// the same place here as in the enumeration.
constexpr MetricRule metrics[] = {
    {"context_used_bp", one_of(ClaudeStatusline, CodexRollout), whole},
    {"input_tokens", sessions, largest_exact},
    {"output_tokens", sessions, largest_exact},
    {"cache_read_tokens", sessions, largest_exact},
    {"cache_write_tokens", sessions, largest_exact},
    {"output_milli_tokens_per_second", sessions, largest_exact},
    {"quota_session_used_bp", quotas, whole},
    {"quota_week_used_bp", quotas, whole},
    {"cpu_used_bp", machine, whole},
    {"memory_used_bytes", machine, largest_exact},
    {"memory_total_bytes", machine, largest_exact},
    {"poll_duration_ms", machine, day_ms},
    {"agents_working", roster, 100'000},
    {"agents_attention", roster, 100'000},
    {"agents_done", roster, 100'000},
    {"agents_idle", roster, 100'000},
    {"attention_wait_ms", roster, largest_exact},
    {"gpu_used_bp", machine, whole},
    {"gpu_memory_used_bytes", machine, largest_exact},
    {"gpu_memory_total_bytes", machine, largest_exact},
    {"gpu_temperature_deci_c", machine, 2'000},
    {"gpu_power_milli_w", machine, 5'000'000},
    {"network_receive_bytes_per_second", machine, largest_exact},
    {"network_send_bytes_per_second", machine, largest_exact},
    {"disk_bytes_per_second", machine, largest_exact},
    {"volume_c_free_bytes", machine, largest_exact},
    {"volume_d_free_bytes", machine, largest_exact},
};
constexpr size_t most_readings = 32;

// Takes the names from the table at compile time, so that there is no second list to keep in step.
// It stands at namespace scope so that it lasts as long as the Names table made from it.
constexpr auto metric_names = [] {
  std::array<std::string_view, std::size(metrics)> names;
  std::ranges::transform(metrics, names.begin(), &MetricRule::name);
  return names;
}();

// An absent number counts as 0 and passes. Plain numbers convert to the optional, so required and
// optional fields share this check.
bool is_exact(std::optional<uint64_t> number) {
  return number.value_or(0) <= largest_exact;
}

}  // namespace

const Names& describe(json::For<ReadingMetric>) {
  static constexpr Names table{metric_names};
  return table;
}

// Unlike the fields of a hello, these are required; only the time of measurement may be missing.
// Ranges are left to is_valid.
const Record& describe(json::For<Stamp>) {
  static constexpr json::Field fields[] = {
      required<&Stamp::epoch>("epoch"),
      required<&Stamp::sequence>("sequence"),
      json::optional<&Stamp::measured_unix_ms>("measured_unix_ms"),
      required<&Stamp::received_unix_ms>("received_unix_ms"),
      required<&Stamp::age_ms>("age_ms"),
      required<&Stamp::ttl_ms>("ttl_ms")};
  static constexpr Record record{"struct Stamp", Unknown::Ignored, fields};
  return record;
}

const Record& describe(json::For<Reading>) {
  static constexpr json::Field fields[] = {
      required<&Reading::metric>("metric"), required<&Reading::value>("value"),
      required<&Reading::source>("source"), required<&Reading::stamp>("stamp"),
      json::optional<&Reading::resets_unix_ms>("resets_unix_ms")};
  static constexpr Record record{"struct Reading", Unknown::Ignored, fields};
  return record;
}

const Record& describe(json::For<Task>) {
  static constexpr json::Field fields[] = {
      json::optional<&Task::phase>("phase"), json::optional<&Task::progress_bp>("progress_bp"),
      required<&Task::source>("source"), required<&Task::stamp>("stamp")};
  static constexpr Record record{"struct Task", Unknown::Ignored, fields};
  return record;
}

const Record& describe(json::For<Identity>) {
  static constexpr json::Field fields[] = {required<&Identity::pane>("pane"),
                                           required<&Identity::session>("session"),
                                           required<&Identity::backend>("backend"),
                                           required<&Identity::host>("host"),
                                           json::optional<&Identity::profile>("profile"),
                                           json::optional<&Identity::account>("account")};
  static constexpr Record record{"struct Identity", Unknown::Ignored, fields};
  return record;
}

const Record& describe(json::For<Telemetry>) {
  static constexpr json::Field fields[] = {
      required<&Telemetry::version>("version"), required<&Telemetry::identity>("identity"),
      required<&Telemetry::readings>("readings"), json::optional<&Telemetry::task>("task")};
  static constexpr Record record{"struct Telemetry", Unknown::Ignored, fields};
  return record;
}

// The ttl has to be at least 1 ms and at most a day. It is not compared with the age, so a stamp
// that has outlived its ttl is still valid.
bool Stamp::is_valid() const {
  return is_hex_id(epoch) && is_exact(sequence) && is_exact(measured_unix_ms) &&
         is_exact(received_unix_ms) && is_exact(age_ms) && ttl_ms >= 1 && ttl_ms <= day_ms;
}

// Adds without overflow and stops at largest_exact. If the age is 5 below that limit and 20 are
// added, only 5 are.
uint64_t add_ages(uint64_t age_ms, uint64_t more_ms) {
  // Without this an age above the limit would make the subtraction in the next line wrap around.
  age_ms = std::min(age_ms, largest_exact);
  return age_ms + std::min(more_ms, largest_exact - age_ms);
}

bool Reading::is_valid() const {
  const MetricRule& rule = metrics[static_cast<size_t>(metric)];
  // The source is a single bit, and the result is zero if the metric's rule doesn't list it: a
  // cpu_used_bp from PaneRoster is refused whatever its value.
  return (rule.sources & one_of(source)) && value <= rule.most && is_exact(resets_unix_ms) &&
         stamp.is_valid();
}

// A phase or a progress has to be there. The test is for presence, so a progress of 0 is enough.
bool Task::is_valid() const {
  return source == ExplicitTaskEvent && (phase || progress_bp) &&
         progress_bp.value_or(0) <= whole && stamp.is_valid();
}

// The four required identifiers must have the hexadecimal form. Profile and account may be absent,
// but an empty string in their place is refused.
bool Identity::is_valid() const {
  return is_hex_id(pane) && is_hex_id(session) && is_hex_id(backend) && is_hex_id(host) &&
         (!profile || is_hex_id(*profile)) && (!account || is_hex_id(*account));
}

bool Telemetry::is_valid() const {
  if (version != 1 || !identity.is_valid() || readings.size() > most_readings) return false;
  // One bit for each metric that has occurred, which finds a repeated one without a search.
  unsigned seen = 0;
  for (const Reading& reading : readings) {
    unsigned metric = one_of(reading.metric);
    // This comparison depends on the order of the enumerators: the metrics up to
    // quota_week_used_bp belong to a pane, and the ones after it make the whole message invalid. A
    // new pane metric must not be placed after that one without changing this line.
    if (reading.metric > ReadingMetric::QuotaWeekUsedBp || (seen & metric)) return false;
    seen |= metric;
    // These two sources only make sense with an account to assign the quota to. CodexRateLimits
    // reports the same metrics and is accepted without one.
    bool needs_account = reading.source == ClaudeQuota || reading.source == CodexQuota;
    if (!reading.is_valid() || (needs_account && !identity.account)) return false;
  }
  return !task || task->is_valid();
}

// Ages the readings and the task by the same amount. Since add_ages stops at largest_exact, valid
// telemetry stays valid however often this is called.
void Telemetry::add_age(uint64_t milliseconds) {
  auto age = [&](Stamp& stamp) { stamp.age_ms = add_ages(stamp.age_ms, milliseconds); };
  for (Reading& reading : readings) age(reading.stamp);
  if (task) age(task->stamp);
}

std::optional<Telemetry> read_pane_telemetry(const json::Value& value) {
  Telemetry telemetry;
  json::Problem dropped;
  // Validation runs only after a successful read, as a failed one may leave telemetry half filled.
  // The reason in dropped is not passed on: the caller can't tell malformed JSON from values out
  // of range, and one bad reading discards the whole message.
  if (!json::read(value, telemetry, dropped) || !telemetry.is_valid()) return {};
  return telemetry;
}

}  // namespace mux_proto
