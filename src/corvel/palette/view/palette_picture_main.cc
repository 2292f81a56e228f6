// Shows the palette in a picture:
//
//   palette_picture palette.png [--light] [--contrast] [--scale 1.5] [STATE]... [WIDTHxHEIGHT]
//
// States: expanded, names, paused, error, filter=TEXT, servers, flat, empty, machines,
// machine-list, appearance, dictation, menu, new, rename, close, cancelled.
#include <fmt/format.h>

#include <charconv>

#include "corvel/palette/testing/sample_session.h"
#include "corvel/palette/view/palette_view.h"
#include "vantor/paper/picture_program.h"

namespace corvel {
namespace {

constexpr SlotId here{1};
constexpr SlotId there{2};
// `answer_close` repeats the name of the first space, so the two have to change together.
constexpr char sessions[] =
    "Проект[Сборка: make vim! | Логи: journalctl~ tail] Игры[: bash] Сервер[web: nginx | db: psql "
    "очень-длинное-название-панели-которое-никуда-не-помещается-целиком]";

PaneKey pane(std::string id) {
  return {"local", "brain", std::move(id)};
}

// The palette in the picture. It starts with one server, a favourite and an active pane, and the
// states are then put on top in the order in which they are given. One that shows servers again
// replaces those shown before it.
struct Shown {
  std::shared_ptr<Palette> palette = std::make_shared<Palette>();
  PaletteViewMemory memory;

  explicit Shown(const std::vector<std::string>& states) {
    palette->set_source({here});
    palette->load_session_settings(SessionSettings{.favorites = {pane("p6")}});
    show({.session = sample_session(sessions)}, pane("p1"));
    for (const std::string& state : states) put_into(state);
  }

  // Fills in what the states have in common, so that each names only what differs. The target
  // becomes "local" only where none is given: "machines" brings its own.
  void show(ConnectedServer server, std::optional<PaneKey> active, std::string_view note = "") {
    server.slot = here;
    server.label = "Локально";
    if (server.target.empty()) server.target = "local";
    palette->show_servers({std::move(server)}, {here, std::move(active)}, note);
  }
  // Does what a user would: brings the focus to the control and activates it. If the focus isn't
  // there at once, it moves on by up to three steps, a limit that ends the loop for a control that
  // can't be reached. The effect is dropped, as no window is there to carry it out.
  void press(const Control& control) {
    palette->act({PaletteAction::Focus{control}});
    for (int i = 0; i < 3 && !palette->has_focus(control); ++i) palette->move_focus(false, {});
    if (auto action = palette->activate_focused()) palette->act(*std::move(action));
  }
  // Plays the server's part in closing a space: it makes a plan from the first space of the
  // session and hands it over as the answer. A session must be shown and an operation pending,
  // since both are used unchecked.
  void answer_close() {
    const ProjectedSession& session = *palette->sessions().session();
    ClosePlan plan{.target = {"brain", "s1", {}}, .space_label = "Проект", .removes_space = true};
    // The plan lists every tab and pane of that space with the ids and titles of the session, so
    // that it fits what the list shows.
    for (const TabNode& tab : session.spaces[0].tabs) {
      plan.tabs.push_back({tab.id, tab.label, {}});
      for (const PaneNode& pane : tab.panes)
        plan.tabs.back().panes.push_back(
            {pane.row.pane_id, pane.row.title, pane.state, pane.hidden});
    }
    // The source and the stamp come from the pending request itself, which ties the answer to it.
    const auto& asked = palette->request().pending<PaletteRequest::Operation>()->request;
    const Source source = asked.source;
    palette->apply(source, {ManageOutcome::Planned{std::move(plan)}}, asked.stamp);
  }

