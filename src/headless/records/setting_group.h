// Where a headless server's setting is changed. Servers of the second protocol tell it in words,
// those of the third in codes.
#pragma once
#include "headless/records/owner_state.h"

namespace headless::owner {

/// The setting with the codes that its words stand for.
SettingV3 upgrade_setting(Setting setting);

}  // namespace headless::owner
