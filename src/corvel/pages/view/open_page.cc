/*
 * Keeps the state of one open page and turns keys and clicks into requests, without running them.
 * show() replaces content, entries, scroll position and focus together. press_key() only moves the
 * focus, scrolls or names a pressed control; the caller passes that control to press(), which
 * finds the request. For found profiles, the text in the first entry decides whether they may
 * still be used.
 */
#include "corvel/pages/view/open_page.h"

#include <algorithm>

#include "corvel/pages/view/page_keys.h"

namespace corvel {

using vantor::TextEntry;

// ---- What is on it ----

void OpenPage::open(Content content) {
  // Entries, scroll position and focus belong to the old content, so all are reset with it. Back
  // is the one control that exists for every content.
  content_ = std::move(content);
  entries_.clear();
  scroll_ = {};
  focus({PageControl::Back});
}

void OpenPage::show(ManagePage new_page) {
  open(std::move(new_page));
  // Refers to the stored page, since new_page has been moved from.
  const ManagePage& shown = *page();
  for (const PageField& field : shown.extras.fields) {
    TextEntry& entry = entries_.emplace_back();
    // A field marked keep_empty is secret, and its given value is not put into the entry.
    entry.is_secret = field.keep_empty;
    if (!field.keep_empty) entry.set_text(field.value);
  }
  // Described fields win over the prompt, which gets an entry only when there are none. So a page
  // with a prompt has at least one entry, as pick_choice() needs.
  if (!entries_.empty() || !shown.prompt) return;
  TextEntry& entry = entries_.emplace_back();
  const std::string* search =
      shown.actions.empty() ? nullptr : searched_text(shown.actions[0].request);
  if (!search) return;
  entry.set_text(*search);
  // Results of a search start in the field, with the searched text in it, so that it can be
  // changed at once.
  focus({PageControl::Field});
}

// ---- The focus ----

void OpenPage::focus(PageControl control) {
  focused_ = control;
  focus_moved_ = true;
}

std::vector<PageControl> OpenPage::focus_order() const {
  std::vector<PageControl> order;
  auto add = [&](PageControl::Kind kind, size_t count) {
    for (size_t i = 0; i < count; ++i) order.push_back({kind, i});
  };
  if (const ManagePage* page = this->page()) {
    add(PageControl::Tab, page->extras.row_actions.size());
    add(PageControl::ToggleDetails, page->extras.featured ? 1 : 0);
    add(PageControl::Field, entries_.size());
    add(PageControl::Choice, page->actions.size());
  }
  // Back comes last and is there for every content, so the order is never empty. UseProfile is
  // left out: Enter on the focused profile does the same.
  order.push_back({PageControl::Back});
  return order;
}

TextEntry* OpenPage::edit(size_t field) {
  return field < entries_.size() ? &entries_[field] : nullptr;
}

// ---- Profiles that were found ----

bool OpenPage::is_selectable(size_t choice) const {
  const ManagePage* page = this->page();
  if (!page || choice >= page->actions.size() || entries_.empty()) return false;
  const std::string* search = searched_text(page->actions[0].request);
  // The text must equal the one searched for. After a search for "build", typing "build2" makes
  // all found profiles unselectable until "build" stands there again.
  return search && entries_[0].marked().empty() && entries_[0].text() == *search &&
         std::holds_alternative<AdminRequest::CheckKey>(page->actions[choice].request.what);
}

std::optional<size_t> OpenPage::focused_choice() const {
  bool is_choice = focused_.kind == PageControl::Choice && is_selectable(focused_.index);
  return is_choice ? std::optional(focused_.index) : std::nullopt;
}

// ---- Input ----

std::optional<AdminRequest> OpenPage::press(PageControl control) {
  const ManagePage* page = this->page();
  if (!page) return {};
  const PageExtras& extras = page->extras;
  switch (control.kind) {
    case PageControl::Tab:
      if (control.index >= extras.row_actions.size() || extras.row_actions[control.index].disabled)
        return {};
      return extras.row_actions[control.index].request;
    case PageControl::ToggleDetails:
      return extras.featured ? std::optional(extras.featured->request) : std::nullopt;
    case PageControl::Field: focus(control); return {};
    case PageControl::Choice: return pick_choice(control.index);
    case PageControl::UseProfile:
      // An empty focused_choice() equals no index, so a button from an earlier frame does nothing
      // once the focus or the text has changed.
      return focused_choice() == control.index ? pick_choice(control.index) : std::nullopt;
    case PageControl::Back: return {};
  }
  return {};
}

std::optional<AdminRequest> OpenPage::click(PageControl control) {
  // A profile's first click only moves the focus and so opens its details. Other controls, and
  // profiles that no longer fit the text, act as in press().
  if (control.kind != PageControl::Choice || !is_selectable(control.index)) return press(control);
  focus(control);
  return {};
}

std::optional<AdminRequest> OpenPage::pick_choice(size_t choice) {
  const std::vector<PageAction>& actions = page()->actions;
  if (choice >= actions.size()) return {};
  const AdminRequest& request = actions[choice].request;
  // Without a prompt there is no typed text to add, so the request goes out as it stands.
  if (!page()->prompt) return request;
  if (!entries_[0].marked().empty()) return {};
  if (!std::holds_alternative<AdminRequest::CheckKey>(request.what))
    return with_typed_text(request, entries_[0].text());
  if (focused_choice() == choice) return request;
  // Something else stands in the field by now: that is searched for first.
  bool is_outdated = !is_selectable(choice) && searched_text(actions[0].request);
  // If "build" was searched for and the field now holds "web", choosing an old profile runs action
  // 0 with "web". A profile that fits but lacks the focus gives nothing.
  return is_outdated ? pick_choice(0) : std::nullopt;
}

OpenPage::KeyUse OpenPage::press_key(const vantor::KeyPress& press) {
  // The field comes first, because the same key can mean typing there and something else on a
  // button or a plain text.
  KeyPlace place = is_in_field() ? KeyPlace::Field : page() ? KeyPlace::Controls : KeyPlace::Text;
  PageKey key = page_key(press, place);
  switch (key) {
    case PageKey::Other: return {};
    case PageKey::Held: return {true};
    case PageKey::Next:
    case PageKey::Previous:
      focus(step_focus(focus_order(), focused_, key == PageKey::Previous));
      return {true};
    // Outside a field the focused control is handed back, not pressed, so the caller can treat
    // Back itself.
    case PageKey::Press: return is_in_field() ? press_enter_in_field() : KeyUse{true, focused_};
    case PageKey::Leave: return {true, PageControl{PageControl::Back}};
    default: return {scroll_by_key(key, scroll_)};
  }
}

/// On to the next field, and from the last one to what the fields are for.
OpenPage::KeyUse OpenPage::press_enter_in_field() {
  // Enter is used up while an entry has marked text, and neither moves the focus nor sends
  // anything.
  if (std::ranges::any_of(entries_, [](const TextEntry& entry) { return !entry.marked().empty(); }))
    return {true};
  const std::vector<PageAction>& actions = page()->actions;
  // With three fields, index 1 gives 2 >= 3, false, and the focus moves on; index 2 is the last
  // and may press action 0.
  const bool is_last = focused_.index + 1 >= entries_.size();
  const bool looks_for_server =
      !actions.empty() &&
      (std::holds_alternative<AdminRequest::CheckEntry>(actions[0].request.what) ||
       (page()->prompt && searched_text(actions[0].request)));
  if (is_last && looks_for_server && !page()->extras.searchable)
    return {true, PageControl{PageControl::Choice}};
  focus(step_focus(focus_order(), focused_, false));
  return {true};
}

}  // namespace corvel
