/*
 * Makes a canvas that fits a line of text to its width when it is laid out. The first closure
 * measures, cuts and shapes the text, and the second paints the shaped line it gets from it.
 */
#include "corvel/server_list/view/both_ends.h"

#include <string>
#include <utility>

#include "base/control_chars.h"
#include "base/utf8.h"
#include "corvel/status_bar/fit_text.h"
#include "vantor/elements/canvas.h"
#include "vantor/platform/log_error.h"

namespace corvel {

using vantor::App;
using vantor::Bounds;
using vantor::Window;

vantor::AnyElement text_with_both_ends(std::string_view text) {
  constexpr size_t longest = 512;  // no line shows more
  // The closure runs after this function has returned, so it owns its text and doesn't keep the
  // view.
  auto shape = [line = base::sanitize_control_chars(base::cut_utf8(text, longest))](
                   const Bounds& bounds, Window& window, App&) {
    const vantor::TextStyle& style = window.current_text_style();
    const float size = style.font_size.in_pixels(window.rem_size());
    // Measures with the style that is used for shaping below, so the cut matches what is painted.
    auto measure = [&](std::string_view part) {
      vantor::TextRun run = style.to_run(part.size());
      return window.text_system.layout_line(part, size, {&run, 1})->width;
    };
    std::string fitted = fit_text_to_width(line, bounds.size.width, CutMode::BothEnds, measure);
    vantor::TextRun run = style.to_run(fitted.size());
    return window.text_system.shape_line(fitted, size, {&run, 1});
  };
  auto paint = [](const Bounds& bounds, const vantor::ShapedLine& line, Window& window, App&) {
    vantor::log_error_with_module(window.paint_line(line, bounds.origin, bounds.size.height));
  };
  return vantor::canvas(std::move(shape), std::move(paint)).w(vantor::part(1)).h(22);
}

}  // namespace corvel
