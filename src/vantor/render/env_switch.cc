/*
 * Reads an environment variable as a yes or no; an unset one counts as off.
 */
#include "vantor/render/env_switch.h"

#include "base/utf8.h"
#include "platform/os/environment.h"

namespace vantor {

bool env_switch(const char* name) {
  std::optional<std::string> value = platform::environment_variable(name);
  return value && !value->empty() && *value != "0" && base::is_valid_utf8(*value);
}

}  // namespace vantor
