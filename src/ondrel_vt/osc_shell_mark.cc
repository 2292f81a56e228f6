/*
 * Translates the marks of shells into ShellMark values for a prompt, its input, the output or the
 * end of a command. read_prompt_mark() goes by a single letter and the dialect, and leaves command
 * lines and exit codes to helpers that walk the fields after it. read_hook_mark() goes by words
 * and needs a flag that the caller keeps from one call to the next.
 */
#include "ondrel_vt/osc_shell_mark.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "base/decimal.h"
#include "ondrel_vt/osc_text.h"

namespace ondrel_vt {
namespace {

enum Outcome : uint8_t { Succeeded = 0, Failed = 1, Unknown = 2 };

/// The fields after the letter, one by one.
auto fields_of(std::string_view text) {
  return std::views::split(text, ';') |
         std::views::transform([](auto field) { return std::string_view(field); });
}

std::optional<std::string_view> value_of(std::string_view field, std::string_view key) {
  if (!field.starts_with(key)) return std::nullopt;
  return field.substr(key.size());
}

/// `\;` becomes ";": a backslash keeps the next character from its special sense.
std::string unquoted(std::string_view text) {
  std::string plain;
  for (size_t at = 0; at < text.size(); ++at) {
    // Steps over the backslash, so that the character after it is copied as it is; a backslash at
    // the very end is dropped.
    if (text[at] == '\\' && ++at == text.size()) break;
    plain += text[at];
  }
  return plain;
}

std::optional<std::string> announced_command_line(std::string_view fields) {
  for (std::string_view field : fields_of(fields)) {
    std::optional<std::string> line;
    if (auto url = value_of(field, "cmdline_url=")) {
      line = cleaned_command_line(percent_decoded(*url));
    } else if (auto quoted = value_of(field, "cmdline=")) {
      line = cleaned_command_line(unquoted(*quoted));
    }
    // A line that cleaned_command_line() refuses doesn't end the search; a later field may still
    // give one.
    if (line) return line;
  }
  return std::nullopt;
}

ShellMark command_end(std::string_view fields) {
  ShellMark mark{.kind = MarkKind::CommandEnd, .detail = Unknown};
  std::string_view first = first_field(fields);
  if (!first.starts_with("err=")) mark.exit_code = base::decimal<int64_t>(first);
  if (mark.exit_code) mark.detail = *mark.exit_code == 0 ? Succeeded : Failed;
  for (std::string_view field : fields_of(fields)) {
    // An err field outweighs the exit code in the outcome, but the code is kept: `1;err=` is
    // Succeeded with code 1, `0;err=x` is Failed with code 0. With neither, the outcome stays
    // Unknown.
    if (auto error = value_of(field, "err=")) {
      mark.detail = error->empty() ? Succeeded : Failed;
      break;
    }
  }
  return mark;
}

/// Continuation and right-hand prompts carry a kind of their own.
bool is_main_prompt(std::string_view fields) {
  return std::ranges::all_of(fields_of(fields), [](std::string_view field) {
    // A field that isn't `k=` counts as `i`, so a prompt without a kind is a main one.
    return value_of(field, "k=").value_or("i") == "i";
  });
}

}  // namespace

std::optional<ShellMark> read_prompt_mark(PromptDialect dialect, std::string_view text) {
  std::string_view name = first_field(text);
  if (name.size() != 1) return std::nullopt;
  // Skips the letter and its ";". A text of one letter has no second character, and without the
  // limit substr() would throw.
  std::string_view fields = text.substr(std::min<size_t>(text.size(), 2));
  bool is_shell = dialect == PromptDialect::Shell;
  auto letter = static_cast<uint8_t>(name.front());
  switch (letter) {
    case 'N':
      if (!is_shell) return std::nullopt;
      [[fallthrough]];
    // The letter goes along as the detail, by which `A` and `N` can be told apart.
    case 'A': return ShellMark{MarkKind::PromptStart, letter};
    case 'I':
      if (!is_shell) return std::nullopt;
      [[fallthrough]];
    case 'B': return ShellMark{MarkKind::InputStart, letter};
    case 'P':
      if (!is_shell || !is_main_prompt(fields)) return std::nullopt;
      return ShellMark{MarkKind::PromptStart};
    case 'C': return ShellMark{MarkKind::OutputStart, 0, announced_command_line(fields)};
    case 'D': return command_end(fields);
    case 'E': {
      if (is_shell) return std::nullopt;
      auto line = cleaned_command_line(backslash_decoded(first_field(fields)));
      if (!line) return std::nullopt;
      return ShellMark{MarkKind::CommandLine, 0, std::move(line)};
    }
    default: return std::nullopt;
  }
}

std::optional<ShellMark> read_hook_mark(bool& expects_exit_code, std::string_view text) {
  std::string_view word = first_field(text);
  if (word == "StartPrompt") return ShellMark{MarkKind::PromptStart};
  if (word == "EndPrompt") return ShellMark{MarkKind::InputStart};
  if (word == "PreExec") {
    expects_exit_code = true;
    return ShellMark{MarkKind::OutputStart};
  }
  auto value = value_of(word, "ExitCode=");
  // Reading the flag also clears it, even if the number turns out malformed: after PreExec,
  // `ExitCode=2` gives a failed end, and a second one gives nothing.
  if (!value || !std::exchange(expects_exit_code, false)) return std::nullopt;
  auto code = base::decimal<int32_t>(*value);
  if (!code) return std::nullopt;
  return ShellMark{
      .kind = MarkKind::CommandEnd, .detail = *code == 0 ? Succeeded : Failed, .exit_code = *code};
}

}  // namespace ondrel_vt
