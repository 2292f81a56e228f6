/*
 * Builds a release with the MAKE_RELEASE script from the programs beside the running test, then
 * takes it through the same preparing and unpacking code that `headless` offers. The script must
 * finish first, because the preview key is read from the folder it was given. A step that fails
 * ends the process.
 */
#include "peers/server/testing/test_release.h"

#include <sys/utsname.h>

#include <utility>

#include "base/fatal.h"
#include "headless/release/archive.h"
#include "platform/os/child.h"
#include "platform/os/path.h"
#include "platform/os/program.h"
#include "testing/temp_folder.h"

namespace server {

TestRelease make_release(const std::string& version, const std::string& folder,
                         const std::string& change) {
  const std::string here = platform::program_path().value();
  std::string programs(*platform::parent_path(here));
  // Declared outside the `if`, so it lives until the script below is done with its path.
  testing::TempFolder changed;
  if (!change.empty()) {
    // "sh" becomes $0 and the programs' folder $1. The copies land in the working folder, so the
    // change never touches the built programs.
    auto changing = platform::start_child(
        {.program = "/bin/sh",
         .arguments = {"-ec", "cp \"$1/ondrel-gateway\" \"$1/brain\" . && " + change, "sh",
                       programs},
         .folder = changed.path(),
         .error = platform::Stream::Inherited});
    if (!changing || changing->wait() != 0) base::fatal("the programs can't be changed");
    programs = changed.path();
  }
  auto script = platform::start_child({.program = MAKE_RELEASE,
                                       .arguments = {version, folder, programs},
                                       .error = platform::Stream::Inherited});
  if (!script || script->wait() != 0) base::fatal("there is no release {}", version);

  // The release is prepared for the architecture this test runs on, such as "x86_64".
  utsname machine{};
  uname(&machine);
  const headless::OfficialReleases official;
  headless::PreviewKey key = headless::read_preview_key(folder, official).value();
  TestRelease release;
  release.signed_files =
      headless::prepare_release(machine.machine, headless::profile::Preview{key.text}, folder,
                                official, {})
          .value();
  headless::ReleasePair pair =
      headless::unpack_release_pair(release.signed_files, official, {}).value();
  release.gateway = std::move(pair.gateway);
  release.mux = std::move(pair.mux);
  return release;
}

}  // namespace server
