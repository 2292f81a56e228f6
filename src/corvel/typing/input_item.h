// What the user does in a terminal, one thing at a time. It may wait for a terminal that is on its
// way, and is carried out there in its order.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <variant>

#include "corvel/backend/far_command.h"
#include "corvel/picture_paste/picture_paste.h"
#include "corvel/screen/key_bytes.h"

namespace corvel {

struct TypedInput {
  std::string text;
};
/// A key that types no text. What the program is sent for it depends on the pane.
struct PressedKey {
  vantor::Keystroke keystroke;
  KeyEvent event = KeyEvent::Press;
  vantor::PlatformKey key;
  bool caps_lock = false;
};
struct PastedText {
  std::string text;
  /// Its program takes the line breaks in it for Enter.
  bool enters_lines = false;
};
struct PastedPicture {
  std::shared_ptr<PicturePaste> paste;
};
/// On to another pane of the session.
struct PaneStep {
  FarCommand::JumpTo to = FarCommand::JumpTo::Next;
};
/// So many panes forwards, or backwards.
struct PaneWalk {
  int64_t steps = 0;
};
/// The list of panes opens, and what is typed next is for it.
struct PaneSearch {};
/// Pauses the tab that is shown, or resumes it.
struct PauseToggle {};
using InputItem = std::variant<TypedInput, PressedKey, PastedText, PastedPicture, PaneStep,
                               PaneWalk, PaneSearch, PauseToggle>;

}  // namespace corvel
