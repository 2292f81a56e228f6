// What a line of a terminal is, as far as its look tells: a prompt, a command, a part of a diff,
// what an agent does, a frame. None of them is text with formulas in it.
#pragma once
#include <string_view>

namespace corvel {

/// A shell or an agent waits for input in this line, or did.
bool is_prompt_line(std::string_view line);
/// The same for a line in a code block, where "# ", "$ " and "> " are code.
bool is_prompt_in_code(std::string_view line);
/// Code, a command, or a line that a program has made from others, as `diff` does.
bool is_command_line(std::string_view line);
/// An agent tells what it does.
bool is_agent_tool_line(std::string_view line);

// In programs that fill the screen.

/// The place where one types begins here, or the frame around it.
bool begins_input(std::string_view line);
/// A part of a frame, or text beside one.
bool is_frame_line(std::string_view line);

}  // namespace corvel
