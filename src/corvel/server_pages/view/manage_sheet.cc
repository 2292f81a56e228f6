/*
 * Draws the open page of a server as a scrolling list of rows, with a footer beneath it.
 * manage_sheet first deals with a message or a wait, which have no rows; for a page it brings the
 * focused row into view and hands the list a function that builds a ManageSheet and asks it for
 * rows by index. Elements are made anew in each frame, and what lasts between frames, such as
 * focus, scroll position and typed text, is held by OpenPage. Presses leave through PageListeners
 * as a PageControl, so nothing here changes the page's content.
 */
#include "corvel/server_pages/view/manage_sheet.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <utility>

#include "corvel/server_pages/ssh_profile_lines.h"
#include "corvel/server_pages/view/page_keys.h"
#include "vantor/elements/canvas.h"

namespace corvel {

using vantor::div;
using vantor::Div;
using vantor::FontWeight;
using vantor::Hsla;
using vantor::SharedText;

namespace {

// The listener and the control are copied into the closure, as it is called after the frame was
// built and must not refer to the arguments.
std::function<void(vantor::Window&, vantor::App&)> presses(const PageListeners& listeners,
                                                           PageControl control) {
  return [press = listeners.press, control](vantor::Window& window, vantor::App& app) {
    press(control, window, app);
  };
}

// The list pads its rows by this, and way_down takes it off again when it looks where the last row
// ends. The two must agree.
float below_row(const SheetContext& sheet) {
  return sheet.size(4, 9);
}

/// One page in one frame. Its rows are made while the list looks for their places.
class ManageSheet {
 public:
  // The open page must hold a page, not a message or a wait, since page() is dereferenced here.
  // manage_sheet returns early for the other two.
  ManageSheet(const SheetContext& sheet, float scale, const OpenPage& open,
              const PageListeners& listeners)
      : sheet_(sheet),
        material_(sheet.material),
        scale_(scale),
        open_(open),
        page_(*open.page()),
        listeners_(listeners) {}

  // The index counts rows, not actions: one row of choices may stand for several actions,
  // beginning at row.first.
  Div& row(size_t index) const {
    const PageRow& row = open_.rows()[index];
    switch (row.kind) {
      case PageRow::Tabs: return tabs(page_.extras.row_actions);
      case PageRow::Card: return card();
      case PageRow::Details: return details(*page_.extras.featured);
      case PageRow::Field: return field(row.first);
      case PageRow::Choices: break;
    }
    const PageAction& first = page_.actions[row.first];
    // The look of the first action decides for the whole row. Only options share a row; for other
    // looks just that first action is drawn.
    return first.look == ActionLook::Option ? options(row) : action(first, row.first);
  }

 private:
  SheetControl control(PageControl control) const {
    // Indexed by the kind of the control, so the order must follow that of PageControl's kinds,
    // and a new kind needs a name here. Name and index together make the id, which keeps tab 0 and
    // choice 0 apart.
    static constexpr std::array<SharedText, 6> names = {"tab",    "details",     "field",
                                                        "choice", "use-profile", "back"};
    return {.id = {names[control.kind], control.index},
            .is_focused = open_.focused() == control,
            .press = presses(listeners_, control)};
  }

  // Five tones come down to three colours: Good looks like Accent, and Warning like Error.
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
    for (size_t i = 0; i < actions.size(); ++i) {
      const RowAction& action = actions[i];
      // A disabled tab is passed on as the one that is on, so it stands out from the others.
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
    // An option that is on keeps the background that sheet_option gave it.
    return is_on ? row : row.bg(material_.card());
  }

  // ---- The card ----

  Div& card() const {
    const ManagePage& page = page_;
    const PageExtras& extras = page.extras;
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
                    .line_height(sheet_.size(16, 21));
    // The code comes first and the text of the same invitation last, beneath the lines, so one can
    // be used without the other.
    if (extras.invitation) card.child(qr_code());
    card.child(title);
    if (extras.caption) {
      card.child(div()
                     .text_size(sheet_.size(12, 13))
                     .text_color(material_.muted_text())
                     .child(*extras.caption));
    }
    if (extras.status) card.child(status(*extras.status));
    for (const PageLine& line : page.lines) {
      // The status may also be among the lines; it has been drawn above and is not told twice.
      bool is_told = extras.status && extras.status->text == line.text;
      if (!is_told) card.child(text_line(line));
    }
    if (extras.invitation) card.child(fixed_width(*extras.invitation, 12, 13));
    return card;
  }

