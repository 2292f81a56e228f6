// Puts a window's content into the frame that all windows of the client have. The view that fills
// the window keeps a `Shelf`, and offers it each key first:
//
//   AnyElement render(Window& window, EntityContext<Servers>& cx) {
//     return window_frame(shelf_, {.title = "Серверы — ondrel Corvel"}, content(cx), window)
//         .id("servers").track_focus(focus_)
//         .on_key_down(cx.listener([](Servers& self, const KeyPress& press, Window& window, auto&
//         cx) {
//           if (self.shelf_.handle_key(press, window)) cx.app().stop_propagation();
//         }));
//   }
//
// The window has to be opened with the options of `adjust_main_window_options`.
#pragma once
#include <optional>

#include "corvel/chrome/glass_fill.h"
#include "corvel/chrome/shelf.h"
#include "vantor/elements/div.h"

namespace corvel {

/// The window draws its own frame, unless contrast is high: then the system's is there.
void adjust_main_window_options(vantor::WindowOptions& options, const vantor::App& app);

struct FrameOptions {
  vantor::SharedText title;
  /// What colour the content has at its edges.
  std::optional<GlassTint> tint = GlassTint{};
  /// Something lies in front of the content: a question, a list.
  bool is_covered = false;
};

/// `content` fills the window, and leaves `shelf.insets(window)` free at its edges.
vantor::Div& window_frame(Shelf& shelf, const FrameOptions& options,
                          const vantor::AnyElement& content, vantor::Window& window);

}  // namespace corvel
