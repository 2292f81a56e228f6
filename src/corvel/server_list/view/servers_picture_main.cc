// Shows the servers window in a picture:
//
//   servers_picture servers.png [--light] [--contrast] [--scale 1.5] [--size 500x400]
//                               [--keys "down f2"] [FOLDER]
//
// FOLDER is a configuration folder. Without one the list isn't available.
#include <optional>
#include <string>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/server_list/view/servers_view.h"
#include "vantor/paper/picture_program.h"

namespace corvel {
namespace {

struct Servers {
  explicit Servers(std::optional<std::string> folder) : folder(std::move(folder)) {}

  std::optional<std::string> folder;
  std::optional<vantor::Entity<ServersView>> view;

  vantor::AnyElement render(vantor::Window& window, vantor::EntityContext<Servers>& cx) {
    if (!view) {
      ServersView::Start start{.config_dir = folder, .jobs = {}, .connect = {}};
      view = cx.app().create_entity<ServersView>(window, std::move(start));
    }
    return *view;
  }
};

}  // namespace
}  // namespace corvel

int main(int count, char** arguments) {
  vantor::PaperOptions paper{.caption_state =
                                 std::make_shared<vantor::CaptionState>(vantor::HighContrast{})};
  return vantor::picture_program(
      count, arguments, paper, [](const std::vector<std::string>& texts, vantor::App& app) {
        std::optional<std::string> folder;
        if (!texts.empty()) folder = texts[0];
        corvel::install_appearance_and_keys(
            app, base::fail(base::ErrorKind::NotFound, "A picture keeps nothing."));
        return vantor::AnyView(app.create_entity<corvel::Servers>(std::move(folder)));
      });
}
