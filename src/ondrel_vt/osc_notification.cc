/*
 * Builds notifications and context reports from payloads. read_notification() and
 * read_context_report() need one payload, while read_notification_chunk() gathers the parts of a
 * notification by id in `open`, a list that the caller keeps between calls. There a chunk passes
 * through read_header(), decoded() and append(), and the last one makes close() take the entry out
 * of the list and return it.
 */
#include "ondrel_vt/osc_notification.h"

#include <algorithm>
#include <ranges>

#include "base/ascii.h"
#include "base/base64.h"
#include "base/control_chars.h"
#include "base/decimal.h"
#include "base/trim.h"
#include "base/utf8.h"
#include "ondrel_vt/osc_text.h"

namespace ondrel_vt {
namespace {

// Bounds what unfinished notifications can hold: 8 entries, each with at most 4096 bytes of title
// and as many of body.
constexpr size_t open_limit = 8;
constexpr size_t text_limit = 4096;
constexpr size_t notification_id_limit = 64;

bool is_blank(const Notification& notification) {
  return base::is_blank(notification.title) && base::is_blank(notification.body);
}

std::string cleaned_id(std::string_view text) {
  auto belongs = [](char c) {
    return base::is_ascii_letter_or_digit(c) || std::string_view("_-+.").contains(c);
  };
  // Ids that differ just in characters dropped here become the same, and one without any kept
  // character equals a missing id.
  std::string id;
  std::ranges::copy_if(text, std::back_inserter(id), belongs);
  id.resize(std::min(id.size(), notification_id_limit));
  return id;
}

/// What stands before the text: `i=build:d=0:p=body`.
struct ChunkHeader {
  // An empty header keeps these defaults, so `;Hello` is a complete notification with the title
  // `Hello`.
  std::string id;
  std::string_view type = "title";
  bool is_last = true;
  bool is_base64 = false;
};

ChunkHeader read_header(std::string_view text) {
  ChunkHeader header;
  for (auto part : std::views::split(text, ':')) {
    auto item = split_once(std::string_view(part), '=');
    // Longer keys and unknown letters are skipped; of a repeated key the last counts.
    if (!item || item->first.size() != 1) continue;
    std::string_view value = item->second;
    switch (item->first.front()) {
      case 'd': header.is_last = value != "0"; break;
      case 'e': header.is_base64 = value == "1"; break;
      case 'i': header.id = cleaned_id(value); break;
      case 'p': header.type = value; break;
    }
  }
  return header;
}

std::optional<std::string> decoded(std::string_view data, bool is_base64) {
  if (!is_base64) return base::without_controls(data);
  std::string digits(data);
  std::erase_if(digits, [](char c) { return std::string_view("\t\n\f\r ").contains(c); });
  return base::decode_base64(digits, base::Base64Padding::Optional)
      .transform([](const std::string& bytes) {
        // Controls are removed after decoding, as base64 can carry them.
        return base::without_controls(base::repair_utf8(bytes));
      });
}

using OpenNotifications = std::vector<OpenNotification>;

OpenNotification& find_or_open(OpenNotifications& open, const std::string& id) {
  auto found = std::ranges::find(open, id, &OpenNotification::id);
  if (found != open.end()) return *found;
  // The entries stand in order of opening, so the first is the oldest and makes way for a ninth.
  if (open.size() == open_limit) open.erase(open.begin());
  return open.emplace_back(id);
}

void append(std::string& text, std::string_view more) {
  // Each addition is held to the room left, so the text stays within the limit and the difference
  // can't fall below zero.
  text += base::cut_utf8(more, text_limit - text.size());
}

std::optional<ShadowEvent> close(OpenNotifications& open, const std::string& id) {
  auto found = std::ranges::find(open, id, &OpenNotification::id);
  if (found == open.end()) return std::nullopt;
  Notification notification{std::move(found->title), std::move(found->body)};
  open.erase(found);
  if (is_blank(notification)) return std::nullopt;
  return notification;
}

}  // namespace

std::optional<Notification> read_notification(std::string_view text) {
  auto fields = split_once(text, ';').value_or(std::pair(text, std::string_view()));
  Notification notification{std::string(fields.first), std::string(fields.second)};
  if (is_blank(notification)) return std::nullopt;
  return notification;
}

std::optional<ShadowEvent> read_notification_chunk(OpenNotifications& open, std::string_view text) {
  auto fields = split_once(text, ';');
  if (!fields) return std::nullopt;
  ChunkHeader header = read_header(fields->first);
  if (header.type == "?") return NotificationQuery{std::move(header.id)};
  if (header.type == "title" || header.type == "body") {
    auto data = decoded(fields->second, header.is_base64);
    if (!data) return std::nullopt;
    // An empty chunk opens no entry but can still complete one. `i=b:d=0;Build` followed by
    // `i=b:p=body;done` gives the title `Build` and the body `done`.
    if (!data->empty()) {
      OpenNotification& notification = find_or_open(open, header.id);
      append(header.type == "title" ? notification.title : notification.body, *data);
    }
  }
  if (!header.is_last) return std::nullopt;
  return close(open, header.id);
}

std::optional<ContextReport> read_context_report(std::string_view text) {
  ContextReport report;
  for (auto part : std::views::split(text, ';')) {
    auto item = split_once(std::string_view(part), '=');
    if (!item) continue;
    std::string_view key = base::trim(item->first);
    if (key == "ctx") {
      // A value that can't be read leaves what an earlier field of that key gave; one good value
      // is enough for a report.
      if (auto used = percent(item->second)) report.context_percent = used;
    } else if (key == "tok") {
      if (auto tokens = base::decimal<uint64_t>(item->second)) report.tokens = tokens;
    }
  }
  if (!report.tokens && !report.context_percent) return std::nullopt;
  return report;
}

}  // namespace ondrel_vt
