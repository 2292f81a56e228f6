// New servers, and the pages on which those over SSH are managed.
#include <utility>

#include "corvel/invitation/error_text.h"
#include "corvel/invitation/qr_invitation.h"
#include "corvel/server_list/view/servers_view.h"
#include "corvel/server_pages/ssh_form_page.h"
#include "corvel/server_pages/view/run_request.h"
#include "vantor/platform/receive.h"

namespace corvel {

using headless::PairingInvitation;

// ---- Invitations ----

void ServersView::take_invitation(std::expected<PairingInvitation, std::string_view> invitation,
                                  DoorAction::Kind way, Window& window, Context& cx) {
  if (invitation)
    return open({DoorView::Confirm{*std::move(invitation)}}, {DoorAction::Connect}, window, cx);
  open({DoorView::AddServer()}, {way}, window, cx);
  door_.notice = invitation_error_text(invitation.error(),
                                       way == DoorAction::File
                                           ? "Не найдено приглашение. Нужен QR в PNG или JPEG."
                                           : "Вставьте приглашение целиком, не код или ссылку.");
}

void ServersView::paste_invitation(Window& window, Context& cx) {
  if (auto text = cx.app().read_text_from_clipboard().value_or(std::nullopt))
    return take_invitation(headless::parse_pairing_text(*text), DoorAction::Paste, window, cx);
  open({DoorView::AddServer()}, {DoorAction::Paste}, window, cx);
  door_.notice = "В буфере обмена нет текста.";
}

/// Whoever leaves the page ends the task, and never hears of the picture.
void ServersView::open_qr_file(Window& window, Context& cx) {
  open({DoorView::PickingFile()}, {DoorAction::Back}, window, cx);
  auto read = [chosen = cx.app().prompt_for_paths({.prompt = "Открыть QR-код"}),
               window = window.id](vantor::WeakEntity<ServersView> view,
                                   vantor::AsyncContext cx) -> vantor::Future<void> {
    auto tell = [&](auto news) {
      (void)cx.update_window(window, [&](Window& window, vantor::App& app) {
        return view.update(app, [&](ServersView& self, Context& cx) {
          news(self, window, cx);
          self.seen_.renew(window);
        });
      });
    };
    std::optional<vantor::ChosenPaths> answer = co_await vantor::next(chosen);
    const bool is_cancelled = answer && *answer && !**answer;
    const bool has_file = answer && *answer && **answer && (**answer)->size() == 1;
    if (!has_file) {
      tell([&](ServersView& self, Window& window, Context& cx) {
        self.open({DoorView::AddServer()}, {DoorAction::File}, window, cx);
        if (!is_cancelled) self.door_.notice = "Не удалось открыть выбор файла.";
      });
      co_return;
    }
    auto invitation = co_await cx.background().spawn(
        [path = (**answer)->front()] { return read_qr_invitation(path); });
    tell([&](ServersView& self, Window& window, Context& cx) {
      self.take_invitation(std::move(invitation), DoorAction::File, window, cx);
    });
  };
  door_.work = cx.spawn(std::move(read));
}

// ---- Servers over SSH ----

void ServersView::open_ssh_form(std::string_view typed, Window& window, Context& cx) {
  open({DoorView::Page()}, {}, window, cx);
  page_.show(ssh_form_page());
  page_.edit(0)->set_text(typed);
  page_.focus({PageControl::Field});
  place_focus(window);
}

void ServersView::act_on_page(PageControl control, std::optional<AdminRequest> request,
                              Window& window, Context& cx) {
  if (control.kind == PageControl::Back) return leave_page(window, cx);
  place_focus(window);
  cx.notify();
  if (request) run(*std::move(request), window, cx);
}

void ServersView::run(AdminRequest request, Window& window, Context& cx) {
  if (!start_.config_dir || first_step(request).empty()) return;
  open({DoorView::Page()}, {}, window, cx);
  run_request(page_, start_.jobs, std::move(request), window, cx,
              [](ServersView& self, AdminOutcome outcome, Window& window, Context& cx) {
                self.take_outcome(std::move(outcome), window, cx);
              });
}

void ServersView::take_outcome(AdminOutcome outcome, Window& window, Context& cx) {
  seen_.renew(window);
  if (auto* route = std::get_if<PairedRoute>(&outcome)) {
    if (!route->pairing) return connect(route->source, window, cx);
    return pair(*std::move(route->pairing), std::move(route->source), window, cx);
  }
  if (std::holds_alternative<Forgotten>(outcome)) return refresh_lists(window, cx);
  open({DoorView::Page()}, {}, window, cx);
  if (auto* page = std::get_if<ManagePage>(&outcome)) {
    page_.show(std::move(*page));
  } else {
    page_.show(OpenPage::Message{std::get<Failed>(std::move(outcome)).text});
  }
  place_focus(window);
}

void ServersView::pair(NewPairing pairing, SourceKind source, Window& window, Context& cx) {
  open({DoorView::Page()}, {}, window, cx);
  auto pair = [jobs = start_.headless, pairing = std::move(pairing)](std::stop_token stop) {
    return jobs.pair(pairing, std::move(stop));
  };
  run_on_page(page_, "Подключаем эту Corvel…", std::move(pair), window, cx,
              [source = std::move(source)](ServersView& self, base::Result<> paired, Window& window,
                                           Context& cx) {
                if (paired) return self.connect(source, window, cx);
                self.take_outcome(Failed{std::move(paired.error().text)}, window, cx);
              });
}

/// A search leads back to the form with what was searched for, and the form to the other ways.
void ServersView::leave_page(Window& window, Context& cx) {
  const ManagePage* page = page_.page();
  const AdminRequest* first = page && !page->actions.empty() ? &page->actions[0].request : nullptr;
  if (first && std::holds_alternative<AdminRequest::FindProfiles>(first->what))
    return open_ssh_form(std::string(page_.entry(0).text()), window, cx);
  if (first && std::holds_alternative<AdminRequest::CheckEntry>(first->what))
    return open({DoorView::AddServer()}, {DoorAction::Ssh}, window, cx);
  refresh_lists(window, cx);
}

}  // namespace corvel
