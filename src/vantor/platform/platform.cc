/*
 * Default answers for abilities that a platform may lack: both report an error, so a platform
 * without them need not override anything.
 */
#include "vantor/platform/platform.h"

namespace vantor {

base::Result<std::vector<std::string>> Platform::screen_capture_sources() {
  return base::fail(base::ErrorKind::Other,
                    "vantor was compiled without the screen-capture feature");
}

base::Result<> Platform::register_url_scheme(std::string_view) {
  return base::fail(base::ErrorKind::Other, "register_url_scheme unimplemented");
}

}  // namespace vantor
