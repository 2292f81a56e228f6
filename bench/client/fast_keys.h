// Presses keys without a program in between, so that the time of the press is known.
#pragma once
#include <memory>

namespace bench {

class FastKeys {
 public:
  FastKeys();
  ~FastKeys();

  void press(char letter);
  void press_return();
  void press_control_tab();
  void press_with_control(char letter);
  /// Puts the pointer there and clicks, which gives the window the keyboard.
  void click(int x, int y);

 private:
  struct Connection;
  const std::unique_ptr<Connection> connection_;
};

}  // namespace bench
