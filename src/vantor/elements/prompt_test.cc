/*
 * Runs prompts in a window of a fake system, above a page that logs the keys and presses reaching
 * it. Most tests ask through the fixture, feed in input, then check the channel, the log and the
 * focus. An empty log shows that the prompt kept the input to itself, and an answer with the
 * status Closed that it went away without a choice.
 */
#include "vantor/elements/prompt.h"

#include <gtest/gtest.h>

#include "vantor/elements/div.h"
#include "vantor/elements/fake/shown_view.h"

namespace vantor {
namespace {

// Has no text of its own, so whatever seen() returns comes from the prompt. The log gets one word
// per event, which lets a test compare both number and order.
struct AskingPage {
  FocusHandle field;
  FocusHandle sheet;
  bool shows_sheet = false;
  std::string log;
  explicit AskingPage(EntityContext<AskingPage>& cx)
      : field(cx.app().new_focus_handle()), sheet(cx.app().new_focus_handle()) {}
  AnyElement render(Window&, EntityContext<AskingPage>& cx) {
    // The listener takes its event as auto, so one helper serves both keys and mouse presses.
    auto note = [&](const char* text) {
      return cx.listener(
          [text](AskingPage& self, const auto&, Window&, auto&) { self.log += text; });
    };
    Div& page = div()
                    .size_full()
                    .track_focus(field)
                    .on_key_down(note("key "))
                    .on_mouse_down(MouseButton::Left, note("press "));
    if (shows_sheet) page.child(div().track_focus(sheet));
    return page;
  }
};

class Prompts : public testing::Test {
 protected:
  // Turns the system's prompts off, so that tests get the one in the window unless they turn them
  // on. The press gives the page the focus that page_has_focus looks for later, and read_log then
  // drops its "press ".
  Prompts() {
    shown.system->shows_prompts = false;
    shown.system->resize({600, 400});
    shown.press({5, 5});
    read_log();
  }
  // Draws after asking, so the prompt is laid out before a test looks for its texts or sends
  // input.
  base::Receiver<size_t> ask(std::string message, std::initializer_list<SharedText> answers) {
    auto answer = shown.with_window([&](Window& window, App& app) {
      return open_prompt(window, app, PromptLevel::Warning, message, "A detail", answers);
    });
    shown.draw();
    return answer;
  }
  std::string read_log() {
    return shown.update([](AskingPage& page, auto&) { return std::exchange(page.log, {}); });
  }
  /// Where a text begins.
  Point find(std::string_view word) {
    // A position stands before its text. In "10,20 Yes 60,20 No" the search for "No" stops at the
    // space before it, goes back to the space before that and reads 60,20. For the first text
    // there is no earlier space, and npos + 1 wraps to 0, the start.
    std::string seen = shown.seen();
    size_t end = seen.find(std::string(" ") + std::string(word));
    size_t start = seen.rfind(' ', end - 1) + 1;
    Point point;
    EXPECT_EQ(std::sscanf(seen.c_str() + start, "%f,%f", &point.x, &point.y), 2) << seen;
    return point;
  }
  bool page_has_focus() {
    return shown.with_window([](Window& window, App& app) {
      return window.is_focused(window.root->downcast<AskingPage>()->read(app)->field);
    });
  }

