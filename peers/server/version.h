// Gateway and brain come as a pair, and both say the same version of themselves.
#pragma once
#include <string>

namespace server {

/// "0.6.0", or what peers/gateway/make_release has written into this copy of the program.
std::string version();

}  // namespace server
