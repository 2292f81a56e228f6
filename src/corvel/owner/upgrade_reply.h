// Answers of older servers in the form of the newest version. What those don't tell is filled in.
#pragma once
#include "headless/records/owner_state.h"

namespace corvel {

headless::owner::ResponseV3 upgrade_owner2_reply(headless::owner::Response reply);
headless::owner::ResponseV3 upgrade_owner1_reply(headless::owner::ResponseV1 reply);

}  // namespace corvel
