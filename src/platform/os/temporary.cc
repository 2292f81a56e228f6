/*
 * Creates files and folders under random names and leaves it to the creating call to say whether a
 * name is free. Both creators hand a lambda to one retry loop, so there is no gap between a check
 * and the creation in which another process could take the name. A folder's object owns its path
 * from then on and removes the tree when it goes.
 */
#include "platform/os/temporary.h"

#include <type_traits>

#include "platform/os/environment.h"
#include "platform/os/random.h"

namespace platform {

using base::ErrorKind;
using base::Result;

namespace {

/// Draws names until `create` makes something under one that was free.
template <class Create>
auto with_free_name(std::string_view folder, std::string_view prefix, Create create)
    -> std::invoke_result_t<Create, std::string> {
  for (int tries = 0; tries < 65'536; ++tries) {
    auto made = create(join_path(folder, std::string(prefix) + TRY(random_name(6))));
    // Only a taken name leads to another draw. Success and every other error go straight to the
    // caller.
    if (made || made.error().kind != ErrorKind::Exists) return made;
  }
  return base::fail(ErrorKind::Exists, "too many temporary files exist");
}

}  // namespace

std::string temporary_folder_path() {
  auto chosen = environment_variable("TMPDIR");
  return chosen && is_absolute(*chosen) && names_local_file(*chosen) ? *chosen : "/tmp";
}

Result<NamedFile> create_temporary_file(std::string_view folder, std::string_view prefix) {
  return with_free_name(folder, prefix, [](std::string path) -> Result<NamedFile> {
    File file = TRY(disk().open(path, Open::CreateNew));
    return NamedFile{std::move(path), std::move(file)};
  });
}

Result<TemporaryFolder> TemporaryFolder::create(std::string_view parent, std::string_view prefix) {
  return with_free_name(parent, prefix, [](std::string path) -> Result<TemporaryFolder> {
    TRY(disk().create_folder(path));
    return TemporaryFolder(std::move(path));
  });
}

TemporaryFolder::~TemporaryFolder() {
  // An empty path means that the object was moved from or told to keep its folder.
  if (!path_.empty()) (void)remove_tree(path_);
}

}  // namespace platform
