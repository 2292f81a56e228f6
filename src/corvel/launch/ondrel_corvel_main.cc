// ondrel-corvel                          opens the client
// ondrel-corvel --version                says which one it is
// ondrel-corvel --private-local-corvel   serves the client's own local helper protocol
//
// Whatever else is given is ignored.
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string_view>

#include "corvel/enroll/private_helper.h"
#include "corvel/launch/launch_client.h"
#include "corvel/profile/config_dir.h"
#include "platform/os/environment.h"
#include "platform/os/process_setup.h"
#include "vantor/app/application.h"
#include "vantor/desktop/windows_platform.h"
#include "vantor/platform/frame_pacing.h"
#include "vantor/platform/stand_present.h"

namespace {

/// The test stand looks at the window from outside, and has two variables set.
bool is_on_test_stand() {
  return platform::environment_variable("ONDREL_CORVEL_STAND_PROOF") &&
         platform::environment_variable("ONDREL_CORVEL_STAND_TOKEN");
}

int run_client() {
  vantor::set_frame_rate_cap(100);
  vantor::init_stand_present();
  corvel::StartState state = corvel::read_start_state();
  auto platform = vantor::create_windows_platform();
  if (!platform) return 1;  // the user has read why
  std::shared_ptr<corvel::ProfileState> profile = state.profile;
  vantor::Application(*std::move(platform)).run([&](vantor::App& app) {
    corvel::launch_client(app, std::move(state), {.in_front = !is_on_test_stand()});
  });
  if (profile) profile->writer.wait();
  return 0;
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
    std::puts("ondrel-corvel 0.5.57");
    return 0;
  }
  bool is_helper = mode == "--private-local-corvel";
  if (is_helper && count > 2) return 1;
  int code = is_helper ? run_private_helper() : run_client();
  // Workers may still run. They must not meet what the end of a program destroys.
  std::fflush(nullptr);
  std::_Exit(code);
}
