// The way of the focus, and what Enter does where it stands.
#include <algorithm>
#include <concepts>
#include <span>

#include "corvel/palette/appearance_options.h"
#include "corvel/palette/palette.h"
#include "corvel/palette/settings_pages.h"

namespace corvel {

namespace {

template <class Controls, class T>
bool has(const Controls& controls, const T& wanted) {
  return std::ranges::find(controls, wanted) != std::ranges::end(controls);
}

// The orders in which the Tab key goes.

std::vector<Control> order_of(Page page) {
  // Lists what may come up on the page, whether or not it is on offer now: next() passes over the
  // rest. The common controls come first, then one entry for each settings page, then the page's
  // own controls.
  std::vector<Control> order{Button::Back, Button::Fleet, Button::FleetRead};
  for (const SettingsPage& each : settings_pages()) order.push_back(each.page);
  const std::span<const Control> controls = settings_page(page).controls;
  order.insert(order.end(), controls.begin(), controls.end());
  return order;
}

// This list decides two things: the way of the Tab key and, through offers(), which controls a
// form has at all. Leaving More out when nothing can be closed therefore also makes repair_focus()
// move away from it.
std::vector<Control> order_of(const PaletteForm& form, bool can_close) {
  if (form.as<PaletteForm::NameEntry>())
    return {Button::Filter, Button::DialogSubmit, Button::DialogCancel};
  if (form.as<PaletteForm::Message>()) return {Button::DialogCancel};
  std::vector<Control> order{Button::DialogCancel, Button::DialogSubmit};
  if (form.as<PaletteForm::GroupMenu>() && can_close) order.push_back(Button::More);
  return order;
}

/// The next control after `focus` that `is_offered`. After the last one comes the first.
template <class F>
Control next(std::span<const Control> order, const Control& focus, bool backward, F is_offered) {
  // With four controls and the focus at index 3, a step forward gives (3 + 1) % 4 = 0, and a step
  // backward from 0 gives (0 + 3) % 4 = 3. A focus that is not in the order counts as index 0. The
  // loop makes at most count steps, so it tries the starting control last and gives the focus back
  // if nothing is offered. An empty order skips the loop, and with it the division by zero.
  const size_t count = order.size();
  auto found = std::ranges::find(order, focus);
  size_t at = found == order.end() ? 0 : static_cast<size_t>(found - order.begin());
  for (size_t i = 0; i < count; ++i) {
    at = (at + (backward ? count - 1 : 1)) % count;
    if (is_offered(order[at])) return order[at];
  }
  return focus;
}

}  // namespace

// ---- What there is to go to ----

bool Palette::offers_machines() const {
  // The machine list belongs to the Sessions page and to a current server that the machines lead
  // to. A pending operation or an open form takes it away, and then repair_focus() moves the focus
  // off its controls.
  return machines.are_offered && machines.leads_to(sessions_.server().target) &&
         page_ == Page::Sessions && !request_.pending<PaletteRequest::Operation>() && !form_;
}

bool Palette::chooses_machine() const {
  // There is no separate flag for an open machine list: it is in use while the focus stands on
  // FleetBack or on a machine's row. That is why press() opens it by focusing FleetBack and leaves
  // it by focusing Fleet.
  bool is_there = has_focus(Button::FleetBack) || std::holds_alternative<FleetRow>(focus_);
  return is_there && offers_machines() && machines.catalog();
}

// Gives the toolbar buttons that make sense now. While a request is under way only Servers is
// left. With several servers the buttons follow what press() could do for the selected row, and
// with one they follow its session and the selected key.
std::vector<Button> Palette::toolbar_controls(const Surroundings& around) const {
  std::vector<Button> controls{Button::Servers};
  if (!request_.is_idle()) return controls;
  if (sessions_.has_several()) {
    const SessionRow* row = sessions_.selected_row();
    // In a compact layout the New Space button needs a selected server row. Otherwise it is enough
    // that press() has an action for it.
    const bool has_button = !around.is_compact || (row && row->kind == SessionRow::Kind::Server);
    if (has_button && press(Button::NewSpace)) controls.push_back(Button::NewSpace);
    if (press(Button::NewTab)) controls.push_back(Button::NewTab);
    return controls;
  }
  const std::optional<RowKey>& selected = sessions_.selected_key();
  const RowKey::Branch* branch = selected ? selected->branch() : nullptr;
  if (sessions_.session()) {
    controls.insert(controls.end(), {Button::NewSpace, Button::ExpandAll, Button::CollapseAll});
    // A branch without a tab is a space. With a tab selected, a compact layout leaves out New Tab,
    // while a wide one still shows it as long as there is a selected space.
    bool is_space = branch && !branch->target.tab;
    if (is_space || (!around.is_compact && sessions_.selected_space()))
      controls.push_back(Button::NewTab);
    if (branch) controls.push_back(Button::More);
  }
  if (selected && selected->pane()) controls.push_back(Button::Favorite);
  return controls;
}

bool Palette::offers(const Control& control, const Surroundings& around) const {
  // An open form hides all other controls, so its own order is the whole answer and the is_there()
  // overloads are not asked.
  if (form_) {
    const std::vector<Control> order = order_of(*form_, sessions_.can_close());
    return has(order, control);
  }
  return std::visit([&](const auto& what) { return is_there(what, around); }, control);
}

bool Palette::is_there(Page page, const Surroundings& around) const {
  if (page == Page::Dictation) return around.key_source.has_value();
  return page != Page::Headless || has_headless;
}

bool Palette::is_there(FleetRow row, const Surroundings&) const {
  return chooses_machine() && row.index < machines.count();
}

bool Palette::is_there(const AppearanceChoice& choice, const Surroundings& around) const {
  // Ligatures can be chosen only with Fira Code, so changing the face can take away the control
  // that has the focus.
  return page_ == Page::Appearance &&
         (!std::holds_alternative<Ligatures>(choice) || around.face == Face::FiraCode);
}

bool Palette::is_there(Speech choice, const Surroundings& around) const {
  // Choices that concern the user's own key are there only while the key in use is that one.
  // Without a key source there is no speech choice at all.
  return page_ == Page::Dictation && around.key_source &&
         (!is_for_own_key(choice) || around.key_source == KeySource::Own);
}

bool Palette::is_there(Button button, const Surroundings& around) const {
  switch (button) {
    case Button::Back: return true;
    case Button::Filter: return page_ == Page::Sessions;
    case Button::Fleet:
    case Button::FleetBack: return offers_machines() && machines.catalog();
    case Button::FleetRead: return offers_machines();
    case Button::ResumeAll: return page_ == Page::Sessions && paused_tabs > 0 && is_ready();
    case Button::Window: return page_ == Page::Sessions && around.has_window_commands;
    case Button::NewSpace:
    case Button::ExpandAll:
    case Button::CollapseAll:
    case Button::NewTab:
    case Button::More:
    case Button::Favorite:
    // These are judged by toolbar_controls(), which in turn asks press(). So press() must not ask
    // offers() or is_there() about them, or the calls would go round without end.
    case Button::Servers: return page_ == Page::Sessions && has(toolbar_controls(around), button);
    case Button::DialogCancel:
    case Button::DialogSubmit: break;
  }
  return false;
}

// ---- Going ----

void Palette::repair_focus(const Surroundings& around) {
  // A focus that is still on offer is left alone. What follows looks for the nearest replacement,
  // and what the focus was before decides which one.
  if (offers(focus_, around)) return;
  const auto* choice = std::get_if<AppearanceChoice>(&focus_);
  const auto* button = std::get_if<Button>(&focus_);
  // The comparison relies on the order of the Button enumerators: whatever is declared from Fleet
  // to FleetBack counts as a machine control. Keep other buttons out of that range.
  const bool was_of_machines = std::holds_alternative<FleetRow>(focus_) ||
                               (button && *button >= Button::Fleet && *button <= Button::FleetBack);
  if (form_) {
    focus_ = form_->as<PaletteForm::NameEntry>() ? Button::Filter : Button::DialogCancel;
  } else if (choice && page_ == Page::Appearance) {
    // For example, when the face changes from Fira Code while a ligature choice has the focus, the
    // focus goes to the choice for the new face.
    focus_ = AppearanceChoice(around.face);
  } else if (std::holds_alternative<Speech>(focus_) && offers(Speech::Tessaly, around)) {
    focus_ = Speech::Tessaly;  // the field for the user's own key has gone
  } else if (was_of_machines) {
    focus_ = offers(Button::Fleet, around) ? Control(Button::Fleet) : Page::Sessions;
  } else {
    // Outside the Sessions page this puts the focus on the entry for the Appearance page. It does
    // not open that page, since page_ stays as it is.
    focus_ = page_ == Page::Sessions ? Control(Button::Filter) : Page::Appearance;
  }
}

void Palette::move_focus(bool backward, const Surroundings& around) {
  auto is_offered = [&](const Control& control) { return offers(control, around); };
  if (form_) {
    focus_ = next(order_of(*form_, sessions_.can_close()), focus_, backward, is_offered);
  } else if (chooses_machine()) {
    // Inside the machine list the Tab key goes round in a small circle of its own. With two
    // machines it visits FleetBack, row 0, row 1 and FleetBack again, and the other controls are
    // reached only after leaving the list.
    std::vector<Control> order{Button::FleetBack};
    for (size_t i = 0; i < machines.count(); ++i) order.push_back(FleetRow{i});
    focus_ = next(order, focus_, backward, is_offered);
  } else {
    focus_ = next(order_of(page_), focus_, backward, is_offered);
    scroll_to(Scroll::ToSelection);
  }
}

// ---- Enter ----

static PaletteAction::FormStep step_of(const PaletteForm& form, const Control& focus) {
  using enum PaletteAction::FormStep;
  // The same button means different things in different forms. DialogSubmit submits a name or a
  // close confirmation but asks for a rename in the group menu, where More inspects the group
  // before closing it. Any focus without a meaning in the form falls to Cancel.
  const bool submits = focus == Control(Button::DialogSubmit);
  if (form.as<PaletteForm::NameEntry>())
    return submits || focus == Control(Button::Filter) ? Submit : Cancel;
  if (form.as<PaletteForm::GroupMenu>())
    return submits ? Rename : focus == Control(Button::More) ? Inspect : Cancel;
  return submits && form.as<PaletteForm::CloseConfirm>() ? Submit : Cancel;
}

std::optional<PaletteAction> Palette::activate_focused() const {
  // The form's stamp goes into the action, so it can take effect only on the form it was made for.
  // Nothing changes here: the action still has to go through act().
  if (form_) return PaletteAction{PaletteAction::Form{form_->stamp, step_of(*form_, focus_)}};
  return action_of(focus_);
}

std::optional<PaletteAction> Palette::action_of(const Control& control) const {
  return std::visit(
      [this]<class What>(const What& what) -> std::optional<PaletteAction> {
        if constexpr (std::same_as<What, Button>) {
          return press(what);
        } else if constexpr (std::same_as<What, Page>) {
          return PaletteAction{PaletteAction::ShowPage{what}};
        } else if constexpr (std::same_as<What, FleetRow>) {
          return machine_action(what.index);
        } else {
          return PaletteAction{what};  // a choice
        }
      },
      control);
}

std::optional<PaletteAction> Palette::machine_action(size_t row) const {
  if (!chooses_machine() || row >= machines.count()) return std::nullopt;
  // The catalog can be read without a check because chooses_machine() is true only when there is
  // one, and the row has been compared with the count.
  const headless::Route& route = machines.catalog()->places[row].route;
  if (!machines.find(route.id)) return std::nullopt;  // which of them?
  // Choosing the machine that is selected already only leaves the list, by moving the focus back
  // to Fleet, and selects nothing anew.
  if (route.id == machines.selected()) return PaletteAction{PaletteAction::Focus{Button::Fleet}};
  return PaletteAction{PaletteEffect::FleetSelect{route}};
}

// Tells what a button would do now, without doing it. An empty result means that there is nothing
// for it to act on, and toolbar_controls() uses that to leave the button out.
std::optional<PaletteAction> Palette::press(Button button) const {
  using Command = PaletteEffect::Command;
  const ProjectedSession* session = sessions_.session();
  const std::optional<RowKey>& selected = sessions_.selected_key();
  const SessionRow* row = sessions_.selected_row();
  switch (button) {
    case Button::Filter: {
      if (!row) return std::nullopt;
      // A server without terminals has nothing to unfold.
      const bool is_empty = row->kind == SessionRow::Kind::Server && row->counts.panes == 0;
      // Without a session on that server create_space_action() gives nothing, and Enter falls
      // through to an ordinary pick of the row.
      if (auto create = is_empty ? create_space_action(*row) : std::nullopt) return create;
      return PaletteAction{PaletteAction::Pick{sessions_.key(*row)}};
    }
    case Button::NewSpace:
      if (row) return create_space_action(*row);
      // With no row selected there must be exactly one possible server, so with several of them
      // the button does nothing.
      if (!session || sessions_.has_several()) return std::nullopt;
      return PaletteAction{PaletteAction::CreateSpace{sessions_.server().slot, session->source}};
    case Button::NewTab: return row ? create_tab_action(*row) : std::nullopt;
    case Button::ExpandAll:
    case Button::CollapseAll:
      if (!session) return std::nullopt;
      return PaletteAction{PaletteAction::ExpandAll{session->source, button == Button::ExpandAll}};
    case Button::More:
      if (!selected || !selected->branch()) return std::nullopt;
      return PaletteAction{
          PaletteAction::OpenMenu{selected->branch()->source, selected->branch()->target}};
    case Button::Favorite:
      if (!selected || !selected->pane()) return std::nullopt;
      return favorite_toggle_action(*selected->pane());
    case Button::ResumeAll: return PaletteAction{Command::ResumeAll};
    case Button::Fleet: return PaletteAction{PaletteAction::Focus{Button::FleetBack}};
    case Button::FleetRead: return PaletteAction{PaletteEffect::FleetRefresh{}};
    case Button::FleetBack: return PaletteAction{PaletteAction::Focus{Button::Fleet}};
    case Button::Servers: return PaletteAction{Command::Servers};
    case Button::Window: return PaletteAction{Command::Window};
    case Button::Back: return PaletteAction{Command::Resume};
    case Button::DialogCancel:
    // The dialog buttons act through step_of() while a form is open, and mean nothing without one.
    case Button::DialogSubmit: break;
  }
  return std::nullopt;
}

PaletteAction Palette::favorite_toggle_action(const PaneKey& pane) const {
  // The action holds the state to reach: false for a pane that is a favorite now, true for
  // another. Carrying it out twice gives the same result as once.
  return {PaletteEffect::SetFavorite{pane, !sessions_.is_favorite(pane)}};
}

std::optional<PaletteAction> Palette::create_space_action(const SessionRow& row) const {
  const ConnectedServer& server = sessions_.server_of(row);
  if (!server.session) return std::nullopt;
  return PaletteAction{PaletteAction::CreateSpace{server.slot, server.session->source}};
}

std::optional<PaletteAction> Palette::create_tab_action(const SessionRow& row) const {
  // This check must stay first, because the code below reads the server's session and the row's
  // space without testing either.
  if (!row.is_in_tree()) return std::nullopt;
  const ConnectedServer& server = sessions_.server_of(row);
  return PaletteAction{
      PaletteAction::CreateTab{server.slot, server.session->source, server.space(row).id}};
}

// ---- Left and Right ----

std::optional<PaletteAction> Palette::settings_step_action(bool right) const {
  const auto* choice = std::get_if<AppearanceChoice>(&focus_);
  // Zoom steps have no neighbours to go to with Left and Right, so they are left out, as is a
  // focus that is not on an appearance choice.
  if (!choice || std::holds_alternative<ZoomStep>(*choice)) return std::nullopt;
  std::vector<AppearanceChoice> row;
  for (const AppearanceOption& option : appearance_options)
    if (option.choice.index() == choice->index()) row.push_back(option.choice);
  // The row holds the options of the focused choice's kind in the order of the table, so that
  // order is the one the keys follow.
  const size_t at = static_cast<size_t>(std::ranges::find(row, *choice) - row.begin());
  // Each key has its side where there are only two.
  const size_t to = row.size() == 2 ? right : at + (right ? 1 : row.size() - 1);
  // In a row of three, Left from 0 gives 0 + 2 = 2, the last one, and Right from 2 gives 3 % 3 =
  // 0. In a row of two, Left is always 0 and Right always 1, so pressing Right again stays there.
  return PaletteAction{row[to % row.size()]};
}

}  // namespace corvel
