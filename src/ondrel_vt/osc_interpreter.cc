/*
 * Maps a command's number to a reader, which turns the payload into at most one event. The table
 * `commands` drives it all: osc_groups() answers from it before a payload is gathered, and
 * interpret_osc() looks the number up again once the command is complete. A command is read if one
 * of its groups is wanted; readers that serve several groups then check the exact one with
 * wants(). Two things outlast a command in ShadowOutput: the open notifications and the flag for
 * an exit code.
 */
#include "ondrel_vt/osc_interpreter.h"

#include <algorithm>
#include <ranges>

#include "base/ascii.h"
#include "base/base64.h"
#include "base/control_chars.h"
#include "base/trim.h"
#include "base/utf8.h"
#include "ondrel_vt/agent_status.h"
#include "ondrel_vt/osc_directory.h"
#include "ondrel_vt/osc_notification.h"
#include "ondrel_vt/osc_shell_mark.h"
#include "ondrel_vt/osc_text.h"

namespace ondrel_vt {
namespace {

using Event = std::optional<ShadowEvent>;

bool wants(const ShadowOutput& output, OscInterest group) {
  return share_group(output.interest, group);
}

// Numbers whose texts arrive as raw bytes.

Event read_title(ShadowOutput&, std::string_view payload) {
  std::string title;
  bool is_first = true;
  for (auto field : std::views::split(payload, ';')) {
    std::string_view part(field);
    // A field with broken UTF-8 is left out together with its separator and the others are joined
    // again, so `a`, a broken field and `b` become `a;b`.
    if (!base::is_valid_utf8(part)) continue;
    if (!std::exchange(is_first, false)) title += ';';
    title += part;
  }
  return Title{std::string(base::trim(title))};
}

Event read_pointer(ShadowOutput&, std::string_view payload) {
  return read_pointer_op(payload);
}

Event read_clipboard(ShadowOutput&, std::string_view payload) {
  auto fields = split_once(payload, ';');
  // "?" asks for the clipboard instead of setting it and gives no event. `c;aGk=` sets the
  // selection `c` to `hi`; with nothing before the ";" the selection is `c` too.
  if (!fields || fields->second == "?") return std::nullopt;
  auto text = base::decode_base64(fields->second);
  if (!text || !base::is_valid_utf8(*text)) return std::nullopt;
  std::string selection = fields->first.empty() ? "c" : base::repair_utf8(fields->first);
  return Clipboard{std::move(selection), *std::move(text)};
}

Event read_agent(ShadowOutput&, std::string_view payload) {
  if (payload == "?") return AgentStatusQuery{};
  return read_agent_status(payload);
}

// Numbers whose texts arrive as valid UTF-8.

Event read_osc_7(ShadowOutput&, std::string_view text) {
  return read_url_directory(text);
}

Event read_progress(std::string_view text) {
  constexpr size_t limit = 256;
  std::string shown = base::without_controls(text);
  size_t characters = 0;
  size_t end = 0;
  // Counts characters but advances in bytes, so the cut after 256 doesn't fall inside a character.
  // The text still begins with "4;".
  while (end < shown.size() && characters < limit) {
    end += base::decode_char(std::string_view(shown).substr(end)).length;
    ++characters;
  }
  shown.resize(end);
  return Progress{std::move(shown)};
}

/// Texts with a sub-command's number in front are none of ours.
bool starts_with_number(std::string_view text) {
  std::string_view first = first_field(text);
  // `2;text` counts as numbered, a bare `2` doesn't, as nothing follows it.
  return !first.empty() && first.size() < text.size() && std::ranges::all_of(first, base::is_digit);
}

Event read_osc_9(ShadowOutput& output, std::string_view text) {
  // The sub-commands come before the plain notification, and an unwanted one ends here. Without
  // that a bare `12` would go on and become a notification, since starts_with_number() doesn't
  // hold it up.
  if (first_field(text) == "12") {
    if (!wants(output, OscInterest::Marks)) return std::nullopt;
    return ShellMark{MarkKind::PromptPosition};
  }
  if (text.starts_with("9;")) {
    if (!wants(output, OscInterest::Cwd)) return std::nullopt;
    return read_windows_directory(text);
  }
  if (text.starts_with("4;")) {
    if (!wants(output, OscInterest::Progress)) return std::nullopt;
    return read_progress(text);
  }
  if (!wants(output, OscInterest::Notify)) return std::nullopt;
  if (starts_with_number(text) || base::trim(text).empty()) return std::nullopt;
  return Notification{"", std::string(text)};
}

Event read_osc_99(ShadowOutput& output, std::string_view text) {
  return read_notification_chunk(output.open_notifications, text);
}

Event read_osc_133(ShadowOutput&, std::string_view text) {
  return read_prompt_mark(PromptDialect::Shell, text);
}

Event read_osc_633(ShadowOutput& output, std::string_view text) {
  // Properties after "P;" other than Cwd give no event, as read_editor_directory() refuses them.
  if (text.starts_with("P;")) {
    if (!wants(output, OscInterest::Cwd)) return std::nullopt;
    return read_editor_directory(text);
  }
  if (!wants(output, OscInterest::Marks)) return std::nullopt;
  return read_prompt_mark(PromptDialect::Editor, text);
}

Event read_osc_697(ShadowOutput& output, std::string_view text) {
  if (text.starts_with("Dir=")) {
    if (!wants(output, OscInterest::Cwd)) return std::nullopt;
    return read_plain_directory(text.substr(4), "697;", text);
  }
  // The flag is kept whether or not anybody listens.
  Event mark = read_hook_mark(output.expects_exit_code, text);
  if (!wants(output, OscInterest::Marks)) return std::nullopt;
  return mark;
}

Event read_osc_777(ShadowOutput& output, std::string_view text) {
  constexpr std::string_view peers = "ondrel;peers;";
  constexpr std::string_view notes = "ondrel;notes;";
  // With Marks unwanted these two words match nothing further down and end as no event.
  if (wants(output, OscInterest::Marks)) {
    if (first_field(text) == "precmd") return ShellMark{MarkKind::PromptStart};
    if (first_field(text) == "preexec") return ShellMark{MarkKind::OutputStart};
  }
  // Peers and notes have to be tested before the general "ondrel;" below, which would take them
  // for a context report.
  if (text.starts_with(peers)) {
    if (!wants(output, OscInterest::Peers)) return std::nullopt;
    return PeersReport{std::string(text.substr(peers.size()))};
  }
  if (text.starts_with(notes)) {
    if (!wants(output, OscInterest::Notes)) return std::nullopt;
    return NotesReport{std::string(text.substr(notes.size()))};
  }
  if (!wants(output, OscInterest::Notify)) return std::nullopt;
  if (text.starts_with("notify;")) return read_notification(text.substr(7));
  if (text.starts_with("ondrel;")) return read_context_report(text.substr(7));
  return std::nullopt;
}

Event read_user_var(std::string_view text) {
  constexpr size_t name_limit = 64;
  constexpr size_t value_limit = 1024;
  auto pair = split_once(text, '=');
  // A name over 64 bytes makes the whole variable void, while a long value is merely cut to 1024
  // bytes. `branch=bWFpbg==` gives `branch` the value `main`.
  if (!pair || pair->first.empty() || pair->first.size() > name_limit) return std::nullopt;
  auto value = base::decode_base64(pair->second, base::Base64Padding::Optional);
  if (!value || !base::is_valid_utf8(*value)) return std::nullopt;
  return UserVar{std::string(pair->first), std::string(base::cut_utf8(*value, value_limit))};
}

Event read_osc_1337(ShadowOutput& output, std::string_view text) {
  auto pair = split_once(text, '=');
  if (!pair) return std::nullopt;
  auto [key, value] = *pair;
  if (key == "CurrentDir" && wants(output, OscInterest::Cwd)) {
    return read_plain_directory(value, "1337;", text);
  }
  if (key == "RemoteHost" && wants(output, OscInterest::Cwd)) {
    return read_remote_host(value, "1337;", text);
  }
  if (key == "RequestAttention" && wants(output, OscInterest::Notify)) {
    // Other values fall through to the end and give no event.
    if (value == "yes" || value == "once" || value == "fireworks") return Attention{};
  }
  if (key == "SetUserVar" && wants(output, OscInterest::UserVars)) return read_user_var(value);
  return std::nullopt;
}

struct OscCommand {
  unsigned number;
  OscInterest groups;
  Event (*read)(ShadowOutput& output, std::string_view payload);
  /// Invalid pieces of UTF-8 are replaced before the payload is read.
  bool repaired;
};

using Group = OscInterest;
// A number should stand here once, because the search stops at the first match. It can have four
// digits at most, as the collector ignores longer ones. A row has to name every group that its
// reader checks, or that part stays out of reach for an owner who wants nothing else.
constexpr OscCommand commands[] = {
    {0, Group::Title, read_title, false},
    {2, Group::Title, read_title, false},
    {7, Group::Cwd, read_osc_7, true},
    {9, Group::Cwd | Group::Notify | Group::Progress | Group::Marks, read_osc_9, true},
    {22, Group::Pointer, read_pointer, false},
    {52, Group::Clipboard, read_clipboard, false},
    {99, Group::Notify, read_osc_99, true},
    {133, Group::Marks, read_osc_133, true},
    {633, Group::Cwd | Group::Marks, read_osc_633, true},
    {697, Group::Cwd | Group::Marks, read_osc_697, true},
    {777, Group::Notify | Group::Marks | Group::Peers | Group::Notes, read_osc_777, true},
    {1337, Group::Cwd | Group::Notify | Group::UserVars, read_osc_1337, true},
    {7501, Group::Agent, read_agent, false},
};

const OscCommand* find_command(unsigned number) {
  auto found = std::ranges::find(commands, number, &OscCommand::number);
  return found == std::end(commands) ? nullptr : found;
}

}  // namespace

OscInterest osc_groups(unsigned number) {
  const OscCommand* command = find_command(number);
  // None shares no group with any interest, so the collector ignores unknown numbers from their
  // ";" on.
  return command ? command->groups : OscInterest::None;
}

std::optional<ShadowEvent> interpret_osc(ShadowOutput& output, unsigned number,
                                         std::string_view payload) {
  const OscCommand* command = find_command(number);
  if (!command || !share_group(command->groups, output.interest)) return std::nullopt;
  // The repaired copy is gone once this returns, so readers must put copies of the text into their
  // events and not views.
  if (command->repaired) return command->read(output, base::repair_utf8(payload));
  return command->read(output, payload);
}

}  // namespace ondrel_vt
