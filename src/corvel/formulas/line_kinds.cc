#include "corvel/formulas/line_kinds.h"

#include <algorithm>
#include <initializer_list>

#include "base/trim.h"
#include "base/utf8.h"

namespace corvel {
namespace {

using Words = std::initializer_list<std::string_view>;

std::string_view without_indent(std::string_view line) {
  std::string_view text = base::trim(line);
  return text.empty() ? text : line.substr(static_cast<size_t>(text.data() - line.data()));
}

/// Up to the first white space of any kind.
std::string_view first_word(std::string_view text) {
  size_t end = 0;
  while (end < text.size()) {
    base::DecodedChar next = base::decode_char(text.substr(end));
    if (base::is_white_space(next.code)) break;
    end += next.length;
  }
  return text.substr(0, end);
}

bool is_one_of(std::string_view word, Words words) {
  return std::ranges::find(words, word) != words.end();
}

bool begins_with_one_of(std::string_view text, Words starts) {
  return std::ranges::any_of(starts,
                             [&](std::string_view start) { return text.starts_with(start); });
}

/// "me@host:~$ ls", "[me@host src]# ls", "me@host ~/src (main)> ls" and "C:\> dir".
bool begins_with_prompt(std::string_view text) {
  const size_t end = std::min(text.find_first_of("$#>"), text.size());
  const std::string_view place = text.substr(0, end);
  const bool is_place = place.find('@', 1) < place.find(' ') || place.find(":\\") == 1;
  return is_place && !place.ends_with(' ') && std::ranges::count(place, ' ') < 4 &&
         end < text.size() && first_word(text.substr(end + 1)).empty();
}

}  // namespace

bool is_prompt_in_code(std::string_view line) {
  std::string_view text = without_indent(line);
  return begins_with_one_of(text, {"PS ", "╭─", "╰─", "❯ ", "› ", "▶ ", "❱ ", "➜ "}) ||
         begins_with_prompt(text);
}

bool is_prompt_line(std::string_view line) {
  return begins_with_one_of(without_indent(line), {"$ ", "> ", "# "}) || is_prompt_in_code(line);
}

bool is_command_line(std::string_view line) {
  std::string_view text = without_indent(line);
  std::string_view word = first_word(text);
  // "NAME= value". A derivation may have lines like "$$= x$$" and "\[= x\]".
  const bool sets_variable =
      word.ends_with('=') && !word.starts_with("$$") && !word.starts_with('\\');
  // Sources that differ may look the same once they are typeset.
  const bool is_changed_line = word == "<" || (word.size() > 1 && word != "->" &&
                                               (word.front() == '-' || word.front() == '+'));
  // "Crash on start \(Windows\) [\#12](https://...)": lists of changes that are made from issues
  // have a backslash before each sign that means something to Markdown.
  const bool is_escaped = text.contains("[\\#");
  return is_one_of(word, {"rg", "sh", "sed", "awk", "cat", "var", "PS>", "echo", "grep", "perl",
                          "bash", "sudo", "const", "printf", "export", "python", "python3",
                          "Write-Host", "Write-Output"}) ||
         sets_variable || is_changed_line || is_escaped || text.contains(" = /") ||
         text.starts_with("//") || text.starts_with("#!");
}

bool is_agent_tool_line(std::string_view line) {
  std::string_view text = without_indent(line);
  constexpr std::string_view mark = "✓ ";  // all three have as many bytes
  if (begins_with_one_of(text, {mark, "✗ ", "✘ "}) &&
      is_one_of(first_word(base::trim(text.substr(mark.size()))),
                {"gh",        "git",       "read",      "edit",       "grep",      "find",
                 "bash",      "todo",      "task",      "write",      "symbol",    "inject",
                 "outline",   "ssh_run",   "ssh_put",   "ssh_get",    "job_stop",  "mcp_call",
                 "web_fetch", "job_start", "mcp_tools", "web_search", "job_output"}))
    return true;
  return begins_with_one_of(
      text, {"◆", "◇", "■", "□", "▰", "▱", "ERROR ", "== ", "job_output ", "working ·"});
}

bool begins_input(std::string_view line) {
  return begins_with_one_of(without_indent(line), {"›", "─", "┌", "╭", "❯"});
}

bool is_frame_line(std::string_view line) {
  return begins_with_one_of(without_indent(line),
                            {"❮", "❯", "─", "│", "┃", "┊", "┌", "└", "╭", "╰", "▌", "▶"});
}

}  // namespace corvel
