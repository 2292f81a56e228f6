// Shows the formulas of a terminal over its screen, wherever its view stands. Whoever owns a
// ScreenViewState keeps one beside it:
//
//   overlay->terminal = pane.terminal;
//   auto terminal = pane.terminal->lock();
//   bool changed = view.sync(*terminal);
//   changed |= overlay->read(*terminal, changed);
//
//   ScreenCanvas{.metrics = metrics, .view = view, .formulas = overlay}
//
// Main thread only.
#pragma once
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "corvel/formulas/formula_screen.h"
#include "corvel/formulas/typesetting.h"
#include "corvel/screen/screen_canvas.h"
#include "corvel/screen/screen_painter.h"

namespace corvel {

class FormulaOverlay final : public FormulaLayer,
                             public std::enable_shared_from_this<FormulaOverlay> {
 public:
  /// All overlays of a window share one of them, and with it their pictures.
  explicit FormulaOverlay(std::shared_ptr<Typesetting> typesetting)
      : typesetting_(std::move(typesetting)) {}

  /// Whose screen it is: what the buttons copy from, and lead to the end of.
  std::weak_ptr<headless::Terminal> terminal;

  /// Returns whether there is something to draw again.
  bool read(const headless::TerminalState& state, bool changed) {
    return screen_.read(state, changed);
  }

  /// Corrects which text the pointer is on: beside formulas it stands elsewhere than in its cells.
  void point_at_text(PointedText& pointed) const;

  void prepare_frame(std::shared_ptr<const ScreenViewState> view,
                     const std::optional<FormulaLayout>& layout, vantor::Window& window,
                     vantor::App& app) override;
  void paint(ScreenPainter& painter, vantor::Window& window, vantor::App& app) override;

 private:
  enum class Button { Source, Copy, End };
  struct PlacedButton {
    Button button;
    vantor::Bounds bounds;
  };

  // formula_painter.cc
  void paint_text(const FormulaPlacement& placed, ScreenPainter& painter,
                  vantor::Window& window) const;
  void paint_formulas(const FormulaPlacement& placed, vantor::Window& window) const;
  /// What is selected of its text, and what can be opened.
  void paint_marks(const FormulaPlacement& placed, ScreenPainter& painter,
                   vantor::Window& window) const;
  void paint_caret(const FormulaPlacement& placed, ScreenPainter& painter, vantor::App& app) const;
  void paint_buttons(vantor::Window& window) const;

  /// The blocks that are drawn: none while the user wants to see the text as it is.
  std::span<const FormulaPlacement> shown_blocks() const {
    if (screen_.shows_source) return {};
    return frame_.blocks;
  }

  // Places in the window, in logical pixels.
  vantor::Bounds bounds_of(const FormulaPlacement& placed) const;
  /// The part of the panel's right edge in which buttons may stand.
  vantor::Bounds button_strip() const;
  /// The highest place in the strip at which buttons of this height cover no text.
  std::optional<float> free_top(const vantor::Bounds& strip, float height) const;
  /// The buttons that are seen.
  std::vector<PlacedButton> buttons() const;
  vantor::Hsla ink() const { return to_color(layout_.colors.foreground); }
  vantor::Hsla ground() const { return to_color(layout_.colors.background); }

  // formula_pointer.cc
  enum class Taken {
    No,
    /// It's for others as well, but the overlay looks different now.
    NoWithChange,
    Quietly,
    WithChange
  };
  void listen(vantor::Window& window);
  template <class Event>
  void listen_for(Taken (FormulaOverlay::*react)(const Event&, bool is_over, vantor::App&),
                  vantor::Window& window);
  /// The buttons come when the pointer does, so that the text loses nothing by them.
  enum class Pointer { Away, Over, AtStrip };
  /// Tells whether buttons come or go by that.
  Taken take_pointer(Pointer now);
  Taken on_press(const vantor::ButtonPress& press, bool is_over, vantor::App& app);
  Taken on_move(const vantor::PointerMove& move, bool is_over, vantor::App& app);
  Taken on_wheel(const vantor::WheelScroll& wheel, bool is_over, vantor::App& app);
  Taken on_leave(const vantor::PointerLeave& leave, bool is_over, vantor::App& app);
  /// The block that is seen there, or null.
  const FormulaPlacement* block_at(vantor::Point point) const;
  /// In device pixels from the block's upper left corner, also where that is above the view.
  vantor::DevicePoint place_in(const FormulaPlacement& placed, vantor::Point point) const;

  const std::shared_ptr<Typesetting> typesetting_;
  FormulaScreen screen_;
  // What belongs to the frame that is seen.
  FormulaLayout layout_;
  FormulaFrame frame_;
  std::shared_ptr<const ScreenViewState> view_;
  /// The whole text, where the pointer is noticed.
  vantor::HitboxId hitbox_ = vantor::HitboxId::None;
  /// How far the window is, which has a button in its corner.
  vantor::Size window_size_;
  Pointer pointer_ = Pointer::Away;
};

}  // namespace corvel
