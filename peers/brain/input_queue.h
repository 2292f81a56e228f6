// What was typed into a pane and its program has not taken yet. A program need not
// read, and nobody may wait for it.
#pragma once
#include <cstdint>
#include <deque>
#include <string>
#include <string_view>

#include "base/channel.h"  // base::Instant
#include "peers/brain/program.h"

namespace brain {

class Attachment;

struct Input {
  /// Who typed it and hears what became of it; null where nobody does.
  Attachment* from = nullptr;
  uint64_t seq = 0;
  std::string bytes;
  /// A paste that is typed between marks or not at all.
  bool fenced = false;
  /// The terminal's own, to a question of its program.
  bool is_answer = false;
};

class InputQueue {
 public:
  static constexpr uint32_t most_bytes = 64 << 20;
  /// Programs can ask faster than they read, and Ctrl+C waits behind the answers.
  static constexpr size_t most_answers = 64 << 10;

  /// What a client has sent before, and sends again because it never heard of it, is
  /// only confirmed: false then, or where there is no room. `typist` tells clients apart.
  bool add(Input input, uint64_t typist);
  /// Not given where too many others are still unread.
  void add_answer(std::string bytes);
  /// Nobody is there any more to hear of it; it is typed all the same.
  void forget(const Attachment* from);

  /// Gives the program what it takes now.
  void write_to(Program& program, bool takes_bracketed_paste, base::Instant now);
  /// Nothing more will be typed.
  void refuse_all(std::string_view reason);

  bool empty() const { return inputs_.empty(); }

 private:
  struct Sent {
    uint64_t typist = 0;
    uint64_t seq = 0;
    friend bool operator==(const Sent&, const Sent&) = default;
  };

  bool is_known(const Sent& input) const;
  void remember(const Sent& input);
  void drop_first(std::string_view reason);
  Input take_first();

  std::deque<Input> inputs_;
  size_t bytes_ = 0;
  size_t answer_bytes_ = 0;  // among them
  size_t written_ = 0;       // of the first input
  bool refusing_ = false;
  uint64_t typed_ = 0;

  // The numbers of the last inputs, oldest overwritten first.
  std::deque<Sent> sent_;
  uint64_t highest_ = 0;
};

}  // namespace brain
