// What shells say about prompts and commands, in the several dialects of OSC sequences.
#pragma once
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "parvex/handler.h"

namespace parvex {

/// One form says two things at once.
struct ShellMarks {
  std::optional<SemanticMark> first;
  std::optional<SemanticMark> second;
};

/// `fields` are those of the OSC sequence. `expect_exit` is kept from call to call: one
/// dialect's exit code only counts after it announced a command.
ShellMarks recognise_shell_mark(std::span<const std::string_view> fields, bool& expect_exit);

/// For the log: "PromptStart", "CommandEnd(Some(true))".
std::string_view to_string(SemanticMark mark);

}  // namespace parvex
