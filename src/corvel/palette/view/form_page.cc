/*
 * Builds the form that takes the place of the list: a menu for a space or tab, the entry of a
 * name, the confirmation of a close, or a message that a close was called off. A title with the
 * server stands on top, a scrolling body in the middle and the cancel button below. The body is
 * filled by the overload of fill that matches the variant held by the form. Buttons change nothing
 * themselves; they send a step together with the form's stamp, which ties the press to the form it
 * was drawn for. The palette must have a form, since the pointer to it is used unchecked.
 */
#include <fmt/format.h>

#include <algorithm>
#include <string>
#include <vector>

#include "corvel/palette/view/pages.h"
#include "corvel/palette/view/rows.h"

namespace corvel {

using vantor::Div;
using vantor::div;
using vantor::style;

namespace {

using FormStep = PaletteAction::FormStep;

// Unlike line(), this sets no truncation, so a long warning isn't shortened to an ellipsis.
Div& form_line(std::string text, const vantor::Hsla& color) {
  return div()
      .flex_none()
      .w(vantor::part(1))
      .py(4)
      .text_size(13)
      .line_height(18)
      .text_color(color)
      .child(std::move(text));
}

/// A button of the form. `ends` tells one by which something is lost.
Div& step_button(const FrameRef& frame, Button button, vantor::SharedText label, FormStep step,
                 bool ends = false) {
  const Material& material = frame->material;
  const PaletteForm& form = *frame->palette->form();
  // The look follows the role of the button, not its step: the main button of the menu renames,
  // that of the other forms submits.
  const bool is_main = button == Button::DialogSubmit;
  vantor::Hsla ink = ends ? material.error() : material.accent();
  Div& body = div()
                  .flex()
                  .center()
                  .h(vantor::part(1))
                  .px(8)
                  .rounded(4)
                  .nowrap()
                  .text_size(13)
                  .line_height(16)
                  .font_weight(vantor::FontWeight::semibold)
                  .text_color(ink)
                  .child(std::move(label));
  // The fill is the ink at 11 percent, so a main button that ends something is tinted in the error
  // color and any other in the accent. Solid materials get no tint.
  if (is_main && !material.solid) {
    vantor::Hsla fill = ink;
    fill.alpha = 0.11f;
    body.bg(fill);
  }
  // The id is made from the step, so the buttons of one form need different steps. The menu, for
  // one, has Rename, Inspect and Cancel.
  return focus_frame(*frame, button)
      .id({"form-step", static_cast<uint64_t>(step)})
      .flex()
      .flex_none()
      .h(32)
      .p(1)
      .rounded(6)
      .cursor(vantor::CursorStyle::PointingHand)
      .hover(style().bg(material.wash_fill()))
      .on_click(presses(frame, {PaletteAction::Form{form.stamp, step}}))
      .child(body);
}

/// Buttons as wide as their text, in a row of their own.
Div& buttons(std::initializer_list<Div*> buttons) {
  // The buttons come as pointers because an initializer list can't hold references.
  Div& row = div().row().flex_none().flex_wrap().gap(6).py(4);
  for (Div* button : buttons) row.child(*button);
  return row;
}

/// "Space s1 › Tab t2 · Логи"
std::string subject(const Palette& palette, const RowTarget& target) {
  // The target is looked up anew each time the form is drawn, since it may have gone while the
  // form was open. Without a tab in the target, the place ends after the space.
  std::optional<SpaceTab> found = palette.find_form_target(target);
  if (!found) return "Цель недоступна";
  std::string place = "Space " + target.space;
  if (target.tab) place += " › Tab " + *target.tab;
  return fmt::format("{} · {}", place, shown_name(found->label()));
}

// ---- The bodies ----

void fill(Div& body, const FrameRef& frame, const PaletteForm::GroupMenu& menu) {
  const Material& material = frame->material;
  body.child(form_line(subject(*frame->palette, menu.target), material.muted_text()));
  Div& rename = step_button(frame, Button::DialogSubmit, "Переименовать", FormStep::Rename);
  // Renaming is offered in either case. Where the sessions can't be closed, a line in the error
  // color takes the place of the second button, so no step towards closing can be sent from here.
  if (frame->palette->sessions().can_close()) {
    body.child(
        buttons({&rename, &step_button(frame, Button::More, "Закрыть…", FormStep::Inspect, true)}));
  } else {
    body.child(buttons({&rename}));
    body.child(form_line("Закрытие недоступно. Нужно обновить mux на сервере.", material.error()));
  }
}

void fill(Div& body, const FrameRef& frame, const PaletteForm::NameEntry& entry) {
  const Material& material = frame->material;
  const PaletteForm& form = *frame->palette->form();
  body.child(filter_field(frame));
  // One form serves two purposes: with a target it renames a space or tab, without one it creates
  // a space. Both send the same Submit step, so whoever handles it has to tell them apart by the
  // form.
  if (entry.renames) {
    std::string about = subject(*frame->palette, *entry.renames) + " · Общее имя для всех клиентов";
    if (entry.replace_on_type) about += " · Ввод заменит имя";
    body.child(form_line(std::move(about), material.muted_text()));
    body.child(buttons({&step_button(frame, Button::DialogSubmit, "Сохранить", FormStep::Submit)}));
    return;
  }
  body.child(form_line("Первая вкладка с оболочкой откроется сразу.", material.muted_text()));
  // The create button is focused through DialogSubmit like the main button of the other forms,
  // which lets the same keys reach it.
  body.child(buttons(
      {&create_button(frame, "create-space",
                      {.what = Creates::Space,
                       .label = "Создать Space",
                       .action = PaletteAction{PaletteAction::Form{form.stamp, FormStep::Submit}},
                       .has_focus = frame->palette->has_focus(Button::DialogSubmit)})}));
}

// The pane id alone doesn't settle it; the active pane must also belong to the instance that the
// plan is for. Without an active pane nothing counts as shown.
bool is_shown_pane(const Palette& palette, const ClosePlan& plan, const std::string& pane_id) {
  const std::optional<PaneKey>& active = palette.sessions().active().pane;
  return active && active->pane_id == pane_id && active->instance_uuid == plan.target.instance_uuid;
}

// Lists what the plan would close, tab by tab and pane by pane, and gathers the totals for the
// warning on the way. The text comes from the plan stored in the form, not from the current
// sessions; only the mark for the pane in view is worked out afresh.
void fill(Div& body, const FrameRef& frame, const PaletteForm::CloseConfirm& close) {
  const Material& material = frame->material;
  const ClosePlan& plan = close.plan;
  const std::string space =
      fmt::format("Space {} · {}", plan.target.space, shown_name(plan.space_label));
  // The number of tabs is named only when a whole space is closed.
  body.child(
      form_line(plan.target.tab ? space : fmt::format("{} · вкладки: {}", space, plan.tabs.size()),
                material.text()));
  size_t running = 0;
  size_t asleep = 0;
  bool closes_shown = false;
  for (const ClosePlan::Tab& tab : plan.tabs) {
    body.child(
        form_line(fmt::format("Tab {} · {}", tab.id, shown_name(tab.label)), material.text()));
    for (const ClosePlan::Pane& pane : tab.panes) {
      (pane.dormant ? asleep : running) += 1;
      const bool is_shown = is_shown_pane(*frame->palette, plan, pane.id);
      // Once set, it stays set, so one shown pane among many is enough for the warning below.
      closes_shown |= is_shown;
      body.child(
          form_line(fmt::format("{} · {} · {}{}", pane.id, shown_title(pane.label),
                                session_state_word(pane.status), is_shown ? " · Сейчас" : ""),
                    material.muted_text())
              .pl(16));
    }
  }
  // The sentences are joined in a fixed order, each ending in a blank for the next. Closing the
  // only tab of a space, with one running pane that is in view, warns that the space goes too,
  // then that the current terminal closes, then counts 1 running and 0 asleep.
  std::string summary;
  if (plan.removes_space)
    summary =
        plan.target.tab ? "Последняя вкладка: Space тоже будет удалён. " : "Space будет удалён. ";
  if (closes_shown) summary += "Текущий терминал закроется. ";
  summary += fmt::format(
      "Завершить терминалы: {}. Удалить спящие записи: {}. Несохранённая работа может быть "
      "потеряна.",
      running, asleep);
  body.child(form_line(std::move(summary), material.error()));
  vantor::SharedText label =
      either(plan.target.tab.has_value(), "Завершить Tab", "Завершить Space");
  body.child(buttons({&step_button(frame, Button::DialogSubmit, label, FormStep::Submit, true)}));
}

// Adds no button of its own, so the only way on is the one at the foot of the page.
void fill(Div& body, const FrameRef& frame, const PaletteForm::Message& message) {
  body.child(form_line(shown_name(message.text), frame->material.text()));
  body.child(form_line(
      "Команда закрытия не отправлена. Чтобы проверить новый состав, выберите «Закрыть…» ещё раз.",
      frame->material.muted_text()));
}

// The last case is reached by elimination: a form that is no menu, confirmation or name entry is
// taken for a message. A further kind of form needs a check of its own here.
const char* title_of(const PaletteForm& form) {
  if (form.as<PaletteForm::GroupMenu>()) return "Действия";
  if (form.as<PaletteForm::CloseConfirm>()) return "Закрытие группы";
  const auto* name = form.as<PaletteForm::NameEntry>();
  return !name ? "Закрытие отменено" : name->renames ? "Переименование" : "Новый Space";
}

}  // namespace

vantor::AnyElement form_page(const FrameRef& frame) {
  const PaletteForm& form = *frame->palette->form();
  const Material& material = frame->material;
  const std::string server = form.server_label.empty() ? "Сервер" : shown_name(form.server_label);
  Div& body = div()
                  .id("tree-form-body")
                  .column()
                  .flex_1()
                  .min_h(0)
                  .gap(frame->metrics.is_short ? 2 : 6)
                  .overflow_y(vantor::Overflow::Scroll)
                  .track_scroll(frame->memory.form());
  // The cancel button lies outside the scrolling body and the filter field near its top, so
  // neither needs the submit button scrolled into view. With the focus anywhere else it is asked
  // for.
  frame->memory.reveal_submit(!frame->palette->has_focus(Button::DialogCancel) &&
                              !frame->palette->has_focus(Button::Filter));
  // Added before the body is filled, so an error stands above everything else in it.
  if (!form.error.empty()) body.child(message_line(material, {form.error, true}));
  // Every alternative of the body needs an overload of fill above; without one this doesn't
  // compile.
  std::visit([&](const auto& what) { fill(body, frame, what); }, form.body);
  const bool is_message = form.as<PaletteForm::Message>() != nullptr;
  return div()
      .column()
      .size_full()
      .min_h(0)
      .gap(6)
      .px(frame->metrics.gap)
      .py(frame->metrics.is_short ? 5 : 16)
      .child(line(fmt::format("{} · {}", title_of(form), server), 15, 20, material.text())
                 .flex_none()
                 .font_weight(vantor::FontWeight::semibold))
      .child(body)
      .child(div()
                 .row()
                 .flex_none()
                 .justify_content(vantor::AlignContent::FlexEnd)
                 .child(step_button(frame, Button::DialogCancel,
                                    either(is_message, "К списку", "Отмена"), FormStep::Cancel)));
}

}  // namespace corvel
