#include "corvel/server_settings/view/headless_view.h"

#include <chrono>
#include <utility>

#include "corvel/server_pages/ssh_form_page.h"
#include "corvel/server_pages/view/page_keys.h"
#include "corvel/server_pages/view/paste_line.h"
#include "corvel/server_pages/view/run_request.h"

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
  Asked asked{session, TRY(jobs.ask(session, request, stop))};
  if (!drops_this_client(request.action, session)) return asked;
  if (auto profile = jobs.unpair(session.profile)) {
    asked.session.profile = *std::move(profile);
  } else {
    asked.trouble = std::move(profile.error().text);
  }
  return asked;
}

}  // namespace

HeadlessView::HeadlessView(Context& cx, Window& window, Start start)
    : start_(std::move(start)),
      focus_(cx.app().new_focus_handle()),
      field_focus_(cx.app().new_focus_handle()) {
  show_servers(window, cx);
}

// ---- Pages ----

void HeadlessView::open(ManagePage page, Window& window, Context& cx) {
  page_.show(std::move(page));
  notice_.clear();
  is_at_root_ = false;
  place_focus(window);
  cx.notify();
}

void HeadlessView::tell(std::string text, Window& window, Context& cx) {
  page_.show(OpenPage::Message{std::move(text)});
  place_focus(window);
  cx.notify();
}

void HeadlessView::show_servers(Window& window, Context& cx) {
  management_.reset();
  selected_.clear();
  window.set_title(headless_window_title);
  ManagedServers servers{.listed = start_.listed,
                         .current_key = start_.current_key,
                         .current_fingerprint = start_.current_fingerprint};
  if (start_.config_dir) {
    if (auto profiles = load_owner_profiles(*start_.config_dir)) servers.profiles = *profiles;
    servers.names = read_connection_names(*start_.config_dir).value_or(ConnectionNames());
  }
  open(servers_page(servers), window, cx);
  is_at_root_ = true;
}

void HeadlessView::set_listed(std::vector<ListedServer> listed, Window& window, Context& cx) {
  if (start_.listed == listed) return;
  start_.listed = std::move(listed);
  if (!is_at_root_) return;
  const PageControl focused = page_.focused();
  show_servers(window, cx);
  page_.focus(focused);
  place_focus(window);
}

void HeadlessView::go_back(Window& window, Context& cx) {
  if (is_at_root_) return start_.leave(window, cx);
  if (management_ && corvel::go_back(management_->editor)) return show_editor(window, cx);
  if (std::holds_alternative<OpenPage::Waiting>(page_.content())) {
    return tell(
        "Ожидание отменено. Если запрос был передан, результат неизвестен. Сверьте состояние перед "
        "повтором.",
        window, cx);
  }
  // A search leads back to the form with what was searched for.
  const ManagePage* page = page_.page();
  if (page && !page->actions.empty() &&
      std::holds_alternative<AdminRequest::FindProfiles>(page->actions[0].request.what))
    return open_ssh_form(std::string(page_.entry(0).text()), window, cx);
  show_servers(window, cx);
}

void HeadlessView::open_ssh_form(std::string_view typed, Window& window, Context& cx) {
  open(ssh_form_page(), window, cx);
  page_.edit(0)->set_text(typed);
  page_.focus({PageControl::Field});
  place_focus(window);
}

// ---- Input ----

void HeadlessView::place_focus(Window& window) {
  window.focus(page_.is_in_field() ? field_focus_ : focus_);
}

bool HeadlessView::press_key(const vantor::KeyPress& press, Window& window, Context& cx) {
  const std::optional<size_t> choice = page_.focused_choice();
  const OpenPage::KeyUse use = page_.press_key(press);
  place_focus(window);
  // What would be used has to be looked at first.
  if (page_.focused_choice() != choice) seen_.renew(window);
  const bool is_escape = press.keystroke.key == "escape";
  if (use.pressed && (is_escape || seen_.is_seen()))
    act(*use.pressed, page_.press(*use.pressed), window, cx);
  if (use.is_used) cx.notify();
  return use.is_used;
}

void HeadlessView::paste(Window&, Context& cx) {
  vantor::TextEntry* entry = page_.is_in_field() ? page_.edit(page_.focused().index) : nullptr;
  if (!entry) return;
  notice_ = paste_line(*entry, cx.app());
  follow_typing();
  cx.notify();
}

void HeadlessView::act(const PageControl& control, std::optional<AdminRequest> request,
                       Window& window, Context& cx) {
  if (control.kind == PageControl::Back) return go_back(window, cx);
  place_focus(window);
  cx.notify();
  if (request) run(*std::move(request), window, cx);
}

