#include "corvel/server_settings/view/headless_view.h"

#include <chrono>
#include <utility>

namespace corvel {

using base::Result;

namespace {

constexpr const char* owner_step = "Запрос к Headless…";

EditorTime time_now(vantor::Instant now) {
  using namespace std::chrono;
  const auto unix_time = floor<seconds>(system_clock::now()).time_since_epoch().count();
  return {now, static_cast<uint64_t>(std::max<int64_t>(unix_time, 0))};
}

/// Whether this client can't come in any more once the server has done it.
bool drops_this_client(const owner::OwnerAction& action, const OwnerSession& session) {
  auto* access = std::get_if<owner::Access>(&action);
  if (!access || !session.profile.pair) return false;
  const std::string& own_id = session.profile.pair->id;
  if (auto* revoke = std::get_if<owner::access::Revoke>(&access->op))
    return revoke->device.id == own_id;
  if (auto* rekey = std::get_if<owner::access::Rekey>(&access->op))
    return rekey->device.id == own_id;
  return std::holds_alternative<owner::access::ChangeLock>(access->op);
}

/// What a request leaves behind: the session, too, may be another one by then.
struct Asked {
  OwnerSession session;
  owner::ResponseV3 reply;
  /// What went wrong once the server had done its part.
  std::string trouble = {};
};

Result<Asked> ask_server(const HeadlessJobs& jobs, const OwnerSession& session,
                         const owner::OwnerRequest& request, const std::stop_token& stop) {
  // How things are can always be asked: a gateway that has started again answers a new session.
  if (std::holds_alternative<owner::ReadSnapshot>(request.action)) {
    OpenedOwner opened = TRY(jobs.open(session.profile.route.id, stop));
    return Asked{std::move(opened.session), std::move(opened.reply)};
  }
  Asked asked{session, TRY(jobs.ask(session, request, stop))};
  if (!drops_this_client(request.action, session)) return asked;
  if (auto profile = jobs.unpair(session.profile)) {
    asked.session.profile = *std::move(profile);
  } else {
    asked.trouble = std::move(profile.error().text);
  }
  return asked;
}

/// The tabs that lead from the page of a server's service to its settings.
std::vector<RowAction> service_tabs(const std::string& profile) {
  return {{.label = "Обзор", .request = {AdminRequest::OpenEditor{profile}}},
          {.label = "Служба", .request = {AdminRequest::ServicePage{profile}}, .disabled = true}};
}

}  // namespace

HeadlessView::HeadlessView(Context& cx, Window& window, Start start)
    : start_(std::move(start)),
      pages_(*this, cx,
             {.jobs = start_.config_dir ? start_.jobs.pages : nullptr,
              .pair = start_.jobs.pair,
              .pairing_step = owner_step,
              .take = &HeadlessView::take,
              .typed = &HeadlessView::follow_typing,
              .connect = &HeadlessView::connect,
              .paired = &HeadlessView::follow_pairing,
              .forgotten = &HeadlessView::show_servers,
              .leave = &HeadlessView::go_back}) {
  show_servers(window, cx);
}

// ---- Pages ----

void HeadlessView::show_servers(Window& window, Context& cx) {
  management_.reset();
  pages_.tabs.clear();
  is_at_root_ = true;
  window.set_title(headless_window_title);
  ManagedServers servers{.listed = start_.listed,
                         .current_key = start_.current_key,
                         .current_fingerprint = start_.current_fingerprint};
  if (start_.config_dir) {
    if (auto profiles = load_owner_profiles(*start_.config_dir)) servers.profiles = *profiles;
    servers.names = read_connection_names(*start_.config_dir).value_or(ConnectionNames());
  }
  pages_.show(servers_page(servers), window, cx);
}

void HeadlessView::set_listed(std::vector<ListedServer> listed, Window& window, Context& cx) {
  if (start_.listed == listed) return;
  start_.listed = std::move(listed);
  if (!is_at_root_) return;
  const PageControl focused = pages_.page().focused();
  show_servers(window, cx);
  pages_.page().focus(focused);
  pages_.place_focus(window);
}

bool HeadlessView::take(const AdminRequest& request, Window& window, Context& cx) {
  if (auto* submit = std::get_if<AdminRequest::EditorSubmit>(&request.what)) {
    this->submit(submit->action, window, cx);
    return true;
  }
  if (auto* profile = std::get_if<AdminRequest::OpenEditor>(&request.what)) {
    open_profile(profile->profile, window, cx);
    return true;
  }
  management_.reset();
  is_at_root_ = false;
  if (auto* service = std::get_if<AdminRequest::ServicePage>(&request.what))
    pages_.tabs = service_tabs(service->profile);
  return false;
}

void HeadlessView::connect(const headless::SourceKind& source, Window& window, Context& cx) {
  start_.connect({source}, window, cx);
}

/// A terminal that is open stays in front.
void HeadlessView::follow_pairing(const headless::SourceKind& source, Window& window, Context& cx) {
  start_.is_docked ? show_servers(window, cx) : connect(source, window, cx);
}

void HeadlessView::go_back(Window& window, Context& cx) {
  if (is_at_root_) return start_.leave(window, cx);
  if (std::holds_alternative<OpenPage::Waiting>(pages_.page().content())) {
    if (go_on_editing({"Ожидание отменено.", PageTone::Neutral}, window, cx)) return;
    return pages_.show(
        OpenPage::Message{"Ожидание отменено. Если запрос был передан, результат неизвестен. "
                          "Сверьте состояние перед повтором."},
        window, cx);
  }
  if (management_ && corvel::go_back(management_->editor)) return show_editor(window, cx);
  show_servers(window, cx);
}

// ---- The settings of one server ----

void HeadlessView::open_profile(std::string profile, Window& window, Context& cx) {
  if (!start_.config_dir) return;
  management_.reset();
  is_at_root_ = false;
  pages_.tabs = service_tabs(profile);
  auto open = [jobs = start_.jobs, profile](std::stop_token stop) {
    return jobs.open(profile, std::move(stop));
  };
  auto take = [profile](HeadlessView& self, Result<OpenedOwner> opened, Window& window,
                        Context& cx) {
    if (!opened) return self.show_unanswered(profile, std::move(opened.error().text), window, cx);
    OwnerSession session = opened->session;
    auto clock = [&app = cx.app()] { return time_now(app.now()); };
    self.management_ = {std::move(session), make_editor(profile, *std::move(opened), clock)};
    self.show_editor(window, cx);
  };
  pages_.wait_for(owner_step, std::move(open), window, cx, std::move(take));
}

void HeadlessView::show_unanswered(const std::string& profile, std::string error, Window& window,
                                   Context& cx) {
  ManagePage page(
      "Шлюз не ответил",
      {"Служба Headless может быть остановлена, недоступна по IPC или требует "
       "обновления. Вы можете проверить статус, запустить или обновить службу по SSH."});
  page.extras.status = {std::move(error), PageTone::Warning};
  page.actions = {
      {"Открыть службу и обновления", {AdminRequest::ServicePage{profile}}, ActionLook::Primary},
      {"Повторить подключение", {AdminRequest::OpenEditor{profile}}, ActionLook::Secondary}};
  pages_.show(std::move(page), window, cx);
}

void HeadlessView::show_editor(Window& window, Context& cx) {
  ManagePage page = current_page(management_->editor);
  const bool has_field = !page.extras.fields.empty() && !page.extras.searchable;
  pages_.show(std::move(page), window, cx);
  if (has_field) pages_.page().focus({PageControl::Field});
  pages_.place_focus(window);
  follow_invitation(window, cx);
}

void HeadlessView::submit(uint64_t action, Window& window, Context& cx) {
  if (!management_) return;
  OpenPage& shown = pages_.page();
  for (size_t i = 0; i < shown.field_count(); ++i)
    if (!shown.entry(i).marked().empty()) return;  // an input method isn't done with it
  ManagementEditor& editor = management_->editor;
  const uint64_t serial = editor.page_serial;
  auto request = run_action(editor, action, shown.take_typed());
  if (!request) {
    ManagePage page = current_page(editor);
    page.extras.status = {std::move(request.error().text), PageTone::Error};
    shown.renew(std::move(page));
    shown.focus({PageControl::Back});
    shown.scroll_to_start();
    return pages_.place_focus(window);
  }
  if (*request) return ask(**std::move(request), window, cx);
  if (editor.page_serial != serial) return show_editor(window, cx);
  // Whoever goes through switches finds the focus where it was.
  shown.renew(current_page(editor));
}

void HeadlessView::ask(owner::OwnerRequest request, Window& window, Context& cx) {
  auto ask = [jobs = start_.jobs, session = management_->session, request = std::move(request)](
                 std::stop_token stop) { return ask_server(jobs, session, request, stop); };
  auto take = [](HeadlessView& self, Result<Asked> asked, Window& window, Context& cx) {
    if (!asked) {
      const std::string& reason = asked.error().text;
      if (self.go_on_editing({reason, PageTone::Error}, window, cx)) return;
      return self.pages_.show(OpenPage::Message{reason}, window, cx);
    }
    auto& [session, editor] = *self.management_;
    session = std::move(asked->session);
    follow_session(editor, session);
    auto next = apply_reply(editor, std::move(asked->reply));
    if (!asked->trouble.empty()) editor.notice = {std::move(asked->trouble), PageTone::Error};
    next ? self.ask(*std::move(next), window, cx) : self.show_editor(window, cx);
  };
  invitation_clock_ = {};
  pages_.wait_for(owner_step, std::move(ask), window, cx, std::move(take));
}

bool HeadlessView::go_on_editing(PageBadge reason, Window& window, Context& cx) {
  if (management_ && end_request(management_->editor, std::move(reason))) {
    show_editor(window, cx);
    return true;
  }
  management_.reset();
  return false;
}

// ---- What changes by itself ----

/// The search of a page answers each letter.
void HeadlessView::follow_typing() {
  OpenPage& page = pages_.page();
  if (management_ && page.field_count() > 0 &&
      set_filter(management_->editor, page.entry(0).text()))
    page.renew(current_page(management_->editor));
}

void HeadlessView::follow_invitation(Window& window, Context& cx) {
  invitation_clock_ = {};
  if (!live_invitation(management_->editor)) return;
  auto follow = [window = window.id](vantor::WeakEntity<HeadlessView> view,
                                     vantor::AsyncContext cx) -> vantor::Future<void> {
    for (bool goes_on = true; goes_on;) {
      co_await cx.timer(std::chrono::seconds(1));
      auto told = view.update(cx, window, [](HeadlessView& self, Window& window, Context& cx) {
        return self.count_down(window, cx);
      });
      goes_on = told.value_or(false);
    }
  };
  invitation_clock_ = cx.spawn(std::move(follow));
}

bool HeadlessView::count_down(Window& window, Context& cx) {
  if (!management_) return false;
  cx.notify();
  if (live_invitation(management_->editor)) {
    pages_.page().renew(current_page(management_->editor));
    return true;
  }
  corvel::go_back(management_->editor);
  pages_.seen.renew(window);  // Enter was meant for the page before
  show_editor(window, cx);
  return false;
}

// ---- What is seen ----

vantor::AnyElement HeadlessView::render(Window& window, Context& cx) {
  const SheetContext sheet = start_.sheet(window);
  vantor::Div& column = sheet_column(sheet);
  if (start_.is_docked) {
    column.py(sheet.size(2, 6));
  } else if (sheet.is_tall && !shows_invitation()) {
    const bool is_message = std::holds_alternative<OpenPage::Message>(pages_.page().content());
    column.child(sheet_header(sheet, is_message ? vantor::SharedText("Ошибка запроса")
                                                : vantor::SharedText("Настройки · Headless")));
  }
  return pages_.fill(column, sheet, cx)
      .id("headless")
      .track_focus(pages_.focus())
      .on_key_down(cx.listener(
          [](HeadlessView& self, const vantor::KeyPress& press, Window& window, Context& cx) {
            if (self.pages_.press_key(press, window, cx)) cx.app().stop_propagation();
          }));
}

}  // namespace corvel
