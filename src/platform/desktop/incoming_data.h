// Data of another program's selection, as it comes to a window of ours: at once, or in
// pieces where it is large.
#pragma once
#include <string>

#include "platform/desktop/x11.h"

namespace platform {

class IncomingData {
 public:
  /// No text or picture is larger, and a program that never ends may not take all our memory.
  static constexpr size_t usual_limit = size_t{512} << 20;
  IncomingData() = default;
  explicit IncomingData(size_t most_bytes) : most_bytes_(most_bytes) {}

  enum class Progress { Waits, Complete, TooLarge };

  /// After the program's answer, and after each piece that it puts into the property. Taking
  /// one away asks for the next. Of what is too large the rest may still be taken.
  Progress take(::Display* display, XWindow window, Atom property);
  /// Nobody wants the data any more. What still comes is taken, so that the program gets done
  /// with it, but not kept.
  void drop();

  bool comes_in_pieces() const { return in_pieces_; }
  Atom type() const { return type_; }
  /// Items of 32 bits come as `long`, as Xlib has it.
  std::string bytes;

 private:
  size_t most_bytes_ = usual_limit;
  bool is_dropped_ = false;
  Atom type_ = 0;
  bool in_pieces_ = false;
};

}  // namespace platform