void HeadlessView::run(AdminRequest request, Window& window, Context& cx) {
  if (auto* submit = std::get_if<AdminRequest::EditorSubmit>(&request.what))
    return this->submit(submit->action, window, cx);
  if (auto* profile = std::get_if<AdminRequest::OpenEditor>(&request.what))
    return open_profile(std::move(profile->profile), window, cx);
  if (std::holds_alternative<AdminRequest::OpenSshForm>(request.what))
    return open_ssh_form({}, window, cx);
  if (!start_.config_dir) return;
  if (auto* service = std::get_if<AdminRequest::ServicePage>(&request.what))
    selected_ = service->profile;
  management_.reset();
  is_at_root_ = false;
  run_request(page_, start_.jobs.pages, std::move(request), window, cx,
              [](HeadlessView& self, AdminOutcome outcome, Window& window, Context& cx) {
                self.take_outcome(std::move(outcome), window, cx);
              });
  place_focus(window);
}

void HeadlessView::take_outcome(AdminOutcome outcome, Window& window, Context& cx) {
  seen_.renew(window);
  if (auto* route = std::get_if<PairedRoute>(&outcome))
    return connect(std::move(*route), window, cx);
  if (std::holds_alternative<Forgotten>(outcome)) return show_servers(window, cx);
  if (auto* failed = std::get_if<Failed>(&outcome))
    return tell(std::move(failed->text), window, cx);
  ManagePage page = std::get<ManagePage>(std::move(outcome));
  std::vector<RowAction>& tabs = page.extras.row_actions;
  if (!selected_.empty() && tabs.empty()) {
    tabs = {
        {.label = "Обзор", .request = {AdminRequest::OpenEditor{selected_}}},
        {.label = "Служба", .request = {AdminRequest::ServicePage{selected_}}, .disabled = true}};
  }
  open(std::move(page), window, cx);
}

void HeadlessView::connect(PairedRoute route, Window& window, Context& cx) {
  if (!route.pairing) return start_.connect(std::move(route), window, cx);
  auto pair = [jobs = start_.jobs, pairing = *std::move(route.pairing)](std::stop_token stop) {
    return jobs.pair(pairing, std::move(stop));
  };
  auto take = [source = std::move(route.source)](HeadlessView& self, Result<> paired,
                                                 Window& window, Context& cx) {
    self.seen_.renew(window);
    if (!paired) return self.tell(std::move(paired.error().text), window, cx);
    // A terminal that is open stays in front.
    self.start_.is_docked ? self.show_servers(window, cx)
                          : self.start_.connect({source}, window, cx);
  };
  run_on_page(page_, owner_step, std::move(pair), window, cx, std::move(take));
  place_focus(window);
}

// ---- The settings of one server ----

void HeadlessView::open_profile(std::string profile, Window& window, Context& cx) {
  if (!start_.config_dir) return;
  management_.reset();
  is_at_root_ = false;
  selected_ = profile;
  auto open = [jobs = start_.jobs, profile](std::stop_token stop) {
    return jobs.open(profile, std::move(stop));
  };
  auto take = [profile](HeadlessView& self, Result<OpenedOwner> opened, Window& window,
                        Context& cx) {
    self.seen_.renew(window);
    if (!opened) return self.show_unanswered(profile, std::move(opened.error().text), window, cx);
    OwnerSession session = opened->session;
    auto clock = [&app = cx.app()] { return time_now(app.now()); };
    self.management_ = {std::move(session), make_editor(profile, *std::move(opened), clock)};
    self.show_editor(window, cx);
  };
  run_on_page(page_, owner_step, std::move(open), window, cx, std::move(take));
  place_focus(window);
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
  open(std::move(page), window, cx);
}

void HeadlessView::show_editor(Window& window, Context& cx) {
  ManagePage page = current_page(management_->editor);
  const bool has_field = !page.extras.fields.empty() && !page.extras.searchable;
  open(std::move(page), window, cx);
  if (has_field) page_.focus({PageControl::Field});
  place_focus(window);
  follow_invitation(window, cx);
}

void HeadlessView::submit(uint64_t action, Window& window, Context& cx) {
  if (!management_) return;
  for (size_t i = 0; i < page_.field_count(); ++i)
    if (!page_.entry(i).marked().empty()) return;  // an input method isn't done with it
  ManagementEditor& editor = management_->editor;
  const uint64_t serial = editor.page_serial;
  auto request = run_action(editor, action, typed_texts());
  if (!request) {
    ManagePage page = current_page(editor);
    page.extras.status = {std::move(request.error().text), PageTone::Error};
    page_.renew(std::move(page));
    page_.focus({PageControl::Back});
    page_.scroll_to_start();
    return place_focus(window);
  }
  if (*request) return ask(**std::move(request), window, cx);
  if (editor.page_serial != serial) return show_editor(window, cx);
  // Whoever goes through switches finds the focus where it was.
  page_.renew(current_page(editor));
}

