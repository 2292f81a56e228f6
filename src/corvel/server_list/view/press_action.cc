// What can be done with the servers of the list.
#include <algorithm>
#include <utility>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/server_list/view/servers_view.h"
#include "corvel/servers/forget.h"

namespace corvel {

void ServersView::press(DoorAction action, Window& window, Context& cx) {
  // This refers to the page that is open. What an action needs from it is copied before it is
  // passed on, because opening another page replaces it.
  const DoorView& view = door_.view();
  switch (action.kind) {
    case DoorAction::Row:
    case DoorAction::Sessions:
    case DoorAction::Manage:
    case DoorAction::Profile:
    case DoorAction::TogglePool:
    case DoorAction::Rename:
    case DoorAction::Forget:
      // An index beyond the rows gives null, and the press does nothing.
      if (const DoorRow* row = lists_.row(action.index)) {
        lists_.select(action.index);
        // Passed as a copy: connecting or changing the pool refreshes the lists, and that destroys
        // the row it points to.
        press_row(action.kind, DoorRow(*row), window, cx);
      }
      return;

    case DoorAction::Add: return open({DoorView::AddServer()}, {DoorAction::Paste}, window, cx);
    case DoorAction::Retry: return refresh_lists(window, cx);
    case DoorAction::Theme: {
      // The focus starts on the tone in use; its value serves as the index, as in
      // DoorSheet::theme.
      DoorAction now{DoorAction::Mode, static_cast<size_t>(appearance_tone(cx))};
      return open({DoorView::Theme()}, now, window, cx);
    }
    case DoorAction::Shelf: shelf_.show(); return cx.notify();

    case DoorAction::Paste:
      // Pasting works only where a server can be added. On a Confirm page, say, it doesn't replace
      // the invitation being checked.
      if (view.is<DoorView::List>() || view.is<DoorView::Unavailable>() ||
          view.is<DoorView::AddServer>())
        paste_invitation(window, cx);
      return;
    case DoorAction::File: return open_qr_file(window, cx);
    case DoorAction::Ssh: return open_ssh_form(window, cx);
    case DoorAction::Connect:
      if (auto* confirm = view.as<DoorView::Confirm>())
        connect(headless::PairingInvitation(confirm->invitation), window, cx);
      return;

    case DoorAction::Field: return focus(action, window, cx);
    case DoorAction::ClearName:
      // Empties the field only; nothing is saved until SaveName.
      door_.name = {};
      door_.notice.clear();
      return focus({DoorAction::Field}, window, cx);
    case DoorAction::SaveName: return save_name(window, cx);

    case DoorAction::Erase:
      if (auto* forget = view.as<DoorView::ConfirmForget>())
        this->forget(DoorRow(forget->server), window, cx);
      return;
    case DoorAction::Mode:
      // Applied at once, and the page stays open with the focus on the chosen tone.
      appearance_set_tone(static_cast<Tone>(action.index), cx);
      return focus(action, window, cx);
    case DoorAction::Headless: return open_settings(window, cx);
    case DoorAction::Back: return go_back(window, cx);
  }
}

/// They have the window until somebody leaves them.
void ServersView::open_settings(Window& window, Context& cx) {
  open({DoorView::Settings()}, {}, window, cx);
  // Held weakly: settings_ belongs to this view, and a strong handle inside it would keep both
  // alive.
  auto connect = [list = cx.weak()](const PairedRoute& route, Window& window, vantor::App& app) {
    (void)list.update(
        app, [&](ServersView& self, Context& cx) { self.connect(route.source, window, cx); });
  };
  auto leave = [list = cx.weak()](Window& window, vantor::App& app) {
    (void)list.update(app, [&](ServersView& self, Context& cx) { self.refresh_lists(window, cx); });
  };
  HeadlessView::Start start{
      .config_dir = start_.config_dir,
      .jobs = start_.headless,
      .sheet = [shelf = shelf_](const Window& window) { return sheet_context(shelf, window); },
      .connect = connect,
      .leave = leave};
  // The jobs were copied from start_.headless; their pages are replaced by those this window uses.
  start.jobs.pages = start_.jobs;
  settings_ = cx.app().create_entity<HeadlessView>(window, std::move(start));
}

void ServersView::go_back(Window& window, Context& cx) {
  const DoorView& view = door_.view();
  // There is nothing behind these two.
  if (view.is<DoorView::List>() || view.is<DoorView::Unavailable>()) return;
  // Opening the other page also ends the reading, which belongs to the page being left.
  if (view.is<DoorView::PickingFile>())
    return open({DoorView::AddServer()}, {DoorAction::File}, window, cx);
  if (view.is<DoorView::Confirm>())
    return open({DoorView::AddServer()}, {DoorAction::Paste}, window, cx);
  refresh_lists(window, cx);
}

void ServersView::press_row(DoorAction::Kind action, const DoorRow& row, Window& window,
                            Context& cx) {
  // Null for a gateway, this machine and WSL, so the actions that need a route do nothing there.
  auto* ssh = std::get_if<headless::FarSsh>(&row.source);
  switch (action) {
    case DoorAction::Row: return connect(row.source, window, cx);
    case DoorAction::Sessions:
      if (ssh) run({AdminRequest::OpenSessions{ssh->route_id}}, window, cx);
      return;
    case DoorAction::Manage:
      if (ssh) run({AdminRequest::Refresh{ssh->route_id}}, window, cx);
      return;
    case DoorAction::Profile:
      if (ssh) run({AdminRequest::ProfileDetails{ssh->route_id}}, window, cx);
      return;
    case DoorAction::TogglePool: return toggle_pool(row, window, cx);
    case DoorAction::Rename: {
      if (!row.is_saved()) return;
      const std::string* name = lists_.name(row);
      // No name is kept apart from an empty one, and save_name hands this earlier state on with
      // the new text.
      DoorView::Rename rename{row, name ? std::optional(*name) : std::nullopt};
      return open({std::move(rename)}, {DoorAction::Field}, window, cx);
    }
    case DoorAction::Forget:
      // Over SSH, forgetting is a request on the management pages. A gateway is asked about here,
      // with the focus on Back and not on Erase.
      if (ssh) return run({AdminRequest::ForgetServer{ssh->route_id}}, window, cx);
      if (row.is_gateway()) open({DoorView::ConfirmForget{row}}, {DoorAction::Back}, window, cx);
      return;
    default: return;
  }
}

void ServersView::connect(const SourceKind& source, Window& window, Context& cx) {
  // A source that isn't in the list, or isn't saved, goes on with an empty address.
  auto row = std::ranges::find(lists_.rows(), source, &DoorRow::source);
  const bool has_address = row != lists_.rows().end() && row->is_saved();
  connect(PoolEntry{source, has_address ? row->address : ""}, window, cx);
}

// The choice is taken by value, so it outlasts the refresh that rebuilds the rows.
void ServersView::connect(ServerChoice choice, Window& window, Context& cx) {
  refresh_lists(window, cx);
  start_.connect(std::move(choice), window, cx);
}

void ServersView::toggle_pool(const DoorRow& row, Window& window, Context& cx) {
  if (!start_.config_dir) return;
  const PoolEntry entry{.source = row.source, .label = std::string(lists_.title(row))};
  // Asks for the opposite of what the lists held when they were last read or set.
  base::Result<> changed = keep_in_pool(*start_.config_dir, entry, !lists_.is_pooled(row));
  refresh_lists(window, cx);
  // Set after the refresh, because opening a page clears the notice.
  if (!changed) door_.notice = std::move(changed.error().text);
}

void ServersView::forget(const DoorRow& server, Window& window, Context& cx) {
  if (!start_.config_dir) return;
  // std::get throws for any other source. press_row opens ConfirmForget only for gateways, and
  // that has to stay so.
  auto& gateway = std::get<headless::FarWss>(server.source);
  base::Result<> forgotten = forget_server(*start_.config_dir, gateway.server_id);
  refresh_lists(window, cx);
  if (!forgotten) door_.notice = "Не удалось забыть сервер. Повторите попытку.";
}

void ServersView::save_name(Window& window, Context& cx) {
  // Null unless the Rename page is still open. It points into that page, so it is used before the
  // refresh leaves it.
  auto* rename = door_.view().as<DoorView::Rename>();
  if (!rename || !start_.config_dir) return;
  base::Result<> saved = rename_connection(*start_.config_dir, name_key(rename->server.source),
                                           rename->name, door_.name.text());
  if (saved) return refresh_lists(window, cx);
  // The page stays open after a failure, with the typed name still in the field.
  door_.notice = std::move(saved.error().text);
  cx.notify();
}

}  // namespace corvel
