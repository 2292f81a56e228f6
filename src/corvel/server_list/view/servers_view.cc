// Pages, focus and keys.
#include "corvel/server_list/view/servers_view.h"

#include <utility>

#include "corvel/server_pages/view/page_keys.h"
#include "corvel/server_pages/view/paste_line.h"
#include "corvel/wsl/registrations.h"
#include "vantor/platform/receive.h"

namespace corvel {

// pages_ is set up from start_, which is therefore declared first. Without a configuration folder
// the pages get no jobs. The lists are read before the watches start, so a change that arrives
// finds them filled.
ServersView::ServersView(Context& cx, Window& window, Start start)
    : start_(std::move(start)),
      activation_(
          window.observe_activation(cx.observer([](ServersView& self, Window& window, Context&) {
            // Once another window is in front, the release of Ctrl+V may never arrive here, and
            // the latch would go on waiting for it.
            if (!window.is_active()) self.paste_latch_.clear();
          }))),
      pages_(*this, cx,
             {.jobs = start_.config_dir ? start_.jobs : nullptr,
              .pair = start_.headless.pair,
              .pairing_step = "Подключаем эту Corvel…",
              .connect = &ServersView::connect,
              .paired = &ServersView::connect,
              .forgotten = &ServersView::refresh_lists,
              .leave = &ServersView::leave_page}) {
  refresh_lists(window, cx);
  follow_names(cx);
  follow_pool(cx);
}

// ---- Pages ----

void ServersView::open(DoorView view, DoorAction focus, Window& window, Context& cx) {
  // A page or the settings that are still open would cover the new view or keep the keys, so both
  // go first. place_focus() comes after door_.open(), because it looks at the focused action to
  // choose between the field and the window.
  pages_.close();
  settings_.reset();
  door_.open(std::move(view), focus);
  shelf_.dismiss();
  place_focus(window);
  cx.notify();
}

void ServersView::refresh_lists(Window& window, Context& cx) {
  window.set_title("Серверы — ondrel Corvel");
  lists_.refresh(start_.config_dir, list_wsl_distributions());
  // The list state is reset when the number of rows differs, since its item count must agree with
  // the rows that are drawn. With the same number it is left as it is.
  if (list_.item_count() != lists_.rows().size()) list_.reset(lists_.rows().size());
  if (lists_.is_available()) {
    open({DoorView::List()}, default_action(lists_), window, cx);
  } else {
    open({DoorView::Unavailable()}, {DoorAction::Retry}, window, cx);
  }
  // This replaces the notice of the page that was just opened, so a caller with something to say
  // must add it afterwards, as return_to_list() does.
  door_.notice = lists_.notice();
  reveal_row(list_, lists_.selected());
}

// An empty notice means that the user left the terminal, and the list takes keys at once.
// Otherwise the reason comes before the notice of the list, "A" and "B" giving "A B", and unread_
// holds the keys back until it can have been read.
void ServersView::return_to_list(std::string notice, Window& window, Context& cx) {
  paste_latch_.clear();
  refresh_lists(window, cx);
  pages_.seen.renew(window);
  if (notice.empty()) return;
  if (!door_.notice.empty()) notice += " " + door_.notice;  // a list that can't be read
  door_.notice = std::move(notice);
  unread_.emplace();
}

// A page over SSH shows its own notice and not that of the door, so the text goes to whichever is
// in front.
void ServersView::show_notice(std::string text, Context& cx) {
  (door_.view().is<DoorView::Page>() ? pages_.notice : door_.notice) = std::move(text);
  cx.notify();
}

// ---- What other clients change ----

/// Calls `reload(view, context)` at once and after each change.
template <class Reload>
static vantor::TaskHandle<void> follow(base::Result<FolderChanges> files, Reload reload,
                                       ServersView::Context& cx) {
  // If the folder can't be watched, the window works on with what it has read and doesn't follow
  // later changes.
  if (!files) return {};
  // The watch is moved into the task and lives as long as it does. The task ends when the changes
  // end or when the view is gone.
  return cx.spawn(
      [files = *std::move(files), reload](vantor::WeakEntity<ServersView> view,
                                          vantor::AsyncContext cx) -> vantor::Future<void> {
        while (co_await vantor::next(files.changes)) {
          if (!view.update(cx, reload)) co_return;
        }
      });
}

void ServersView::follow_names(Context& cx) {
  if (!start_.config_dir) return;
  auto reload = [](ServersView& self, Context& cx) {
    base::Result<ConnectionNames> now = read_connection_names(*self.start_.config_dir);
    // A failed read, perhaps of a file that is just being written, leaves the earlier names in
    // place.
    if (!now) return;
    // This goes before set_names(), which takes the names away by move. It is called after each
    // successful read, even if the list finds nothing new in it.
    if (self.start_.names_changed) self.start_.names_changed(*now, cx.app());
    if (self.lists_.set_names(*std::move(now))) cx.notify();
  };
  names_changes_ = follow(watch_connection_names(*start_.config_dir), reload, cx);
}

void ServersView::follow_pool(Context& cx) {
  if (!start_.config_dir) return;
  auto reload = [](ServersView& self, Context& cx) {
    base::Result<PoolConfig> now = read_pool_file(*self.start_.config_dir);
    if (now && self.lists_.set_pool(std::move(now->entries))) cx.notify();
  };
  pool_changes_ = follow(watch_pool_file(*start_.config_dir), reload, cx);
}

// ---- The focus ----

void ServersView::focus(DoorAction action, Window& window, Context& cx) {
  door_.focused = action;
  if (door_.view().is<DoorView::AddServer>()) {
    vantor::ScrollHandle ways = door_.scroll();
    // The scroll position counts the ways of adding a server: SSH is 2, a file is 1, as the
    // comparison gives true, and anything else is 0.
    ways.scroll_to_item(action.kind == DoorAction::Ssh ? 2 : action.kind == DoorAction::File);
  }
  if (door_.view().is<DoorView::List>()) {
    // What is revealed is the selected row, not action.index, so a caller that moves to another
    // row must select it first.
    reveal_row(list_, lists_.selected());
    seeks_focus_ = true;  // the row may be higher than the list
  }
  place_focus(window);
  cx.notify();
}

void ServersView::place_focus(Window& window) {
  window.focus(is_naming() ? pages_.field_focus() : pages_.focus());
}

// ---- Keys ----

static bool is_letter(const vantor::Keystroke& stroke) {
  // Keys with names are longer than one byte, while a letter outside ASCII starts with a byte of
  // 0x80 or above. So "a" and "ы" count, "enter" and "f2" don't, and neither does anything with
  // Ctrl.
  const bool is_character = stroke.key.size() == 1 || static_cast<uint8_t>(stroke.key[0]) >= 0x80;
  return is_character && !stroke.modifiers.control;
}

void ServersView::capture_key(const vantor::KeyPress& press, Window& window, Context& cx) {
  // While a notice is unread no key gets further than this. The key that finds it read ends the
  // wait and is then handled like any other.
  if (unread_) {
    unread_->press(press.pressed_at, press.is_held);
    // Nothing here takes them: whoever types hasn't looked, and a blank would open a server.
    if (is_letter(press.keystroke)) unread_->mark_unread(press.pressed_at);
    if (!unread_->has_read()) return cx.app().stop_propagation();
    unread_.reset();
  }
  if (shelf_.handle_key(press, window)) return cx.app().stop_propagation();
  // A match that isn't a paste is still taken, so that Ctrl+V doesn't also reach the field or the
  // key handlers below.
  PasteMatch match = paste_latch_.match_ctrl_v(press);
  if (match == PasteMatch::NoMatch) return;
  if (match == PasteMatch::Paste) paste(window, cx);
  cx.app().stop_propagation();
}

// The text goes to whatever is in front: the settings, a page over SSH, or the field for a name.
// Anywhere else on the door it is treated as the Paste action.
void ServersView::paste(Window& window, Context& cx) {
  if (settings_) {
    return settings_->update(cx.app(), [&](HeadlessView& settings, HeadlessView::Context& cx) {
      settings.paste(window, cx);
    });
  }
  if (door_.view().is<DoorView::Page>()) return pages_.paste(cx);
  if (!is_naming()) return press({DoorAction::Paste}, window, cx);
  door_.notice = paste_line(door_.name, cx.app());
  cx.notify();
}

void ServersView::on_key_down(const vantor::KeyPress& press, Window& window, Context& cx) {
  if (settings_) return;  // they had it first
  bool is_taken = is_comma_key(press.keystroke);
  // A held comma key is taken without acting, so its repeats don't choose the theme again.
  if (is_taken) {
    if (!press.is_held) choose_theme(window, cx);
  } else if (door_.view().is<DoorView::Page>()) {
    is_taken = pages_.press_key(press, window, cx);
  } else {
    // The list comes first, as it wants the arrows, Home, End and the paging keys that press_key()
    // would use for scrolling.
    is_taken = press_list_key(press, window, cx) || press_key(press, window, cx);
  }
  if (!is_taken) return;
  cx.app().stop_propagation();
  cx.notify();
}

void ServersView::choose_theme(Window& window, Context& cx) {
  const DoorView& view = door_.view();
  if (view.is<DoorView::List>() || view.is<DoorView::Unavailable>())
    press({DoorAction::Theme}, window, cx);
}

/// Keys that go through the rows, wherever on the list the focus is.
bool ServersView::press_list_key(const vantor::KeyPress& press, Window& window, Context& cx) {
  if (!door_.view().is<DoorView::List>() || press.keystroke.modifiers.any()) return false;
  const std::string& key = press.keystroke.key;
  const size_t row = lists_.selected();
  if (key == "f2" || key == "delete") {
    // F2 works wherever the focus is. Delete needs it on the row's default action; from another
    // button the key is taken and does nothing, so that nobody forgets a server by accident.
    bool is_meant = key == "f2" || door_.focused == default_action(lists_);
    if (is_meant && !press.is_held)
      this->press({key == "f2" ? DoorAction::Rename : DoorAction::Forget, row}, window, cx);
    return true;
  }
  // Counts the rows from the top one on whose lower edge is inside the viewport: if rows 3 to 7
  // fit and row 8 doesn't, it is 5. At least 1 is returned, so paging moves even when no row fits
  // or none has been laid out.
  auto rows_seen = [&] {
    size_t count = 0;
    for (size_t at = list_.logical_scroll_top().item_ix; at < list_.item_count(); ++at) {
      auto place = list_.bounds_for_item(at);
      if (!place || place->bottom() > list_.viewport_bounds().bottom()) break;
      ++count;
    }
    return std::max<size_t>(count, 1);
  };
  size_t target = row;
  if (key == "up") {
    // Rows are unsigned, so the step is limited to what is left: from row 0 it is 0, and the
    // target doesn't wrap round. Page Up does the same, going from row 3 to 0 when 5 rows are
    // seen.
    target = row - std::min<size_t>(row, 1);
  } else if (key == "down") {
    target = row + 1;
  } else if (key == "home") {
    target = 0;
  } else if (key == "end") {
    // This is one past the last row, and Down or Page Down can go beyond the end too. select() is
    // relied on to bring the target back into range.
    target = lists_.rows().size();
  } else if (key == "pageup") {
    target = row - std::min(row, rows_seen());
  } else if (key == "pagedown") {
    target = row + rows_seen();
  } else {
    return false;
  }
  lists_.select(target);
  focus(default_action(lists_), window, cx);
  return true;
}

bool ServersView::press_key(const vantor::KeyPress& press, Window& window, Context& cx) {
  const DoorView& view = door_.view();
  KeyPlace place = is_naming() ? KeyPlace::Field : KeyPlace::Controls;
  // The pages that ask for confirmation have text to read, so their keys are sorted by the rules
  // for text.
  if (view.is<DoorView::Confirm>() || view.is<DoorView::ConfirmForget>()) place = KeyPlace::Text;
  PageKey key = page_key(press, place);
  switch (key) {
    case PageKey::Other: return false;
    case PageKey::Held: return true;
    case PageKey::Next:
    case PageKey::Previous: {
      auto order = focus_order(view, lists_, shelf_.is_usable());
      focus(step_focus(order, door_.focused, key == PageKey::Previous), window, cx);
      return true;
    }
    case PageKey::Press:
      // Enter is taken but does nothing until the page can have been seen, so a press meant for
      // the page before it doesn't confirm this one.
      if (!pages_.seen.is_seen()) return true;
      if (place == KeyPlace::Field) {
        // Marked text is still being composed in an input method, and Enter belongs to that
        // composition. Saving now would keep a half-typed name.
        if (door_.name.marked().empty()) this->press({DoorAction::SaveName}, window, cx);
      } else {
        this->press(door_.focused, window, cx);
      }
      return true;
    case PageKey::Leave: this->press({DoorAction::Back}, window, cx); return true;
    default: return scroll_by_key(key, door_.scroll());
  }
}

}  // namespace corvel
