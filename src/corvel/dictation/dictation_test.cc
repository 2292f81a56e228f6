// A dictation with a window that only notes what it is asked, and a speaker that the test is.
#include "corvel/dictation/dictation.h"

#include <gtest/gtest.h>

#include "corvel/dictation/key_operations.h"
#include "corvel/dictation/testing/stand_in_keys.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using platform::Secret;

// The fixture is itself the window that it hands to the dictation. `press`, `hear` and `answer`
// run the fake dispatcher afterwards, so that the waiting task has moved on before the next
// expectation.
class Dictations : public testing::Test, public DictationWindow {
 protected:
  void SetUp() override {
    load_voice_settings(folder.path(), *application, std::make_shared<StandInKeys>());
    // What saving returns is true only for a problem, hence the ASSERT_FALSE.
    ASSERT_FALSE(save_voice_prefs({.enabled = true}, *application));
    ASSERT_TRUE(set_temporary_key(Secret(std::string("key")), *application));
  }

  // ---- The window ----

  vantor::App& app() override { return *application; }
  std::optional<PaneInUse> pane() override { return shown; }
  bool send(FarCommand&& command) override {
    if (!is_worker_there) return false;
    // Expects nothing but a paste: `std::get` throws for any other command.
    sent = std::move(std::get<FarCommand::PasteText>(command.what));
    return true;
  }
  void redraw() override {}
  void show_typed_text() override { has_typed = true; }
  // Set even when `why` is empty, which tells a loss without a reason from no loss at all.
  void lose_input(const PaneKey&, std::string_view why) override { told_loss = why; }

  // ---- What happens ----

  void run() { platform->fake_dispatcher->run(); }
  bool press(std::string_view key, bool is_held = false) {
    // The empty platform key replaces the default argument, which would ask for the last real key
    // press.
    bool used = dictation.press({vantor::Keystroke::parse(key).value(), is_held}, *this, {});
    run();
    return used;
  }
  bool release(std::string_view key) {
    return dictation.release({vantor::Keystroke::parse(key).value()}, {});
  }
  template <class Event>
  void hear(Event event) {
    // The result is ignored, since some tests speak on purpose after the dictation has ended.
    speaker.try_send(TurnEvent{std::move(event)});
    run();
  }
  /// Dictates, up to the moment when the phrase is on its way into the pane.
  void dictate(std::string_view phrase) {
    press("ctrl-space");
    hear(TurnEvent::Listening{});
    // Has to come before the Final, because a phrase that ends unasked isn't pasted.
    press("enter");
    hear(TurnEvent::Final{Secret(phrase)});
  }
  void answer(TextPasteReply reply) {
    // Needs a command in `sent`, so a phrase must have been sent to the pane before.
    sent->reply.try_send(std::move(reply));
    run();
  }
  /// "Listening привет", or "" where no card is seen.
  std::string card() const {
    // In the order of `DictationPhase`, whose value is the index.
    constexpr const char* names[] = {"Connecting", "Listening", "Finishing",
                                     "Pasting",    "Returned",  "Message"};
    auto card = dictation.card();
    if (!card) return "";
    return names[static_cast<size_t>(card->phase)] +
           (card->text.empty() ? "" : " " + std::string(card->text));
  }

  testing::TempFolder folder;
  std::shared_ptr<vantor::FakePlatform> platform = std::make_shared<vantor::FakePlatform>();
  std::shared_ptr<vantor::App> application = vantor::App::create(platform);
  std::optional<PaneInUse> shown =
      PaneInUse{.key = {.epoch = 1}, .glass = nullptr, .brain = std::make_shared<ConnectedBrain>()};
  bool is_worker_there = true;
  std::optional<FarCommand::PasteText> sent;
  bool has_typed = false;
  /// Why something typed was lost, once it was told.
  std::optional<std::string> told_loss;

