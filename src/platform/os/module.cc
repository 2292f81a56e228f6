/*
 * Loads a module from the running program's own folder, never from the library search path, and
 * reports a failed load and a missing function alike, with the loader's text.
 */
#include "platform/os/module.h"

#include <dlfcn.h>

#include <filesystem>

#include "platform/os/program.h"

namespace platform {

base::Result<void*> load_function(const char* module, const char* function) {
  const std::filesystem::path path =
      std::filesystem::path(TRY(program_path())).replace_filename(module);
  void* file = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
  void* found = file ? dlsym(file, function) : nullptr;
  if (!found) return base::fail(base::ErrorKind::NotFound, dlerror());
  return found;
}

}  // namespace platform