void HeadlessView::ask(owner::OwnerRequest request, Window& window, Context& cx) {
  auto ask = [jobs = start_.jobs, session = management_->session, request = std::move(request)](
                 std::stop_token stop) { return ask_server(jobs, session, request, stop); };
  auto take = [editor = std::move(management_->editor)](HeadlessView& self, Result<Asked> asked,
                                                        Window& window, Context& cx) mutable {
    self.seen_.renew(window);
    if (!asked) return self.tell(std::move(asked.error().text), window, cx);
    auto next = apply_reply(editor, std::move(asked->reply));
    if (!asked->trouble.empty()) editor.notice = {std::move(asked->trouble), PageTone::Error};
    self.management_ = {std::move(asked->session), std::move(editor)};
    next ? self.ask(*std::move(next), window, cx) : self.show_editor(window, cx);
  };
  management_.reset();
  run_on_page(page_, owner_step, std::move(ask), window, cx, std::move(take));
  place_focus(window);
}

// ---- What changes by itself ----

std::vector<std::string> HeadlessView::typed_texts() const {
  std::vector<std::string> texts;
  for (size_t i = 0; i < page_.field_count(); ++i) texts.push_back(page_.entry(i).text());
  return texts;
}

/// The search of a page answers each letter.
void HeadlessView::follow_typing() {
  if (management_ && page_.field_count() > 0 &&
      set_filter(management_->editor, page_.entry(0).text()))
    page_.renew(current_page(management_->editor));
}

void HeadlessView::follow_invitation(Window& window, Context& cx) {
  invitation_clock_ = {};
  if (!live_invitation(management_->editor)) return;
  auto follow = [window = window.id](vantor::WeakEntity<HeadlessView> view,
                                     vantor::AsyncContext cx) -> vantor::Future<void> {
    for (bool goes_on = true; goes_on;) {
      co_await cx.timer(std::chrono::seconds(1));
      goes_on = false;
      (void)cx.update_window(window, [&](Window& window, vantor::App& app) {
        return view.update(
            app, [&](HeadlessView& self, Context& cx) { goes_on = self.count_down(window, cx); });
      });
    }
  };
  invitation_clock_ = cx.spawn(std::move(follow));
}

bool HeadlessView::count_down(Window& window, Context& cx) {
  if (!management_) return false;
  cx.notify();
  if (live_invitation(management_->editor)) {
    page_.renew(current_page(management_->editor));
    return true;
  }
  corvel::go_back(management_->editor);
  seen_.renew(window);  // Enter was meant for the page before
  show_editor(window, cx);
  return false;
}

// ---- What is seen ----

vantor::TextField::Edit HeadlessView::edit_field(size_t field,
                                                 const vantor::WeakEntity<HeadlessView>& view) {
  return [view, field](Window&, vantor::App& app,
                       const std::function<void(vantor::TextEntry&)>& change) {
    (void)view.update(app, [&](HeadlessView& self, Context& cx) {
      vantor::TextEntry* entry = self.page_.edit(field);
      if (!entry) return;
      const vantor::TextEntry before = *entry;
      change(*entry);
      if (*entry == before) return;
      self.notice_.clear();
      self.follow_typing();
      cx.notify();
    });
  };
}

vantor::AnyElement HeadlessView::render(Window& window, Context& cx) {
  const SheetContext sheet = start_.sheet(window);
  auto press = [serial = page_.serial()](HeadlessView& self, const PageControl& control,
                                         Window& window, Context& cx) {
    // Another page may have come since the frame.
    if (self.page_.serial() == serial) self.act(control, self.page_.click(control), window, cx);
  };
  const PageListeners listeners{
      .press = cx.listener(press),
      .edit = [view = cx.weak()](size_t field) { return edit_field(field, view); },
      .field_focus = field_focus_};
  vantor::Div& column = sheet_column(sheet);
  if (start_.is_docked) {
    column.py(sheet.size(2, 6));
  } else if (sheet.is_tall && !shows_invitation()) {
    const bool is_message = std::holds_alternative<OpenPage::Message>(page_.content());
    column.child(sheet_header(sheet, is_message ? vantor::SharedText("Ошибка запроса")
                                                : vantor::SharedText("Настройки · Headless")));
  }
  column.child(manage_sheet(sheet, page_, listeners));
  if (!notice_.empty()) column.child(notice_text(sheet, notice_));
  return column.child(manage_footer(sheet, page_, listeners))
      .id("headless")
      .track_focus(focus_)
      .on_key_down(cx.listener(
          [](HeadlessView& self, const vantor::KeyPress& press, Window& window, Context& cx) {
            if (self.press_key(press, window, cx)) cx.app().stop_propagation();
          }));
}

}  // namespace corvel
