// Stories of somebody who speaks to the terminal. There is no speech service, so that every
// dictation ends with a message as soon as it would connect.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "corvel/palette/testing/sample_session.h"
#include "corvel/terminal_view/testing/desk.h"
#include "platform/desktop/keyboard.h"

namespace corvel {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

// A terminal with dictation switched on and a sample session in it. The last call empties the
// record of what the worker was asked, so that each test sees only its own input.
struct Speaking : Terminal {
  Speaking() {
    EXPECT_FALSE(save_voice_prefs({.enabled = true}, *desk.app));
    worker.tell(sample_session("Проект[: bash]"));
    desk.settle();
    worker.asked();
  }
  // Sends both halves of the stroke, so that no key is left held when a test presses the shortcut
  // again.
  void press_shortcut() {
    desk.press("ctrl-space", platform::VK_SPACE);
    desk.release("space", platform::VK_SPACE);
  }
};

TEST(DictationInTerminal, ItsKeysDontReachThePane) {
  Speaking terminal;
  Desk& desk = terminal.desk;
  terminal.press_shortcut();
  // No key has been saved, so the shortcut ends in this message, and the pane gets nothing of it.
  EXPECT_THAT(desk.seen(), HasSubstr("Сначала сохраните свой ключ Gemini"));
  EXPECT_EQ(terminal.worker.asked(), "");
  // The message doesn't swallow what follows: the letter and Enter take it away and still reach
  // the pane, as "x\r".
  desk.type("x");
  desk.press("enter", platform::VK_RETURN);
  EXPECT_THAT(desk.seen(), Not(HasSubstr("Gemini")));
  EXPECT_EQ(terminal.worker.asked(), "x\r");

  // Default preferences switch dictation off. Ctrl-Space is then the NUL byte, which needs a
  // string of explicit length, because the literal "\0" would compare as an empty string.
  EXPECT_FALSE(save_voice_prefs({}, *desk.app));
  terminal.press_shortcut();
  EXPECT_EQ(terminal.worker.asked(), std::string(1, '\0')) << "switched off, it is the pane's";
}

TEST(DictationInTerminal, BeginsWhereALetterWouldBeTyped) {
  Speaking terminal;
  Desk& desk = terminal.desk;
  desk.press("ctrl-shift-n", 'N');
  desk.type("y");
  terminal.worker.session.send({SessionEvent::FocusNextWaiting{.request = 1}});
  EXPECT_THAT(desk.seen(), HasSubstr("Последний ввод мог не дойти"));
  // While the notice of lost input has just appeared, a letter would not be typed either, so the
  // shortcut begins nothing.
  terminal.press_shortcut();
  EXPECT_THAT(desk.seen(), Not(HasSubstr("Gemini")));
  // A second later the pause is over, and the same shortcut gets as far as the message about the
  // key.
  desk.platform->fake_dispatcher->advance(std::chrono::seconds(1));
  terminal.press_shortcut();
  EXPECT_THAT(desk.seen(), HasSubstr("Gemini"));
}

TEST(DictationInTerminal, EndsWhenSomethingElseIsInFront) {
  Speaking terminal;
  Desk& desk = terminal.desk;
  terminal.press_shortcut();
  EXPECT_THAT(desk.seen(), HasSubstr("Диктовка"));
  // Opens something over the terminal. The dictation is for the terminal in front alone, so its
  // message goes too.
  desk.press("ctrl-shift-o", 'O');
  EXPECT_THAT(desk.seen(), Not(HasSubstr("Gemini")));
}

TEST(DictationInTerminal, ItsKeyIsTypedInThePalette) {
  Speaking terminal;
  Desk& desk = terminal.desk;
  desk.press("ctrl-,", platform::VK_OEM_COMMA);
  desk.click(desk.place_of("Диктовка"));
  EXPECT_THAT(desk.seen(), HasSubstr("Gemini Transcribe Live 1"));
  auto go_to_key = [&] {
    // Twelve steps down lead to the key's field from the top of the page. The count depends on the
    // rows above it, and is used again after the page is reopened.
    for (int i = 0; i < 12; ++i) desk.press("down", platform::VK_DOWN);
  };
  go_to_key();
  const vantor::Point field = desk.place_of("Введите ключ");
  vantor::TextInputHandler& input = *desk.system->input_handler;
  // Text that an input method is still composing has to be masked as well: "mi" shows as dots, not
  // as letters.
  input.set_composition(std::nullopt, "mi", std::nullopt);
  EXPECT_THAT(desk.seen(), HasSubstr("••"));
  const vantor::Bounds caret = input.composition_bounds({0, 2}).value();
  EXPECT_GT(caret.left(), field.x) << "the list of words opens there";
  EXPECT_LT(std::abs(caret.center().y - field.y), 20);
  input.clear_composition();
  // The clipboard has a space before the key and a line break after it, as copied text often does.
  desk.platform->clipboard = vantor::ClipboardItem::from_text(" my-key\n");
  desk.press("ctrl-v", 'V');
  // There are more dots than the eight pasted characters, so the mask doesn't give away the
  // length.
  EXPECT_THAT(desk.seen(), HasSubstr("••••••••••••"));
  EXPECT_THAT(desk.seen(), Not(HasSubstr("my-key")));
  desk.press("tab", platform::VK_TAB);
  desk.press("enter", platform::VK_RETURN);
  EXPECT_THAT(desk.seen(), HasSubstr("Свой ключ сохранён"));
  EXPECT_EQ(desk.keys->keys.size(), 1u);

  // What was typed goes with the page.
  desk.press("up", platform::VK_UP);
  // This text is never confirmed with Enter. Going to another page and back must lose it, and the
  // field shows its prompt again.
  desk.type("half");
  EXPECT_THAT(desk.seen(), HasSubstr("••••••••••••"));
  desk.click(desk.place_of("Оформление"));
  desk.settle();
  desk.click(desk.place_of("Диктовка"));
  go_to_key();
  EXPECT_THAT(desk.seen(), HasSubstr("Введите ключ"));
}

}  // namespace
}  // namespace corvel
