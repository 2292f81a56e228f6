// A terminal in a window, without a program or a brain: for tests, benchmarks and pictures of what
// it shows. A view like any other.
#pragma once
#include <memory>
#include <string_view>

#include "corvel/formulas/view/formula_overlay.h"
#include "vantor/app/view.h"

namespace corvel {

struct TerminalPage {
  struct Options {
    /// 0 for as many as the window has room for.
    int columns = 0;
    int rows = 0;
    float font_size = 14;
    TerminalFace face;
  };
  explicit TerminalPage(const Options& options, std::string output = {})
      : options(options), unread(std::move(output)) {}

  /// What a program prints. The next frame shows it.
  void feed(std::string_view output);

  vantor::AnyElement render(vantor::Window& window, vantor::EntityContext<TerminalPage>&);

  const Options options;
  /// Until there is a terminal, which the first frame makes.
  std::string unread;
  std::shared_ptr<headless::Terminal> terminal;
  std::shared_ptr<ScreenViewState> view = std::make_shared<ScreenViewState>();
  std::shared_ptr<Typesetting> typesetting = std::make_shared<Typesetting>();
  std::shared_ptr<FormulaOverlay> formulas = std::make_shared<FormulaOverlay>(typesetting);
};

}  // namespace corvel
