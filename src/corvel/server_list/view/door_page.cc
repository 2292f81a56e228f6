/*
 * Switches pages: resets what belonged to the earlier one, then fills in the name if the new one
 * is Rename.
 */
#include "corvel/server_list/view/door_page.h"

namespace corvel {

void DoorPage::open(DoorView view, DoorAction focus) {
  view_ = std::move(view);
  focused = focus;
  notice.clear();
  name = {};
  work = {};
  scroll_ = {};
  ++revision_;
  if (auto* rename = view_.as<DoorView::Rename>()) {
    name.set_text(rename->name.value_or(""));
    name.select_all();
  }
}

}  // namespace corvel
