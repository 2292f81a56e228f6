/*
 * Translates the fields of an OSC sequence into at most two marks. The first field chooses the
 * dialect and the second says what happened; for the end of a command, an exit code or an error
 * field adds how it went. Forms that aren't known give no mark. Only the 697 dialect carries
 * something from one call to the next, in the caller's `expect_exit`.
 */
#include "parvex/shell_marks.h"

#include <algorithm>
#include <cstdint>
#include <utility>

#include "base/decimal.h"

namespace parvex {
namespace {

using Fields = std::span<const std::string_view>;

SemanticMark command_end(std::optional<bool> failed) {
  if (!failed) return SemanticMark::CommandEnd;
  return *failed ? SemanticMark::CommandEndFailed : SemanticMark::CommandEndSucceeded;
}

/// How the command ended, from what follows the "D".
SemanticMark command_end_of(Fields fields) {
  // An error field outranks the exit code wherever it stands: "0;err=x" is a failure, and "1;err="
  // a success.
  auto error = std::ranges::find_if(fields, [](auto field) { return field.starts_with("err="); });
  if (error != fields.end()) return command_end(*error != "err=");
  // A code that is no number counts like a missing one: the command ended, but how stays open.
  auto code = fields.empty() ? std::nullopt : base::decimal<int64_t>(fields[0]);
  return command_end(code ? std::optional(*code != 0) : std::nullopt);
}

/// The letters that 133 and 633 share, and those of 133 alone.
std::optional<SemanticMark> letter_mark(std::string_view dialect, Fields fields) {
  // Compared as a whole field, so "AB" is no "A".
  std::string_view letter = fields[0];
  if (letter == "A") return SemanticMark::PromptStart;
  if (letter == "B") return SemanticMark::InputStart;
  if (letter == "C") return SemanticMark::OutputStart;
  if (letter == "D") return command_end_of(fields.subspan(1));
  if (dialect != "133") return {};
  if (letter == "I") return SemanticMark::InputStart;
  if (letter == "N") return SemanticMark::PromptStart;
  if (letter == "P") {
    // A prompt of another kind goes on with the one above it.
    bool is_first = std::ranges::all_of(
        fields.subspan(1), [](auto field) { return !field.starts_with("k=") || field == "k=i"; });
    // Without a "k=" field it is a first prompt too.
    if (is_first) return SemanticMark::PromptStart;
  }
  return {};
}

std::optional<SemanticMark> command_mark(std::string_view text, bool& expect_exit) {
  if (text == "StartPrompt") return SemanticMark::PromptStart;
  if (text == "EndPrompt") return SemanticMark::InputStart;
  if (text == "PreExec") {
    expect_exit = true;
    return SemanticMark::OutputStart;
  }
  constexpr std::string_view exit_code = "ExitCode=";
  if (text.starts_with(exit_code)) {
    // Taken back before the number is read, so an unreadable code uses up the announcement: after
    // "PreExec" and "ExitCode=x", an "ExitCode=0" gives nothing.
    bool expected = std::exchange(expect_exit, false);
    auto code = base::decimal<int32_t>(text.substr(exit_code.size()));
    if (expected && code) return command_end(*code != 0);
  }
  return {};
}

}  // namespace

ShellMarks recognise_shell_mark(Fields fields, bool& expect_exit) {
  if (fields.size() < 2) return {};
  std::string_view dialect = fields[0];
  std::string_view text = fields[1];
  // At least two fields are there, so letter_mark finds its letter.
  if (dialect == "133" || dialect == "633") return {letter_mark(dialect, fields.subspan(1)), {}};
  if (dialect == "697") return {command_mark(text, expect_exit), {}};
  if (dialect == "777" && text == "precmd") return {SemanticMark::PromptStart, {}};
  if (dialect == "777" && text == "preexec") return {SemanticMark::OutputStart, {}};
  if (dialect == "1337" && text == "SetMark" && fields.size() == 2) return {SemanticMark::Mark, {}};
  if (dialect == "9" && text == "12") return {SemanticMark::PromptStart, SemanticMark::InputStart};
  return {};
}

std::string_view to_string(SemanticMark mark) {
  // Without a default, compilers can warn here when a mark is added.
  switch (mark) {
    case SemanticMark::PromptStart: return "PromptStart";
    case SemanticMark::InputStart: return "InputStart";
    case SemanticMark::OutputStart: return "OutputStart";
    case SemanticMark::CommandEnd: return "CommandEnd(None)";
    case SemanticMark::CommandEndSucceeded: return "CommandEnd(Some(false))";
    case SemanticMark::CommandEndFailed: return "CommandEnd(Some(true))";
    case SemanticMark::Mark: return "Mark";
  }
  return "";
}

}  // namespace parvex