  ShownView<AskingPage> shown;
};

TEST_F(Prompts, AreShownByTheSystemWhereItCan) {
  shown.system->shows_prompts = true;
  auto answer = ask("Sure?", {"Ok", "Cancel"});
  // The window must hold no prompt of its own when the system shows one.
  EXPECT_FALSE(shown.with_window([](Window& window, App&) { return window.has_prompt(); }));
  ASSERT_TRUE(shown.system->prompt);
  EXPECT_EQ(shown.system->prompt->answers[1].kind, PromptAnswer::Kind::Cancel);
  (void)shown.system->prompt->answer.send(1);
  EXPECT_EQ(answer.recv(), 1u);
}

TEST_F(Prompts, KeepTheWindowBehindThemFromAllInput) {
  auto answer = ask("Sure?", {"Yes", "No"});
  EXPECT_FALSE(page_has_focus());
  // A press outside the panel, a key, and a key after the focus was forced back to the page must
  // all stay out of the log.
  shown.press({5, 5});
  shown.type("a");
  shown.with_window([](Window& window, App& app) {
    window.focus(window.root->downcast<AskingPage>()->read(app)->field);  // some other code
  });
  shown.type("b");
  EXPECT_EQ(read_log(), "");

  shown.click(find("No"));
  EXPECT_EQ(answer.recv(), 1u);
  EXPECT_EQ(shown.seen(), "");
  EXPECT_TRUE(page_has_focus());
  shown.type("a");
  EXPECT_EQ(read_log(), "key ");
}

// The focus moves to the sheet while the prompt is open. Escape must still reach the prompt, and
// the sheet, not the field, must have the focus afterwards.
TEST_F(Prompts, KeepTheKeysFromWhatOpensBehindThem) {
  auto answer = ask("Sure?", {"Yes", "Cancel"});
  FocusHandle sheet = shown.update([](AskingPage& page, auto& cx) {
    page.shows_sheet = true;
    cx.notify();
    return page.sheet;
  });
  shown.with_window([&](Window& window, App&) { window.focus(sheet); });
  shown.type("escape");
  ASSERT_FALSE(shown.with_window([](Window& window, App&) { return window.has_prompt(); }));
  EXPECT_EQ(answer.recv(), 1u);
  EXPECT_TRUE(shown.with_window([&](Window& window, App&) { return window.is_focused(sheet); }));
}

TEST_F(Prompts, AreAnsweredByTheKeyboard) {
  auto answer = ask("Sure?", {"Yes", "No"});
  // The focus starts on "Yes", so one Tab leads to "No" and Enter sends 1.
  shown.type("tab");
  shown.type("enter");
  EXPECT_EQ(answer.recv(), 1u);

  answer = ask("Sure?", {"Yes", "Cancel"});
  shown.type("escape");
  EXPECT_EQ(answer.recv(), 1u);

  // "No" isn't of the kind Cancel, so Escape closes the channel instead of sending 1.
  answer = ask("Sure?", {"Yes", "No"});
  shown.type("escape");
  EXPECT_EQ(answer.recv().error(), base::ChannelStatus::Closed);
  EXPECT_TRUE(page_has_focus());
}

TEST_F(Prompts, AKeyThatIsHeldNeitherAnswersThemNorGoesOnBehindThem) {
  KeyPress enter{.keystroke = {.key = "enter"}};
  KeyPress held{.keystroke = {.key = "enter"}, .is_held = true};
  shown.input(enter);
  auto answer = ask("Sure?", {"Yes"});
  shown.input(held);
  // TimedOut means that the prompt is still waiting; Closed would mean it had gone.
  EXPECT_EQ(answer.try_recv().error(), base::ChannelStatus::TimedOut);
  shown.input(enter);
  EXPECT_EQ(answer.recv(), 0u);
  // The key that answered is still down. Its repeats must not reach the page, so the log keeps
  // just the "key " from before the prompt.
  shown.input(held);
  EXPECT_EQ(read_log(), "key ");
  shown.input(enter);
  shown.input(held);
  EXPECT_EQ(read_log(), "key key ");
}

// Replacing a prompt drops its sender, which ends the first wait. The focus must then return to
// the page, not to the prompt that was replaced.
TEST_F(Prompts, ASecondOneTakesThePlaceOfTheFirst) {
  auto first = ask("One?", {"Yes"});
  auto second = ask("Two?", {"Yes"});
  EXPECT_EQ(first.recv().error(), base::ChannelStatus::Closed);
  EXPECT_EQ(shown.seen().find("One"), std::string::npos);
  shown.type("enter");
  EXPECT_EQ(second.recv(), 0u);
  EXPECT_TRUE(page_has_focus());
}

TEST_F(Prompts, CanBeTheApplicationsOwn) {
  const std::string title = "The application's own way to ask: ";
  set_prompt_builder(
      [title](const PromptRequest& request, PromptHandle handle, Window& window, App& app) {
        // Replaces the builder while it runs. open_prompt works on a copy, so the captured title
        // stays alive for the next line.
        set_prompt_builder(build_fallback_prompt, app);  // only this once
        return build_fallback_prompt({request.level, title + request.message, {}, request.answers},
                                     std::move(handle), window, app);
      },
      *shown.app);
  shown.system->shows_prompts = true;
  auto answer = ask("Sure?", {"Yes"});
  EXPECT_NE(shown.seen().find(title + "Sure?"), std::string::npos);

  set_prompt_builder(
      [](const PromptRequest& request, PromptHandle, Window& window, App& app) -> PromptView {
        (void)open_prompt(window, app, request);
        // Comes after the nested call, which must already have ended the process with the expected
        // message.
        std::abort();
      },
      *shown.app);
  EXPECT_DEATH(ask("Sure?", {"Yes"}), "Re-entrant window prompting is not supported by VANTOR");
}

}  // namespace
}  // namespace vantor
