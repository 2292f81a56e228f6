// Which page of the servers window is open: what has the focus there, what the user has to know,
// and the work that ends with the page.
#pragma once
#include <cstdint>
#include <string>
#include <utility>

#include "corvel/server_list/door_view.h"
#include "vantor/elements/scroll_handle.h"
#include "vantor/elements/text_entry.h"
#include "vantor/platform/executor.h"

namespace corvel {

class DoorPage {
 public:
  /// Whatever ran for the page before ends, and its notice goes.
  void open(DoorView view, DoorAction focus);

  const DoorView& view() const { return view_; }
  /// Clicks on an earlier page are recognised by it.
  uint64_t revision() const { return revision_; }

  DoorAction focused = {};
  std::string notice;
  /// The name that a server gets.
  vantor::TextEntry name;
  /// Goes on for as long as the page is open.
  vantor::TaskHandle<void> work;
  const vantor::ScrollHandle& scroll() const { return scroll_; }

 private:
  DoorView view_;
  uint64_t revision_ = 0;
  vantor::ScrollHandle scroll_;
};

}  // namespace corvel
