// The pages of a server that is managed over SSH and need nothing of it: that it is saved now, how
// it is reached, and forgetting it.
#pragma once
#include "corvel/server_pages/manage_page.h"

namespace corvel {

ManagePage profile_saved_page(const headless::profile::Entry& profile);
ManagePage profile_details_page(const headless::profile::Entry& profile);
/// The error is a text for the user.
base::Result<ManagePage> forget_confirmation_page(const headless::profile::Entry& profile);

}  // namespace corvel
