/*
 * Keeps the list, the pending request, its status and the open form in step with what the servers
 * report. show_servers() takes in a new list, rechecks the form against it and lets
 * settle_request() decide whether the pending request lives on. apply() matches an answer to the
 * pending operation and hands it to the conclude() overload for its type, which opens a form,
 * begins opening a terminal or leaves a message. Finishing a request ends what was pending, so
 * whatever is still needed from it is read or copied beforehand. message() then picks the one line
 * to show.
 */
#include "corvel/palette/palette.h"

#include <fmt/format.h>

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "corvel/typing/typing.h"

namespace corvel {

using Status = PaletteStatus;

Palette::Palette(PaletteMemory memory)
    : top(std::move(memory.top)), sessions_(std::move(memory.expansion)) {}

PaletteMemory Palette::memory() const {
  PaletteMemory memory{.expansion = sessions_.expansion(), .top = top};
  // Without the filter the user looks for what they had found with it.
  if (sessions_.words().empty()) return memory;
  // With a filter, `top` still holds the place from before the typing, so the selected row
  // replaces it. If nothing is selected, that older place is kept.
  if (const std::optional<RowKey>& row = sessions_.selected_key()) memory.top = {*row, 0};
  return memory;
}

// ---- What is to be read ----

std::optional<PaletteMessage> Palette::message() const {
  // The first match wins: progress, lost input, a settings error, then any other status. A
  // ListError or Unconfirmed status goes ahead of the settings error, and hints about the rows
  // come last.
  const Status& status = request_.status();
  const bool is_error =
      status.kind == Status::Kind::ListError || status.kind == Status::Kind::Unconfirmed;
  if (status.kind == Status::Kind::Progress) return PaletteMessage{status.text, false};
  if (request_.has_lost_input()) return PaletteMessage{with_lost_input(status.text), is_error};
  if (settings_error_ && !is_error) return PaletteMessage{*settings_error_, true};
  if (status.kind != Status::Kind::None) return PaletteMessage{status.text, is_error};

  // all_of() also holds for no rows at all, so an empty list without a filter gets this text and
  // not the one about matches.
  if (sessions_.words().empty() && std::ranges::all_of(sessions_.rows(), &SessionRow::is_command)) {
    return PaletteMessage{"На сервере пока нет сессий. Выберите «Новая сессия» или «Серверы».",
                          false};
  }
  if (sessions_.is_cleared())
    return PaletteMessage{"Выбор сброшен. Нажмите ↑ или ↓ либо выберите строку мышью.", false};
  if (!sessions_.rows().empty()) return std::nullopt;
  return PaletteMessage{"Совпадений нет. Измените запрос.", false};
}

std::string Palette::server_caption() const {
  const std::string& label = sessions_.server().label;
  std::string caption = label.empty() ? "Сервер" : label;
  if (sessions_.has_several() && pooled_servers > 1)
    caption += fmt::format(" · пул: {}", pooled_servers);
  return caption;
}

// ---- Which server it is ----

/// A terminal is on its way from another server, whatever becomes of this one.
bool Palette::awaits_elsewhere(SlotId server) const {
  return request_.is_opening() && request_.server() != server;
}

void Palette::set_source(SessionList::Active active) {
  // What another one was asked for, or this one while another was listed, is still on its way.
  const bool goes_on =
      awaits_elsewhere(active.server) || (request_.is_opening() && active.server != server());
  // What a connection left open, or that another one is lost, is still to be read.
  const Status status = request_.status();
  // Copied to outlive finish(): an Unconfirmed status, or the loss of some server other than the
  // new one, is put back. Any other status goes with the request.
  const bool is_news = status.kind == Status::Kind::Unconfirmed ||
                       (status.lost != SlotId::None && status.lost != active.server);
  if (!goes_on) request_.finish(is_news ? status : Status());
  // Comes last, because server() above must still give the server that was listed until now.
  sessions_.set_active(std::move(active));
}

void Palette::await_connection(SlotId server) {
  sessions_.set_active({server});
  if (!awaits_elsewhere(server))
    request_.begin(PaletteRequest::Connecting{}, server, "Подключение…");
}

// Settings that can't be read count as no favourites plus an error text. False means that both are
// the same as before, and then nothing is touched.
bool Palette::load_session_settings(const base::Result<SessionSettings>& settings) {
  std::set<PaneKey> favorites = settings ? settings->favorites : std::set<PaneKey>();
  std::optional<std::string> error;
  if (!settings) error = settings.error().text;
  if (favorites == sessions_.favorites() && error == settings_error_) return false;
  settings_error_ = std::move(error);
  const std::optional<size_t> before = sessions_.selected();
  sessions_.set_favorites(std::move(favorites));
  // New favourites can move the selected row. If it was at index 5 and is now at 0, the list
  // scrolls after it; with no selection before, the scroll position is left alone.
  if (before && sessions_.selected() != before) scroll_to(Scroll::ToSelection);
  return true;
}

void Palette::show_machines(std::shared_ptr<const Machines::Catalog> catalog) {
  if (catalog == machines.catalog()) return;
  const auto* row = std::get_if<FleetRow>(&focus_);
  // The focus holds an index, which means nothing in another catalog. The route is copied before
  // the old catalog is let go, then looked up in the new one: a machine that moved from row 3 to
  // row 1 takes the focus along. If it has gone, the focus goes to FleetBack.
  std::optional<headless::Route> focused;
  if (row && row->index < machines.count()) focused = machines.catalog()->places[row->index].route;
  machines.set_catalog(std::move(catalog));
  if (!focused || machines.count() == 0) return;
  const std::vector<Machines::Place>& places = machines.catalog()->places;
  auto place = std::ranges::find(places, *focused, &Machines::Place::route);
  if (place == places.end()) {
    focus_ = Button::FleetBack;
  } else {
    focus_ = FleetRow{static_cast<size_t>(place - places.begin())};
  }
}

void Palette::show_settings_error(std::string text) {
  settings_error_ = std::move(text);
  // message() puts a ListError ahead of the settings error, so it would hide the new text.
  if (request_.status().kind == Status::Kind::ListError) request_.finish();  // an older one
  scroll_to(Scroll::ToTop);
}

// ---- The sessions ----

namespace {

/// All panes are of one brain, and each is listed once.
bool are_consistent(const std::vector<ProjectedRow>& panes) {
  std::unordered_set<std::string_view> ids;
  // An empty list passes, and panes[0] isn't read then. The set holds views of the ids, which is
  // enough because `panes` outlives it.
  return std::ranges::all_of(panes, [&](const ProjectedRow& pane) {
    return !pane.instance_uuid.empty() && pane.instance_uuid == panes[0].instance_uuid &&
           !pane.pane_id.empty() && ids.insert(pane.pane_id).second;
  });
}

// Within one source the revision decides: 6 is older than a known 7, while another 7 is not and is
// taken. With equal epochs but otherwise different sources, the known session wins.
bool is_older(const ProjectedSession& session, const ProjectedSession& known) {
  if (session.source.epoch != known.source.epoch) return session.source.epoch < known.source.epoch;
  return session.source != known.source || session.revision < known.revision;
}

bool changes_session(const ManageRequest& request) {
  return !std::holds_alternative<ManageRequest::PreviewClose>(request.what);
}

}  // namespace

void Palette::show_servers(std::vector<ConnectedServer> servers, SessionList::Active active,
                           std::string_view note) {
  bool is_mixed = false;  // the current server has panes of several brains
  for (ConnectedServer& server : servers) {
    // Reports can arrive late, so an older session is replaced by the known one before anything
    // below looks at it.
    const ProjectedSession* known = session_of(server.slot);
    if (known && server.session && is_older(*server.session, *known))
      server.session = sessions_.find_server(server.slot)->session;
    // The check is for servers that have no session and report bare panes. A list that fails it is
    // emptied, not shown in part.
    if (server.session || are_consistent(server.panes)) continue;
    server.panes.clear();
    is_mixed |= server.slot == active.server;
  }
  // Must come before sessions_.show(), since it compares the session known so far with the new
  // one.
  recheck_form(servers);
  auto current = std::ranges::find(servers, active.server, &ConnectedServer::slot);
  const bool is_there = current != servers.end();
  // Worked out now because `servers` is moved away below, and `current` can't be used after that.
  const bool is_listed = is_there && current->is_listed;

  const std::optional<RowKey> selected = sessions_.selected_key();
  sessions_.show(std::move(servers), std::move(active));
  if (sessions_.selected_key() != selected) scroll_to(Scroll::ToSelection);
  constexpr char mixed[] = "Список содержит несовместимые идентификаторы mux. Обновите его.";
  // From here on server() is the new active server. Comparing the text keeps a repeated mixed list
  // from raising the same error, clearing the selection and scrolling again.
  if (is_mixed && !awaits_elsewhere(server()) && request_.status().text != mixed) {
    request_.finish();
    show_list_error(mixed);
  } else if (is_listed && !is_mixed) {
    settle_request(note);
  } else if (is_there && request_.is_idle() && request_.status().kind == Status::Kind::None) {
    // The server is connected but its list isn't here yet. This begins only when nothing is
    // pending and no status is waiting to be read.
    request_.begin(PaletteRequest::Refresh{}, server(), "Обновление списка…");
  }
  // scroll_to() keeps the larger value, so ToTop prevails over the ToSelection asked for above.
  if (!note.empty()) scroll_to(Scroll::ToTop);
}

/// The user is asked to close what they see, and it may have changed.
void Palette::recheck_form(const std::vector<ConnectedServer>& servers) {
  const auto* close = form_ ? form_->as<PaletteForm::CloseConfirm>() : nullptr;
  if (!close) return;
  const ProjectedSession* before = session_of(form_->server);
  auto now = std::ranges::find(servers, form_->server, &ConnectedServer::slot);
  // Without a session on both sides there is nothing to compare, and the form stays as it is.
  if (!before || now == servers.end() || !now->session) return;
  if (std::optional<std::string> change = changed_since(close->plan, *before, *now->session))
    open_form(PaletteForm::Message{*std::move(change)}, form_->server);
}

/// Whether the answer may still come, now that the sessions are these.
bool Palette::may_be_answered() const {
  if (request_.pending<PaletteRequest::Detach>()) return true;
  // This list is about another server and can't settle the request, so anything pending there goes
  // on.
  if (request_.server() != server()) return !request_.is_idle();
  if (const auto* operation = request_.pending<PaletteRequest::Operation>())
    return sessions_.is_current(operation->request.source);
  if (const auto* open = request_.pending<PaletteRequest::Open>())
    return sessions_.find_pane(server(), open->pane.pane_id) != nullptr;
  // Pending requests of the remaining kinds, such as Refresh and Connecting, give false here: the
  // arrival of the list is what they waited for.
  const auto* create = request_.pending<PaletteRequest::Create>();
  const std::span<const ProjectedRow> panes = sessions_.server().running();
  // Without panes nobody knew which brain it was.
  return create && (create->instance_uuid.empty() || panes.empty() ||
                    create->instance_uuid == panes[0].instance_uuid);
}

/// The list is here, and what was asked for before may be over.
void Palette::settle_request(std::string_view note) {
  // Whoever leaves a terminal for a new one hears of the old one's end meanwhile.
  const bool goes_on = may_be_answered() && (note.empty() || request_.is_opening());
  if (goes_on || (request_.is_idle() && note.empty())) return;
  const auto* operation = request_.pending<PaletteRequest::Operation>();
  // A change may have been carried out although its answer is lost, so it ends as unconfirmed.
  // PreviewClose changes nothing and can end without that.
  const bool was_change = operation && changes_session(operation->request);
  const bool was_wanted = request_.pending<PaletteRequest::Detach>() != nullptr;
  const Status status = request_.status();
  request_.finish();
  if (was_change || (status.kind == Status::Kind::Unconfirmed && !note.empty())) {
    show_unconfirmed(note);
  } else if (status.kind == Status::Kind::Unconfirmed) {
    request_.finish(status);
  } else if (!note.empty()) {
    // After a Detach the end of the terminal was asked for, so the note is a plain notice;
    // otherwise it is an error.
    request_.finish(
        {was_wanted ? Status::Kind::Notice : Status::Kind::ListError, std::string(note)});
  }
}

// ---- Answers ----

void Palette::apply(const Source& source, ManageOutcome outcome, uint64_t stamp) {
  // An answer counts if it has the stamp and source of the pending operation. A late or repeated
  // one is dropped without a message.
  const auto* operation = request_.pending<PaletteRequest::Operation>();
  if (!operation || operation->request.stamp != stamp || operation->request.source != source)
    return;
  const SlotId server = request_.server();
  // A copy, because finish() ends the request that `operation` points into, and conclude() may
  // begin the next one.
  const ManageRequest asked = operation->request;
  request_.finish();
  focus_ = Button::Filter;
  std::visit([&](auto& what) { conclude(asked, server, what); }, outcome.what);
  // Not ready means that conclude() has opened a form or begun to open a terminal, and then the
  // list isn't scrolled.
  if (is_ready()) scroll_to(Scroll::ToTop);  // where the message is
}

void Palette::conclude(const ManageRequest&, SlotId, ManageOutcome::Failed& failed) {
  show_list_error(std::move(failed.text));
}

void Palette::conclude(const ManageRequest& asked, SlotId server, ManageOutcome::Created& created) {
  if (!creates_terminal(asked)) return refuse_answer();
  // The new pane must already be in the list, since its instance_uuid and directory are taken from
  // there. The request then goes on as an Open for that pane.
  const ProjectedRow* pane = sessions_.find_pane(server, created.pane_id);
  if (!pane) return show_list_error("Созданная панель отсутствует в снимке. Обновите список.");
  PaletteRequest::Open open{{asked.source.target, pane->instance_uuid, created.pane_id}};
  if (created.unavailable_folder) {
    open.notice = fmt::format("Папка {} недоступна. Открыта {}", *created.unavailable_folder,
                              pane->directory);
  }
  request_.begin(std::move(open), server, "Открытие терминала…");
}

std::string Palette::folder_notice() const {
  const auto* open = request_.pending<PaletteRequest::Open>();
  return open ? open->notice : "";
}

void Palette::conclude(const ManageRequest& asked, SlotId server, ManageOutcome::Planned& planned) {
  // The plan must be for the very tab or space that was asked about, on the same brain. The order
  // of the checks matters: session() is dereferenced only after is_current() has passed.
  const auto* preview = std::get_if<ManageRequest::PreviewClose>(&asked.what);
  const CloseTarget& target = planned.plan.target;
  bool fits = preview && sessions_.is_current(asked.source) && sessions_.session()->safe_close &&
              target.instance_uuid == asked.source.instance_uuid &&
              RowTarget{target.space, target.tab} == preview->target;
  if (!fits) return refuse_answer();
  open_form(PaletteForm::CloseConfirm{std::move(planned.plan)}, server);
}

void Palette::conclude(const ManageRequest& asked, SlotId, ManageOutcome::Renamed&) {
  if (!std::holds_alternative<ManageRequest::Rename>(asked.what)) return refuse_answer();
  request_.notice("Имя изменено");
}

void Palette::conclude(const ManageRequest& asked, SlotId, ManageOutcome::Closed&) {
  if (!std::holds_alternative<ManageRequest::ConfirmClose>(asked.what)) return refuse_answer();
  request_.notice("Группа закрыта");
}

void Palette::refuse_answer() {
  show_list_error("Ответ не соответствует операции. Проверьте список сессий.");
}

// ---- What goes wrong ----

void Palette::show_list_error(std::string text, SlotId lost) {
  request_.fail(std::move(text), lost);
  sessions_.clear_selection();
  scroll_to(Scroll::ToTop);  // where it stands
}

void Palette::note_lost_input() {
  request_.note_lost_input();
  scroll_to(Scroll::ToTop);
}

void Palette::show_unconfirmed(std::string_view detail, SlotId lost) {
  request_.leave_unconfirmed(detail, lost);
  sessions_.clear_selection();
}

void Palette::lose_connection(SlotId server, std::string_view why) {
  // The form learns of the loss even when one of the returns below leaves the list and the request
  // alone.
  if (form_ && form_->server == server) form_->error = why;
  const bool was_asked = !request_.is_idle() && request_.server() == server;
  // Passes over a server that is neither asked nor listed, and any loss while a terminal is on its
  // way from another server.
  if ((!was_asked && server != this->server()) || awaits_elsewhere(server)) return;
  if (request_.is_idle() && request_.status().text == why) return;  // it was tried once more
  // The list may have told of the end before, and what was asked is unconfirmed since then.
  const bool is_unconfirmed = request_.status().kind == Status::Kind::Unconfirmed;
  // An Operation or a Create may have reached the server before the connection went, so its
  // outcome is unknown. A Detach wanted this end, and no error is shown for it unless an
  // unconfirmed status was already there.
  const bool is_open_question = was_asked && (request_.pending<PaletteRequest::Operation>() ||
                                              request_.pending<PaletteRequest::Create>());
  const bool is_done = was_asked && request_.pending<PaletteRequest::Detach>();
  request_.finish();
  if (is_open_question || is_unconfirmed) {
    show_unconfirmed(why, server);
  } else if (!is_done) {
    show_list_error(std::string(why), server);
  }
  scroll_to(Scroll::ToTop);
}

void Palette::note_connected(SlotId server) {
  // The counterpart of lose_connection(): the loss of this server is no longer news, and a form
  // for it drops its error but stays open.
  request_.end_loss(server);
  if (form_ && form_->server == server) form_->error.clear();
}

}  // namespace corvel
