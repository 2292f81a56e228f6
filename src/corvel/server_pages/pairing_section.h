// What pages tell of a server that is managed over SSH: its state, and who may connect.
#pragma once
#include "corvel/server_pages/manage_page.h"
#include "headless/records/owner_state.h"

namespace corvel {

void add_server_status_lines(ManagePage& page, const headless::owner::AdminSnapshot& server);

/// The state, and the ways to pair this client, to admit devices, and to change or revoke what
/// they may do. `is_its_pair`: the gateway that this client is paired with is the server's own.
/// The error is a text for the user; the page is then of no use.
base::Result<> add_pairing_section(ManagePage& page, const headless::profile::Entry& profile,
                                   const headless::owner::AdminSnapshot& server, bool is_its_pair);

}  // namespace corvel
