// A view in a window that stands on no screen: it can be used and drawn into a picture, with
// the real fonts and the real renderer. For programs that show what something looks like.
//
//   auto paper = TRY(PaperView::create({.size = {400, 300}}, [](Window&, App& app) {
//     return app.create_entity<Counter>();
//   }));
//   paper->click({20, 20});
//   TRY(paper->save("counter.png"));
#pragma once
#include <functional>
#include <memory>
#include <string>

#include "base/result.h"
#include "vantor/platform/window.h"
#include "vantor/window/window.h"

namespace vantor {

class FakePlatform;

struct PaperOptions {
  Size size{940, 600};
  float scale = 1;
  WindowAppearance appearance = WindowAppearance::Dark;
  GlassStatus glass_status;
  /// For a window that draws its own title bar.
  std::shared_ptr<CaptionState> caption_state;
};

class PaperView {
 public:
  static base::Result<std::unique_ptr<PaperView>> create(
      const PaperOptions& options, const std::function<AnyView(Window&, App&)>& build);
  ~PaperView();

  /// Hands the window an event, as the system would, and draws what has changed.
  void input(const InputEvent& event);
  void click(Point position);
  /// Waits for all that runs in the background, and draws what has come of it.
  void settle();
  /// Writes the window's picture as PNG. Waits, too.
  base::Result<> save(const std::string& file);

 private:
  PaperView(std::shared_ptr<FakePlatform> platform, std::shared_ptr<App> app, WindowId window);
  template <class F>
  auto update(F f);
  void draw();

  const std::shared_ptr<FakePlatform> platform_;
  const std::shared_ptr<App> app_;
  const WindowId window_;
};

}  // namespace vantor
