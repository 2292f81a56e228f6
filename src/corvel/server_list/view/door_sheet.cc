/*
 * Draws the servers window around and inside its simple pages: a header, a footer, and one body
 * for each. It reads the open view, the lists and the page state, and changes none of them. Each
 * button, row or option gets a DoorAction through control, and ServersView::press decides what
 * that action does. A new action therefore needs its case there as well as its place here.
 */
#include "corvel/server_list/view/door_sheet.h"

#include <array>
#include <string>
#include <utility>

#include "corvel/server_list/view/identity_panel.h"

namespace corvel {

using vantor::AnyElement;
using vantor::Div;
using vantor::div;
using vantor::FontWeight;
using vantor::SharedText;

// The kind decides both what a press does and the look: Erase alone is drawn as dangerous.
Div& DoorSheet::button(DoorAction::Kind kind, SharedText label) const {
  return sheet_button(sheet, control({kind}), std::move(label),
                      kind == DoorAction::Erase ? SheetButton::Danger : SheetButton::Usual);
}

// ---- Header and footer ----

static SharedText title_of(const DoorView& view, const OpenPage& page) {
  // The order matters: once the named pages are dealt with, whatever isn't Page is called by the
  // general title. Only then is the content of the OpenPage asked, since it says nothing about the
  // other views.
  if (view.is<DoorView::AddServer>() || view.is<DoorView::PickingFile>()) return "Добавить сервер";
  if (view.is<DoorView::Confirm>()) return "Проверьте сервер";
  if (view.is<DoorView::ConfirmForget>()) return "Забыть сервер?";
  if (view.is<DoorView::Rename>()) return "Название подключения";
  if (view.is<DoorView::Theme>()) return "Оформление";
  if (!view.is<DoorView::Page>()) return "Серверы";
  if (std::holds_alternative<OpenPage::Message>(page.content())) return "Ошибка запроса";
  return "Сервер SSH";
}

Div& DoorSheet::header(const OpenPage& page) const {
  Div& header = sheet_header(sheet, title_of(door.view(), page));
  // An empty list has its own button for adding in empty_list(), so the header doesn't offer a
  // second one.
  if (!door.view().is<DoorView::List>() || lists.saved_count() == 0) return header;
  return header
      .child(div()
                 .flex_none()
                 .px(7)
                 .rounded(6)
                 .text_size(13)
                 .line_height(21)
                 .bg(sheet.material.wash_fill())
                 .text_color(sheet.material.muted_text())
                 .child(std::to_string(lists.saved_count())))
      .child(spacer())
      .child(button(DoorAction::Add,
                    sheet.is_narrow ? SharedText("+ Добавить") : SharedText("+ Добавить сервер")));
}

Div& DoorSheet::footer(bool draws_title) const {
  const DoorView& view = door.view();
  Div& footer = sheet_footer(sheet);
  // Both views are where Back ends, so they get the general actions in place of a way back.
  if (view.is<DoorView::List>() || view.is<DoorView::Unavailable>()) {
    footer.child(button(DoorAction::Theme, "Оформление"))
        .child(button(DoorAction::Headless, "Headless"));
    // Theme, Headless and Shelf stand in the order in which the Tab key reaches them.
    if (draws_title) footer.child(button(DoorAction::Shelf, "Окно"));
    footer.child(spacer());
    // The keys need rows to act on, and the line needs a wide window.
    if (!sheet.is_narrow && lists.saved_count() > 0)
      footer.child(hint_text(sheet, "↑ ↓  Выбрать     F2  Имя     Tab  Действия"));
    return footer;
  }
  // These three wait for a decision and get a second button on the right.
  const bool asks = view.is<DoorView::Confirm>() || view.is<DoorView::ConfirmForget>() ||
                    view.is<DoorView::Rename>();
  // Reading a picture can be cancelled but has nothing to confirm: it gets the cancel label and
  // the Esc hint. Theme, which neither asks nor cancels, gets the back label with the same hint.
  const bool cancels = asks || view.is<DoorView::PickingFile>();
  footer.child(button(DoorAction::Back, cancels ? SharedText("Отмена") : SharedText("Назад")))
      .child(spacer());
  if (!asks) return footer.child(hint_text(sheet, "Esc"));
  if (view.is<DoorView::Confirm>())
    return footer.child(button(DoorAction::Connect, "Подключиться"));
  // Erase is offered only here, after the page has shown which server it is about.
  if (view.is<DoorView::ConfirmForget>()) return footer.child(button(DoorAction::Erase, "Забыть"));
  return footer.child(button(DoorAction::ClearName, "Очистить"))
      .child(button(DoorAction::SaveName, "Сохранить"));
}

// ---- Pages ----

Div& DoorSheet::empty_list() const {
  // Two cases share this layout. Nothing saved yet leads to Add; lists that couldn't be read lead
  // to Retry, which reads them again.
  const bool is_available = lists.is_available();
  Div& column = centered_column(sheet);
  if (sheet.is_tall) {
    column.child(
        server_glyph(sheet, is_available ? sheet.material.accent() : sheet.material.error(), 1.8f));
  }
  column.child(div()
                   .font_weight(FontWeight::semibold)
                   .text_size(sheet.size(14, 19))
                   .line_height(sheet.size(18, 25))
                   .child(is_available ? SharedText("Сохранённых серверов пока нет")
                                       : SharedText("Список недоступен")));
  if (sheet.is_tall || sheet.is_short) {
    column.child(hint_text(sheet, is_available
                                      ? SharedText("Откройте приглашение или войдите через SSH.")
                                      : SharedText("Проверьте доступ к профилю Corvel."))
                     .text_align(vantor::TextAlign::Center));
  }
  return column.child(is_available ? button(DoorAction::Add, "Добавить сервер")
                                   : button(DoorAction::Retry, "Повторить"));
}

AnyElement DoorSheet::add_server() const {
  struct Way {
    DoorAction::Kind action;
    SharedText title;
    SharedText hint;
  };
  // Each action is also the focus that ServersView asks for when that way fails or is left, so the
  // user comes back to the same row. The size is written out and has to grow with the entries.
  const std::array<Way, 3> ways = {{
      {DoorAction::Paste, "Вставить приглашение", "Ctrl+V"},
      {DoorAction::File, "Открыть QR-код", "PNG, JPEG"},
      {DoorAction::Ssh, "Через SSH", "Ключ или агент"},
  }};
  // The scroll position lives in DoorPage: it outlasts a redraw and starts afresh with each page.
  Div& options = scrolled_column("door-add", door.scroll()).w(vantor::part(1)).gap(gap());
  for (const Way& way : ways) {
    options.child(sheet_row(sheet, control({way.action}))
                      .flex_none()
                      .h(sheet.size(33, 64))
                      .px(sheet.size(10, 20))
                      .bg(sheet.material.card())
                      .child(div().font_weight(FontWeight::semibold).child(way.title))
                      .child(spacer())
                      .child(hint_text(sheet, way.hint)));
  }
  return centered_column(sheet).child(options);
}

AnyElement DoorSheet::picking_file() const {
  // Only a text, because the work runs in DoorPage::work and the footer has the button that ends
  // it.
  return centered_column(sheet).child(hint_text(sheet, "Читаем QR-код…"));
}

AnyElement DoorSheet::confirm(const DoorView::Confirm& confirm) const {
  // The invitation's own address and fingerprint are shown, before anything is connected.
  return identity_panel(sheet, confirm.invitation.dial, confirm.invitation.fingerprint,
                        "Сверьте адрес и отпечаток с владельцем.", door.scroll());
}

AnyElement DoorSheet::confirm_forget(const DoorView::ConfirmForget& forget) const {
  // The same panel as for a new server, filled from the row that the view carries, so it doesn't
  // depend on the list staying as it was.
  return identity_panel(sheet, forget.server.address, forget.server.fingerprint,
                        "Ключ удалится из Corvel. Доступ на сервере отзывает владелец.",
                        door.scroll());
}

AnyElement DoorSheet::rename(const DoorView::Rename& rename, const vantor::FocusHandle& field_focus,
                             vantor::TextField::Edit edit) const {
  // The address stays in sight while the name is typed, and scrolls where it is too long for the
  // room.
  Div& route = scrolled_column("name-route", door.scroll())
                   .child(div()
                              .text_size(sheet.size(12, 14))
                              .text_color(sheet.material.muted_text())
                              .child(rename.server.address));
  if (!sheet.is_short)
    route.child(hint_text(sheet, "Оставьте поле пустым, чтобы снова показывать адрес."));
  // With a minimum height of zero the column can become smaller than its content, so the route
  // scrolls and the field isn't pushed out.
  return div()
      .column()
      .flex_1()
      .min_h(0)
      .gap(gap())
      .child(sheet_field(sheet,
                         {.control = control({DoorAction::Field}),
                          .label = "Имя на этом компьютере",
                          .is_fixed_width = true,
                          .focus = field_focus,
                          .edit = std::move(edit)},
                         door.name))
      .child(route);
}

// The tone that is in use comes from the caller and marks its option as chosen.
AnyElement DoorSheet::theme(Tone tone) const {
  const std::array<std::pair<Tone, SharedText>, 3> tones = {
      {{Tone::White, "Светлая"}, {Tone::Black, "Тёмная"}, {Tone::System, "Системная"}}};
  Div& options = div().row().w(vantor::part(1)).gap(sheet.size(4, 10));
  for (const auto& [option, name] : tones) {
    // The index carries the tone's value, not a place in the list. ServersView::press casts it
    // back, so the options can be reordered freely.
    SheetControl choose = control({DoorAction::Mode, static_cast<size_t>(option)});
    options.child(sheet_option(sheet, std::move(choose), name, option == tone)
                      .flex_1()
                      .h(sheet.size(40, 64)));
  }
  return centered_column(sheet)
      .child(hint_text(sheet, "Тема окон Corvel"))
      .child(options)
      .child(button(DoorAction::Headless, "Управление Headless"));
}

}  // namespace corvel
