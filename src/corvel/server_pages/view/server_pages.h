// The pages for servers while somebody works on them: the one in front with its focus, what is
// asked for there, and what comes of it. A part of the view that shows them, which says where they
// lead:
//
//   pages_(*this, cx, {.jobs = jobs, .connect = &View::connect, .leave = &View::go_back, ...})
//
//   pages_.run({AdminRequest::Refresh{profile}}, window, cx);
//   if (pages_.press_key(press, window, cx)) cx.app().stop_propagation();
//   return pages_.fill(sheet_column(sheet), sheet, cx);
//
// Requests run in the background. Whoever leaves the page meanwhile has the job told to stop, and
// never hears of its result.
//
// Main thread only.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "corvel/server_pages/ssh_form_page.h"
#include "corvel/server_pages/view/manage_sheet.h"
#include "corvel/server_pages/view/paste_line.h"
#include "corvel/server_pages/view/seen_mark.h"
#include "vantor/app/entity_context.h"
#include "vantor/window/window.h"

namespace corvel {

template <class View>
class ServerPages {
 public:
  using Window = vantor::Window;
  using Context = vantor::EntityContext<View>;

  struct Ways {
    /// Null where nothing can be kept: then nothing can be done either.
    AdminJobs jobs;
    PairingJob pair;
    /// What the user reads while this client is being paired.
    std::string pairing_step;

    /// Whether the view carries a request out by itself. It sees each of them first.
    bool (View::*take)(const AdminRequest&, Window&, Context&) = nullptr;
    /// Somebody has changed the text of a field.
    void (View::*typed)() = nullptr;

    /// Terminals of this server are wanted.
    void (View::*connect)(const headless::SourceKind&, Window&, Context&);
    /// The same, and this client has only now been paired with it.
    void (View::*paired)(const headless::SourceKind&, Window&, Context&);
    /// A profile is gone.
    void (View::*forgotten)(Window&, Context&);
    /// The user goes back from the page.
    void (View::*leave)(Window&, Context&);
  };
  ServerPages(View& view, vantor::App& app, Ways ways)
      : view_(view),
        ways_(std::move(ways)),
        focus_(app.new_focus_handle()),
        field_focus_(app.new_focus_handle()) {}
  ServerPages(const ServerPages&) = delete;
  ServerPages& operator=(const ServerPages&) = delete;

  // ---- What is in front ----

  /// A page, a message, or something that takes its time.
  template <class Content>
  void show(Content content, Window& window, Context& cx);
  /// The form for a server that this client doesn't know yet.
  void show_ssh_form(std::string_view typed, Window& window, Context& cx);
  /// The view shows something else. Nobody waits for an answer any more.
  void close() { page_.show(OpenPage::Message()); }

  OpenPage& page() { return page_; }
  const OpenPage& page() const { return page_; }

  /// Tabs for each page that comes as an answer and has none of its own.
  std::vector<RowAction> tabs;
  /// What the user has to know beside what the page says.
  std::string notice;
  /// Whatever comes by itself renews it.
  SeenMark seen;

  // ---- What is done there ----

  void run(AdminRequest request, Window& window, Context& cx);
  /// `job(std::stop_token)` runs in the background, while the page says what is being done.
  /// `done(View&, result, Window&, Context&)` hears of its result.
  template <class Job, class Done>
  void wait_for(std::string step, Job job, Window& window, Context& cx, Done done);

  /// False for a key that does nothing here.
  bool press_key(const vantor::KeyPress& press, Window& window, Context& cx);
  void paste(Context& cx);

  // ---- What is seen ----

  /// The focus of the view, and that of the field that somebody types in.
  const vantor::FocusHandle& focus() const { return focus_; }
  const vantor::FocusHandle& field_focus() const { return field_focus_; }
  void place_focus(Window& window) { window.focus(page_.is_in_field() ? field_focus_ : focus_); }

  /// Puts the page below what stands in the column, and below it what can be done there.
  vantor::Div& fill(vantor::Div& column, const SheetContext& sheet, Context& cx);

 private:
  void act(const PageControl& control, std::optional<AdminRequest> request, Window& window,
           Context& cx);
  void leave(Window& window, Context& cx);
  void take(AdminOutcome outcome, Window& window, Context& cx);
  void pair(PairedRoute route, Window& window, Context& cx);
  void follow_typing(Context& cx);
  vantor::TextField::Edit edit_field(size_t field, const vantor::WeakEntity<View>& view);

