// What is under way for the terminal in front of the user: a picture that they paste, a phrase that
// they dictate, files that they drag there. It is for that terminal alone, and ends when something
// else comes in front.
//
// To add one: a class of its own, a member of Corvel, and a line where Corvel lists its errands.
#pragma once
#include "vantor/app/entity_context.h"
#include "vantor/window/window.h"

namespace corvel {

class Corvel;

/// Lives as long as the view that it is a part of. Main thread only.
class Errand {
 public:
  using Window = vantor::Window;
  using Context = vantor::EntityContext<Corvel>;

  /// Ends it unless the terminal that it is for is still in front. Comes before each frame, before
  /// the session that is shown tells something, and whenever the window is activated or left.
  virtual void check(Corvel& corvel, const Window& window, Context& cx) = 0;
  /// The window has lost the keyboard.
  virtual void lose_keyboard(Context&) {}

 protected:
  ~Errand() = default;
};

}  // namespace corvel
