// Data of another program's selection, as it comes to a window of ours: at once, or in
// pieces where it is large.
#pragma once
#include <string>

#include "platform/desktop/x11.h"

namespace platform {

class IncomingData {
 public:
  enum class Progress { Waits, Complete, TooLarge };

  /// After the program's answer, and after each piece that it puts into the property. Taking
  /// one away asks for the next.
  Progress take(::Display* display, XWindow window, Atom property);

  bool comes_in_pieces() const { return in_pieces_; }
  /// Of the data; items of 32 bits come as `long`, as Xlib has it.
  Atom type() const { return type_; }
  std::string bytes;

 private:
  Atom type_ = 0;
  bool in_pieces_ = false;
};

}  // namespace platform
