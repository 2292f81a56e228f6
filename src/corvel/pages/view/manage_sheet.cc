/*
 * Draws the current content of an OpenPage as a scrolling sheet, and the footer with its buttons.
 * manage_sheet picks a message, a waiting step or a full page; for a page, a short-lived
 * ManageSheet appends tabs, card, details, fields and actions to one column and counts the
 * children as it goes. That count tells which child to scroll to after the focus has moved.
 * Nothing here changes the page except the taking of its focus-move flag: presses and edits go out
 * through the listeners.
 */
#include "corvel/pages/view/manage_sheet.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <utility>

#include "corvel/pages/ssh_profile_lines.h"

namespace corvel {

using vantor::div;
using vantor::Div;
using vantor::FontWeight;
using vantor::Hsla;
using vantor::SharedText;

namespace {

/// One page in one frame.
class ManageSheet {
 public:
  // Keeps references only, so all three arguments must outlive the object. It serves for one
  // render(), since the counters are not set back.
  ManageSheet(const SheetContext& sheet, const OpenPage& open, const PageListeners& listeners)
      : sheet_(sheet), material_(sheet.material), open_(open), listeners_(listeners) {}

  /// Adds what stands below each other, and gives the number of the child that has the focus.
  size_t render(const ManagePage& page, Div& column) {
    // add() writes through this pointer, so it must be set before the first child.
    column_ = &column;
    const PageExtras& extras = page.extras;
    // Tabs, details, fields and actions stand in the order of OpenPage::focus_order(), so that the
    // keyboard walks down the page as it is seen. A change of order belongs in both places.
    if (!extras.row_actions.empty()) add(tabs(extras.row_actions), PageControl::Tab);
    // The card can't have the focus, but it still counts as a child, or the numbers of all that
    // follows would be one too low.
    add(card(page));
    if (extras.featured) add(details(*extras.featured), PageControl::ToggleDetails);
    // Counts the typed entries and not extras.fields, because a page with just a prompt has one
    // entry and no described field.
    for (size_t i = 0; i < open_.field_count(); ++i) add(field(page, i), PageControl::Field, i);
    add_actions(page.actions);
    // Stays 0, the first child, when no child has the focus, for example when it is on the Back
    // button of the footer.
    return focused_child_;
  }

 private:
  void add(Div& child) {
    column_->child(child);
    ++children_;
  }
  void add(Div& child, PageControl::Kind kind, size_t first = 0, size_t count = SIZE_MAX) {
    const PageControl& focused = open_.focused();
    // children_ is read before the child is added, so it is the number that this child is about to
    // get, counted from 0.
    if (focused.kind == kind && focused.index - first < count) focused_child_ = children_;
    add(child);
  }

  SheetControl control(PageControl control) const {
    // Indexed by PageControl::Kind, so the names must keep the order of that enum. Together with
    // the index they give the element its id: the third tab is "tab", 2.
    static constexpr std::array<SharedText, 6> names = {"tab",    "details",     "field",
                                                        "choice", "use-profile", "back"};
    return {.id = {names[control.kind], control.index},
            .is_focused = open_.focused() == control,
            .press = listeners_.press(control)};
  }

  // Warning and Error share one colour, and so do Accent and Good. The shared return after the
  // switch also gives any other value the error colour.
  Hsla tone(PageTone tone) const {
    switch (tone) {
      case PageTone::Neutral: return material_.muted_text();
      case PageTone::Accent:
      case PageTone::Good: return material_.accent();
      case PageTone::Warning:
      case PageTone::Error: break;
    }
    return material_.error();
  }

  Div& tabs(const std::vector<RowAction>& actions) const {
    Div& strip = div().row().flex_none().flex_wrap().gap(sheet_.size(3, 5));
    // All tabs are one child of the column, so a focus on any of them scrolls to the whole strip.
    // The index in the strip is the one that OpenPage::press() looks up in row_actions.
    for (size_t i = 0; i < actions.size(); ++i) {
      const RowAction& action = actions[i];
      // A disabled tab is drawn as the one that is on, and pressing it gives no request. A badge
      // is joined to the label: "Ключи" with badge "2" reads "Ключи · 2".
      strip.child(option(control({PageControl::Tab, i}),
                         action.badge.empty() ? action.label : action.label + " · " + action.badge,
                         action.disabled)
                      .min_w(48)
                      .min_h(sheet_.size(30, 34))
                      .px(sheet_.size(7, 10)));
    }
    return strip;
  }

  Div& option(SheetControl control, std::string label, bool is_on) const {
    Div& row = sheet_option(sheet_, std::move(control), std::move(label), is_on)
                   .flex_none()
                   .rounded(6)
                   .text_size(sheet_.size(12, 13));
    // Only an option that is off gets the card's fill; one that is on keeps the look that
    // sheet_option gave it.
    return is_on ? row : row.bg(material_.card());
  }

