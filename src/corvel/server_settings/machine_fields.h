// How the server reaches a machine, field by field. Errors are texts for the user.
#pragma once
#include <array>
#include <string>
#include <string_view>

#include "base/result.h"
#include "corvel/server_settings/editor_page.h"

namespace corvel {

inline constexpr std::array machine_fields = {MachineField::Name,     MachineField::Host,
                                              MachineField::User,     MachineField::Port,
                                              MachineField::Instance, MachineField::Identity};

std::string_view machine_field_label(MachineField field);
std::string machine_field_text(MachineField field, const owner::Target& target);
/// Changes nothing when the text is refused.
base::Result<> set_machine_field(MachineField field, owner::Target& target, std::string_view text);

base::Result<std::string> validate_machine_name(std::string_view text);
/// A host's name, or an address without brackets. The server connects to it, and takes other names
/// than the `ssh` of this machine (corvel/ssh/target.h).
base::Result<std::string> validate_host(std::string_view text);

}  // namespace corvel
