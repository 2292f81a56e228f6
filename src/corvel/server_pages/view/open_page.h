// The page that somebody works on: what has the focus, what is typed into its fields, and the
// request that it waits for. Whoever shows it tells it of keys and clicks, and carries out what it
// then gives back:
//
//   if (control.kind == PageControl::Back) return leave();
//   if (auto request = page.press(control)) run(*std::move(request));
//
// manage_sheet.h draws it, server_pages.h runs its requests.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "corvel/server_pages/admin_outcome.h"
#include "corvel/server_pages/view/qr_code.h"
#include "vantor/elements/list.h"
#include "vantor/elements/scroll_handle.h"
#include "vantor/elements/text_entry.h"
#include "vantor/platform/executor.h"

namespace corvel {

/// What stands below each other on a page. A page may have thousands of them.
struct PageRow {
  enum Kind : uint8_t { Tabs, Card, Details, Field, Choices };
  Kind kind = Card;
  /// Fields, and actions that stand side by side.
  size_t first = 0;
  size_t count = 1;
};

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
    /// Stops when another page is shown.
    vantor::TaskHandle<void> task;
  };
  struct Message {
    std::string text;
  };
  using Content = std::variant<Message, Waiting, ManagePage>;

  void show(ManagePage page);
  /// The page has changed while somebody is on it. Focus, place and what was typed stay, but for a
  /// field that has another value now.
  void renew(ManagePage page);
  void show(Message message) { open(std::move(message)); }
  void show(Waiting waiting) { open(std::move(waiting)); }

  const Content& content() const { return content_; }
  /// Grows whenever a control may stand for something else: with each page that is shown, and with
  /// one that is renewed where its actions are others by then.
  uint64_t serial() const { return serial_; }
  /// Null while it waits, or shows a message.
  const ManagePage* page() const { return std::get_if<ManagePage>(&content_); }
  const std::vector<PageRow>& rows() const { return rows_; }
  /// The code of the page's invitation; none where that is too long for one.
  const std::optional<QrCode>& qr_code() const { return qr_code_; }

  // ---- The focus ----

  const PageControl& focused() const { return focused_; }
  bool is_in_field() const { return focused_.kind == PageControl::Field; }
  void focus(PageControl control);
  std::vector<PageControl> focus_order() const;
  std::optional<size_t> focused_row() const;

  size_t field_count() const { return entries_.size(); }
  const vantor::TextEntry& entry(size_t field) const { return entries_[field]; }
  /// Null where the page has no such field any more.
  vantor::TextEntry* edit(size_t field);
  /// What stands in the fields, for whoever makes the page: from then on `renew` puts there what it
  /// is given, unless somebody has typed since.
  std::vector<std::string> take_typed();

  // ---- Profiles that were found: one is looked at before it is used ----

  /// The action is such a profile, and belongs to what stands in the field.
  bool is_selectable(size_t choice) const;
  /// The one that has the focus, and so shows its details.
  std::optional<size_t> focused_choice() const;

  // ---- Input ----

  /// What the control asks for. Nothing for one that isn't there, or only takes the focus.
  std::optional<AdminRequest> press(PageControl control);
  /// What a click on the control asks for. It only chooses a profile and doesn't use it yet.
  std::optional<AdminRequest> click(PageControl control);
  /// The control that the key presses, if it does.
  struct KeyUse {
    bool is_used = false;
    std::optional<PageControl> pressed = {};
  };
  KeyUse press_key(const vantor::KeyPress& key);

  /// How far a message is scrolled.
  const vantor::ScrollHandle& scroll() const { return scroll_; }
  /// The rows as a list, which knows how far it is scrolled.
  const vantor::ListState& list() const { return list_; }
  void scroll_to_start() { list_.scroll_to({}); }
  /// Whether the focus has moved since the last time: it is then to be seen.
  bool take_focus_move() { return std::exchange(focus_moved_, false); }

 private:
  static vantor::ListState new_list(size_t rows) { return {rows, vantor::ListAlignment::Top, 200}; }

  void open(Content content);
  void lay_out();
  std::optional<AdminRequest> pick_choice(size_t choice);
  KeyUse press_enter_in_field();

  Content content_;
  uint64_t serial_ = 0;
  PageControl focused_;
  std::vector<vantor::TextEntry> entries_;
  std::vector<PageRow> rows_;
  std::optional<QrCode> qr_code_;
  vantor::ScrollHandle scroll_;
  vantor::ListState list_ = new_list(0);
  bool focus_moved_ = false;
};

}  // namespace corvel
