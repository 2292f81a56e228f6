// Another program from which something is dragged, over a window and on.
#pragma once
#include <string>
#include <vector>

namespace platform::robot {

struct Drag {
  /// What it offers: a type and the data.
  std::string type = "text/uri-list";
  std::string data;
  /// Larger data comes in pieces of that many bytes.
  size_t piece_size = 1 << 16;
  /// The window, and the places on the screen where the pointer stops.
  unsigned long over = 0;
  std::vector<std::pair<int, int>> places;
  bool drops = true;  // or leaves the window again
  unsigned long dropped_at = 0;
};

/// What the window answered: at each place whether it would take it, and at last
/// whether it did.
struct DragAnswers {
  std::vector<bool> accepted;
  bool finished = false;
  bool taken = false;
};

/// Drags on a thread of the caller. Gives up after some seconds without an answer.
DragAnswers perform(const Drag& drag);

}  // namespace platform::robot
