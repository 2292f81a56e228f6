// A message in place of the terminal: something went wrong, there is no terminal, or it is
// still on its way.
#pragma once
#include <optional>
#include <string>

#include "corvel/terminal_view/answer_keys.h"
#include "corvel/terminal_view/layer.h"

namespace corvel {

class MessageLayer final : public Layer {
 public:
  /// Enter opens a new terminal, Escape leads back to the one before if it is still there.
  void show(std::string text) { message_ = {std::move(text), AnswerKeys::Message::Question}; }
  /// Until the terminal comes. Escape gives it up.
  void wait(std::string text) { message_ = {std::move(text), AnswerKeys::Message::Wait}; }
  bool is_waiting() const { return message_ && message_->kind == AnswerKeys::Message::Wait; }

  /// The window tells it of the keys behind it too.
  AnswerKeys keys;

  bool is_open() const override { return message_.has_value(); }
  void close() override { message_.reset(); }
  bool fills_window() const override { return true; }
  vantor::AnyElement render(Corvel& corvel, Window& window, Context& cx) override;
  KeyUse press(const vantor::KeyPress& key, Corvel& corvel, Window& window, Context& cx) override;
  bool takes_text(const Corvel& corvel) const override;
  void insert_text(std::string text, Corvel& corvel, Window& window, Context& cx) override;

 private:
  struct Message {
    std::string text;
    AnswerKeys::Message kind;
  };
  std::optional<Message> message_;
  /// What is typed now is for the terminal behind the message.
  bool passes_text_ = false;
};

}  // namespace corvel