  base::Sender<TurnEvent> speaker;
  std::shared_ptr<TurnControl> control;
  // When set, the turn fails to start with this text.
  std::string_view start_problem;
  // Declared last and so destroyed first, while the application and the members that its callbacks
  // use still exist.
  Dictation dictation{[this](const auto& step) { step(*this); },
                      [this](Secret key, SpeechChoice choice) -> SpeechResult<VoiceTurn> {
                        EXPECT_EQ(key.text(), "key");
                        // The usual preferences name no language here, and are expected to lead to
                        // Russian.
                        EXPECT_EQ(choice.language, "ru-RU");
                        if (!start_problem.empty()) return std::unexpected(start_problem);
                        auto [sender, events] = base::channel<TurnEvent>(3);
                        speaker = std::move(sender);
                        control = std::make_shared<TurnControl>();
                        // The test keeps a share of the control, and so can ask whether the turn
                        // was finished or cancelled after its handle is gone.
                        return VoiceTurn{TurnHandle(control), std::move(events)};
                      }};
};

TEST_F(Dictations, TheNextOneBeginsWhileTheLastStillLooksForItsKey) {
  // Unlike `press` it doesn't run the dispatcher, so the first lookup is still open when Escape
  // drops it and the third key begins anew.
  auto press_at_once = [&](std::string_view key) {
    dictation.press({vantor::Keystroke::parse(key).value()}, *this, {});
  };
  press_at_once("ctrl-space");
  press_at_once("escape");
  press_at_once("ctrl-space");
  run();
  EXPECT_EQ(card(), "Connecting");
}

TEST_F(Dictations, APhraseIsHeardAndTyped) {
  EXPECT_TRUE(press("ctrl-space"));
  EXPECT_EQ(card(), "Connecting");
  hear(TurnEvent::Listening{});
  hear(TurnEvent::Partial{Secret(std::string("покажи"))});
  EXPECT_EQ(card(), "Listening покажи");
  EXPECT_FALSE(press("a")) << "the terminal still has its keys";
  EXPECT_TRUE(press("enter"));
  EXPECT_TRUE(control->is_finishing());
  EXPECT_EQ(card(), "Finishing покажи");
  hear(TurnEvent::Final{Secret(std::string("покажи файлы\n"))});
  EXPECT_EQ(card(), "Pasting");
  // The line break at the end is gone, or the pane would run the command.
  EXPECT_EQ(*sent->text.lock(), "покажи файлы");
  EXPECT_EQ(sent->origin, shown->key);
  EXPECT_TRUE(*sent->live);
  EXPECT_TRUE(press("enter")) << "nobody runs it by pressing twice";
  answer({TextPasteReply::Confirmed{}});
  EXPECT_EQ(card(), "");
  EXPECT_TRUE(has_typed);
  EXPECT_FALSE(press("enter"));
}

TEST_F(Dictations, WhatIsTypedWhileThePhraseIsOnItsWayIsLostAndTold) {
  enum class Typed { Nothing, Text, Enter };
  // All three go through one fixture, so the notes of each round are taken out with
  // `std::exchange`.
  for (Typed typed : {Typed::Nothing, Typed::Text, Typed::Enter}) {
    press("ctrl-space");
    hear(TurnEvent::Listening{});
    EXPECT_FALSE(dictation.drops_input()) << "it stands before the phrase";
    press("enter");
    if (typed == Typed::Text) EXPECT_TRUE(dictation.drops_input());
    if (typed == Typed::Enter) EXPECT_TRUE(press("enter"));  // two commands would run as one
    hear(TurnEvent::Final{Secret(std::string("покажи файлы"))});
    EXPECT_FALSE(told_loss) << "or the phrase would go with it";
    answer({TextPasteReply::Confirmed{}});
    EXPECT_TRUE(std::exchange(has_typed, false));
    // After a confirmed paste `why` is empty, so only its presence is compared.
    EXPECT_EQ(std::exchange(told_loss, {}).has_value(), typed != Typed::Nothing);
    EXPECT_FALSE(dictation.drops_input());
  }
}