  /// The code of the invitation, as large as it fits into the window.
  Div& qr_code() const {
    // No code could be had for this invitation, but its text is still on the card.
    if (!open_.qr_code()) return hint_text(sheet_, "Используйте текст приглашения");
    const float beside = 48;
    const float above_and_below = sheet_.size(60, 140);
    // The smallest of three limits. In a window of 800 × 400, with 140 taken off the height, these
    // are 752, 260 and 360, so the code gets 260.
    const float room =
        std::min({sheet_.width - beside, sheet_.height - above_and_below, largest_qr_code});
    // A null image means that none could be made for this room; the hint then takes its place.
    Div* image = qr_code_image(*open_.qr_code(), room, scale_);
    return image ? *image
                 : hint_text(sheet_, "Увеличьте окно для QR или используйте текст приглашения");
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
    static constexpr std::string_view fingerprints[] = {"SHA256:", "SHA-256", "UID "};
    auto begins_line = [&](std::string_view start) { return line.text.starts_with(start); };
    // A style given by the page wins. Otherwise the beginning of the line decides: a line with
    // "SHA-256" further in, like the one with the server's address, stays plain.
    LineStyle style = line.style.value_or(
        std::ranges::any_of(fingerprints, begins_line) ? LineStyle::FixedWidth : LineStyle::Plain);
    if (style == LineStyle::FixedWidth)
      return fixed_width(line.text, 12, 13).text_color(material_.muted_text());
    Div& text = div().text_size(sheet_.size(13, 15)).child(line.text);
    return style == LineStyle::Notice ? text.text_color(material_.error()) : text;
  }

  // Sets no colour: text_line gives it one, the details take that of their column, and the
  // invitation is left with that of the card.
  Div& fixed_width(const std::string& text, float small, float usual) const {
    return div().font_family("Consolas").text_size(sheet_.size(small, usual)).child(text);
  }

  Div& details(const PageDetails& details) const {
    Div& box = div().column().flex_none().rounded(sheet_.size(7, 10)).bg(material_.card());
    box.child(sheet_row(sheet_, control({PageControl::ToggleDetails}))
                  .justify_content(vantor::AlignContent::Start)
                  .h(sheet_.size(28, 34))
                  .px(10)
                  .text_color(material_.muted_text())
                  .text_size(sheet_.size(12, 13))
                  .child((details.is_open ? "▾ " : "▸ ") + details.label));
    // When closed, the box is just its heading, which is also the control that opens it.
    if (!details.is_open) return box;
    Div& lines =
        div().column().gap(2).px(10).pb(sheet_.size(4, 8)).text_color(material_.muted_text());
    for (const std::string& line : details.lines) lines.child(fixed_width(line, 12, 13));
    return box.child(lines);
  }

  // ---- Fields and actions ----

  Div& field(size_t index) const {
    // Fixed width is the default and holds for the prompt; an entry in extras.fields brings its
    // own setting.
    SheetField field{.control = control({PageControl::Field, index}),
                     .is_fixed_width = true,
                     .focus = listeners_.field_focus,
                     .edit = listeners_.edit(index)};
    // A page with a prompt and no fields, such as the SSH form, has nothing at this index, and its
    // prompt serves as the label.
    if (index < page_.extras.fields.size()) {
      const PageField& shown = page_.extras.fields[index];
      field.label = shown.label;
      field.placeholder = shown.placeholder;
      field.hint = shown.hint;
      field.is_fixed_width = shown.is_fixed_width;
    } else if (page_.prompt) {
      field.label = *page_.prompt;
    }
    return sheet_field(sheet_, std::move(field), open_.entry(index));
  }

  Div& options(const PageRow& row) const {
    Div& group = div().row().flex_none().flex_wrap().gap(sheet_.size(3, 6));
    // Counts through the actions of the page, not of the group: a row with first 2 and count 3 has
    // the controls 2, 3 and 4, which is what a press reports.
    for (size_t i = row.first; i < row.first + row.count; ++i) {
      const PageAction& action = page_.actions[i];
      group.child(option(control({PageControl::Choice, i}), action.label, action.is_on)
                      .min_w(52)
                      .min_h(sheet_.size(30, 34))
                      .px(sheet_.size(8, 11)));
    }
    return group;
  }

