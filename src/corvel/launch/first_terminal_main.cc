// first_terminal [INSTANCE]
//
// Prepares the client's next start: it opens the terminal that was left, or one of the local brain,
// which must run.
#include <fmt/format.h>

#include <cstdio>

#include "corvel/launch/first_terminal.h"
#include "corvel/profile/config_dir.h"
#include "corvel/profile/profile_file.h"
#include "platform/os/process_setup.h"

static base::Result<> prepare(const std::string& instance) {
  std::string config_dir = TRY(corvel::resolve_config_dir());
  TRY(corvel::create_profile_folder(config_dir));
  TRY(corvel::open_first_terminal(config_dir, instance));
  return {};
}

int main(int count, char** arguments) {
  platform::set_up_process();
  base::Result<> prepared = prepare(count > 1 ? arguments[1] : "");
  if (prepared) return 0;
  fmt::print(stderr, "first_terminal: {}\n", prepared.error().text);
  return 1;
}
