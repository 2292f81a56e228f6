// What the servers window shows.
#include <algorithm>
#include <array>
#include <utility>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/chrome/window_frame.h"
#include "corvel/server_list/view/door_sheet.h"
#include "corvel/server_list/view/servers_view.h"

namespace corvel {

using vantor::AnyElement;
using vantor::App;
using vantor::Div;
using vantor::div;
using vantor::SharedText;
using vantor::TextEntry;

// Draws one frame: the sheet or, while settings_ holds a view, that view, inside the window's
// frame with the key handlers attached. Each frame also tells unread_ whether the window is in
// front, which is how a notice comes to count as read and capture_key() starts to let keys
// through.
AnyElement ServersView::render(Window& window, Context& cx) {
  if (unread_)
    unread_->see(window.is_active() ? Sight::At::Front : Sight::At::Nothing, cx.app().now());
  // A notice counts in the layout, so the sheet is told of it before anything is measured.
  const SheetContext sheet = sheet_context(shelf_, window, !door_.notice.empty());
  const SheetInsets insets = shelf_.insets(window);
  Div& content = div()
                     .size_full()
                     .row()
                     .justify_content(vantor::AlignContent::Center)
                     .overflow_hidden()
                     .bg(sheet.material.overlay_fill())
                     .px(sheet.margin)
                     .pt(insets.top)
                     .pb(insets.bottom)
                     .child(settings_ ? AnyElement(*settings_) : render_sheet(sheet, cx));
  // Turns a member function that takes a key press into a listener, so that both key handlers are
  // bound alike.
  auto take = [&](auto operation) {
    return cx.listener([operation](ServersView& self, const vantor::KeyPress& press, Window& window,
                                   Context& cx) { (self.*operation)(press, window, cx); });
  };
  const SharedText title =
      settings_ ? SharedText(headless_window_title) : SharedText("Серверы — ondrel Corvel");
  // The capturing handler has each key before whatever holds the focus inside, the other one after
  // it. Key releases have to reach paste_latch_ as well, since capture_key() matches Ctrl+V
  // against it.
  return window_frame(shelf_, {.title = title}, content, window)
      .id("door")
      .track_focus(pages_.focus())
      .capture_key_down(take(&ServersView::capture_key))
      .on_key_down(take(&ServersView::on_key_down))
      // Ctrl+comma in a file viewer.
      .on_action<corvel_appearance::OpenSettings>(
          cx.listener([](ServersView& self, const auto&, Window& window, Context& cx) {
            self.choose_theme(window, cx);
          }))
      .on_key_up(cx.listener([](ServersView& self, const vantor::KeyRelease& release, Window&,
                                Context&) { self.paste_latch_.release(release.keystroke.key); }));
}

// ---- What the elements do ----

/// `operation` belongs to the page that is being drawn: a click on it after another one has come
/// does nothing.
template <class Operation>
auto ServersView::on_this_page(Operation operation, Context& cx) const {
  // The revision is the one at the time of drawing, and the view is held weakly, so a click that
  // comes after the window's view has gone does nothing either.
  return [view = cx.weak(), revision = door_.revision(), operation = std::move(operation)](
             Window& window, App& app) {
    (void)view.update(app, [&](ServersView& self, Context& cx) {
      if (self.door_.revision() == revision) operation(self, window, cx);
    });
  };
}

// names is indexed by the action's kind, so its order must be that of DoorAction::Kind, and a new
// kind needs its name at the same place. The index is part of the id because each row has buttons
// of the same kinds: "forget" 0 and "forget" 1 are different elements.
SheetControl ServersView::control(DoorAction action, Context& cx) const {
  static constexpr std::array<SharedText, 22> names = {
      "row",   "sessions", "manage", "profile", "pool",     "rename", "forget",  "add",
      "retry", "theme",    "shelf",  "paste",   "file",     "ssh",    "connect", "field",
      "clear", "save",     "erase",  "mode",    "headless", "back"};
  using enum DoorAction::Kind;
  static constexpr std::array primary = {Add, Retry, Connect, SaveName, Erase};
  return {.id = {names[action.kind], action.index},
          .is_focused = door_.focused == action,
          .is_primary = std::ranges::find(primary, action.kind) != primary.end(),
          .press = on_this_page([action](ServersView& self, Window& window,
                                         Context& cx) { self.press(action, window, cx); },
                                cx)};
}

// The field edits door_.name through this function. It holds the view weakly and may outlive it.
vantor::TextField::Edit ServersView::edit_name(const Weak& view) {
  return [view](Window&, App& app, const std::function<void(TextEntry&)>& change) {
    (void)view.update(app, [&](ServersView& self, Context& cx) {
      // A copy from before the change shows whether there was one. An edit that leaves the entry
      // equal keeps the notice and asks for no new frame.
      const TextEntry before = self.door_.name;
      change(self.door_.name);
      if (self.door_.name == before) return;
      self.door_.notice.clear();
      cx.notify();
    });
  };
}

// ---- The sheet ----

AnyElement ServersView::render_sheet(const SheetContext& sheet, Context& cx) {
  const DoorView& view = door_.view();
  // DoorSheet gets a function that refers to cx, so it must not be kept beyond this call.
  DoorSheet door{sheet, lists_, door_, [&](DoorAction action) { return control(action, cx); }};
  Div& column = sheet_column(sheet);
  if (view.is<DoorView::Page>()) {
    const ManagePage* page = pages_.page().page();
    // A page with a prompt is a search if the request of its first action has a searched text. The
    // check for empty actions has to come before actions[0].
    bool is_search =
        page && page->prompt && !page->actions.empty() && searched_text(page->actions[0].request);
    // Search pages and short sheets go without the header, to leave the room to the page. While
    // there is no page to show yet, the header stays.
    if (!page || !(sheet.is_short || is_search)) column.child(door.header(pages_.page()));
    return pages_.fill(column, sheet, cx);
  }
  column.child(door.header(pages_.page())).child(render_page(sheet, door, cx));
  if (!door_.notice.empty()) column.child(notice_text(sheet, door_.notice));
  return column.child(door.footer(shelf_.is_usable()));
}

// Each view with a page of its own returns early. What is left, the list and the view for an
// unavailable one, is drawn as rows below.
AnyElement ServersView::render_page(const SheetContext& sheet, const DoorSheet& door, Context& cx) {
  const DoorView& view = door_.view();
  if (view.is<DoorView::AddServer>()) return door.add_server();
  if (view.is<DoorView::PickingFile>()) return door.picking_file();
  if (view.is<DoorView::Theme>()) return door.theme(appearance_tone(cx));
  if (auto* confirm = view.as<DoorView::Confirm>()) return door.confirm(*confirm);
  if (auto* forget = view.as<DoorView::ConfirmForget>()) return door.confirm_forget(*forget);
  if (auto* rename = view.as<DoorView::Rename>())
    return door.rename(*rename, pages_.field_focus(), edit_name(cx.weak()));

  Div& page = div().column().flex_1().min_h(0).gap(sheet.size(3, 8));
  if (lists_.saved_count() == 0) page.child(door.empty_list());
  // std::exchange takes the wish to show the focus and clears it, so one move of the focus scrolls
  // one frame. Left set, it would pull the list back to the focused control whenever the user
  // scrolled away.
  auto rows =
      cx.listener([sheet, seeks_focus = std::exchange(seeks_focus_, false)](
                      ServersView& self, const vantor::ListRows& rows, Window&, Context& cx) {
        auto control = [&](DoorAction action) {
          SheetControl control = self.control(action, cx);
          control.is_sought = seeks_focus && control.is_focused;
          return control;
        };
        // The space between rows is padding inside each item, since the gap of the page lies
        // between the list and its neighbours, not between rows.
        for (size_t row : rows)
          rows.add(div().pb(sheet.size(3, 8)).child(server_row(sheet, self.lists_, row, control)));
      });
  vantor::List& list = vantor::list(list_, rows);
  // With no saved servers the list is as high as its rows, beneath the text for an empty list.
  // Otherwise it takes the height that is left and scrolls.
  if (lists_.saved_count() == 0) {
    list.sized_by_content().flex_none();
  } else {
    list.flex_1();
  }
  return page.child(list);
}

}  // namespace corvel
