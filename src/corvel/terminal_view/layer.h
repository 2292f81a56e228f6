// What lies in front of the terminal while it is open: a message, a list, a question. The
// topmost one has the keys, the typed text and the pointer. Where it came by itself, it has the
// first two only once the user can have read it (corvel/typing/typing.h).
//
// To add one: a class of its own, a member of Corvel, and a line where Corvel lists its layers.
#pragma once
#include <optional>
#include <string>

#include "corvel/terminal_view/aim.h"
#include "vantor/app/entity_context.h"
#include "vantor/values/input_event.h"
#include "vantor/window/element.h"
#include "vantor/window/window.h"

namespace corvel {

class Corvel;

/// Owns its state, and asks `corvel` for what it needs of the window.
class Layer {
 public:
  using Window = vantor::Window;
  using Context = vantor::EntityContext<Corvel>;

  virtual bool is_open() const = 0;
  /// Something else takes the window: another pane, a message.
  virtual void close() = 0;

  /// The whole window is the layer's, and nothing behind it is drawn.
  virtual bool fills_window() const { return false; }
  /// The rows of the layer's list that can be seen, each with its place in the last frame. A row
  /// that has come since then has the place of the one that stood there.
  virtual SeenRows rows() const { return {}; }
  /// It leaves room for the window's frame by itself.
  virtual bool minds_frame() const { return !fills_window(); }
  virtual vantor::AnyElement render(Corvel& corvel, Window& window, Context& cx) = 0;

  enum class KeyUse {
    Done,
    Typing,       // its text comes to insert_text
    ForTerminal,  // as if the layer were not there, like Ctrl+comma
  };
  virtual KeyUse press(const vantor::KeyPress& key, Corvel& corvel, Window& window,
                       Context& cx) = 0;

  virtual bool takes_text(const Corvel&) const { return false; }
  virtual void insert_text(std::string, Corvel&, Window&, Context&) {}
  /// Where what an input method composes is to stand, in the window.
  virtual std::optional<vantor::Bounds> caret() const { return {}; }

 protected:
  ~Layer() = default;
};

}  // namespace corvel
