/*
 * Turns the payload of a report, key=value items between colons, into a status or refuses it. The
 * payload is repaired to valid UTF-8 and split into views by key. The state is read first, since
 * it decides whether kind and progress count; then the other values are judged one by one. Some
 * faults only drop their item, such as an unknown key, while others, such as a wrong id or a text
 * that can't be decoded, refuse the whole report.
 */
#include "ondrel_vt/agent_status.h"

#include <algorithm>
#include <array>
#include <ranges>

#include "base/ascii.h"
#include "base/base64.h"
#include "base/control_chars.h"
#include "base/trim.h"
#include "base/utf8.h"
#include "ondrel_vt/osc_text.h"

namespace ondrel_vt {
namespace {

constexpr size_t payload_limit = 4087;
constexpr size_t key_limit = 16;
constexpr size_t id_limit = 128;
constexpr size_t id_segments = 8;
constexpr size_t name_limit = 32;

/// What a report says, key by key; the last value of a key counts.
struct Report {
  std::optional<std::string_view> id, app, msg, kind, state, title, progress;
};

constexpr std::pair<std::string_view, std::optional<std::string_view> Report::*> keys[] = {
    {"id", &Report::id},
    {"app", &Report::app},
    {"msg", &Report::msg},
    {"kind", &Report::kind},
    {"state", &Report::state},
    {"title", &Report::title},
    {"progress", &Report::progress},
};

// Their order must match the enum's, since the index of a word becomes the enumerator: "blocked"
// is at 3, and so is AgentState::Blocked.
constexpr std::string_view state_words[] = {"idle", "working", "done", "blocked", "error", "clear"};
constexpr std::string_view kind_words[] = {"permission", "question", "auth"};

/// The enumerator whose word is `text`.
template <class Enum, size_t count>
std::optional<Enum> enumerator(const std::string_view (&words)[count], std::string_view text) {
  auto found = std::ranges::find(words, text);
  if (found == std::end(words)) return std::nullopt;
  return static_cast<Enum>(found - std::begin(words));
}

bool is_made_of(std::string_view text, std::string_view signs) {
  return std::ranges::all_of(text, [&](char c) {
    return base::is_ascii_letter_or_digit(c) || signs.find(c) != signs.npos;
  });
}

// True for an empty text as well, so callers check for that themselves.
bool is_name(std::string_view text) {
  return is_made_of(text, "+-._");
}

std::optional<Report> split_report(std::string_view payload) {
  Report report;
  for (auto part : std::views::split(payload, ':')) {
    auto item = split_once(std::string_view(part), '=');
    if (!item) continue;
    std::string_view key = base::trim(item->first);
    std::string_view value = base::trim(item->second);
    // Comes before the key is looked up, so even an unknown key of 17 characters refuses the
    // report, whereas a value with a foreign sign only drops its item.
    if (key.size() > key_limit) return std::nullopt;
    if (!is_made_of(value, "+,-./=_")) continue;
    auto known = std::ranges::find(keys, key, [](const auto& entry) { return entry.first; });
    if (known != std::end(keys)) report.*known->second = value;
  }
  return report;
}

// The total limit matters beside the others: four segments of 32 with three slashes make 131
// characters, over 128, though the segments and their number are allowed.
bool is_id(std::string_view id) {
  if (id.empty() || id.size() > id_limit) return false;
  size_t segments = 0;
  for (auto part : std::views::split(id, '/')) {
    std::string_view segment(part);
    if (segment.empty() || segment.size() > name_limit || !is_name(segment)) return false;
    ++segments;
  }
  return segments <= id_segments;
}

struct TextLimits {
  size_t encoded;
  size_t decoded;
};

/// Reads a text into `out`, which stays empty for an empty one. False where it is refused.
bool read_text(std::optional<std::string_view> encoded, TextLimits limits,
               std::optional<std::string>& out) {
  if (!encoded) return true;
  if (encoded->size() > limits.encoded) return false;
  auto text = base::decode_base64(*encoded, base::Base64Padding::Optional);
  if (!text || text->size() > limits.decoded) return false;
  if (!base::is_valid_utf8(*text) || base::has_control(*text)) return false;
  // Removed only after the checks, which may leave nothing: a text of direction controls alone is
  // accepted but sets no value.
  std::string shown = base::replace_chars(*text, base::is_direction_control, "");
  if (!shown.empty()) out = std::move(shown);
  return true;
}

}  // namespace

std::optional<AgentStatus> read_agent_status(std::string_view payload) {
  if (payload.size() > payload_limit) return std::nullopt;
  // Must outlive the report, whose views point into it; the status gets copies.
  std::string text = base::repair_utf8(payload);
  auto report = split_report(text);
  if (!report || !report->state) return std::nullopt;
  auto state = enumerator<AgentState>(state_words, *report->state);
  if (!state) return std::nullopt;

  AgentStatus status{.state = *state};
  if (report->id) {
    if (!is_id(*report->id)) return std::nullopt;
    status.id = *report->id;
  }
  if (report->app && !report->app->empty()) {
    if (report->app->size() > name_limit) return std::nullopt;
    // A wrong sign drops the app but keeps the report, unlike a name that is too long: a/b is
    // ignored, 33 letters are refused.
    if (is_name(*report->app)) status.app = *report->app;
  }
  bool is_blocked = *state == AgentState::Blocked;
  if (is_blocked && report->kind) {
    status.kind = enumerator<AgentAskKind>(kind_words, *report->kind).value_or(AgentAskKind::None);
  }
  if ((is_blocked || *state == AgentState::Working) && report->progress) {
    bool has_sign = report->progress->starts_with('+') || report->progress->starts_with('-');
    if (!has_sign) status.progress = percent(*report->progress);
  }
  if (!read_text(report->title, {.encoded = 256, .decoded = 192}, status.title))
    return std::nullopt;
  // 2,048 bytes make 683 groups of three, the last one short, so 683 * 4 = 2,732 characters. Those
  // could also hold 2,049 bytes, which the decoded limit refuses.
  if (!read_text(report->msg, {.encoded = 2732, .decoded = 2048}, status.msg)) return std::nullopt;
  return status;
}

}  // namespace ondrel_vt
