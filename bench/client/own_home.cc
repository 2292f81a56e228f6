/*
 * Sets up a temporary home and starts the programs under test in it. The constructor overwrites
 * environment variables of its own process, and children started afterwards inherit them, which is
 * how client, brain and terminals come to share one home and one instance name. Scripts go into
 * the same folder, made executable for their owner, and can serve as the shell that a brain is
 * given.
 */
#include "bench/client/own_home.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <chrono>
#include <cstdlib>
#include <fstream>
#include <thread>
#include <utility>

#include "base/fatal.h"
#include "bench/measuring.h"
#include "platform/os/program.h"

namespace bench {

OwnHome::OwnHome(std::string_view name)
    : folder_(must(platform::TemporaryFolder::create(platform::temporary_folder_path(), name))) {
  const std::string config = path() + "/config";
  for (const auto& [variable, value] : {std::pair("HOME", path()),
                                        {"USERPROFILE", path()},
                                        {"XDG_RUNTIME_DIR", path()},
                                        {"XDG_CONFIG_HOME", config},
                                        {"APPDATA", config},
                                        {"ONDREL_CORVEL_CONFIG", config_dir()},
                                        {"ONDREL_MUX_INSTANCE", std::string("bench")}})
    setenv(variable, value.c_str(), 1);
}

std::string OwnHome::write_script(std::string_view name, std::string_view commands) const {
  const std::string script = path() + "/" + std::string(name);
  std::ofstream(script) << "#!/bin/sh\n" << commands << "\n";
  chmod(script.c_str(), 0700);
  return script;
}

std::string OwnHome::write_inside() const {
  return write_script(
      "inside", fmt::format("exec '{}' --inside '{}'", must(platform::program_path()), path()));
}

platform::Child OwnHome::start(std::string_view program, platform::Command command) {
  const std::string own = must(platform::program_path());
  // Programs are looked for beside the running one: from /b/dictation, "brain" becomes /b/brain.
  command.program = own.substr(0, own.rfind('/') + 1).append(program);
  return must(platform::start_child(command));
}

platform::Child OwnHome::start_brain(const std::string& shell) {
  platform::Child brain = start("brain", {.environment = {{"SHELL", shell}}});
  // Tries until `first_terminal` exits with 0, with 500 pauses of 20 ms, so at least 10 s, before
  // giving up.
  for (int tries = 0; must(start("first_terminal").wait()) != 0; ++tries) {
    if (tries == 500) base::fatal("the brain doesn't answer");
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
  return brain;
}

}  // namespace bench