  // ---- The card ----

  Div& card(const ManagePage& page) const {
    const PageExtras& extras = page.extras;
    // Title and badges share a row that wraps, so badges go to the next line when the title leaves
    // no room.
    Div& title = div().row().flex_wrap().gap_x(8).gap_y(3).align_items(vantor::AlignItems::Center);
    title.child(div()
                    .min_w(0)
                    .text_size(sheet_.size(14, 18))
                    .font_weight(FontWeight::semibold)
                    .child(page.title));
    for (const PageBadge& badge : extras.badges) {
      title.child(div()
                      .px(5)
                      .text_size(sheet_.size(11, 12))
                      .text_color(tone(badge.tone))
                      .child(badge.text));
    }
    Div& card = div()
                    .column()
                    .flex_none()
                    .rounded(sheet_.size(8, 12))
                    .px(sheet_.size(8, 14))
                    .py(sheet_.size(3, 10))
                    .gap(sheet_.size(2, 5))
                    .bg(material_.card())
                    .line_height(sheet_.size(16, 21))
                    .child(title);
    if (extras.caption) {
      card.child(div()
                     .text_size(sheet_.size(12, 13))
                     .text_color(material_.muted_text())
                     .child(*extras.caption));
    }
    if (extras.status) card.child(status(*extras.status));
    for (const PageLine& line : page.lines) {
      // A line with exactly the text of the status is left out, since the status above already
      // says it. A line that differs in one character is shown as well.
      bool is_told = extras.status && extras.status->text == line.text;
      if (!is_told) card.child(text_line(line));
    }
    return card;
  }

  Div& status(const PageBadge& status) const {
    return div()
        .px(8)
        .py(4)
        .rounded(6)
        .bg(material_.wash_fill())
        .border_l(2)
        .border_color(tone(status.tone))
        .text_color(tone(status.tone))
        .text_size(sheet_.size(12, 14))
        .child(status.text);
  }

  Div& text_line(const PageLine& line) const {
    // Used only for a line that names no style itself. "UID владельца: 1000" begins with "UID "
    // and so gets the fixed width, while a line with "UID " further inside stays plain.
    static constexpr std::string_view fingerprints[] = {"SHA256:", "SHA-256", "UID "};
    auto begins_line = [&](std::string_view start) { return line.text.starts_with(start); };
    LineStyle style = line.style.value_or(
        std::ranges::any_of(fingerprints, begins_line) ? LineStyle::FixedWidth : LineStyle::Plain);
    if (style == LineStyle::FixedWidth)
      return fixed_width(line.text, 12, 13).text_color(material_.muted_text());
    // Reached by Plain and Notice, which differ just in the error colour.
    Div& text = div().text_size(sheet_.size(13, 15)).child(line.text);
    return style == LineStyle::Notice ? text.text_color(material_.error()) : text;
  }

  Div& fixed_width(const std::string& text, float small, float usual) const {
    return div().font_family("Consolas").text_size(sheet_.size(small, usual)).child(text);
  }

  Div& details(const PageDetails& details) const {
    Div& box = div().column().flex_none().rounded(sheet_.size(7, 10)).bg(material_.card());
    // The heading is itself the control that opens and closes the box. The arrow shows the state
    // that the page reports; pressing it yields the request in extras.featured and changes nothing
    // here.
    box.child(sheet_row(sheet_, control({PageControl::ToggleDetails}))
                  .justify_content(vantor::AlignContent::Start)
                  .h(sheet_.size(28, 34))
                  .px(10)
                  .text_color(material_.muted_text())
                  .text_size(sheet_.size(12, 13))
                  .child((details.is_open ? "▾ " : "▸ ") + details.label));
    // A closed box ends after its heading, so its lines cost no elements.
    if (!details.is_open) return box;
    Div& lines =
        div().column().gap(2).px(10).pb(sheet_.size(4, 8)).text_color(material_.muted_text());
    for (const std::string& line : details.lines) lines.child(fixed_width(line, 12, 13));
    return box.child(lines);
  }

  // ---- Fields and actions ----

