// One server in the list: what it is called, where it is, and what can be done with it.
#pragma once
#include <functional>

#include "corvel/server_list/door_view.h"
#include "corvel/server_pages/view/sheet.h"

namespace corvel {

/// What an action of the servers window looks like to the elements that press it.
using DoorControl = std::function<SheetControl(DoorAction)>;

vantor::Div& server_row(const SheetContext& sheet, const ServerLists& lists, size_t row,
                        const DoorControl& control);

/// A rack with two units, for pages without a list too.
vantor::Div& server_glyph(const SheetContext& sheet, const vantor::Hsla& color, float scale = 1);

}  // namespace corvel
