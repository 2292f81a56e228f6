// Opens the gallery. Without a screen to show it on, "gallery --print" writes down what
// each page looks like.
#include <fmt/format.h>

#include <string_view>

#include "platform/os/process_setup.h"
#include "vantor/app/application.h"
#include "vantor/desktop/windows_platform.h"
#include "vantor/elements/fake/shown_view.h"
#include "vantor/gallery/gallery.h"

namespace vantor::gallery {
namespace {

void run() {
  auto platform = create_windows_platform();
  if (!platform) return;  // the user has read why
  Application(*platform).run([](App& app) {
    register_actions(app);
    auto window =
        open_window(app, {.titlebar = TitlebarOptions{.title = "Gallery"}},
                    [](Window& window, App& app) { return app.create_entity<Gallery>(window); });
    if (window) return;
    fmt::print(stderr, "gallery: {}\n", window.error().text);
    app.request_quit();
  });
}

void print() {
  ShownView<Gallery> shown;
  register_actions(*shown.app);
  shown.system->resize({900, 600});
  for (size_t page = 0; page < Gallery::pages().size(); ++page) {
    shown.update([&](Gallery& self, auto& cx) { self.show_page(page, cx); });
    fmt::print("==== {} ====\n{}\n", Gallery::pages()[page], shown.seen());
  }
}

}  // namespace
}  // namespace vantor::gallery

int main(int argc, char** argv) {
  platform::set_up_process();
  bool prints = argc > 1 && argv[1] == std::string_view("--print");
  prints ? vantor::gallery::print() : vantor::gallery::run();
}
