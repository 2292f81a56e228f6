// Somebody who opens files in the viewer's real windows. The brain is real, too; only the screen
// isn't there.
//
//   Desk desk;
//   desk.write("a.cc", "int a;");
//   desk.open("a.cc");
//   double ms = desk.await("int a;");
#pragma once
#include <chrono>
#include <memory>
#include <string>

#include "bench/mux/stand.h"
#include "bench/viewer/line.h"
#include "corvel/backend/connected_brain.h"
#include "corvel/reader/code_colors.h"
#include "corvel/servers/access_guard.h"
#include "vantor/app/app.h"
#include "vantor/platform/fake/fake_platform.h"

namespace bench {

/// Main thread only. Make it before anything else that starts threads.
class Desk {
 public:
  Desk();
  ~Desk();

  Stand stand;
  Line line;
  corvel::BrainHandle brain;
  const std::shared_ptr<vantor::FakePlatform> platform = std::make_shared<vantor::FakePlatform>();
  const std::shared_ptr<vantor::App> app = vantor::App::create(platform);

  std::string path_of(const std::string& name) const { return stand.home() + "/" + name; }
  void write(const std::string& name, std::string_view text) const;

  void open(const std::string& name);
  vantor::FakeWindowState& window() const { return *platform->windows.back(); }
  void press(std::string_view keystroke);
  void type(std::string_view text);
  void close();

  /// Lets the program do what is due, and draws a frame.
  void step();
  std::string seen();
  /// Milliseconds until one of these texts is seen; ends the program after a minute.
  double await(std::initializer_list<std::string_view> texts);
  /// Milliseconds that the window was deaf at most since the last time.
  double take_longest_pause() { return std::exchange(longest_pause_, 0); }

 private:
  template <class F>
  auto timed(F work);

  std::shared_ptr<corvel::AccessGuard> guard_ = std::make_shared<corvel::AccessGuard>();
  double longest_pause_ = 0;
};

}  // namespace bench
