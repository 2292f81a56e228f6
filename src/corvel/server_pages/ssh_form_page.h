// The page on which the user says how a server is reached that this client doesn't know yet.
#pragma once
#include "corvel/server_pages/manage_page.h"

namespace corvel {

ManagePage ssh_form_page();

}  // namespace corvel
