// A picture from the clipboard, on its way into the terminal: its worker stores it there, and its
// path is typed. What the user types meanwhile waits for that.
#pragma once
#include <memory>
#include <optional>
#include <string>

#include "corvel/terminal_view/connections.h"
#include "corvel/terminal_view/errand.h"
#include "corvel/typing/typing.h"

namespace corvel {

/// Which picture it is, `typing` knows.
class PictureErrand final : public Errand {
 public:
  PictureErrand(const Connections& connections, Typing& typing)
      : connections_(connections), typing_(typing) {}

  void begin(std::shared_ptr<PicturePaste> picture, Context& cx);
  /// Escape calls it off, once the user can have read so. Sooner it is the program's.
  bool answer(const vantor::KeyPress& press, Corvel& corvel, Context& cx);

  void check(Corvel& corvel, const Window&, Context& cx) override { check(corvel, cx); }
  void lose_keyboard(Context& cx) override { give_up(cx); }

 private:
  void check(const Corvel& corvel, Context& cx);
  void give_up(Context& cx);
  /// With a text for the user where its path wasn't typed.
  void finish(const PicturePaste& picture, std::optional<std::string> problem, Corvel& corvel,
              Context& cx);
  void lose(std::string why, Context& cx);

  const Connections& connections_;
  Typing& typing_;
};

}  // namespace corvel