  View& view_;
  const Ways ways_;
  const vantor::FocusHandle focus_;
  const vantor::FocusHandle field_focus_;
  OpenPage page_;
};

// ---- What is in front ----

template <class View>
template <class Content>
void ServerPages<View>::show(Content content, Window& window, Context& cx) {
  page_.show(std::move(content));
  notice.clear();
  place_focus(window);
  cx.notify();
}

template <class View>
void ServerPages<View>::show_ssh_form(std::string_view typed, Window& window, Context& cx) {
  show(ssh_form_page(), window, cx);
  page_.edit(0)->set_text(typed);
  page_.focus({PageControl::Field});
  place_focus(window);
}

// ---- Requests ----

template <class View>
template <class Job, class Done>
void ServerPages<View>::wait_for(std::string step, Job job, Window& window, Context& cx,
                                 Done done) {
  // These pages are there for as long as their view is.
  auto run = [this, job = std::move(job), window = window.id, done = std::move(done)](
                 vantor::WeakEntity<View> view,
                 vantor::AsyncContext cx) mutable -> vantor::Future<void> {
    auto result = co_await cx.background().spawn(std::move(job));
    (void)view.update(cx, window, [&](View& self, Window& window, Context& cx) {
      seen.renew(window);
      done(self, std::move(result), window, cx);
      cx.notify();
    });
  };
  show(OpenPage::Waiting{std::move(step), cx.spawn(std::move(run))}, window, cx);
}

template <class View>
void ServerPages<View>::run(AdminRequest request, Window& window, Context& cx) {
  if (ways_.take && (view_.*ways_.take)(request, window, cx)) return;
  if (std::holds_alternative<AdminRequest::OpenSshForm>(request.what))
    return show_ssh_form({}, window, cx);
  std::string step(first_step(request));
  if (!ways_.jobs || step.empty()) return;
  auto job = [jobs = ways_.jobs, request = std::move(request)](std::stop_token stop) {
    return jobs(request, std::move(stop));
  };
  wait_for(std::move(step), std::move(job), window, cx,
           [this](View&, AdminOutcome outcome, Window& window, Context& cx) {
             take(std::move(outcome), window, cx);
           });
}

template <class View>
void ServerPages<View>::take(AdminOutcome outcome, Window& window, Context& cx) {
  if (auto* route = std::get_if<PairedRoute>(&outcome)) {
    if (route->pairing) return pair(std::move(*route), window, cx);
    return (view_.*ways_.connect)(route->source, window, cx);
  }
  if (std::holds_alternative<Forgotten>(outcome)) return (view_.*ways_.forgotten)(window, cx);
  if (auto* failed = std::get_if<Failed>(&outcome))
    return show(OpenPage::Message{std::move(failed->text)}, window, cx);
  ManagePage page = std::get<ManagePage>(std::move(outcome));
  if (page.extras.row_actions.empty()) page.extras.row_actions = tabs;
  show(std::move(page), window, cx);
}

template <class View>
void ServerPages<View>::pair(PairedRoute route, Window& window, Context& cx) {
  auto pair = [pair = ways_.pair, pairing = *std::move(route.pairing)](std::stop_token stop) {
    return pair(pairing, std::move(stop));
  };
  auto take = [this, source = std::move(route.source)](View& view, base::Result<> paired,
                                                       Window& window, Context& cx) {
    if (paired) return (view.*ways_.paired)(source, window, cx);
    show(OpenPage::Message{std::move(paired.error().text)}, window, cx);
  };
  wait_for(ways_.pairing_step, std::move(pair), window, cx, std::move(take));
}

// ---- Input ----

template <class View>
bool ServerPages<View>::press_key(const vantor::KeyPress& press, Window& window, Context& cx) {
  const std::optional<size_t> choice = page_.focused_choice();
  const OpenPage::KeyUse use = page_.press_key(press);
  place_focus(window);
  // What would be used has to be looked at first.
  if (page_.focused_choice() != choice) seen.renew(window);
  const bool is_escape = press.keystroke.key == "escape";
  if (use.pressed && (is_escape || seen.is_seen()))
    act(*use.pressed, page_.press(*use.pressed), window, cx);
  if (use.is_used) cx.notify();
  return use.is_used;
}

template <class View>
void ServerPages<View>::act(const PageControl& control, std::optional<AdminRequest> request,
                            Window& window, Context& cx) {
  if (control.kind == PageControl::Back) return leave(window, cx);
  place_focus(window);
  cx.notify();
  if (request) run(*std::move(request), window, cx);
}

template <class View>
void ServerPages<View>::leave(Window& window, Context& cx) {
  // A search leads back to the form with what was searched for.
  const ManagePage* page = page_.page();
  if (page && !page->actions.empty() &&
      std::holds_alternative<AdminRequest::FindProfiles>(page->actions[0].request.what))
    return show_ssh_form(std::string(page_.entry(0).text()), window, cx);
  (view_.*ways_.leave)(window, cx);
}

template <class View>
void ServerPages<View>::paste(Context& cx) {
  vantor::TextEntry* entry = page_.is_in_field() ? page_.edit(page_.focused().index) : nullptr;
  if (!entry) return;
  notice = paste_line(*entry, cx.app());
  follow_typing(cx);
}

template <class View>
void ServerPages<View>::follow_typing(Context& cx) {
  if (ways_.typed) (view_.*ways_.typed)();
  cx.notify();
}

// ---- What is seen ----

template <class View>
vantor::TextField::Edit ServerPages<View>::edit_field(size_t field,
                                                      const vantor::WeakEntity<View>& view) {
  return [this, view, field](Window&, vantor::App& app,
                             const std::function<void(vantor::TextEntry&)>& change) {
    (void)view.update(app, [&](View&, Context& cx) {
      vantor::TextEntry* entry = page_.edit(field);
      if (!entry) return;
      const vantor::TextEntry before = *entry;
      change(*entry);
      if (*entry == before) return;
      notice.clear();
      follow_typing(cx);
    });
  };
}

template <class View>
vantor::Div& ServerPages<View>::fill(vantor::Div& column, const SheetContext& sheet, Context& cx) {
  auto press = [this, serial = page_.serial()](View&, const PageControl& control, Window& window,
                                               Context& cx) {
    // The click is for what was seen, and another page may have come since the frame.
    if (page_.serial() == serial) act(control, page_.click(control), window, cx);
  };
  const PageListeners listeners{
      .press = cx.listener(press),
      .edit = [this, view = cx.weak()](size_t field) { return edit_field(field, view); },
      .field_focus = field_focus_};
  column.child(manage_sheet(sheet, page_, listeners));
  if (!notice.empty()) column.child(notice_text(sheet, notice));
  return column.child(manage_footer(sheet, page_, listeners));
}

}  // namespace corvel
