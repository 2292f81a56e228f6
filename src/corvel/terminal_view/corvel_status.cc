// What the chips of the status bar do.
#include "corvel/appearance/appearance_menu.h"
#include "corvel/terminal_view/corvel.h"

namespace corvel {

// Goes round in a ring: System, Black, White and System again, so three clicks on the chip end
// where they began.
static Tone next(Tone tone) {
  return tone == Tone::System ? Tone::Black : tone == Tone::Black ? Tone::White : Tone::System;
}

void Corvel::on_status_click(StatusChipAction action, Window& window, Context& cx) {
  using enum StatusChipAction;
  switch (action) {
    case ScrollToBottom: return scroll_to_live_end(cx);
    case ResetFontSize: return appearance_set_font_size(ZoomStep::Reset, cx);
    case NextTheme: return appearance_set_tone(next(appearance_tone(cx)), cx);
    case NeedsYou: return answer_calls(cx);
    case ResumeAll: return resume_all_tabs(cx);
    case OpenSettings: return open_palette(window, cx);
    case None: return;
  }
}

void Corvel::answer_calls(Context& cx) {
  const PaneMeta calls = connections_.slots().count_calls();
  if (calls.waiting == 0 || !shown_ || front() || typing_.awaits_another()) return;
  using enum FarCommand::JumpTo;
  typing_.turn();  // whoever clicks has looked
  // New calls come first. With waiting 3 and waiting_new 1 the step is NewlyWaiting; with
  // waiting_new 0 it is Waiting, and the check above has already ruled out that nobody waits.
  take_step(PaneStep{calls.waiting_new > 0 ? NewlyWaiting : Waiting}, cx);
}

}  // namespace corvel