  Div& action(const PageAction& action, size_t index) const {
    SheetControl control = this->control({PageControl::Choice, index});
    control.is_primary = action.look == ActionLook::Primary;
    // Read now, because the control is moved away in the next statement and the focus is still
    // needed below.
    const bool is_focused = control.is_focused;
    Div& row = sheet_row(sheet_, std::move(control))
                   .flex_none()
                   .min_h(sheet_.size(30, 38))
                   .px(10)
                   .py(4)
                   .gap(8)
                   .text_size(sheet_.size(13, 15));
    Div& label = div().min_w(0).child(vantor::text(action.label));
    // Lets a long label go on in further lines; the row has a least height and no fixed one, so it
    // can grow with it.
    label.base_style().text_style().white_space = vantor::WhiteSpace::Normal;
    // High contrast has one colour for all lines: there the focus is known by being twice as thick.
    auto outline = [&](const Hsla& color) {
      // The thinner border is made up for by padding: 1 + 11 is as wide as the 2 + 10 of a focused
      // row, and 1 + 5 as high as 2 + 4. So nothing shifts when the focus comes or goes.
      if (!is_focused) row.border(1).px(11).py(5).border_color(color);
    };
    // Looks with a drawing of their own return from here. Row leaves the switch and gets an arrow,
    // which points down while its details are open.
    switch (action.look) {
      case ActionLook::Primary: return fill_primary(sheet_, row, is_focused).child(label);
      case ActionLook::Secondary:
        outline(material_.divider());
        return row.bg(material_.card()).child(label);
      case ActionLook::Destructive:
        outline(material_.error());
        return row.bg(material_.card())
            .text_color(material_.error())
            .font_weight(FontWeight::semibold)
            .child(label);
      case ActionLook::Switch: return row.child(label.flex_1()).child(switch_mark(action.is_on));
      case ActionLook::Row:
      case ActionLook::Option: break;
    }
    // An action with open details must carry a CheckKey request, as std::get below throws for
    // anything else. So focused_choice() may name only such actions.
    const bool shows_details = open_.focused_choice() == index;
    row.child(label.flex_1())
        .child(div()
                   .flex_none()
                   .text_color(material_.muted_text())
                   .child(shows_details ? SharedText("↓") : SharedText("→")));
    if (!shows_details) return row;
    // Row and details are put in one box, which makes them a single item for the list: they scroll
    // and come into view together.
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
    // Called without a name, so this adds just the line for the key file and the one for the
    // agent.
    for (const std::string& line : describe_ssh_target({}, target))
      lines.child(fixed_width(line, 13, 15));
    return lines;
  }

  static constexpr float largest_qr_code = 360;

  // Apart from the scale and the limit these are references, so a ManageSheet lives no longer than
  // the call that fills the list. page_ points into open_, whose content must not be replaced
  // meanwhile.
  const SheetContext& sheet_;
  const Material& material_;
  const float scale_;
  const OpenPage& open_;
  const ManagePage& page_;
  const PageListeners& listeners_;
};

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

// Shown while a request runs. The footer has a cancel button in this state, and the hint says what
// that button can't undo.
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
  // Both checks must come before any use of rows, since only a page has them.
  if (auto* message = std::get_if<OpenPage::Message>(&page.content()))
    return render(*message, sheet, page.scroll());
  if (auto* waiting = std::get_if<OpenPage::Waiting>(&page.content()))
    return render(*waiting, sheet, page.scroll());

  vantor::ListState rows = page.list();
  const std::optional<size_t> focused = page.focused_row();
  // take_focus_move() stands on the left so that it is called even if no row has the focus. With
  // the operands swapped, a move could be left over for a later frame.
  const bool has_moved = page.take_focus_move() && focused;
  // In the first frame nothing is known of the rows yet.
  if (has_moved && rows.viewport_bounds().size.height > 0) reveal_row(rows, *focused);
  // Whoever types goes on when the field is scrolled away.
  rows.clear_focus_handles();
  // Set anew in each frame, as the field may be in another row than before. Other rows get no
  // handle.
  if (page.is_in_field() && focused) rows.set_focus_handle(*focused, listeners.field_focus);

