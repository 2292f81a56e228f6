/*
 * Holds one message, wait or page in content_ and derives rows, entries and the invitation's code
 * from it. Showing something starts afresh through open, while renew swaps the page under its user
 * and keeps what still fits; both call lay_out, which reads content_ and so needs it set first.
 * Input runs nothing here: press_key names the control that a key presses, press or click turns a
 * control into a request, and the caller carries that out. On a search page, profiles can be
 * chosen only while the field still holds the text they were found for.
 */
#include "corvel/server_pages/view/open_page.h"

#include <algorithm>

#include "corvel/server_pages/view/page_keys.h"

namespace corvel {

using vantor::TextEntry;

// ---- What is on it ----

void OpenPage::open(Content content) {
  // The order matters: lay_out reads the new content_, and the list is made for the rows it
  // leaves. The entries of the old page go too, so show has to fill them afterwards.
  content_ = std::move(content);
  ++serial_;
  entries_.clear();
  scroll_ = {};
  lay_out();
  list_ = new_list(rows_.size());
  focus({PageControl::Back});
}

void OpenPage::lay_out() {
  rows_.clear();
  const ManagePage* page = this->page();
  const std::string* invitation =
      page && page->extras.invitation ? &*page->extras.invitation : nullptr;
  // The code is kept while the invitation's text stays the same, so renewing a page doesn't encode
  // it again.
  if (!invitation) qr_code_.reset();
  if (invitation && (!qr_code_ || qr_code_->text != *invitation))
    qr_code_ = encode_qr_code(*invitation);
  if (!page) return;

  // Who scans the code needs nothing else.
  if (!page->extras.row_actions.empty() && !invitation) rows_.push_back({PageRow::Tabs});
  rows_.push_back({PageRow::Card});
  if (page->extras.featured) rows_.push_back({PageRow::Details});
  // A page with a prompt but no fields still gets one field row, to match the single entry that
  // show makes for it.
  const size_t fields =
      page->extras.fields.empty() && page->prompt ? 1 : page->extras.fields.size();
  for (size_t i = 0; i < fields; ++i) rows_.push_back({PageRow::Field, i});
  const std::vector<PageAction>& actions = page->actions;
  for (size_t i = 0; i < actions.size(); ++i) {
    // Neighbouring options share a row: Option, Option, Primary, Option gives rows with first 0,
    // 2, 3 and count 2, 1, 1. For i > 0 the last row is one of choices already, so its count can
    // be raised.
    const bool joins =
        i > 0 && actions[i].look == ActionLook::Option && actions[i - 1].look == ActionLook::Option;
    joins ? void(++rows_.back().count) : rows_.push_back({PageRow::Choices, i});
  }
}

void OpenPage::show(ManagePage new_page) {
  // Has to come before the entries are made, since open clears them. It also takes the contents of
  // new_page, so the rest reads the stored page.
  open(std::move(new_page));
  const ManagePage& shown = *page();
  for (const PageField& field : shown.extras.fields) {
    TextEntry& entry = entries_.emplace_back();
    entry.is_secret = field.keep_empty;
    if (!field.keep_empty) entry.set_text(field.value);
  }
  if (!entries_.empty() || !shown.prompt) return;
  TextEntry& entry = entries_.emplace_back();
  const std::string* search =
      shown.actions.empty() ? nullptr : searched_text(shown.actions[0].request);
  // Only a search gets its text back and the focus. For another prompt the entry stays empty and
  // the focus stays on Back, where open put it.
  if (!search) return;
  entry.set_text(*search);
  focus({PageControl::Field});
}

/// The action that had the focus, if it is there still: others may have come and gone.
static size_t follow_choice(const ManagePage& before, const ManagePage& now, size_t choice) {
  if (choice >= before.actions.size() || now.actions.empty()) return choice;
  const std::string& label = before.actions[choice].label;
  // The old place is tried first, so that the focus stays put when several actions have the same
  // label.
  if (choice < now.actions.size() && now.actions[choice].label == label) return choice;
  auto same = std::ranges::find(now.actions, label, &PageAction::label);
  if (same != now.actions.end()) return static_cast<size_t>(same - now.actions.begin());
  // The action is gone, so the focus takes the nearest place left: choice 2 becomes 0 when a
  // single action remains.
  return std::min(choice, now.actions.size() - 1);
}

void OpenPage::renew(ManagePage new_page) {
  // This points into content_, so whatever compares the old page with the new one must be done
  // before content_ is assigned below.
  const ManagePage* before = page();
  if (!before || before->extras.fields.size() != new_page.extras.fields.size())
    return show(std::move(new_page));
  for (size_t i = 0; i < new_page.extras.fields.size(); ++i) {
    const PageField& field = new_page.extras.fields[i];
    // Compared with the value last stored in the page, not with what is typed. If "1" was given
    // and "1x" typed, another "1" leaves the text alone, but "3" replaces it.
    const bool is_new = !field.keep_empty && field.value != before->extras.fields[i].value;
    if (is_new && field.value != entries_[i].text()) entries_[i].set_text(field.value);
  }
  // The index is set directly instead of through focus(), so following an action doesn't count as
  // a focus move.
  if (focused_.kind == PageControl::Choice)
    focused_.index = follow_choice(*before, new_page, focused_.index);
  auto label = &PageAction::label;
  if (!std::ranges::equal(before->actions, new_page.actions, {}, label, label)) ++serial_;
  content_ = std::move(new_page);

  const size_t row_count = rows_.size();
  lay_out();
  // With as many rows as before the list is left as it is. Otherwise its position is read before
  // the reset and put back after it.
  if (rows_.size() == row_count) return;
  const vantor::ListOffset top = list_.logical_scroll_top();
  list_.reset(rows_.size());
  list_.scroll_to(top);
}

// ---- The focus ----

void OpenPage::focus(PageControl control) {
  focused_ = control;
  focus_moved_ = true;
}

std::vector<PageControl> OpenPage::focus_order() const {
  // Tabs are left out beside an invitation, as in lay_out, so that the focus can't land on
  // something without a row. Back is added even without a page, which keeps the order from being
  // empty, as step_focus requires.
  std::vector<PageControl> order;
  auto add = [&](PageControl::Kind kind, size_t count) {
    for (size_t i = 0; i < count; ++i) order.push_back({kind, i});
  };
  if (const ManagePage* page = this->page()) {
    add(PageControl::Tab, page->extras.invitation ? 0 : page->extras.row_actions.size());
    add(PageControl::ToggleDetails, page->extras.featured ? 1 : 0);
    add(PageControl::Field, entries_.size());
    add(PageControl::Choice, page->actions.size());
  }
  order.push_back({PageControl::Back});
  return order;
}

std::optional<size_t> OpenPage::focused_row() const {
  auto has_focus = [&](const PageRow& row) {
    switch (focused_.kind) {
      case PageControl::Tab: return row.kind == PageRow::Tabs;
      case PageControl::ToggleDetails: return row.kind == PageRow::Details;
      case PageControl::Field: return row.kind == PageRow::Field && row.first == focused_.index;
      case PageControl::Choice:
        // The subtraction is unsigned: for an index before the row it wraps to a huge number and
        // fails the test. With first 2 and count 1, only index 2 passes.
        return row.kind == PageRow::Choices && focused_.index - row.first < row.count;
      case PageControl::UseProfile:
      case PageControl::Back: break;
    }
    return false;
  };
  auto row = std::ranges::find_if(rows_, has_focus);
  return row == rows_.end() ? std::nullopt : std::optional(row - rows_.begin());
}

TextEntry* OpenPage::edit(size_t field) {
  return field < entries_.size() ? &entries_[field] : nullptr;
}

std::vector<std::string> OpenPage::take_typed() {
  std::vector<std::string> texts;
  for (const TextEntry& entry : entries_) texts.push_back(entry.text());
  // Stores the typed text as the page's own value, which renew compares with next. After "1x" is
  // taken, a page that gives "1" differs and so replaces it. Fields with keep_empty are returned
  // but not stored.
  if (auto* page = std::get_if<ManagePage>(&content_)) {
    std::vector<PageField>& fields = page->extras.fields;
    for (size_t i = 0; i < fields.size(); ++i)
      if (!fields[i].keep_empty) fields[i].value = texts[i];
  }
  return texts;
}

// ---- Profiles that were found ----

bool OpenPage::is_selectable(size_t choice) const {
  const ManagePage* page = this->page();
  if (!page || choice >= page->actions.size() || entries_.empty()) return false;
  // The check of choice above also ensures that there is a first action, the one that holds the
  // search. Marked text is still being composed, so the list can't count as matching it.
  const std::string* search = searched_text(page->actions[0].request);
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
      // An empty focused_choice() equals no index, so this works only for the profile whose
      // details are shown.
      return focused_choice() == control.index ? pick_choice(control.index) : std::nullopt;
    // Leaving is up to whoever shows the page; no request stands for it.
    case PageControl::Back: return {};
  }
  return {};
}

