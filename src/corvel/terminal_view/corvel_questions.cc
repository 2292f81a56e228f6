// Questions to the user, who answers before anything else.
#include <utility>

#include "corvel/terminal_view/corvel.h"
#include "vantor/elements/prompt.h"
#include "vantor/platform/receive.h"

namespace corvel {

/// The answer that changes nothing comes first, and has the focus.
static vantor::PromptRequest question_with(vantor::PromptLevel level, std::string message,
                                           std::string detail, vantor::SharedText yes) {
  using Kind = vantor::PromptAnswer::Kind;
  return {level,
          std::move(message),
          std::move(detail),
          {{Kind::Cancel, "Отмена"}, {Kind::Other, std::move(yes)}}};
}

void Corvel::ask(vantor::PromptRequest question, Answered answered, Window& window, Context& cx) {
  auto answer = vantor::open_prompt(window, cx.app(), question);
  cx.spawn([answer = std::move(answer), answered = std::move(answered)](
               vantor::WeakEntity<Corvel> view,
               vantor::AsyncContext cx) mutable -> vantor::Future<void> {
      const bool is_yes = co_await vantor::next(answer) == 1;
      (void)view.update(cx, [&](Corvel& self, Context& cx) { answered(is_yes, self, cx); });
    }).detach();
}

// ---- Of a link ----

void Corvel::ask_about_link(OpenItem pressed, AskAboutLink question, Window& window, Context& cx) {
  // While the question was open, the program may have printed another link in the same place.
  auto answered = [pressed = std::move(pressed)](bool is_yes, Corvel& self, Context& cx) {
    if (is_yes && self.can_select() &&
        is_still_there(pressed, self.shown_->key(), self.shown_.screen().content))
      cx.app().open_url(std::get<ScreenLink>(pressed.item).url);
  };
  ask(question_with(vantor::PromptLevel::Info, std::move(question.message),
                    std::move(question.detail), "Открыть"),
      std::move(answered), window, cx);
}

// ---- Of a connection ----

namespace {

/// The answer that a worker waits for: no, unless the user says yes.
class Permission {
 public:
  explicit Permission(base::Sender<bool> reply) : reply_(std::move(reply)) {}
  Permission(Permission&&) = default;
  ~Permission() { answer(false); }

  void answer(bool is_allowed) {
    if (reply_) (void)std::exchange(reply_, {}).try_send(std::move(is_allowed));
  }

 private:
  base::Sender<bool> reply_;
};

}  // namespace

void Corvel::apply(SessionEvent::PermissionRequested& asked, Window& window, Context& cx) {
  Permission permission(std::move(asked.reply));
  if (std::exchange(is_permission_asked_, true)) return;  // one at a time
  pointer_.discard_selection();
  jump_.close();
  composition_.clear();
  auto answered = [permission = std::move(permission)](bool is_yes, Corvel& self,
                                                       Context&) mutable {
    self.is_permission_asked_ = false;
    permission.answer(is_yes);
  };
  ask(question_with(vantor::PromptLevel::Warning, "Подключению требуется разрешение",
                    std::move(asked.question), "Разрешить"),
      std::move(answered), window, cx);
  cx.notify();
}

}  // namespace corvel