  // The view that has the page lives as long as its frame.
  auto make = [sheet, listeners, &page, focused, has_moved](const vantor::ListRows& list,
                                                            vantor::Window& window, vantor::App&) {
    // Made once for each call of the function and used for all rows of that call. Sheet and
    // listeners are the closure's own copies, while the page is referred to.
    const ManageSheet rows(sheet, window.scale_factor(), page, listeners);
    for (size_t index : list) {
      Div& row = div().column().pb(below_row(sheet)).child(rows.row(index));
      // The mark on the row also works in the first frame, where reveal_row was passed over for
      // want of a height.
      list.add(has_moved && index == focused ? asks_to_be_seen(row) : row);
    }
  };
  return vantor::list(rows, std::move(make)).flex_1().min_h(0);
}

/// Where a page goes on below the edge, there is what can be chosen. Says so, and leads there.
static vantor::AnyElement way_down(const SheetContext& sheet, const OpenPage& page) {
  using Button = std::optional<vantor::AnyElement>;
  // The list has its places by then.
  auto prepaint = [sheet, list = page.list()](const vantor::Bounds& room, vantor::Window& window,
                                              vantor::App& app) -> Button {
    // The last row is down to its end once its bottom, less the gap beneath, is within the view:
    // with a gap of 9, a bottom of 609 in a view that ends at 600 needs no button. If the place of
    // the row isn't known, the button is shown.
    const std::optional<vantor::Bounds> last = list.bounds_for_item(list.item_count() - 1);
    if (last && last->bottom() - below_row(sheet) <= list.viewport_bounds().bottom()) return {};
    // The view is taken now, while it is being drawn, so that the press can ask for it to be drawn
    // again after the scroll.
    auto scroll = [list, view = window.current_view()](vantor::Window&, vantor::App& app) {
      scroll_by_key(PageKey::PageDown, list);
      app.notify(view);
    };
    const vantor::AnyElement button =
        sheet_button(sheet, {.id = {"way-down", 0}, .press = std::move(scroll)},
                     sheet.is_narrow ? SharedText("↓") : SharedText("Ниже есть ещё ↓"))
            .text_color(sheet.material.accent());
    // Laid out on its own first to learn its width. Where that is more than the room between the
    // other parts of the footer, there is no button at all, rather than a cut one.
    const vantor::Size size = button.layout_as_root({}, window, app);
    if (size.width > room.size.width) return {};
    // Set against the right edge: with the room ending at 500 and a width of 120, it begins at
    // 380.
    button.prepaint_at({room.right() - size.width, room.top()}, window, app);
    return button;
  };
  auto paint = [](const vantor::Bounds&, const Button& button, vantor::Window& window,
                  vantor::App& app) {
    // What prepaint returned arrives here; it is empty if the button was not wanted or didn't fit.
    if (button) button->paint(window, app);
  };
  return vantor::canvas(std::move(prepaint), std::move(paint)).flex_1().h(sheet.size(32, 42));
}

// From left to right: the way back, the flexible middle, then what the keys do or the button to
// use a profile.
Div& manage_footer(const SheetContext& sheet, const OpenPage& page,
                   const PageListeners& listeners) {
  // The id follows from is_primary alone, so the footer can hold one button of either sort; a
  // third would share an id with one of them.
  auto button = [&](PageControl control, SharedText label, bool is_primary = false) -> Div& {
    return sheet_button(sheet,
                        {.id = {is_primary ? SharedText("use-profile") : SharedText("back"), 0},
                         .is_focused = page.focused() == control,
                         .is_primary = is_primary,
                         .press = presses(listeners, control)},
                        std::move(label));
  };
  const bool is_waiting = std::holds_alternative<OpenPage::Waiting>(page.content());
  // The middle is filled in either case, which keeps the right part at the edge. A message or a
  // wait has no list to lead down, so it gets a spacer.
  Div& footer = sheet_footer(sheet)
                    .child(button({PageControl::Back},
                                  is_waiting ? SharedText("Отмена") : SharedText("Назад")))
                    .child(page.page() ? way_down(sheet, page) : vantor::AnyElement(spacer()));
  // The button acts on the choice whose details are open in the list, and carries its index among
  // the page's actions. A narrow sheet leaves out the hint and keeps the button.
  if (std::optional<size_t> choice = page.focused_choice()) {
    if (!sheet.is_narrow) footer.child(hint_text(sheet, "↑ ↓  Выбор     Enter").pr(8));
    return footer.child(button({PageControl::UseProfile, *choice}, "Использовать профиль", true));
  }
  // A wait has nothing to scroll, so only the key to leave is named.
  if (!is_waiting) footer.child(hint_text(sheet, "PgUp / PgDn").pr(8));
  return footer.child(hint_text(sheet, "Esc"));
}

}  // namespace corvel
