/*
 * Fills the list of panes, reads the keys that search and choose in it, and hands the chosen pane
 * to `Corvel`. The rows come either from the current worker, which answers a numbered request, or
 * from what the connections already know, which is the merged list. open() picks the source, and
 * refresh() may switch an open list to the merged one, but not back. A non-null `model_` means
 * that the list is open; press(), erase(), rows() and render() use it unchecked and need an open
 * list.
 */
#include "corvel/terminal_view/jump_layer.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "base/trim.h"
#include "base/utf8.h"
#include "corvel/jump/view/jump_row.h"
#include "corvel/screen/key_match.h"
#include "corvel/terminal_view/corvel.h"

namespace corvel {

// Zero means that the key moves nothing, which lets press() use the result as its condition. With
// eight rows to a page, "pageup" gives -8 and "pagedown" 8.
static int rows_to_move(std::string_view key, const vantor::Window& window) {
  const int page = static_cast<int>(jump_rows_that_fit(window.viewport_size().height));
  return key == "up"         ? -1
         : key == "down"     ? 1
         : key == "pageup"   ? -page
         : key == "pagedown" ? page
                             : 0;
}

// ---- From its opening to its end ----

/// The worker of the current connection only knows its own panes.
static bool needs_all_servers(const Connections& connections) {
  return have_several_servers(connections.slots()) || !connections.current().connected();
}

void JumpLayer::open(std::set<std::string> favorites, Corvel& corvel, Context& cx) {
  const ActivePaneKey shown = corvel.shown() ? corvel.shown()->key() : ActivePaneKey();
  const bool is_merged = needs_all_servers(connections_);
  // Every request gets a new number, so that a late answer to an earlier opening can be told
  // apart. If the request can't be sent, nothing has been touched yet and the layer stays as it
  // was.
  if (!is_merged && !corvel.send({FarCommand::ListSessions{++last_request_, shown}}, cx)) return;
  model_ = std::make_shared<JumpModel>(shown, connections_.current().id, shown.pane.instance_uuid,
                                       std::move(favorites));
  model_->request = last_request_;
  model_->is_merged = is_merged;
  model_->shown_space = space_of(corvel.shown());
  scroll_ = {};
  query_layout_ = {};
  // Fills a merged list at once. A worker's list stays empty until set_panes() brings the answer.
  refresh();
}

void JumpLayer::refresh() {
  if (!model_) return;
  if (!model_->is_merged && needs_all_servers(connections_)) {
    // Has to run before the flag is set, since it withdraws the request only while the list isn't
    // merged.
    stop_listing();
    model_->is_merged = true;
  }
  // No "else" here: a list that has just been switched is filled in the same call.
  if (model_->is_merged) list_known_panes();
}

void JumpLayer::list_known_panes() {
  std::vector<JumpEntry> entries;
  for (const auto& slot : connections_.slots().all()) {
    if (!slot->connected()) continue;
    for (const ProjectedRow& row : slot->rows) entries.push_back({slot->label, row, slot->id});
  }
  model_->set_status({});
  model_->set_entries(std::move(entries), connections_.current().id);
}

size_t JumpLayer::unavailable_servers() const {
  if (!model_->is_merged) return 0;
  auto is_missing = [](const auto& slot) { return slot->pooled && !slot->connected(); };
  return static_cast<size_t>(std::ranges::count_if(connections_.slots().all(), is_missing));
}

bool JumpLayer::set_panes(SessionEvent::JumpListChanged changed) {
  // Only the answer to the newest request counts. After a second opening the number is 2, and an
  // answer with 1 is dropped. A merged list takes no answers at all.
  if (!model_ || model_->is_merged || model_->request != changed.request) return false;
  const PaneSlot& slot = connections_.current();
  const std::string& brain = model_->opened_for().pane.instance_uuid;
  std::string_view error = base::trim(changed.error);
  std::vector<JumpEntry> entries;
  for (ProjectedRow& row : changed.panes) {
    // With an error no row is taken, so the list is emptied. Rows of another brain are left out,
    // as their ids mean other panes.
    if (error.empty() && row.instance_uuid == brain)
      entries.push_back({slot.label, std::move(row), slot.id});
  }
  // An empty answer is no sign of another brain. Only rows that were all refused are, and an error
  // is named first, because it refuses them as well.
  const bool is_other_brain = !changed.panes.empty() && entries.empty();
  model_->set_entries(std::move(entries), slot.id);
  if (!error.empty()) {
    model_->set_status("Ошибка загрузки панелей: " + std::string(error));
  } else if (is_other_brain) {
    model_->set_status("Подключение изменилось. Откройте поиск заново.");
  }
  return true;
}

std::optional<JumpKey> JumpLayer::only_match() const {
  return model_->rows().size() == 1 ? model_->selected_entry() : std::nullopt;
}

void JumpLayer::close() {
  if (!model_) return;
  stop_listing();
  model_.reset();
}

void JumpLayer::stop_listing() {
  // If this can't be sent, the connection is gone, and with it whoever sends the list.
  if (!model_->is_merged) connections_.send({FarCommand::CancelPending{model_->request}});
}

void JumpLayer::jump_to(const JumpKey& pane, Corvel& corvel, Window& window, Context& cx) {
  // The request is withdrawn before the pane is asked for. `pane` is still read after the model
  // has been let go, so it must not refer into it; press() passes its own copy.
  close();
  corvel.go_to_pane({pane.connection, pane.pane_id}, window, cx);
  cx.notify();
}

// ---- Keys and text ----

Layer::KeyUse JumpLayer::press(const vantor::KeyPress& press, Corvel& corvel, Window& window,
                               Context& cx) {
  if (!corvel.composed_text().empty()) return KeyUse::Typing;  // the input method has the keys
  cx.notify();
  // Comes before the test for Ctrl below, which would swallow the shortcut for pasting.
  if (std::optional<std::string> pasted = corvel.take_paste(press, cx)) {
    type(*pasted);
    return KeyUse::Done;
  }
  if (is_comma_key(press.keystroke))
    return KeyUse::ForTerminal;  // the settings open from here, too
  const vantor::Modifiers& held = press.keystroke.modifiers;
  if (is_ctrl_shift_o(press.keystroke, vantor::last_platform_key())) model_->apply_query("");
  // Ctrl without Alt ends here, so no shortcut works behind the list. Ctrl with Alt goes on as
  // typing, because Windows reports AltGr that way.
  if (held.function || (held.control && !held.alt && !held.platform)) return KeyUse::Done;
  if (held.control || held.alt || held.platform) return KeyUse::Typing;

  const std::string& key = press.keystroke.key;
  if (key == "escape") {
    close();
  } else if (key == "enter") {
    std::optional<JumpKey> chosen = model_->selected_entry();
    if (chosen && !press.is_held) jump_to(*chosen, corvel, window, cx);
  } else if (key == "backspace") {
    erase();
  } else if (int rows = rows_to_move(key, window)) {
    model_->move_selection(rows);
  } else if (key != "tab") {
    // Tab doesn't get here and counts as done, so it reaches neither the query nor the terminal.
    return KeyUse::Typing;
  }
  return KeyUse::Done;
}

void JumpLayer::erase() {
  const std::string& query = model_->query();
  // The limit is one byte below the length, which for a last letter of two bytes falls inside it;
  // hence a cut that knows UTF-8. An empty query is left alone, since its size less one would wrap
  // around.
  if (!query.empty()) model_->apply_query(std::string(base::cut_utf8(query, query.size() - 1)));
}

void JumpLayer::insert_text(std::string text, Corvel&, Window&, Context& cx) {
  type(text);
  cx.notify();
}

// ---- What is seen ----

SeenRows JumpLayer::rows() const {
  const vantor::Bounds view = scroll_.base().bounds();
  const float scrolled = -scroll_.base().offset().y;
  SeenRows seen;
  // The offset is negative once the list is scrolled. With rows 40 high and 100 scrolled, the
  // division gives row 2, whose top lies 20 above the view; intersect() leaves the part that is
  // seen.
  for (auto row = static_cast<size_t>(scrolled / jump_row_height); row < model_->rows().size();
       ++row) {
    const float top = view.top() + static_cast<float>(row) * jump_row_height - scrolled;
    const vantor::Bounds place{{view.left(), top}, {view.size.width, jump_row_height}};
    seen.push_back({row_id(model_->entry(model_->rows()[row])), place.intersect(view)});
    if (top >= view.bottom()) break;  // one more, which shows that the list has grown
  }
  return seen;
}

vantor::AnyElement JumpLayer::render(Corvel& corvel, Window& window, Context& cx) {
  // The listener belongs to the drawn panel, so it asks again whether the list is open. While an
  // input method composes, a click chooses nothing, just as the keys don't.
  auto choose = [this](Corvel& corvel, const JumpKey& pane, Window& window, Context& cx) {
    if (is_open() && corvel.composed_text().empty()) jump_to(pane, corvel, window, cx);
  };
  auto dismiss = [this](Corvel& corvel, Window&, Context& cx) {
    if (!corvel.composed_text().empty()) return;
    close();
    cx.notify();
  };
  return jump_panel(
      {.model = model_,
       .composition = corvel.composed_text(),
       .unavailable_servers = unavailable_servers(),
       .is_paused = [&corvel](const JumpEntry& entry) { return corvel.is_paused(entry); },
       .scroll = scroll_,
       .query_layout = query_layout_,
       .on_choose = cx.listener(choose),
       .on_dismiss = cx.observer(dismiss)},
      window);
}

}  // namespace corvel
