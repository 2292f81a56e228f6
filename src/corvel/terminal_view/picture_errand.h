// A picture from the clipboard, on its way into the terminal: the connection's worker stores it on
// the terminal's machine, and types its path. What the user types meanwhile waits for that.
#pragma once
#include <memory>
#include <optional>
#include <string>

#include "corvel/terminal_view/connections.h"
#include "corvel/terminal_view/errand.h"
#include "corvel/typing/typing.h"

namespace corvel {

/// `typing` keeps the picture, because what is typed waits for it.
class PictureErrand final : public Errand {
 public:
  PictureErrand(const Connections& connections, Typing& typing)
      : connections_(connections), typing_(typing) {}

  void begin(std::shared_ptr<PicturePaste> picture, Context& cx);
  /// Escape calls it off, once the status bar offers that. Before, and amid typing, the key is for
  /// the program.
  bool answer(const vantor::KeyPress& press, Corvel& corvel, Context& cx);

  void check(Corvel& corvel, const Window&, Context& cx) override { check(corvel, cx); }
  void lose_keyboard(Context& cx) override { give_up(cx); }

 private:
  void check(const Corvel& corvel, Context& cx);
  void give_up(Context& cx);
  /// `problem` tells the user why its path wasn't typed; none where it was.
  void finish(const PicturePaste& picture, std::optional<std::string> problem, Corvel& corvel,
              Context& cx);
  void lose(std::string why, Context& cx);

  const Connections& connections_;
  Typing& typing_;
};

}  // namespace corvel