  Div& field(const ManagePage& page, size_t index) const {
    // Fixed width is the default, which a page with only a prompt keeps. A described field
    // replaces it with its own choice below.
    SheetField field{.control = control({PageControl::Field, index}),
                     .is_fixed_width = true,
                     .focus = listeners_.field_focus,
                     .edit = listeners_.edit(index)};
    // Fields and entries are matched by index: OpenPage::show() makes one entry for each field, in
    // the same order. The prompt serves as label only when there is no field for the entry.
    if (index < page.extras.fields.size()) {
      const PageField& shown = page.extras.fields[index];
      field.label = shown.label;
      field.placeholder = shown.placeholder;
      field.hint = shown.hint;
      field.is_fixed_width = shown.is_fixed_width;
    } else if (page.prompt) {
      field.label = *page.prompt;
    }
    return sheet_field(sheet_, std::move(field), open_.entry(index));
  }

  void add_actions(const std::vector<PageAction>& actions) {
    for (size_t i = 0; i < actions.size(); ++i) {
      // Anything but an option is a child of its own, and the count of 1 ties the focus to exactly
      // this index.
      if (actions[i].look != ActionLook::Option) {
        add(action(actions[i], i), PageControl::Choice, i, 1);
        continue;
      }
      // Neighbouring options are gathered into one wrapping row. For the looks Row, Option,
      // Option, Row the group starts with first = 1, the inner loop stops at i = 3, and the group
      // covers two actions.
      const size_t first = i;
      Div& group = div().row().flex_none().flex_wrap().gap(sheet_.size(3, 6));
      for (; i < actions.size() && actions[i].look == ActionLook::Option; ++i) {
        // The index is that of the whole action list, not of the group, because OpenPage::press()
        // looks the action up by it.
        group.child(option(control({PageControl::Choice, i}), actions[i].label, actions[i].is_on)
                        .min_w(52)
                        .min_h(sheet_.size(30, 34))
                        .px(sheet_.size(8, 11)));
      }
      // The group has the focus when the focused index lies in it. With first = 1 and two options,
      // index 2 gives 1 < 2 and matches; index 0 wraps round to a huge number and doesn't.
      add(group, PageControl::Choice, first, i - first);
      // The outer loop adds one again, so without this step the action after the group would be
      // skipped.
      --i;
    }
  }

  Div& action(const PageAction& action, size_t index) const {
    Div& row = sheet_row(sheet_, control({PageControl::Choice, index}))
                   .flex_none()
                   .min_h(sheet_.size(30, 38))
                   .px(10)
                   .py(4)
                   .gap(8)
                   .text_size(sheet_.size(13, 15));
    // The label may shrink below its natural width and wrap, so a long one makes the row taller
    // instead of wider.
    Div& label = div().min_w(0).child(vantor::text(action.label));
    label.base_style().text_style().white_space = vantor::WhiteSpace::Normal;
    // The border is coloured below only without the focus, so that the border which sheet_row
    // gives a focused row isn't painted over.
    const bool is_focused = open_.focused() == PageControl{PageControl::Choice, index};
    switch (action.look) {
      case ActionLook::Primary:
        return row.bg(material_.accent())
            .text_color(material_.surface())
            .font_weight(FontWeight::semibold)
            .child(label);
      case ActionLook::Secondary:
        if (!is_focused) row.border_color(material_.divider());
        return row.bg(material_.card()).child(label);
      case ActionLook::Destructive:
        if (!is_focused) row.border_color(material_.error());
        return row.bg(material_.card())
            .text_color(material_.error())
            .font_weight(FontWeight::semibold)
            .child(label);
      case ActionLook::Switch: return row.child(label.flex_1()).child(switch_mark(action.is_on));
      // Only Row gets below the switch in practice, because add_actions() puts each Option into a
      // group and never passes it here.
      case ActionLook::Row:
      case ActionLook::Option: break;
    }
    // True for a found profile that has the focus while the field still holds the text it was
    // found by. The arrow then points down to the details instead of onward.
    const bool shows_details = open_.focused_choice() == index;
    row.child(label.flex_1())
        .child(div()
                   .flex_none()
                   .text_color(material_.muted_text())
                   .child(shows_details ? SharedText("↓") : SharedText("→")));
    if (!shows_details) return row;
    return div()
        .column()
        .flex_none()
        .rounded(sheet_.size(8, 12))
        .bg(material_.card())
        .child(row)
        .child(target_details(std::get<AdminRequest::CheckKey>(action.request.what)));
  }

  Div& switch_mark(bool is_on) const {
    return div()
        .flex_none()
        .px(8)
        .py(2)
        .rounded(5)
        .font_weight(FontWeight::semibold)
        .text_size(sheet_.size(11, 12))
        .bg(is_on ? material_.selected_fill() : material_.wash_fill())
        .text_color(is_on ? material_.selected_text() : material_.muted_text())
        .child(is_on ? SharedText("Вкл.") : SharedText("Выкл."));
  }

