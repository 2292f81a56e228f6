#include "corvel/launch/run_client.h"

#include <cstdio>
#include <cstdlib>
#include <memory>
#include <utility>

#include "platform/os/process_setup.h"
#include "vantor/app/application.h"
#include "vantor/desktop/windows_platform.h"
#include "vantor/platform/frame_pacing.h"
#include "vantor/platform/stand_present.h"

namespace corvel {

int run_client(LaunchOptions options) {
  platform::outlive_terminal();
  vantor::set_frame_rate_cap(100);
  vantor::init_stand_present();
  StartState state = read_start_state();
  auto platform = vantor::create_windows_platform();
  if (!platform) return 1;  // the user has read why
  std::weak_ptr<ProfileState> profile = state.profile;
  vantor::Application(*std::move(platform)).run([&](vantor::App& app) {
    launch_client(app, std::move(state), std::move(options));
  });
  if (auto kept = profile.lock()) kept->writer.wait();
  return 0;
}

void end_program(int exit_code) {
  std::fflush(nullptr);
  std::_Exit(exit_code);
}

}  // namespace corvel
