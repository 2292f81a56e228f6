// Code that a program loads when it first needs it, so that its start doesn't wait for it.
#pragma once
#include "base/result.h"

namespace platform {

/// A function of a module that lies beside the running program. The module stays loaded.
base::Result<void*> load_function(const char* module, const char* function);

}  // namespace platform