  // Brings the palette into one state, mostly by the controls a user would press. A name that
  // isn't known changes nothing.
  void put_into(const std::string& state) {
    if (state == "expanded") {
      press(Button::ExpandAll);
    } else if (state == "names") {
      press(Button::ExpandAll);
      palette->act({PaletteAction::ToggleNames{pane("p2")}});
    } else if (state == "paused") {
      // The same session as at the start, shown again with one space and one tab paused.
      show({.session = sample_session(sessions), .paused = {.spaces = {"s2"}, .tabs = {"t1"}}},
           pane("p1"));
      palette->paused_tabs = 2;
    } else if (state == "error") {
      palette->show_list_error("Связь с сервером потеряна");
    } else if (state.starts_with("filter=")) {
      // 7 is the length of "filter=", so "filter=vim" types "vim".
      palette->type(state.substr(7));
    } else if (state == "servers") {
      palette->pooled_servers = 3;
      palette->unavailable = {{"Старый ноутбук", "Связь потеряна"}};
      // Not through `show`, which knows one server and always gives it the slot `here`.
      palette->show_servers({{.slot = here,
                              .label = "Локально",
                              .target = "local",
                              .session = sample_session(sessions)},
                             {.slot = there,
                              .label = "work",
                              .target = "local",
                              .session = sample_session("Дом[: htop ssh~]"),
                              .paused = {.spaces = {"s1"}, .tabs = {}}}},
                            {here, pane("p1")});
    } else if (state == "flat") {
      // Panes without a session: the list has no spaces or tabs to arrange them by.
      show({.panes = sample_session(sessions)->rows}, pane("p1"),
           "Связи Space, Tab и панелей изменились.");
    } else if (state == "empty") {
      show({.session = sample_session("", 2)}, {});
    } else if (state == "machines" || state == "machine-list") {
      show({.target = "far:office"}, {});
      palette->machines.are_offered = true;
      palette->machines.pooled = {"db-1"};
      palette->machines.set_catalog(std::make_shared<Machines::Catalog>(Machines::Catalog{
          .places = {{{"local", 1}, ""}, {{"web-1", 1}, "Сайт"}, {{"db-1", 1}, "База данных"}}}));
      // Comes after the catalog is set, because the strip has this button only with one.
      if (state == "machine-list") press(Button::Fleet);
    } else if (state == "appearance") {
      press(Page::Appearance);
    } else if (state == "dictation") {
      palette->act({PaletteAction::ShowPage{Page::Dictation}});
    } else if (state == "menu") {
      press(Button::More);
    } else if (state == "new") {
      // The order counts: the form has to be open before the blank is typed, so that it goes into
      // the name, and only then is the field activated.
      press(Button::NewSpace);
      palette->type(" ");
      press(Button::Filter);
    } else if (state == "rename") {
      press(Button::More);
      press(Button::DialogSubmit);
    } else if (state == "close" || state == "cancelled") {
      // The steps build on each other: selecting another row, opening the menu, and pressing again
      // what leaves the request that `answer_close` needs. "cancelled" goes the same way and then
      // shows another session while the closing is still open.
      palette->move_selection(1);
      press(Button::More);
      press(Button::More);
      answer_close();
      if (state == "cancelled") show({.session = sample_session("Дом[: x]", 2)}, {});
    }
  }

  vantor::AnyElement render(vantor::Window& window, vantor::EntityContext<Shown>& cx) {
    // Actions from clicks go nowhere, as the view is only there to be drawn.
    return palette_view({.palette = palette,
                         .memory = memory,
                         .voice = std::make_shared<VoicePage>(),
                         .insets = {12, 12, 36},
                         .on_action = [](auto&&...) {}},
                        window, cx.app());
  }
};

}  // namespace
}  // namespace corvel

int main(int count, char** arguments) {
  vantor::PaperOptions paper{.size = {940, 600}};
  // Only an argument behind the picture's path can be the size, so a path that stands alone is
  // never read as one.
  std::string_view last = count > 2 ? arguments[count - 1] : "";
  // "1200x800" is split at the x into 1200 and 800. A state with an x in it, such as "expanded",
  // gets here too, but `from_chars` finds no digits on either side and leaves the 940 by 600 as
  // they are.
  if (size_t x = last.find('x'); x != std::string_view::npos) {
    std::from_chars(last.data(), last.data() + x, paper.size.width);
    std::from_chars(last.data() + x + 1, last.data() + last.size(), paper.size.height);
  }
  return vantor::picture_program(count, arguments, paper,
                                 [](const std::vector<std::string>& states, vantor::App& app) {
                                   // The constructor puts the palette into the states, so the
                                   // first frame already shows them.
                                   return vantor::AnyView(app.create_entity<corvel::Shown>(states));
                                 });
}
