// New servers, and the pages on which those over SSH are managed.
#include <utility>

#include "corvel/invitation/error_text.h"
#include "corvel/invitation/qr_invitation.h"
#include "corvel/server_list/view/servers_view.h"
#include "vantor/platform/receive.h"

namespace corvel {

using headless::PairingInvitation;

// ---- Invitations ----

void ServersView::take_invitation(std::expected<PairingInvitation, std::string_view> invitation,
                                  DoorAction::Kind way, Window& window, Context& cx) {
  // A valid invitation is only shown here; connecting takes a press on the Confirm page.
  if (invitation)
    return open({DoorView::Confirm{*std::move(invitation)}}, {DoorAction::Connect}, window, cx);
  // The focus goes back to the way that failed, so that it can be tried again at once.
  open({DoorView::AddServer()}, {way}, window, cx);
  door_.notice = invitation_error_text(invitation.error(),
                                       way == DoorAction::File
                                           ? "Не найдено приглашение. Нужен QR в PNG или JPEG."
                                           : "Вставьте приглашение целиком, не код или ссылку.");
}

void ServersView::paste_invitation(Window& window, Context& cx) {
  // A clipboard that can't be read and one without text end in the same notice.
  if (auto text = cx.app().read_text_from_clipboard().value_or(std::nullopt))
    return take_invitation(headless::parse_pairing_text(*text), DoorAction::Paste, window, cx);
  open({DoorView::AddServer()}, {DoorAction::Paste}, window, cx);
  door_.notice = "В буфере обмена нет текста.";
}

/// Whoever leaves the page ends the task, and never hears of the picture.
void ServersView::open_qr_file(Window& window, Context& cx) {
  // Has to come before the task is stored below: DoorPage::open resets the work of the page.
  open({DoorView::PickingFile()}, {DoorAction::Back}, window, cx);
  auto read = [chosen = cx.app().prompt_for_paths({.prompt = "Открыть QR-код"}),
               window = window.id](vantor::WeakEntity<ServersView> view,
                                   vantor::AsyncContext cx) -> vantor::Future<void> {
    // The view is held weakly while the task waits, so news for a view that is gone is dropped.
    auto tell = [&](auto news) {
      (void)view.update(cx, window, [&](ServersView& self, Window& window, Context& cx) {
        news(self, window, cx);
        self.pages_.seen.renew(window);
      });
    };
    std::optional<vantor::ChosenPaths> answer = co_await vantor::next(chosen);
    // The answer has three layers: that one came, that it is no error, and that it holds paths.
    // Cancelling gives the first two without the third, and is no reason for a notice.
    const bool is_cancelled = answer && *answer && !**answer;
    // Exactly one path will do. Two chosen files end in the notice, just as a failed dialog does.
    const bool has_file = answer && *answer && **answer && (**answer)->size() == 1;
    if (!has_file) {
      tell([&](ServersView& self, Window& window, Context& cx) {
        self.open({DoorView::AddServer()}, {DoorAction::File}, window, cx);
        if (!is_cancelled) self.door_.notice = "Не удалось открыть выбор файла.";
      });
      co_return;
    }
    // The picture is read off the window's thread, and the closure has its own copy of the path.
    auto invitation = co_await cx.background().spawn(
        [path = (**answer)->front()] { return read_qr_invitation(path); });
    tell([&](ServersView& self, Window& window, Context& cx) {
      self.take_invitation(std::move(invitation), DoorAction::File, window, cx);
    });
  };
  // Kept in the page, so that opening another one drops the handle and with it the task.
  door_.work = cx.spawn(std::move(read));
}

// ---- Servers over SSH ----

void ServersView::run(AdminRequest request, Window& window, Context& cx) {
  // Without a configuration folder there are no routes to manage, and the open page stays.
  if (!start_.config_dir) return;
  open({DoorView::Page()}, {}, window, cx);
  pages_.run(std::move(request), window, cx);
}

void ServersView::open_ssh_form(Window& window, Context& cx) {
  open({DoorView::Page()}, {}, window, cx);
  pages_.show_ssh_form({}, window, cx);
}

/// The form leads back to the other ways.
void ServersView::leave_page(Window& window, Context& cx) {
  const ManagePage* page = pages_.page().page();
  // The form is known by its first action, CheckEntry; the list of actions may be empty, so that
  // is asked first. Other pages lead to the server list, which is read again.
  if (page && !page->actions.empty() &&
      std::holds_alternative<AdminRequest::CheckEntry>(page->actions[0].request.what))
    return open({DoorView::AddServer()}, {DoorAction::Ssh}, window, cx);
  refresh_lists(window, cx);
}

}  // namespace corvel
