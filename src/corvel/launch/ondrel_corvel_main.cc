// ondrel-corvel                          opens the client
// ondrel-corvel --version                says which one it is
// ondrel-corvel --private-local-corvel   serves the client's own local helper protocol
//
// Whatever else is given is ignored.
#include <cstdio>
#include <string_view>

#include "corvel/enroll/private_helper.h"
#include "corvel/launch/run_client.h"
#include "corvel/profile/config_dir.h"
#include "headless/release/client_version.h"
#include "platform/os/environment.h"
#include "platform/os/process_setup.h"

namespace {

/// The test stand looks at the window from outside, and has two variables set.
bool is_on_test_stand() {
  return platform::environment_variable("ONDREL_CORVEL_STAND_PROOF") &&
         platform::environment_variable("ONDREL_CORVEL_STAND_TOKEN");
}

/// It talks to a program, which reads its answer and nothing else.
int run_private_helper() {
  base::Result<std::string> config_dir = corvel::resolve_config_dir();
  return config_dir && corvel::run_private_local_helper(*config_dir) ? 0 : 1;
}

}  // namespace

int main(int count, char** arguments) {
  platform::set_up_process();
  std::string_view mode = count > 1 ? arguments[1] : "";
  if (mode == "--version") {
    std::printf("ondrel-corvel %s\n", headless::client_version);
    return 0;
  }
  bool is_helper = mode == "--private-local-corvel";
  if (is_helper && count > 2) return 1;
  corvel::end_program(is_helper ? run_private_helper()
                                : corvel::run_client({.in_front = !is_on_test_stand()}));
}