std::optional<AdminRequest> OpenPage::click(PageControl control) {
  // A profile whose list is outdated isn't selectable, so a click on it goes on to press, which
  // searches anew.
  if (control.kind != PageControl::Choice || !is_selectable(control.index)) return press(control);
  focus(control);
  return {};
}

std::optional<AdminRequest> OpenPage::pick_choice(size_t choice) {
  const std::vector<PageAction>& actions = page()->actions;
  if (choice >= actions.size()) return {};
  const AdminRequest& request = actions[choice].request;
  // Needs a page, which press has checked. Without a prompt there is no typed text to add to the
  // request.
  if (!page()->prompt) return request;
  if (!entries_[0].marked().empty()) return {};
  if (!std::holds_alternative<AdminRequest::CheckKey>(request.what))
    return with_typed_text(request, entries_[0].text());
  if (focused_choice() == choice) return request;
  // Something else stands in the field by now: that is searched for first.
  bool is_outdated = !is_selectable(choice) && searched_text(actions[0].request);
  // With a list for "b" and "bx" in the field, pressing a profile gives the search for "bx". A
  // profile that is up to date but lacks the focus gives nothing.
  return is_outdated ? pick_choice(0) : std::nullopt;
}

OpenPage::KeyUse OpenPage::press_key(const vantor::KeyPress& press) {
  KeyPlace place = is_in_field() ? KeyPlace::Field : page() ? KeyPlace::Controls : KeyPlace::Text;
  PageKey key = page_key(press, place);
  switch (key) {
    case PageKey::Other: return {};
    // Counted as used though it does nothing, so a key held down doesn't press again.
    case PageKey::Held: return {true};
    case PageKey::Next:
    case PageKey::Previous:
      focus(step_focus(focus_order(), focused_, key == PageKey::Previous));
      return {true};
    // Only names the control. The caller passes it to press, or leaves if it is Back.
    case PageKey::Press: return is_in_field() ? press_enter_in_field() : KeyUse{true, focused_};
    case PageKey::Leave: return {true, PageControl{PageControl::Back}};
    default: return {page() ? scroll_by_key(key, list_) : scroll_by_key(key, scroll_)};
  }
}

/// Leads on to the next field, and from the last one to what the fields are for.
OpenPage::KeyUse OpenPage::press_enter_in_field() {
  // Enter belongs to the input method while any field has marked text, so it is swallowed here.
  if (std::ranges::any_of(entries_, [](const TextEntry& entry) { return !entry.marked().empty(); }))
    return {true};
  const std::vector<PageAction>& actions = page()->actions;
  const bool is_last = focused_.index + 1 >= entries_.size();
  const bool looks_for_server =
      !actions.empty() &&
      (std::holds_alternative<AdminRequest::CheckEntry>(actions[0].request.what) ||
       (page()->prompt && searched_text(actions[0].request)));
  // Names choice 0 while the focus stays in the field. In other forms Enter in the last field only
  // moves the focus to the next control, and a second Enter there presses it.
  if (is_last && looks_for_server && !page()->extras.searchable)
    return {true, PageControl{PageControl::Choice}};
  focus(step_focus(focus_order(), focused_, false));
  return {true};
}

}  // namespace corvel
