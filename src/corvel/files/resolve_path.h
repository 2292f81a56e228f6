// From the path that a terminal shows to the file that it names on the terminal's machine.
#pragma once
#include <string_view>

#include "corvel/files/fs_request.h"

namespace corvel {

/// The brain's answer to "fs.stat" for the file that `path` names in a shell that works in `cwd`.
/// The folders on the way are confirmed with the same question, so that a deep path takes no
/// longer than a short one. The error is for the user.
FsReply resolve_origin_path(std::string_view cwd, std::string_view path, FileQuestions& brain);

}  // namespace corvel