TEST_F(Dictations, WhatIsLostWithAPhraseIsToldOnceAndNotWithTheNextKey) {
  dictate("покажи файлы");
  EXPECT_TRUE(dictation.drops_input());
  answer({TextPasteReply::Refused{}});
  // With lost input the reason goes into this one notice, and no message card is left behind.
  EXPECT_EQ(std::exchange(told_loss, {}), "Вставка отклонена");
  press("a");
  EXPECT_EQ(told_loss, std::nullopt);
}

TEST_F(Dictations, SeveralLinesThatComeBackCanBeCopied) {
  dictate("раз\nдва");
  answer({TextPasteReply::ReturnedText{"раз\nдва"}});
  EXPECT_EQ(card(), "Returned раз\nдва");
  EXPECT_FALSE(press("ctrl-c")) << "it interrupts a program";
  // The last letter is the Cyrillic one that looks like a Latin c.
  EXPECT_TRUE(press("ctrl-shift-с")) << "on a Russian layout";
  EXPECT_EQ(platform->clipboard->text(), "раз\nдва");
  EXPECT_EQ(card(), "");
  EXPECT_FALSE(has_typed);
}

TEST_F(Dictations, WhatGoesWrongIsToldForAWhile) {
  const std::string message = "Message ";
  // A bare terminal escape sequence leaves nothing that may be typed.
  dictate("\x1b[201~");
  EXPECT_EQ(card(), message + "Нет подходящего текста для вставки");
  // Its shortcut first takes the old message away and then begins the next phrase, so no cleanup
  // is needed in between.
  dictate("a");
  answer({TextPasteReply::Refused{}});
  EXPECT_EQ(card(), message + "Вставка отклонена");
  dictate("a");
  answer({TextPasteReply::Unconfirmed{}});
  EXPECT_EQ(card(), message + "Нет подтверждения. Проверьте текст в панели");
  dictate("a");
  // Destroys the sending end of the reply, and the closed channel is read as no confirmation.
  sent.reset();  // with the worker
  run();
  EXPECT_EQ(card(), message + "Нет подтверждения. Проверьте текст в панели");
  is_worker_there = false;
  dictate("a");
  EXPECT_EQ(card(), message + "Панель недоступна");
  // Without Enter the phase is still Connecting when the phrase comes, so nothing is sent.
  press("ctrl-space");
  hear(TurnEvent::Final{Secret(std::string("a"))});
  EXPECT_EQ(card(), message + "Запись завершилась без команды вставки");
  press("ctrl-space");
  // Closes the channel of events without a Final or a Failed.
  speaker = {};
  run();
  EXPECT_EQ(card(), message + "Распознавание прервано");
  press("ctrl-space");
  hear(TurnEvent::Failed{"why"});
  EXPECT_EQ(card(), message + "why");
  // The message stays for 6 seconds: it is still there after 5, and gone one second later.
  platform->fake_dispatcher->advance(5s);
  EXPECT_EQ(card(), message + "why");
  platform->fake_dispatcher->advance(1s);
  EXPECT_EQ(card(), "");
  start_problem = "no microphone";
  press("ctrl-space");
  EXPECT_EQ(card(), message + "no microphone");
  EXPECT_FALSE(press("escape")) << "the next key takes it away, and reaches the terminal";
  EXPECT_EQ(card(), "");
  // `start_problem` is still set, but without a key the turn isn't tried, and the card shows the
  // problem of the lookup instead.
  ASSERT_TRUE(forget_key(*application).is_finished());
  press("ctrl-space");
  EXPECT_EQ(card(), message + "Сначала сохраните свой ключ Gemini");
}

