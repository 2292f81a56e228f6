// What the pages of the servers window look like, but for the list itself (server_row.h) and the
// pages of server_pages/.
#pragma once
#include "corvel/server_list/view/door_page.h"
#include "corvel/server_list/view/server_row.h"
#include "corvel/server_pages/view/open_page.h"
#include "corvel/settings/appearance_file.h"

namespace corvel {

struct DoorSheet {
  const SheetContext& sheet;
  const ServerLists& lists;
  const DoorPage& door;
  DoorControl control;

  vantor::Div& header(const OpenPage& page) const;
  vantor::Div& footer(bool draws_title) const;

  /// Takes the place of the rows where there are none.
  vantor::Div& empty_list() const;
  vantor::AnyElement add_server() const;
  vantor::AnyElement picking_file() const;
  vantor::AnyElement confirm(const DoorView::Confirm& confirm) const;
  vantor::AnyElement confirm_forget(const DoorView::ConfirmForget& forget) const;
  /// `edit` changes the name.
  vantor::AnyElement rename(const DoorView::Rename& rename, const vantor::FocusHandle& field_focus,
                            vantor::TextField::Edit edit) const;
  vantor::AnyElement theme(Tone tone) const;

 private:
  float gap() const { return sheet.size(3, 12); }
  vantor::Div& button(DoorAction::Kind kind, vantor::SharedText label) const;
};

}  // namespace corvel