  /// Where a profile leads, before it is used.
  Div& target_details(const AdminRequest::CheckKey& check) const {
    // Shows the target that the request itself carries, so what is read here is what the request
    // will use.
    const headless::profile::SshTarget& target = check.target;
    Div& lines = div()
                     .column()
                     .px(12)
                     .py(sheet_.size(3, 9))
                     .gap(sheet_.size(0, 3))
                     .line_height(sheet_.size(16, 21));
    lines.child(fixed_width("Адрес: " + target.host, 13, 15));
    lines.child(fixed_width(
        fmt::format("Пользователь: {}  ·  Порт SSH: {}", target.login, target.port), 13, 15));
    // The empty name leaves out the heading line, so just the lines for key file and agent follow.
    for (const std::string& line : describe_ssh_target({}, target))
      lines.child(fixed_width(line, 13, 15));
    return lines;
  }

  const SheetContext& sheet_;
  const Material& material_;
  const OpenPage& open_;
  const PageListeners& listeners_;
  Div* column_ = nullptr;
  // Number of children added so far, and so the number of the next one. Children must go through
  // add() to be counted.
  size_t children_ = 0;
  size_t focused_child_ = 0;
};

// One overload for each content other than a page; the type found in the variant picks it.
vantor::AnyElement render(const OpenPage::Message& message, const SheetContext& sheet,
                          const vantor::ScrollHandle& scroll) {
  return scrolled_column("manage-message", scroll)
      .flex_1()
      .child(div()
                 .flex_none()
                 .my(vantor::Length())
                 .px(12)
                 .text_color(sheet.material.error())
                 .child(message.text));
}

// Takes a scroll handle only to be called like the overload for messages, and doesn't use it.
vantor::AnyElement render(const OpenPage::Waiting& waiting, const SheetContext& sheet,
                          const vantor::ScrollHandle&) {
  return centered_column(sheet)
      .child(div().font_weight(FontWeight::semibold).child(waiting.step))
      .child(
          hint_text(sheet, "Отмена остановит ожидание в Corvel. Сервер уже мог выполнить запрос.")
              .text_align(vantor::TextAlign::Center));
}

}  // namespace

vantor::AnyElement manage_sheet(const SheetContext& sheet, OpenPage& page,
                                const PageListeners& listeners) {
  if (auto* message = std::get_if<OpenPage::Message>(&page.content()))
    return render(*message, sheet, page.scroll());
  if (auto* waiting = std::get_if<OpenPage::Waiting>(&page.content()))
    return render(*waiting, sheet, page.scroll());
  Div& column = scrolled_column("door-management", page.scroll()).flex_1().gap(sheet.size(4, 9));
  // With message and waiting ruled out, the content must be a ManagePage, so page() isn't null
  // here.
  size_t focused = ManageSheet(sheet, page, listeners).render(*page.page(), column);
  // Taking the flag clears it, so the sheet scrolls once for each move of the focus. Scrolling in
  // every frame would pull the page back whenever the user scrolls away from the focused child.
  if (page.take_focus_move()) {
    vantor::ScrollHandle scroll = page.scroll();
    // A profile's details are below it.
    page.focused_choice() ? scroll.scroll_to_top_of_item(focused) : scroll.scroll_to_item(focused);
  }
  return column;
}

Div& manage_footer(const SheetContext& sheet, const OpenPage& page,
                   const PageListeners& listeners) {
  // The id follows is_primary and not the control, so at most one primary and one other button can
  // stand in the footer without sharing an id.
  auto button = [&](PageControl control, SharedText label, bool is_primary = false) -> Div& {
    return sheet_button(sheet,
                        {.id = {is_primary ? SharedText("use-profile") : SharedText("back"), 0},
                         .is_focused = page.focused() == control,
                         .is_primary = is_primary,
                         .press = listeners.press(control)},
                        std::move(label));
  };
  const bool is_waiting = std::holds_alternative<OpenPage::Waiting>(page.content());
  Div& footer = sheet_footer(sheet)
                    .child(button({PageControl::Back},
                                  is_waiting ? SharedText("Отмена") : SharedText("Назад")))
                    .child(spacer());
  // Gives nothing while the page waits or shows a message, so the button for using a profile
  // appears only next to visible details. It carries the choice's index, which press() compares
  // with the focus again.
  if (std::optional<size_t> choice = page.focused_choice()) {
    if (!sheet.is_narrow) footer.child(hint_text(sheet, "↑ ↓  Выбор     Enter").pr(8));
    return footer.child(button({PageControl::UseProfile, *choice}, "Использовать профиль", true));
  }
  // While waiting there is nothing to page through, so only the Esc hint is left.
  if (!is_waiting) footer.child(hint_text(sheet, "PgUp / PgDn").pr(8));
  return footer.child(hint_text(sheet, "Esc"));
}

}  // namespace corvel
