// The end of a selection that has the data, for the programs that a test plays: what was
// copied, what is dragged.
#pragma once
#include <X11/Xlib.h>

#include <string>
#include <string_view>
#include <vector>

#include "platform/desktop/robot/offer.h"

namespace platform::robot {

/// Ends the test where there is none.
::Display* open_display();

class SelectionSource {
 public:
  /// Owns the selection as long as the display is open. Data of more than `piece_size` bytes
  /// goes in pieces.
  SelectionSource(::Display* display, const char* selection, std::vector<Offer> offers,
                  size_t piece_size = 1 << 16);

  ::Window window() const { return window_; }
  void handle(XEvent& event);

 private:
  struct Transfer {
    ::Window to;
    Atom property;
    Atom type;
    std::string_view rest;  // of an offer
  };
  Atom atom(const std::string& name) { return XInternAtom(display_, name.c_str(), False); }
  bool give(const XSelectionRequestEvent& request);
  void send_next_piece(const XPropertyEvent& event);

  ::Display* const display_;
  const std::vector<Offer> offers_;
  const size_t piece_size_;
  const ::Window window_;
  std::vector<Transfer> transfers_;
};

}  // namespace platform::robot
