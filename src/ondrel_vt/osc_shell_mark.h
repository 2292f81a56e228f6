// The marks by which shells say where a prompt, a command line and its output begin.
#pragma once
#include <optional>
#include <string_view>

#include "ondrel_vt/shadow_event.h"

namespace ondrel_vt {

enum class PromptDialect { Shell /* OSC 133 */, Editor /* OSC 633 */ };

/// A letter and its fields: "A", "C;cmdline=ls", "D;0".
std::optional<ShellMark> read_prompt_mark(PromptDialect dialect, std::string_view text);
/// The words of OSC 697. An exit code counts only after a command was announced.
std::optional<ShellMark> read_hook_mark(bool& expects_exit_code, std::string_view text);

}  // namespace ondrel_vt
