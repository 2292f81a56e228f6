// The machines of a headless server, and what it finds there, as pages tell them. The texts are as
// the server sent them: `sanitize_display_text` is for whoever shows them.
#pragma once
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "headless/records/owner_machines.h"

namespace corvel {

/// "Build · deck@example.org:22 · mux main"
std::string machine_ssh_target_text(const headless::owner::Target& target);
/// The name of a place, which may be the server itself or a machine that is gone.
std::string machine_display_name(std::span<const headless::owner::Machine> machines,
                                 std::string_view place);
/// The key by which the server logs in there.
std::string machine_identity_line(const headless::owner::Target& target);
std::vector<std::string> machine_lines(const headless::owner::Machine& machine);
std::vector<std::string> inspection_lines(const headless::owner::Inspection& inspection);

/// "вкл.", "выкл."
std::string_view on_off_text(bool is_on);

}  // namespace corvel
