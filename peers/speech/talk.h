// What the service answers to each message of a client. Nothing here knows a connection.
//
// It doesn't understand a word: for each half second of sound it has heard one more of its text.
#pragma once
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace speech {

class Talk {
 public:
  explicit Talk(std::string_view text);

  struct Answer {
    std::vector<std::string> replies;
    /// This is nothing that a client may say.
    bool is_refused = false;
  };
  Answer hear(std::string_view message);

  /// All samples so far.
  const std::string& sound() const { return sound_; }

 private:
  enum class Stage { Opened, SetUp, Speaking, Ended };

  Answer hear_sound(std::string_view base64);
  /// The words that are heard but not settled, as one text.
  std::string open_words() const;

  Stage stage_ = Stage::Opened;
  std::vector<std::string> words_;
  size_t heard_ = 0;
  size_t settled_ = 0;
  std::string sound_;
};

}  // namespace speech
