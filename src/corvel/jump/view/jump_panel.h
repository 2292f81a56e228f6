// The panel in which the user types and chooses a pane. Whoever shows it keeps the model, and
// hands it keys and text.
#pragma once
#include <functional>
#include <memory>
#include <string>

#include "corvel/jump/jump_model.h"
#include "vantor/elements/div.h"
#include "vantor/elements/text_field.h"
#include "vantor/elements/uniform_list.h"

namespace corvel {

struct JumpPanel {
  /// Rows are made while the frame is drawn.
  std::shared_ptr<JumpModel> model;
  /// What an input method is composing behind the query.
  std::string composition;
  /// Connections whose panes aren't here.
  size_t unavailable_servers = 0;
  std::function<bool(const JumpEntry&)> is_paused;

  /// Kept from frame to frame by whoever shows the panel.
  vantor::UniformListScrollHandle scroll;
  /// Knows where an input method opens.
  vantor::TextFieldLayout query_layout;

  /// A row was clicked. The list may have changed since it was drawn.
  std::function<void(const JumpKey&, vantor::Window&, vantor::App&)> on_choose;
  /// A press beside the panel.
  std::function<void(vantor::Window&, vantor::App&)> on_dismiss;
};

/// Covers the place that it gets, and dims what is behind it.
vantor::AnyElement jump_panel(JumpPanel panel, vantor::Window& window);

/// Rows that fit into a window of this height; Page Up and Page Down move by as many.
size_t jump_rows_that_fit(float window_height);
/// "↑↓  Выбрать …", or what the user has to know.
std::string jump_footer(const JumpModel& model, size_t unavailable_servers);

}  // namespace corvel
