// Switches in the environment, for diagnosis.
#pragma once

namespace vantor {

/// Set to a valid text that is neither empty nor "0".
bool env_switch(const char* name);

}  // namespace vantor
