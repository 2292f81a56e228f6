// The page that somebody works on: what has the focus, what is typed into its fields, and the
// request that it waits for. Whoever shows it tells it of keys and clicks, and carries out what it
// then gives back:
//
//   if (control.kind == PageControl::Back) return leave();
//   if (auto request = page.press(control)) run(*std::move(request));
//
// manage_sheet.h draws it, run_request.h runs its requests.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "corvel/pages/admin_outcome.h"
#include "vantor/elements/scroll_handle.h"
#include "vantor/elements/text_entry.h"
#include "vantor/platform/executor.h"

namespace corvel {

/// What can be pressed on a page, and have the focus.
struct PageControl {
  enum Kind : uint8_t { Tab, ToggleDetails, Field, Choice, UseProfile, Back };
  Kind kind = Back;
  size_t index = 0;
  friend bool operator==(const PageControl&, const PageControl&) = default;
};

class OpenPage {
 public:
  // ---- What is on it ----

  /// Something takes its time.
  struct Waiting {
    std::string step;
    /// Ends with the page.
    vantor::TaskHandle<void> task;
  };
  struct Message {
    std::string text;
  };
  using Content = std::variant<Message, Waiting, ManagePage>;

  void show(ManagePage page);
  void show(Message message) { open(std::move(message)); }
  void show(Waiting waiting) { open(std::move(waiting)); }

  const Content& content() const { return content_; }
  /// Null while it waits, or shows a message.
  const ManagePage* page() const { return std::get_if<ManagePage>(&content_); }

  // ---- The focus ----

  const PageControl& focused() const { return focused_; }
  bool is_in_field() const { return focused_.kind == PageControl::Field; }
  void focus(PageControl control);
  std::vector<PageControl> focus_order() const;

  size_t field_count() const { return entries_.size(); }
  const vantor::TextEntry& entry(size_t field) const { return entries_[field]; }
  /// Null where the page has no such field any more.
  vantor::TextEntry* edit(size_t field);

  // ---- Profiles that were found: one is looked at before it is used ----

  /// The action is such a profile, and belongs to what stands in the field.
  bool is_selectable(size_t choice) const;
  /// The one that has the focus, and so shows its details.
  std::optional<size_t> focused_choice() const;

  // ---- Input ----

  /// What the control asks for. Nothing for one that isn't there, or only takes the focus.
  std::optional<AdminRequest> press(PageControl control);
  /// The same for the pointer, which only chooses a profile and doesn't use it yet.
  std::optional<AdminRequest> click(PageControl control);
  /// The control that the key presses, if it does.
  struct KeyUse {
    bool is_used = false;
    std::optional<PageControl> pressed = {};
  };
  KeyUse press_key(const vantor::KeyPress& key);

  /// Of the column that all of it stands in.
  const vantor::ScrollHandle& scroll() const { return scroll_; }
  /// Whether the focus has moved since the last time: it is then to be seen.
  bool take_focus_move() { return std::exchange(focus_moved_, false); }

 private:
  void open(Content content);
  std::optional<AdminRequest> pick_choice(size_t choice);
  KeyUse press_enter_in_field();

  Content content_;
  PageControl focused_;
  std::vector<vantor::TextEntry> entries_;
  vantor::ScrollHandle scroll_;
  bool focus_moved_ = false;
};

}  // namespace corvel
