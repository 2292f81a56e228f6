// Files that are dragged over the terminal, and their copy into the folder of its space.
#pragma once
#include <cstdint>
#include <optional>

#include "corvel/chrome/shelf.h"
#include "corvel/file_drop/file_drop.h"
#include "corvel/terminal_view/connections.h"
#include "corvel/terminal_view/errand.h"
#include "corvel/terminal_view/terminal_pointer.h"

namespace corvel {

class DropErrand final : public Errand {
 public:
  DropErrand(const Connections& connections, const Shelf& shelf, TerminalPointer& pointer)
      : connections_(connections), shelf_(shelf), pointer_(pointer) {}

  /// The pointer moves. False where it drags no files.
  bool drag(const Corvel& corvel, const Window& window, Context& cx);
  void drop(const vantor::ExternalPaths& files, Corvel& corvel, const Window& window, Context& cx);
  /// Ends a drag or a copy, because the user does something in this window. (During a long copy
  /// they may work in others.) Where their line `goes_on` it lacks the paths of the copied files,
  /// and they read that input was lost.
  void reset(Corvel& corvel, Context& cx, bool goes_on = true);
  /// Every key ends a drag or a copy. Returns true for Escape, which then does nothing else.
  bool answer(const vantor::KeyPress& press, Corvel& corvel, Context& cx);
  std::optional<DropHint> hint(const Corvel& corvel, const Window& window) const;

  void check(Corvel& corvel, const Window&, Context& cx) override { check(corvel, cx); }

 private:
  std::optional<SpaceDropTarget> target(const Corvel& corvel) const;
  DropAim aim(const vantor::ExternalPaths& files, const Corvel& corvel, const Window& window) const;
  void follow_copy(uint64_t copy, base::Receiver<DropNews> news, Context& cx);
  /// False where nobody wants more news of this copy.
  bool tell(uint64_t copy, const DropNews& news, Corvel& corvel, Context& cx);
  void expire_text(uint64_t number, Context& cx);
  /// The terminal that waits for the paths of copied files. However the copy ends without them, the
  /// line there lacks something.
  std::optional<PaneKey> copies_to() const;
  bool has_lost_connection() const;
  void check(Corvel& corvel, Context& cx);

  const Connections& connections_;
  const Shelf& shelf_;
  TerminalPointer& pointer_;
  FileDrop drop_;
};

}  // namespace corvel
