/*
 * Describes how a pane is read from JSON and written back. One function builds the table of
 * fields, and two records are made from it that differ only in how they read telemetry. A wrong
 * value in a required or defaulted field fails the whole pane, while a lenient field drops it and
 * keeps its default.
 */
#include "headless/session/pane_info.h"

namespace headless {
namespace {

using json::defaulted;
using json::lenient;
using json::required;

// Returns true even for telemetry that can't be read: the pane is still good and merely gets no
// tracker. A tracker starts with the time of reading, from which its age can be told.
bool read_telemetry(const json::Value& value, void* pane, json::Problem&) {
  if (auto record = mux_proto::read_pane_telemetry(value)) {
    auto tracker = mux_proto::TelemetryTracker::start(*record, std::chrono::steady_clock::now());
    static_cast<PaneInfo*>(pane)->telemetry =
        std::make_shared<const mux_proto::TelemetryTracker>(*tracker);
  }
  return true;
}

// Accepts whatever is there and leaves the pane's `telemetry` as it was.
bool skip_telemetry(const json::Value&, void*, json::Problem&) {
  return true;
}

// Not in the table itself; `notes_field` borrows its reader and writer.
constexpr json::Field any_notes = lenient<&PaneInfo::notes>("notes");

/// Notes come as an object; an array, which other records may be, is none.
bool read_notes(const json::Value& value, void* pane, json::Problem& problem) {
  // What is no object counts as read, so `[3]` leaves the notes at their default instead of
  // setting `total` to 3.
  return !value.object() || any_notes.read(value, pane, problem);
}

constexpr json::Field notes_field = {"notes", json::Field::Absent::KeepsDefault, read_notes,
                                     any_notes.write};

// The order is part of the format, since a pane may also come as an array with its values by
// position: `tab_id` must stay fourth. A test names the count of 40 as well. The parameter hides
// the function of the same name, and telemetry has no writer, so it is never written out.
constexpr auto pane_fields(decltype(json::Field::read) read_telemetry) {
  return std::array{
      required<&PaneInfo::pane_id>("pane_id"),
      defaulted<&PaneInfo::terminal_id>("terminal_id"),
      required<&PaneInfo::workspace_id>("workspace_id"),
      required<&PaneInfo::tab_id>("tab_id"),
      defaulted<&PaneInfo::focused>("focused"),
      defaulted<&PaneInfo::label>("label"),
      defaulted<&PaneInfo::revision>("revision"),
      defaulted<&PaneInfo::attention_rev>("attention_rev"),
      defaulted<&PaneInfo::agent>("agent"),
      defaulted<&PaneInfo::display_agent>("display_agent"),
      defaulted<&PaneInfo::agent_status>("agent_status"),
      defaulted<&PaneInfo::agent_session>("agent_session"),
      json::Field{"telemetry", json::Field::Absent::KeepsDefault, read_telemetry, nullptr},
      defaulted<&PaneInfo::cwd>("cwd"),
      defaulted<&PaneInfo::foreground_cwd>("foreground_cwd"),
      defaulted<&PaneInfo::at_prompt>("at_prompt"),
      defaulted<&PaneInfo::host>("host"),
      defaulted<&PaneInfo::host_remote>("host_remote"),
      defaulted<&PaneInfo::remote_cwd>("remote_cwd"),
      defaulted<&PaneInfo::terminal_title>("terminal_title"),
      defaulted<&PaneInfo::terminal_title_stripped>("terminal_title_stripped"),
      defaulted<&PaneInfo::title>("title"),
      defaulted<&PaneInfo::state_labels>("state_labels"),
      defaulted<&PaneInfo::tokens>("tokens"),
      defaulted<&PaneInfo::dormant>("dormant"),
      defaulted<&PaneInfo::resume_waiting>("resume_waiting"),
      lenient<&PaneInfo::letters>("letters"),
      lenient<&PaneInfo::letters_overdue>("letters_overdue"),
      notes_field,
      defaulted<&PaneInfo::shared_codex>("shared_codex"),
      seats_field<&PaneInfo::seats, mux_proto::PaneSeat::from_value>("seats"),
      lenient<&PaneInfo::program_status>("program_status"),
      lenient<&PaneInfo::progress>("progress"),
      lenient<&PaneInfo::last_exit>("last_exit"),
      lenient<&PaneInfo::last_failed>("last_failed"),
      lenient<&PaneInfo::last_command>("last_command"),
      lenient<&PaneInfo::model>("model"),
      lenient<&PaneInfo::role>("role"),
      lenient<&PaneInfo::task>("task"),
      lenient<&PaneInfo::reports_to>("reports_to"),
  };
}

}  // namespace

// The record is static because callers get a reference to it.
const json::Record& describe(json::For<PaneInfo>) {
  static constexpr auto fields = pane_fields(read_telemetry);
  static constexpr json::Record record{"struct PaneInfo", json::Unknown::Ignored, fields};
  return record;
}

bool read_without_telemetry(const json::Value& value, PaneInfo& pane) {
  static constexpr auto fields = pane_fields(skip_telemetry);
  static constexpr json::Record record{"struct PaneInfo", json::Unknown::Ignored, fields};
  // The caller learns only whether the pane could be read, not what was wrong.
  json::Problem dropped;
  return json::read_record(record, value, &pane, dropped);
}

}  // namespace headless
