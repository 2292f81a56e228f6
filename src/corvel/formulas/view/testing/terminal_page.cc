/*
 * Keeps a terminal's output and draws its screen. Text that arrives before the first render waits
 * in unread, because the terminal's size may depend on the window; that render makes the terminal
 * and feeds it. Each render then brings the shared view state and formulas up to date and hands a
 * ScreenCanvas to the canvas element, which prepares and paints it.
 */
#include "corvel/formulas/view/testing/terminal_page.h"

#include <algorithm>

#include "vantor/elements/canvas.h"

namespace corvel {

void TerminalPage::feed(std::string_view output) {
  if (terminal) {
    terminal->lock()->feed_bytes(output, {});
  } else {
    unread += output;
  }
}

vantor::AnyElement TerminalPage::render(vantor::Window& window,
                                        vantor::EntityContext<TerminalPage>&) {
  ScreenCanvas screen{.metrics = cell_metrics(window, options.font_size, 12, 12, options.face),
                      .view = view,
                      .smooth_caret = false,
                      .formulas = formulas};
  if (!terminal) {
    const int columns =
        options.columns > 0 ? options.columns : std::max<int>(2, screen.metrics.cols);
    const int rows = options.rows > 0 ? options.rows : std::max<int>(1, screen.metrics.rows);
    // Must be set before the feed below: without a terminal, feed would append unread to itself.
    terminal = headless::Terminal::create(columns, rows).value();
    feed(unread);
  }
  formulas->terminal = terminal;
  {
    // One lock covers both steps, so the formulas are read from the same state that sync has just
    // compared.
    const headless::Terminal::Lock state = terminal->lock();
    const bool changed = view->sync(*state);
    formulas->read(*state, changed);
  }
  return vantor::canvas(
             [screen = std::move(screen)](const vantor::Bounds&, vantor::Window& window,
                                          vantor::App& app) mutable {
               screen.prepaint(window, app);
               return std::move(screen);
             },
             [](const vantor::Bounds& bounds, ScreenCanvas& screen, vantor::Window& window,
                vantor::App& app) { screen.paint(bounds, window, app); })
      .size_full();
}

}  // namespace corvel
