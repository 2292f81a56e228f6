// For failures that nobody can do anything about: they are written to the log
// under the name of the module that met them, and that's it.
//
//   log_error_with_module(window.update(...));      // only if it failed
#pragma once
#include <source_location>
#include <string>
#include <string_view>

#include "base/result.h"

namespace vantor {

void log_error_with_module(const base::Error& error,
                           std::source_location site = std::source_location::current());

template <class T>
void log_error_with_module(const base::Result<T>& result,
                           std::source_location site = std::source_location::current()) {
  if (!result) log_error_with_module(result.error(), site);
}

/// "vantor::app::flush" for ".../src/vantor/app/flush.cc"; empty for a file that
/// lies in no source folder.
std::string log_target_of(std::string_view file);

}  // namespace vantor
