// What the user does in a terminal, one thing at a time. Such an item may wait for a terminal that
// is on its way. All are carried out there in the order in which they were typed.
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
  /// The program takes its line breaks for Enter.
  bool enters_lines = false;
};
struct PastedPicture {
  std::shared_ptr<PicturePaste> paste;
};
/// On to another pane, maybe of another server: a neighbour, or one that waits for the user.
struct PaneStep {
  FarCommand::JumpTo to = FarCommand::JumpTo::Next;
};
/// So many panes forwards, or backwards: steps that were waiting, in one.
struct PaneWalk {
  int64_t steps = 0;
};
/// The search opens, and what is typed next is for that.
struct PaneSearch {};
/// Pauses the tab that is shown, so that steps pass it by, and leads on to the next pane. Or
/// resumes it.
struct PauseToggle {};
using InputItem = std::variant<TypedInput, PressedKey, PastedText, PastedPicture, PaneStep,
                               PaneWalk, PaneSearch, PauseToggle>;

inline bool is_release(const InputItem& item) {
  auto* key = std::get_if<PressedKey>(&item);
  return key && key->event == KeyEvent::Release;
}

}  // namespace corvel