TEST_F(Dictations, EveryChangeEndsItInEveryPhase) {
  const std::function<void()> changes[] = {
      [&] { shown.reset(); },
      [&] { ++shown->key.epoch; },
      [&] { shown->brain = std::make_shared<ConnectedBrain>(); },
      [&] {
        auto prefs = *read_voice_prefs(*application);
        prefs.shifted = false;
        // Switches between two values, so that each of the four rounds saves something new, while
        // `shifted` stays off to keep the shortcut of the test.
        prefs.microphone = prefs.microphone ? std::nullopt : std::optional<std::string>("other");
        EXPECT_FALSE(save_voice_prefs(prefs, *application));
      },
      [&] { press("escape"); },
  };
  const PaneInUse usual = *shown;
  for (const auto& change : changes) {
    // The steps 0 to 3 stop in Connecting, Listening, Finishing and Pasting.
    for (int steps = 0; steps < 4; ++steps) {
      SCOPED_TRACE(fmt::format("change {}, step {}", &change - changes, steps));
      // Undoes what the last change did to the pane.
      shown = usual;
      has_typed = false;
      sent.reset();
      press("ctrl-space");
      if (steps > 0) hear(TurnEvent::Listening{});
      if (steps > 1) press("enter");
      if (steps > 2) hear(TurnEvent::Final{Secret(std::string("a"))});
      EXPECT_EQ(sent.has_value(), steps > 2);
      change();
      // Stands for the call that a window makes before each frame; after Escape there is nothing
      // left to end.
      dictation.check(*this);
      EXPECT_EQ(card(), "");
      EXPECT_TRUE(control->is_cancelled());
      // The worker would see both: the flag is off, and its weak pointer no longer leads to the
      // text.
      if (sent) EXPECT_FALSE(*sent->live);
      if (sent) EXPECT_TRUE(sent->text.expired());
      // Neither a late phrase nor a late confirmation may bring the card back or count as typed
      // text.
      hear(TurnEvent::Final{Secret(std::string("late"))});
      if (sent) answer({TextPasteReply::Confirmed{}});
      EXPECT_FALSE(has_typed);
      EXPECT_EQ(card(), "");
    }
  }
}

TEST_F(Dictations, AHeldKeyActsOnceAndItsReleaseIsSwallowed) {
  EXPECT_TRUE(press("ctrl-space"));
  // Swallowed as a repeat; handled as a new press it would finish the phrase.
  EXPECT_TRUE(press("ctrl-space", true));
  EXPECT_EQ(card(), "Connecting");
  EXPECT_TRUE(release("space"));
  // The first release has used up the note of the press, so a second one belongs to the terminal.
  EXPECT_FALSE(release("space"));
  EXPECT_TRUE(press("escape"));
  EXPECT_TRUE(press("escape", true)) << "not for the terminal";
  // The release went to another window.
  EXPECT_FALSE(press("escape"));
  press("ctrl-space");
  EXPECT_TRUE(press("escape"));
  // After this the dictation no longer claims the release of the Escape that it used.
  dictation.forget_held_keys();
  EXPECT_FALSE(release("escape"));
}

TEST_F(Dictations, TheShortcutIsTheUsersChoice) {
  EXPECT_FALSE(press("ctrl-shift-space"));
  EXPECT_FALSE(press("space"));
  ASSERT_FALSE(save_voice_prefs({.enabled = true, .shifted = true}, *application));
  EXPECT_FALSE(press("ctrl-space"));
  EXPECT_TRUE(press("ctrl-shift-space"));
  EXPECT_TRUE(press("ctrl-shift-space")) << "before it listens, the second press gives up";
  // Turns dictation off. The phrase still open from above ends with the next press, whose `check`
  // sees the changed settings.
  ASSERT_FALSE(save_voice_prefs({}, *application));
  EXPECT_FALSE(press("ctrl-space"));
  shown.reset();
  ASSERT_FALSE(save_voice_prefs({.enabled = true}, *application));
  // The shortcut is used up even with no pane to type into, and no dictation begins.
  EXPECT_TRUE(press("ctrl-space")) << "no program gets it";
  EXPECT_EQ(card(), "") << "no pane takes text now";
}

}  // namespace
}  // namespace corvel
