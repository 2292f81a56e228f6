// Dictations with both sides: the client's threads, this service, and a microphone that plays a
// file.
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <memory>
#include <random>
#include <thread>

#include "corvel/speech/microphone.h"
#include "corvel/speech/voice_turn.h"
#include "peers/speech/microphone/played_microphones.h"
#include "peers/speech/service.h"
#include "platform/os/network.h"
#include "testing/temp_folder.h"

namespace speech {
namespace {

using namespace std::chrono_literals;
using corvel::SpeechChoice;
using corvel::TurnEvent;
using corvel::VoiceTurn;
using platform::Secret;

// Seven words take 3.5 seconds of sound. That is more than the five words the service settles at
// once, so two can remain open after a settled piece.
constexpr std::string_view phrase = "раз два три четыре пять шесть семь";

/// Noise, so that every missing or doubled sample shows.
std::string noise(size_t bytes) {
  // The fixed seed makes each call give the same bytes, so a test can call noise(48'000) again and
  // compare it with what arrived.
  std::minstd_rand random(7);
  std::string made(bytes, '\0');
  for (char& byte : made) byte = static_cast<char>(random());
  return made;
}

// Each test runs against a fresh service, but all share one set of microphones, which is why
// begin() may have to wait for the microphone of the turn before.
class Dictating : public testing::Test {
 protected:
  /// One set for the program: ALSA may still be asked by the last test's threads.
  static void SetUpTestSuite() {
    static testing::TempFolder folder;
    // 48,000 bytes are 24,000 samples, or 1.5 seconds: enough for three words, and what is played
    // later is silence.
    testing::write_file(folder / "speech.raw", noise(48'000));
    const std::string file = folder / "speech.raw";
    // Static like the folder and made after it, so it is destroyed first and its files outlive it.
    static PlayedMicrophones microphones(folder.path(),
                                         {{.name = "Камера", .file = file},
                                          {.name = "Busy", .file = file, .is_busy = true},
                                          {.name = "Silent", .file = file, .silent_after = 300ms},
                                          {.name = "Twin", .file = file},
                                          {.name = "Twin", .file = file},
                                          {.name = "Gone", .file = folder / "nothing"}});
  }

  corvel::SpeechService address() const {
    return {.host = "localhost", .port = service->port(), .roots = service->root()};
  }
  corvel::SpeechResult<VoiceTurn> begin(SpeechChoice choice = {.language = "ru-RU"},
                                        std::string_view key = "key") {
    // The last turn's microphone closes after its last event.
    while (true) {
      auto turn = corvel::start_voice_turn(Secret(key), choice, address());
      if (turn || turn.error() != "Микрофон уже используется для диктовки") return turn;
      std::this_thread::sleep_for(1ms);
    }
  }

  /// What the window is told next: "listening", "... text", "= phrase" or "! text".
  static std::string next(const VoiceTurn& turn) {
    // After 30 seconds without an event this says "nothing", whereas "closed" means that the
    // sender is gone and the queue is empty.
    auto event = turn.events.recv_until(base::Instant::clock::now() + 30s);
    if (!event) return event.error() == base::ChannelStatus::Closed ? "closed" : "nothing";
    if (auto* partial = std::get_if<TurnEvent::Partial>(&event->what))
      return "... " + std::string(partial->text.text());
    if (auto* whole = std::get_if<TurnEvent::Final>(&event->what))
      return "= " + std::string(whole->text.text());
    if (auto* failed = std::get_if<TurnEvent::Failed>(&event->what))
      return "! " + std::string(failed->why);
    return "listening";
  }
  /// The first thing told that has this word, or the last of all. On a busy machine some texts are
  /// passed over.
  static std::string await(const VoiceTurn& turn, std::string_view word) {
    std::string told = next(turn);
    // A final phrase, a failure, "closed" and "nothing" all end the loop, so the caller sees what
    // came instead of the word.
    while (told == "listening" || (told.starts_with("... ") && !told.contains(word)))
      told = next(turn);
    return told;
  }
  static std::string last(const VoiceTurn& turn) { return await(turn, "nobody says this"); }
  /// A whole dictation, whose speaker ends with the second word.
  std::string dictate(SpeechChoice choice = {}, std::string_view key = "key") {
    auto turn = begin(std::move(choice), key);
    if (!turn) return "! " + std::string(turn.error());
    // The second word takes 32,000 bytes, a second of sound. A turn that fails before that returns
    // its failure here, without finish().
    std::string told = await(*turn, "два");
    if (!told.starts_with("... ")) return told;
    turn->handle.finish();
    return last(*turn);
  }

  std::unique_ptr<Service> service = Service::start({.text = std::string(phrase)}).value();
};

TEST_F(Dictating, WordsComeWhileOneSpeaksAndThenThePhrase) {
  auto turn = begin();
  ASSERT_TRUE(turn) << turn.error();
  EXPECT_EQ(next(*turn), "listening");
  EXPECT_EQ(await(*turn, "раз"), "... раз");
  EXPECT_EQ(await(*turn, "три"), "... раз два три");
  // At least three words are heard by now. The end of speech makes the service send the rest,
  // however little sound it got.
  turn->handle.finish();
  EXPECT_EQ(last(*turn), "= " + std::string(phrase));
  EXPECT_EQ(next(*turn), "closed");

  // The file, and then silence, up to some moment: no sample is missing or doubled.
  std::string heard = service->sound();
  // The third word is told only when 3 * 16,000 bytes are in, so the whole file has arrived.
  ASSERT_GE(heard.size(), 48'000u);
  EXPECT_TRUE(heard == noise(48'000) + std::string(heard.size() - 48'000, '\0'));
}

TEST_F(Dictating, TheServiceMayRefuseTheKey) {
  EXPECT_EQ(dictate({}, "refused"), "! Проверьте ключ Google и доступ к Gemini Live");
  EXPECT_EQ(dictate({}, "spent"), "! Исчерпана квота Gemini Live");
  EXPECT_EQ(dictate(), "= " + std::string(phrase));
}

// The key "refused" is a probe: a service that received it would cause the text about the key, so
// a failure to connect shows that the client stopped before sending it.
TEST_F(Dictating, NobodyElseGetsTheKey) {
  const std::string not_connected = "! Не удалось подключиться к Gemini Live";
  auto other = Service::start({}).value();
  // Tries again after any error at the start, since the previous turn may still hold the
  // microphone.
  auto told = [&](corvel::SpeechService address) {
    while (true) {
      auto turn = corvel::start_voice_turn(Secret(std::string("refused")), {}, address);
      if (turn) return last(*turn);
      std::this_thread::sleep_for(1ms);
    }
  };
  // The key would be refused if it arrived.
  EXPECT_EQ(told({.host = "localhost", .port = service->port(), .roots = other->root()}),
            not_connected);
  EXPECT_EQ(told({.host = "127.0.0.1", .port = service->port(), .roots = service->root()}),
            not_connected)
      << "another name";
  EXPECT_EQ(told({.host = "localhost", .port = service->port()}), not_connected)
      << "the system's authorities don't know it";
  other.reset();
  EXPECT_EQ(told({.host = "localhost", .port = 1, .roots = service->root()}), not_connected);
}

TEST_F(Dictating, WhatTheServiceSaysWrongEndsTheTurnWithItsOwnText) {
  const std::string invalid = "! Некорректный ответ Gemini Live";
  // The first two are well-formed JSON, but 2 MiB long and 100,000 levels deep. The last is a
  // completion that comes while the client still speaks.
  const std::pair<std::string, std::string> cases[] = {
      {std::string(2 << 20, ' ') + "{}", invalid},
      {std::string(100'000, '[') + std::string(100'000, ']'), invalid},
      {R"({"goAway":{}})", "! Сеанс Gemini Live завершён досрочно"},
      {R"({"serverContent":{"turnComplete":true}})", "! Gemini не подтвердил всю фразу"},
  };
  for (const auto& [message, text] : cases) {
    auto turn = begin();
    ASSERT_TRUE(turn) << turn.error();
    // Once a word has come the turn is past its setup, so the message meets a client that is
    // sending sound.
    EXPECT_EQ(await(*turn, "раз"), "... раз");
    service->say(message);
    EXPECT_EQ(last(*turn), text);
  }
  auto turn = begin();
  EXPECT_EQ(await(*turn, "раз"), "... раз");
  service->hang_up();
  EXPECT_EQ(last(*turn), "! Связь с Gemini прервалась до подтверждения фразы");
  EXPECT_EQ(dictate(), "= " + std::string(phrase)) << "the next one works";
}

TEST_F(Dictating, AServiceThatDoesNotAnswerIsGivenUp) {
  // A stopped process: the system takes the connection, and nobody says a word.
  auto listener = platform::network().listen({.ip = {127, 0, 0, 1}}).value();
  auto turn = corvel::start_voice_turn(
      Secret(std::string("key")), {},
      {.host = "localhost", .port = listener.address()->port, .roots = service->root()});
  // next() waits 30 seconds for each event, so the client's own limit has to be shorter, or this
  // would be "nothing".
  EXPECT_EQ(last(*turn), "! Не удалось вовремя подключиться к Gemini");
}

TEST_F(Dictating, AServiceThatFallsSilentIsGivenUp) {
  auto turn = begin();
  EXPECT_EQ(await(*turn, "раз"), "... раз");
  service->keep_silent(true);
  turn->handle.finish();
  EXPECT_EQ(last(*turn), "! Gemini не подтвердил фразу вовремя");
}

TEST_F(Dictating, MicrophonesFailWithTheirOwnTexts) {
  EXPECT_EQ(corvel::list_microphone_names().value(),
            (std::vector<std::string>{"Камера", "Busy", "Silent", "Twin", "Twin", "Gone"}));
  EXPECT_EQ(dictate({.microphone = "Камера"}), "= " + std::string(phrase));
  EXPECT_EQ(dictate({.microphone = "Busy"}), "! Микрофон занят другим приложением");
  EXPECT_EQ(dictate({.microphone = "Gone"}), "! Микрофон не найден");
  EXPECT_EQ(dictate({.microphone = "Nobody's"}),
            "! Выбранный микрофон недоступен. Проверьте настройки");
  EXPECT_EQ(dictate({.microphone = "Twin"}),
            "! Несколько микрофонов с этим именем. Уточните выбор в системе");
  // 300 ms are 9,600 bytes, short of the 16,000 for a first word, so no partial precedes the
  // failure.
  EXPECT_EQ(dictate({.microphone = "Silent"}), "! Запись прервалась. Проверьте микрофон");
}

TEST_F(Dictating, GivingUpFreesTheMicrophoneAndTellsNothingMore) {
  {
    auto turn = begin();
    ASSERT_TRUE(turn);
    EXPECT_EQ(next(*turn), "listening");
    EXPECT_EQ(corvel::start_voice_turn(Secret(std::string("key")), {}, address()).error(),
              "Микрофон уже используется для диктовки");
    // The receiver is moved out to outlive the turn; otherwise nothing could be read after the
    // handle is gone.
    auto events = std::move(turn->events);
    turn = std::unexpected("");  // lets go of the handle
    while (true) {
      auto event = events.recv_until(base::Instant::clock::now() + 30s);
      if (!event) {
        EXPECT_EQ(event.error(), base::ChannelStatus::Closed);
        break;
      }
      // Partials already on their way may still arrive, but neither a phrase nor a failure, and
      // then the channel closes.
      EXPECT_TRUE(std::holds_alternative<TurnEvent::Partial>(event->what));
    }
  }
  EXPECT_EQ(dictate(), "= " + std::string(phrase));
}

size_t count(const char* folder) {
  // In /proc/self/fd the listing's own descriptor is counted too, once in each call, so
  // comparisons hold.
  std::filesystem::directory_iterator entries(folder);
  return static_cast<size_t>(std::distance(begin(entries), end(entries)));
}

TEST_F(Dictating, NoThreadAndNoFileIsLeftBehind) {
  dictate();  // libraries open some files for good
  // Threads and files may go a little after the turn does, so this waits until the count falls to
  // `expected`, for 20 seconds at most. The count returned may still be higher.
  auto settled = [&](const char* folder, size_t expected) {
    auto deadline = base::Instant::clock::now() + 20s;
    while (count(folder) > expected && base::Instant::clock::now() < deadline)
      std::this_thread::sleep_for(1ms);
    return count(folder);
  };
  // The test's own, the service's, and what the sanitizers run.
  const size_t threads = settled("/proc/self/task", 2);
  // Counted after the threads have settled, since a thread that is still ending may hold files.
  const size_t files = count("/proc/self/fd");
  for (int i = 0; i < 20; ++i) {
    // Each turn is dropped while it listens, at the end of the pass. One thread left by each would
    // show as 20 more.
    auto turn = begin();
    ASSERT_TRUE(turn);
    EXPECT_EQ(next(*turn), "listening");
  }
  EXPECT_LE(settled("/proc/self/task", threads), threads);
  EXPECT_LE(settled("/proc/self/fd", files), files);
}

}  // namespace
}  // namespace speech
