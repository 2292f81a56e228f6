#include "corvel/main_window/door.h"

#include <utility>

#include "corvel/server_jobs/run_admin_request.h"
#include "corvel/terminal_view/relay.h"

namespace corvel {

using vantor::App;
using vantor::Window;

Door::Door(Context& cx, Window& window, Start start)
    : config_dir_(std::move(start.config_dir)),
      profile_(std::move(start.profile)),
      open_file_(std::move(start.open_file)),
      speech_(std::move(start.speech)) {
  auto run = [config_dir = config_dir_.value_or("")](const AdminRequest& request,
                                                     std::stop_token stop) {
    return run_admin_request(config_dir, request, std::move(stop));
  };
  auto connect = [door = cx.weak()](ServerChoice server, Window& window, App& app) {
    (void)door.update(
        app, [&](Door& self, Context& cx) { self.connect({}, std::move(server), window, cx); });
  };
  auto names_changed = [door = cx.weak()](const ConnectionNames& names, App& app) {
    (void)door.update(app, [&](Door& self, Context& cx) {
      if (!self.opened_) return;
      self.opened_->update(
          cx, [&](Corvel& terminal, Corvel::Context& cx) { terminal.set_names(names, cx); });
    });
  };
  list_ = cx.app().create_entity<ServersView>(window,
                                              ServersView::Start{.config_dir = config_dir_,
                                                                 .jobs = run,
                                                                 .connect = connect,
                                                                 .names_changed = names_changed});
  if (start.remembered) this->connect(std::move(start.remembered), {}, window, cx);
}

vantor::AnyElement Door::render(Window&, Context&) {
  if (opened_) return *opened_;
  return *list_;
}

// ---- The way into a terminal, and back ----

void Door::connect(std::optional<RememberedTerminal> remembered, ServerChoice server,
                   Window& window, Context& cx) {
  window.set_title("Подключение — ondrel Corvel");
  auto [leave, left] = base::channel<std::string>(base::unbounded);
  opened_ =
      cx.app().create_entity<Corvel>(window, Corvel::Start{.config_dir = config_dir_,
                                                           .profile = profile_,
                                                           .remembered = std::move(remembered),
                                                           .open_file = open_file_,
                                                           .speech = speech_,
                                                           .server = std::move(server),
                                                           .leave = std::move(leave)});
  auto come_back = [](Door& self, std::string notice, Window& window, Context& cx) {
    self.return_to_list(std::move(notice), window, cx);
    return true;  // there may be more to say about it
  };
  return_ = relay(std::move(left), *this, window, cx, come_back);
  cx.notify();
}

void Door::return_to_list(std::string notice, Window& window, Context& cx) {
  const bool was_open = std::exchange(opened_, {}).has_value();
  list_->update(cx, [&](ServersView& list, ServersView::Context& cx) {
    if (!was_open) return list.show_notice(std::move(notice), cx);
    list.return_to_list(std::move(notice), window, cx);
  });
  cx.notify();
}

}  // namespace corvel
