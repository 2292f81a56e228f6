#include "corvel/main_window/door.h"

#include <utility>

#include "corvel/server_jobs/make_headless_jobs.h"
#include "corvel/terminal_view/relay.h"

namespace corvel {

using vantor::App;
using vantor::Window;

Door::Door(Context& cx, Window& window, Start start)
    : config_dir_(std::move(start.config_dir)),
      profile_(std::move(start.profile)),
      open_file_(std::move(start.open_file)),
      speech_(std::move(start.speech)),
      headless_(headless_jobs(config_dir_.value_or(""), managed_server_work())) {
  auto connect = [door = cx.weak()](ServerChoice server, Window& window, App& app) {
    (void)door.update(app, [&](Door& self, Context& cx) {
      self.open_terminal({.server = std::move(server)}, window, cx);
    });
  };
  auto names_changed = [door = cx.weak()](const ConnectionNames& names, App& app) {
    (void)door.update(app, [&](Door& self, Context& cx) {
      if (!self.opened_) return;
      auto tell = [&](Corvel& terminal, Corvel::Context& cx) { terminal.set_names(names, cx); };
      self.opened_->current().update(cx, tell);
      if (const auto& waits = self.opened_->parked()) waits->update(cx, tell);
    });
  };
  list_ = cx.app().create_entity<ServersView>(window,
                                              ServersView::Start{.config_dir = config_dir_,
                                                                 .jobs = headless_.pages,
                                                                 .headless = headless_,
                                                                 .connect = connect,
                                                                 .names_changed = names_changed});
  if (start.remembered) open_terminal({.remembered = std::move(start.remembered)}, window, cx);
}

vantor::AnyElement Door::render(Window&, Context&) {
  if (opened_) return opened_->current();
  return *list_;
}

// ---- The way into a terminal, and back ----

void Door::open_terminal(Corvel::Start start, Window& window, Context& cx) {
  window.set_title("Подключение — ondrel Corvel");
  auto [leave, left] = base::channel<std::string>(base::unbounded);
  auto [steps, next_steps] = base::channel<ViewStep>(base::unbounded);
  start.config_dir = config_dir_;
  start.profile = profile_;
  start.open_file = open_file_;
  start.speech = speech_;
  start.headless = headless_;
  start.leave = std::move(leave);
  start.steps = std::move(steps);
  auto view = cx.app().create_entity<Corvel>(window, std::move(start));
  opened_ ? (void)opened_->open_place(view) : (void)opened_.emplace(view);

  // Both of these end with their view. A view that was left may still have something to say in the
  // list.
  auto come_back = [view = view.downgrade()](Door& self, std::string notice, Window& window,
                                             Context& cx) {
    if (!self.opened_ || self.opened_->current() == view.upgrade())
      self.return_to_list(std::move(notice), window, cx);
    return true;
  };
  relay(std::move(left), *this, window, cx, come_back).detach();
  auto go_on = [view = view.downgrade()](Door& self, ViewStep step, Window& window, Context& cx) {
    if (auto from = view.upgrade()) self.take(std::move(step), *from, window, cx);
    return true;
  };
  relay(std::move(next_steps), *this, window, cx, go_on).detach();
  cx.notify();
}

void Door::take(ViewStep step, const vantor::Entity<Corvel>& from, Window& window, Context& cx) {
  if (!opened_) return;
  if (auto* visit = std::get_if<MachineVisit>(&step.what)) {
    if (opened_->current() == from) open_terminal({.visit = std::move(*visit)}, window, cx);
  } else if (auto* back = std::get_if<ViewStep::GoBack>(&step.what)) {
    if (!opened_->go_back(from)) return;
    opened_->current().update(cx, [&](Corvel& terminal, Corvel::Context& cx) {
      terminal.come_back(std::move(back->notice), window, cx);
    });
  } else if (auto* other = std::get_if<ViewStep::OpenServer>(&step.what)) {
    opened_.reset();
    open_terminal({.server = std::move(other->server)}, window, cx);
  } else {
    (void)opened_->stay(from);
  }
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
