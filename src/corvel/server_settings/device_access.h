// What a device may do on a headless server, and what its owner is told before that changes.
#pragma once
#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "corvel/server_settings/editor.h"

namespace corvel {

/// Full access to terminals; else only viewing.
bool has_full_access(const owner::Device& device);
bool reads_files(const owner::Device& device);

/// "Corvel", or what else it is.
std::string_view client_kind(bool is_corvel);
std::array<std::string, 2> device_summary_lines(const owner::DeviceInfo& info,
                                                OwnerProtocol protocol);
/// Whether it is one of the clients that have letters and can be the owner's own computer.
bool is_desktop_client(const owner::DeviceInfo& info);

/// How many clients may open terminals, on the server's machines too.
size_t count_full_corvels(const ManagementEditor& editor);

/// Adds what the owner must know before the client gets these rights.
void append_access_warnings(const ManagementEditor& editor, std::vector<std::string>& lines,
                            bool is_corvel, bool is_full);

}  // namespace corvel
