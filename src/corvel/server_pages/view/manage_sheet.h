// Draws the open page, and what can be done with it at the foot of the sheet.
#pragma once
#include <functional>

#include "corvel/server_pages/view/open_page.h"
#include "corvel/server_pages/view/sheet.h"

namespace corvel {

/// The way back to the view that has the page. Called while the frame is made, also when the view
/// has already rendered.
struct PageListeners {
  /// A control was clicked.
  std::function<void(const PageControl&, vantor::Window&, vantor::App&)> press;
  /// Changes the text of a field.
  std::function<vantor::TextField::Edit(size_t field)> edit;
  /// Has the keys while the focus is in a field.
  vantor::FocusHandle field_focus;
};

/// Scrolls to the focus when it has moved.
vantor::AnyElement manage_sheet(const SheetContext& sheet, OpenPage& page,
                                const PageListeners& listeners);
vantor::Div& manage_footer(const SheetContext& sheet, const OpenPage& page,
                           const PageListeners& listeners);

}  // namespace corvel
