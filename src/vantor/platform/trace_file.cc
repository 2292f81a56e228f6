/*
 * Replaces a regular file at the path with a new one and returns a function that appends lines to
 * it.
 */
#include "vantor/platform/trace_file.h"

#include <memory>

#include "platform/os/disk.h"

namespace vantor {

base::Result<WriteLine> create_trace_file(const std::string& path) {
  using namespace platform;
  auto old = disk().info(path);
  if (old && old->kind == FileKind::File) TRY(disk().remove(path));
  // Shared by all copies of the function; the last one closes it.
  auto file = std::make_shared<File>(TRY(disk().open(path, Open::CreateNew)));
  return [file](std::string_view line) { (void)write_all(*file, line); };
}

}  // namespace vantor
