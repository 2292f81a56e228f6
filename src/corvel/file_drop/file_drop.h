// What a window knows of files that are dragged over its terminal, of their copy, and of how that
// ended. A drop counts only where the pane and the files were the same from the first move on.
//
//   moves of the drag      drop.move(aim)
//   the drop               drop.take(aim), then begin_copy(start_space_drop(...))
//   each event and frame   drop.check(...)
//   the user types         drop.reset()
//
// Each tells whether there is something else to see: `hint()` is what to show. Plain data; main
// thread only.
#pragma once
#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <variant>

#include "corvel/file_drop/space_drop.h"

namespace corvel {

/// What the files are over.
struct DropAim {
  std::optional<SpaceDropTarget> target;
  size_t files = 0;
  bool is_over_cell = false;
};

struct DropHint {
  std::string title;
  std::string detail;
  friend bool operator==(const DropHint&, const DropHint&) = default;
};

class FileDrop {
 public:
  bool move(DropAim aim);
  /// The target, if the drop counts; else why not, for the user.
  std::expected<SpaceDropTarget, std::string> take(const DropAim& aim);

  // The number names the copy, or the text, that is shown since.
  uint64_t begin_copy(SpaceDropTarget target, std::shared_ptr<std::atomic<bool>> keeps_going);
  /// News of a copy. False where another one has taken its place, and nobody wants to hear of it.
  bool tell(uint64_t copy, const DropNews& news);
  uint64_t show(std::string text);
  /// Takes the text away, which has stood there for long enough. False where it isn't shown any
  /// more.
  bool expire(uint64_t number);

  bool has_hover() const { return !std::holds_alternative<NoDrag>(hover_); }
  /// Null while nothing is copied.
  const SpaceDropTarget* copy_target() const { return copy_ ? &copy_->target : nullptr; }
  /// Whether there is nothing that needs check().
  bool is_idle() const { return !has_hover() && !copy_; }

  /// `now` is the target as it would be for a drop, none where there is none.
  bool check(bool is_dragging, const std::optional<SpaceDropTarget>& now);
  /// Ends the copy, and takes what is shown away.
  bool reset();

  std::optional<DropHint> hint() const;

 private:
  struct NoDrag {};
  /// A drag that doesn't count any more.
  struct Stale {};
  struct Over {
    SpaceDropTarget target;
    size_t files = 0;
  };
  struct Copy {
    SpaceDropTarget target;
    std::shared_ptr<std::atomic<bool>> keeps_going;
  };
  struct Status {
    uint64_t number = 0;
    std::string text;
  };
  void end_copy();

  std::variant<NoDrag, Stale, Over> hover_;
  bool is_over_cell_ = false;
  std::optional<Copy> copy_;
  std::optional<Status> status_;
  uint64_t last_number_ = 0;
};

}  // namespace corvel
