// Shows the settings of a headless server in a picture:
//
//   headless_picture settings.png [--light] [--contrast] [--scale 1.5] [--size 500x400]
//                                 [--keys "tab enter"] [docked]
//
// It begins with the overview of a server that has something on each page, and gives an invitation
// to whoever asks for one.
#include <utility>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/server_settings/testing/sample_server.h"
#include "corvel/server_settings/view/headless_view.h"
#include "vantor/paper/picture_program.h"

namespace corvel {
namespace {

base::Result<owner::ResponseV3> answer(const OwnerSession&, const owner::OwnerRequest& request,
                                       const std::stop_token&) {
  owner::ResponseV3 reply = sample_server().reply;
  auto* access = std::get_if<owner::Access>(&request.action);
  if (access && std::holds_alternative<owner::access::Public>(access->op)) {
    reply.snapshot.pairing.seconds_left = 600;
    reply.result = owner::Invitation{
        R"({"v":2,"host":"headless.test","port":7000,"token":"0123456789abcdef0123456789abcdef","fp":")" +
        reply.snapshot.server.fingerprint + R"("})"};
  }
  return reply;
}

struct Settings {
  explicit Settings(bool is_docked) : is_docked(is_docked) {}

  const bool is_docked;
  Shelf shelf;
  std::optional<vantor::Entity<HeadlessView>> view;

  vantor::AnyElement render(vantor::Window& window, vantor::EntityContext<Settings>& cx) {
    if (!view) {
      auto open = [](const std::string&, const std::stop_token&) {
        return base::Result<OpenedOwner>(sample_server());
      };
      HeadlessView::Start start{.config_dir = "/nowhere",
                                .jobs = {.open = open, .ask = answer},
                                .sheet = [shelf = shelf](const vantor::Window& window) {
                                  return sheet_context(shelf, window);
                                }};
      view = cx.app().create_entity<HeadlessView>(window, std::move(start));
      view->update(cx.app(),
                   [&](HeadlessView& self, auto& cx) { self.open_profile("profile", window, cx); });
    }
    const SheetContext sheet = sheet_context(shelf, window);
    return vantor::div()
        .size_full()
        .row()
        .justify_content(vantor::AlignContent::Center)
        .bg(sheet.material.surface())
        .px(sheet.margin)
        .child(*view);
  }
};

}  // namespace
}  // namespace corvel

int main(int count, char** arguments) {
  vantor::PaperOptions paper{.caption_state =
                                 std::make_shared<vantor::CaptionState>(vantor::HighContrast{})};
  return vantor::picture_program(
      count, arguments, paper, [](const std::vector<std::string>& texts, vantor::App& app) {
        corvel::install_appearance_and_keys(
            app, base::fail(base::ErrorKind::NotFound, "A picture keeps nothing."));
        return vantor::AnyView(app.create_entity<corvel::Settings>(!texts.empty()));
      });
}
