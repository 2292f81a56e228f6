// The way to one input method: the X input method protocol, as far as a terminal needs it.
//
// libX11 speaks it, too, but waits for each answer without end, and input methods hang and die.
// Here nobody waits: what they answer comes as events, like everything else.
#pragma once
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "platform/desktop/x11.h"

namespace platform {

class WireReader;
class WireWriter;

/// What an input method tells of a window.
struct InputMethodNews {
  /// It knows the window now.
  struct Ready {
    bool shows_composition;  // the window doesn't
  };
  /// The text so far.
  struct Composition {
    std::u32string text;
    size_t caret = 0;
  };
  /// Finished text.
  struct Text {
    std::string text;
  };
  /// It doesn't want this one.
  struct Key {
    XKeyEvent event;
  };

  XWindow window = no_xid;
  std::variant<Ready, Composition, Text, Key> what;
};

class InputMethodLink {
 public:
  using Listener = std::function<void(InputMethodNews)>;

  /// `server` is the input method's window.
  InputMethodLink(XWindow server, Listener listener);
  InputMethodLink(const InputMethodLink&) = delete;
  InputMethodLink& operator=(const InputMethodLink&) = delete;

  /// Where it answers. Outlives this object, and is to be destroyed once the input method has read
  /// everything: scim ends when it has something to say to a window that is gone.
  XWindow window() const { return window_; }
  /// False when the message isn't the input method's.
  bool take(const XClientMessageEvent& message);

  /// A window's first focus makes it known to the input method.
  void set_focus(XWindow window, bool focused);
  void forget(XWindow window);
  /// Where in the window text is being typed.
  void set_place(XWindow window, XPoint place);
  /// False when it doesn't want such keys. Later it may give this one back, as news.
  bool give_key(const XKeyEvent& key);

 private:
  using Id = uint16_t;
  /// The events that it wants to see, and those of them that it confirms: KeyPressMask and
  /// KeyReleaseMask.
  struct Wishes {
    uint32_t events = 0, synchronous = 0;
  };
  /// A window, as the input method knows it.
  struct Context {
    Id id = 0;  // until it has answered
    Wishes wishes;
    InputMethodNews::Composition composition;
  };
  /// A key that turns the input method on or off.
  struct Trigger {
    KeySym symbol;
    unsigned modifiers, looked_at;
  };

  void send(uint8_t kind, const WireWriter& body);
  void send_about(uint8_t kind, Id context);
  std::string attribute(std::string_view name, const WireWriter& value) const;
  std::string place_attribute(XPoint place) const;
  void ask_for_context(XWindow window);
  std::string read_property(Atom property, size_t size);
  void handle(uint8_t kind, WireReader body);
  void handle_of_context(uint8_t kind, XWindow window, Context& context, WireReader& body);
  void opened(WireReader& body);
  void styles_told(WireReader& body);
  void context_made(Id id);
  void composition_changed(Context& context, WireReader& body);
  void move_caret(Context& context, WireReader& body);
  void text_finished(XWindow window, WireReader& body);
  void triggers_told(WireReader& body);
  void wishes_told(Id id, WireReader& body);
  std::string text_of(std::string_view encoded) const;
  bool is_trigger(const Context& context, XKeyEvent key);
  void key_returned(XWindow window, WireReader& body);

  const Listener listener_;
  /// Messages for us come to this window.
  const XWindow window_;
  /// Messages for the input method go to this one; none before it has answered.
  XWindow partner_ = no_xid;
  Id method_ = 0;
  std::map<std::string, Id, std::less<>> attributes_;
  /// How texts are shown; 0 until the input method has told what it can do.
  uint32_t style_ = 0;
  /// Of its texts.
  Atom encoding_ = no_atom;
  std::vector<Trigger> turn_on_, turn_off_;
  Wishes usual_wishes_;
  XWindow focused_ = no_xid;
  std::map<XWindow, Context> contexts_;
  /// Those that it was asked to make, in order.
  std::deque<XWindow> expected_;
  /// What the input method has put into our window's properties, and we haven't taken yet.
  std::map<Atom, std::string> unread_;
  unsigned sent_ = 0;
};

}  // namespace platform
