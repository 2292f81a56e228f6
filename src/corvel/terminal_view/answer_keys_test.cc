/*
 * Drives AnswerKeys with a clock that moves only by the pause given with each key. The tests cover
 * typing that runs into a question, typing at a question, and typing while a terminal is awaited.
 */
#include "corvel/terminal_view/answer_keys.h"

#include <gtest/gtest.h>

#include <chrono>

namespace corvel {
namespace {

using namespace std::chrono_literals;
using Meaning = AnswerKeys::Meaning;
using enum AnswerKeys::Message;

struct Keyboard {
  Meaning press(std::string key, AnswerKeys::Message message, std::chrono::milliseconds pause,
                bool is_held = false) {
    now += pause;
    return keys.press({.keystroke = {.key = std::move(key)}, .is_held = is_held}, message, now);
  }
  AnswerKeys keys;
  // Far from zero, so that the first key does not seem to follow recent typing.
  vantor::Instant now{1h};
};

TEST(AnswerKeys, WhoeverIsTypingWhenAMessageAppearsDoesNotAnswerIt) {
  Keyboard user;
  user.keys.typed_for_terminal({}, user.now);
  EXPECT_EQ(user.press("s", Question, 100ms), Meaning::ForTerminal);
  EXPECT_EQ(user.press("enter", Question, 100ms), Meaning::ForTerminal);
  // Pressed again and again: it answers once the last letter is long ago.
  EXPECT_EQ(user.press("enter", Question, 300ms), Meaning::ForTerminal);
  // The letter came at 100 ms and the Enters at 200, 500 and 800; only the last is 600 or more
  // after it.
  EXPECT_EQ(user.press("enter", Question, 300ms), Meaning::Answer);
  EXPECT_EQ(user.press("enter", Question, 1s, true), Meaning::Nothing);
  EXPECT_TRUE(user.keys.is_held_answer({.keystroke = {.key = "enter"}, .is_held = true}));
  user.keys.release();
  EXPECT_FALSE(user.keys.is_held_answer({.keystroke = {.key = "enter"}, .is_held = true}));
}

TEST(AnswerKeys, WhatIsTypedAtAMessageIsForNobody) {
  Keyboard user;
  EXPECT_EQ(user.press("x", Question, 0ms), Meaning::Nothing);
  // The stray "x" answers nothing but still counts as typing, which blocks this Enter.
  EXPECT_EQ(user.press("enter", Question, 100ms), Meaning::Nothing);
  EXPECT_EQ(user.press("escape", Question, 1s), Meaning::Answer);
}

TEST(AnswerKeys, ATerminalThatIsOnItsWayIsTypedIntoAlready) {
  Keyboard user;
  EXPECT_EQ(user.press("x", Wait, 0ms), Meaning::ForTerminal);
  // Enter is no answer to Wait, so even after a long pause it is typing.
  EXPECT_EQ(user.press("enter", Wait, 1s), Meaning::ForTerminal);
  EXPECT_EQ(user.press("escape", Wait, 100ms), Meaning::ForTerminal) << "as in an editor";
  EXPECT_EQ(user.press("escape", Wait, 1s), Meaning::Answer);
}

}  // namespace
}  // namespace corvel
