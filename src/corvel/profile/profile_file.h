// Opening, reading and locking the files of the configuration folder.
//
// State files, which decide what the client connects to at its start, are opened
// through one check: a plain file that its owner may write, with one name, and
// reached through no link. Anything else is refused as unsafe. Settings that only
// change how things look are read like any file.
#pragma once
#include <chrono>
#include <optional>
#include <string>
#include <string_view>

#include "platform/os/clock.h"
#include "platform/os/disk.h"

namespace corvel {

/// "Небезопасный файл профиля Corvel"
base::Error unsafe_file();

enum class IfMissing { Fail, Create };

/// Opens a state file, to read it, or with `Create` to write it too.
base::Result<platform::File> open_profile_file(std::string_view path, IfMissing missing);
/// The same for reading; none when there is no file.
base::Result<std::optional<platform::File>> probe_profile_file(std::string_view path);

/// Makes the folder where it is missing; refuses a link in its place.
base::Result<> create_profile_folder(std::string_view path);

/// The text of a file that needs no such check, but is no link and no folder;
/// none when there is no file.
base::Result<std::optional<std::string>> read_plain_file(const std::string& path);

/// A whole small file. What is too large for any of ours is refused, not read.
base::Result<std::string> read_small(const platform::File& file);

// A lock lasts as long as its file is open. Both wait a moment for another
// holder and then give up with "would block".

/// For state files: checked like them, waits up to 200 ms.
base::Result<platform::File> open_lock_file(
    std::string_view path, const platform::Clock& clock = platform::system_clock());
/// For a change of a settings file. A user who waits meanwhile has little patience.
base::Result<platform::File> lock_settings(
    std::string_view path, const platform::Clock& clock = platform::system_clock(),
    std::chrono::milliseconds patience = std::chrono::milliseconds(75));

}  // namespace corvel
