// A file that a trace writes its lines to, each at once.
#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "base/result.h"

namespace vantor {

/// Errors while writing are dropped: a trace must not disturb what it watches.
using WriteLine = std::function<void(std::string_view)>;

/// An existing file is emptied.
base::Result<WriteLine> create_trace_file(const std::string& path);

}  // namespace vantor
