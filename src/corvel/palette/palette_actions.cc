// What the user does.
#include <utility>

#include "corvel/backend/session_text.h"
#include "corvel/palette/palette.h"
#include "corvel/palette/settings_pages.h"

namespace corvel {

using Effect = std::optional<PaletteEffect>;

// While a form is open, only form steps and a move of the focus to the Filter button get through.
// A pick of a row, a page change or a window command that arrives then is dropped, so nothing
// changes the list beneath the form.
Effect Palette::act(PaletteAction action) {
  const auto* focus = std::get_if<PaletteAction::Focus>(&action.what);
  bool is_for_form = std::holds_alternative<PaletteAction::Form>(action.what) ||
                     (focus && focus->control == Control(Button::Filter));
  if (form_ && !is_for_form) return std::nullopt;
  return std::visit(
      [this]<class What>(What& what) -> Effect {
        // This is settled at compile time for each kind of action. A kind with a matching
        // carry_out() overload is handled here, and one without is moved unchanged into the
        // effect. Adding or removing an overload therefore changes who handles that kind, with no
        // error to point it out.
        if constexpr (requires { carry_out(what); }) {
          return carry_out(what);
        } else {
          return PaletteEffect{std::move(what)};  // for the window to carry out
        }
      },
      action.what);
}

// ---- Going about ----

Effect Palette::carry_out(PaletteAction::Focus& focus) {
  const bool is_of_machines = focus.control == Control(Button::Fleet) ||
                              focus.control == Control(Button::FleetBack) ||
                              std::holds_alternative<FleetRow>(focus.control);
  // Focus on the machine controls is refused, with focus_ left as it was, when the list is not on
  // offer or has no catalog. The check is needed because chooses_machine() judges from focus_
  // whether the list is in use.
  if (is_of_machines && (!offers_machines() || !machines.catalog())) return std::nullopt;
  focus_ = focus.control;
  if (!form_) scroll_to(Scroll::ToSelection);
  return std::nullopt;
}

void Palette::open_at(Page page) {
  page_ = page;
  focus_ = settings_page(page_).start;
  // The Appearance page starts on the choice for the current tone, so the start from the page
  // table is overridden here.
  if (page_ == Page::Appearance) focus_ = AppearanceChoice(tone);
}

Effect Palette::carry_out(PaletteAction::ShowPage& show) {
  if (!is_ready()) return std::nullopt;
  open_at(show.page);
  // Only the Sessions page needs something from outside when it opens. The others are complete
  // once page_ and focus_ are set.
  if (page_ != Page::Sessions) return std::nullopt;
  return PaletteEffect{PaletteEffect::Command::Connect};
}

Effect Palette::carry_out(AppearanceChoice& choice) {
  if (page_ != Page::Appearance) return std::nullopt;
  focus_ = choice;
  // The choice is not applied here. The palette only moves its focus and hands the choice on as
  // the effect.
  return PaletteEffect{choice};
}

Effect Palette::carry_out(Speech& choice) {
  if (page_ != Page::Dictation) return std::nullopt;
  focus_ = choice;
  return PaletteEffect{choice};
}

void Palette::type(std::string_view text) {
  if (page_ != Page::Sessions) return;
  focus_ = Button::Filter;
  // An open form takes the text before the session filter does. The Filter button stands for the
  // input field in both cases, which is why the focus is set before this test.
  if (form_) return form_->type(text);
  change_filter([&] { sessions_.type(text); });
}

void Palette::delete_char() {
  if (page_ != Page::Sessions) return;
  focus_ = Button::Filter;
  if (form_) return form_->delete_char();
  change_filter([&] { sessions_.delete_char(); });
}

void Palette::clear_filter() {
  change_filter([&] { sessions_.clear_filter(); });
}

template <class F>
void Palette::change_filter(F change) {
  // Both tests are needed to tell a filter that has just become empty from one that was empty
  // already. Deleting the last word scrolls to ToMemory, while deleting in an empty filter scrolls
  // to ToSelection like an ordinary edit.
  const bool was_filtering = !sessions_.words().empty();
  change();
  const bool is_emptied = was_filtering && sessions_.words().empty();
  scroll_to(is_emptied ? Scroll::ToMemory : Scroll::ToSelection);
}

void Palette::move_selection(int64_t step) {
  if (!is_ready()) return;
  focus_ = Button::Filter;
  request_.acknowledge();
  sessions_.move_selection(step);
  scroll_to(Scroll::ToSelection);
}

void Palette::expand_selected(bool expand) {
  if (!is_ready()) return;
  sessions_.expand_selected(expand);
  scroll_to(Scroll::ToSelection);
}

// ---- Rows ----

Effect Palette::carry_out(PaletteAction::Pick& pick) {
  // The pick names its row by key, not by position, so a row that has gone since the action was
  // made is not found and the pick is dropped.
  const std::optional<size_t> row = sessions_.find(pick.row);
  if (!is_ready() || page_ != Page::Sessions || !row) return std::nullopt;
  focus_ = Button::Filter;
  request_.acknowledge();
  // Command rows return before select(), so creating a session or detaching leaves the selection
  // where it was.
  if (const RowKey::Command* command = pick.row.command())
    return *command == RowKey::Command::New ? create_session() : detach();
  sessions_.select(pick.row);
  scroll_to(Scroll::ToSelection);
  const SessionRow picked = sessions_.rows()[*row];  // toggle() makes the rows anew
  const PaneNode* leaf = sessions_.server_of(picked).leaf(picked);
  // This comes after select() and before open_pane(): a hidden pane becomes the selected row, but
  // no request to open it is begun.
  if (leaf && leaf->hidden) return say_asleep();
  if (const PaneKey* pane = pick.row.pane()) return open_pane(pick.row.server, *pane);
  sessions_.toggle(picked);
  return std::nullopt;
}

Effect Palette::create_session() {
  const ConnectedServer& server = sessions_.server();
  PaletteRequest::Create create{.target = server.target};
  // The ids of the running panes are gathered before the Attach effect is returned, so they show
  // the server as it was before the request.
  for (const ProjectedRow& pane : server.running()) {
    create.instance_uuid = pane.instance_uuid;
    create.known_panes.insert(pane.pane_id);
  }
  request_.begin(std::move(create), server.slot, "Создание сессии…");
  return PaletteEffect{PaletteEffect::Send{server.slot, {FarCommand::Attach{}}}};
}

Effect Palette::detach() {
  // The slot is taken by value first, since it is still needed after set_active() has changed the
  // active place. That change is made at once, without waiting for the server to answer.
  const SlotId server = sessions_.server().slot;
  request_.begin(PaletteRequest::Detach{}, server, "Отсоединение…");
  sessions_.set_active({server, std::nullopt, sessions_.active().space});
  return PaletteEffect{PaletteEffect::Send{server, {FarCommand::Detach{}}}};
}

PaletteEffect Palette::open_pane(SlotId server, PaneKey pane) {
  // The effect has to be built before request_.begin(), because the next line moves the pane away
  // together with its pane_id.
  PaletteEffect effect{PaletteEffect::OpenPane{server, pane.pane_id}};
  request_.begin(PaletteRequest::Open{std::move(pane)}, server, "Открытие сессии…");
  return effect;
}

Effect Palette::say_asleep() {
  request_.finish({PaletteStatus::Kind::Notice, "Панель спит. Открытие не запустит её заново."});
  scroll_to(Scroll::ToTop);
  return std::nullopt;
}

Effect Palette::carry_out(PaletteAction::ToggleNames& toggle) {
  if (!is_ready() || page_ != Page::Sessions) return std::nullopt;
  sessions_.select_pane(toggle.pane);
  scroll_to(Scroll::ToSelection);
  return std::nullopt;
}

Effect Palette::carry_out(PaletteEffect::SetFavorite& favorite) {
  // The action carries the wanted state, not a flip, so it only has to be checked and passed on. A
  // pane without a row under the current server is dropped.
  const bool is_listed = sessions_.find({sessions_.server().slot, favorite.pane}).has_value();
  if (!is_ready() || page_ != Page::Sessions || !is_listed) return std::nullopt;
  return PaletteEffect{std::move(favorite)};
}

// ---- Changing a session ----

/// Null where nobody knows it now.
const ProjectedSession* Palette::session_of(SlotId server) const {
  // Null comes back both for a slot that is not known and for a known server that has no session.
  // The pointer is borrowed from the server's entry, so do not keep it across a change of
  // sessions.
  const ConnectedServer* known = sessions_.find_server(server);
  return known ? known->session.get() : nullptr;
}

// Puts the open form aside for take_back(), then begins the request and returns the effect that
// sends it. The parameters are taken by value because callers build them from form_, which is
// moved away here. The reset comes first so that an operation begun without a form, such as
// creating a tab, leaves no older form to be brought back.
PaletteEffect Palette::submit_operation(decltype(ManageRequest::what) what, SlotId server,
                                        Source source) {
  unsent_form_.reset();
  if (form_) unsent_form_.emplace(*std::move(form_));
  close_form();
  ManageRequest request{std::move(what), std::move(source), next_stamp()};
  // The pending record is made before the request is moved into the effect. Both carry the same
  // stamp.
  request_.begin(PaletteRequest::Operation{request}, server, "Ожидаем ответ сервера…");
  return {PaletteEffect::Send{server, {FarCommand::Manage{std::move(request)}}}};
}

void Palette::take_back(std::string why) {
  if (!unsent_form_ || !request_.pending<PaletteRequest::Operation>())
    return show_list_error(std::move(why));
  // The request is finished before the form returns, since carry_out() for form steps ignores them
  // while request_ is not idle. The user gets the form back as it was sent, with the reason in its
  // error.
  request_.finish();
  form_.emplace(*std::move(unsent_form_));
  form_->error = std::move(why);
}

/// What names a session that has changed its brain or its connection means another one.
bool Palette::may_change(SlotId server, const Source& source) const {
  const ProjectedSession* now = session_of(server);
  return is_ready() && page_ == Page::Sessions && now && now->source == source;
}

Effect Palette::carry_out(PaletteAction::ExpandAll& expand) {
  if (!may_change(sessions_.server().slot, expand.source)) return std::nullopt;
  sessions_.expand_all(expand.expanded);
  focus_ = Button::Filter;
  scroll_to(Scroll::ToSelection);
  return std::nullopt;
}

Effect Palette::carry_out(PaletteAction::CreateSpace& create) {
  // Nothing is sent yet. The entry is left without a target to rename, and by that submit_form()
  // later knows that it has to create a space.
  if (may_change(create.server, create.source)) open_form(PaletteForm::NameEntry{}, create.server);
  return std::nullopt;
}

Effect Palette::carry_out(PaletteAction::CreateTab& create) {
  if (!may_change(create.server, create.source)) return std::nullopt;
  RowKey space{create.server, RowKey::Branch{create.source, {create.space, std::nullopt}}};
  // The selection moves only if the space has a row now. The tab is requested either way.
  if (sessions_.find(space)) sessions_.select(space);
  return submit_operation(ManageRequest::CreateTab{create.space}, create.server, create.source);
}

Effect Palette::carry_out(PaletteAction::OpenMenu& menu) {
  const SlotId server = sessions_.server().slot;
  RowKey row{server, RowKey::Branch{menu.source, menu.target}};
  if (!may_change(server, menu.source) || !sessions_.find(row)) return std::nullopt;
  sessions_.select(row);
  open_form(PaletteForm::GroupMenu{menu.target}, server);
  return std::nullopt;
}

// ---- The form ----

void Palette::open_form(decltype(PaletteForm::body) body, SlotId server) {
  // Only a name entry starts in its input field. Other forms start on Cancel, so pressing Enter
  // straight after a menu or a close confirmation opens does no more than close it.
  focus_ =
      std::holds_alternative<PaletteForm::NameEntry>(body) ? Button::Filter : Button::DialogCancel;
  const ProjectedSession* session = session_of(server);
  const ConnectedServer* known = sessions_.find_server(server);
  form_.emplace(PaletteForm{.body = std::move(body),
                            .server = server,
                            .instance_uuid = session ? session->source.instance_uuid : "",
                            .server_label = known ? known->label : ""});
}

std::optional<SpaceTab> Palette::find_form_target(const RowTarget& target) const {
  // The target is looked up again in the present session at each call, so a label found here is
  // the current one. A session with another instance_uuid than the form recorded counts as not
  // found, even if it has a group with the same id.
  const ProjectedSession* session = form_ ? session_of(form_->server) : nullptr;
  if (!session || session->source.instance_uuid != form_->instance_uuid) return std::nullopt;
  return find_space_tab(*session, target);
}

void Palette::close_form() {
  form_.reset();
  focus_ = Button::Filter;
}

Effect Palette::carry_out(PaletteAction::Form& step) {
  using enum PaletteAction::FormStep;
  // The stamp ties a step to one form. A step made for a form that has since been replaced is
  // dropped, and so is a step made while a request is under way.
  if (!form_ || form_->stamp != step.stamp || !request_.is_idle()) return std::nullopt;
  if (step.step == Submit) return submit_form();
  if (step.step == Cancel) {
    close_form();
    return std::nullopt;
  }
  const auto* menu = form_->as<PaletteForm::GroupMenu>();
  if (!menu) return std::nullopt;
  // Target and server are copied out because open_form() replaces form_ and submit_operation()
  // moves it away. After either, menu would point at a form that is gone.
  const RowTarget target = menu->target;
  const SlotId server = form_->server;
  std::optional<SpaceTab> group = find_form_target(target);
  if (!group) return std::nullopt;
  if (step.step == Rename) {
    open_form(PaletteForm::NameEntry{group->label(), target, true}, server);
    return std::nullopt;
  }
  // The pointer cannot be null here, as find_form_target() has just found the group through the
  // same session. Only Inspect gets this far.
  const ProjectedSession& session = *session_of(server);
  if (!session.safe_close) return std::nullopt;
  return submit_operation(ManageRequest::PreviewClose{target}, server, session.source);
}

Effect Palette::submit_form() {
  const SlotId server = form_->server;
  const ProjectedSession* session = session_of(server);
  if (!session) {
    // The form stays open with its text, so the user can submit again once the connection is back.
    form_->error = session_text::not_connected;
    return PaletteEffect{PaletteEffect::Command::Connect};
  }
  if (const auto* close = form_->as<PaletteForm::CloseConfirm>())
    return submit_operation(ManageRequest::ConfirmClose{close->plan}, server, session->source);
  focus_ = Button::Filter;
  std::optional<std::string> name = form_->take_name();
  if (!name) return std::nullopt;
  // The entry is known to exist, since take_name() returns a name only for that kind of form. When
  // it returns none for a bad name, it has already put the reason into the form's error.
  const std::optional<RowTarget> renamed = form_->as<PaletteForm::NameEntry>()->renames;
  if (!renamed)
    return submit_operation(ManageRequest::CreateSpace{*std::move(name)}, server, session->source);
  // The group may have gone while the user was typing, so it is looked up again before the rename
  // is sent. The form stays open with the error.
  if (!find_form_target(*renamed)) {
    form_->error = "Цель недоступна.";
    return std::nullopt;
  }
  return submit_operation(ManageRequest::Rename{*renamed, *std::move(name)}, server,
                          session->source);
}

}  // namespace corvel
