// A message in place of the terminal: something went wrong, there is no terminal, or it is
// still on its way.
#pragma once
#include <optional>
#include <string>
#include <utility>

#include "corvel/terminal_view/layer.h"
#include "corvel/typing/typing.h"

namespace corvel {

class MessageLayer final : public Layer {
 public:
  /// Enter opens a new terminal, Escape leads back to the one before if it is still there.
  void show(std::string text) { message_ = {std::move(text), false}; }
  /// Until the terminal comes. Escape gives it up.
  void wait(std::string text) { message_ = {std::move(text), true}; }
  bool is_waiting() const { return message_ && message_->waits; }
  /// Says that something typed is lost, too.
  void note_lost_input() { message_->text = with_lost_input(std::move(message_->text)); }

  bool is_open() const override { return message_.has_value(); }
  void close() override { message_.reset(); }
  bool fills_window() const override { return true; }
  vantor::AnyElement render(Corvel& corvel, Window& window, Context& cx) override;
  KeyUse press(const vantor::KeyPress& key, Corvel& corvel, Window& window, Context& cx) override;
  bool takes_text(const Corvel& corvel) const override;

 private:
  struct Message {
    std::string text;
    bool waits = false;
  };
  std::optional<Message> message_;
};

}  // namespace corvel
