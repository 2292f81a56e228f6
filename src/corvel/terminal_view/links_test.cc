// Stories of somebody who opens what stands on the screen, and is asked before.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "base/json/value.h"
#include "corvel/backend/testing/scripted_session.h"
#include "corvel/terminal_view/testing/desk.h"
#include "mux_proto/control.h"

namespace corvel {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

constexpr vantor::Modifiers control{.control = true};

TEST(Links, AClickWithControlOpensWhatIsWrittenThere) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  terminal.pane.print("\r\nhttps://example.org/a\r\n");
  vantor::Point link = desk.place_of("https://example.org/a");
  desk.click(link);
  EXPECT_THAT(desk.platform->opened_urls, IsEmpty());
  // The pointer shows the hand without Ctrl being held, although a plain click opened nothing.
  desk.system->input(vantor::PointerMove{.position = link});
  desk.settle();
  EXPECT_EQ(desk.platform->cursor, vantor::CursorStyle::PointingHand);
  desk.click(link, control);
  EXPECT_THAT(desk.platform->opened_urls, ElementsAre("https://example.org/a"));
  // What is written is the address itself, so there is nothing to ask.
  EXPECT_FALSE(desk.system->prompt);

  // Something else is printed there, and the pointer rests.
  terminal.pane.print("\x1b[H\x1b[2Jno more");
  // No pointer event comes, so the cursor has to follow from the new text alone.
  desk.settle();
  EXPECT_EQ(desk.platform->cursor, vantor::CursorStyle::IBeam);
}

TEST(Links, ALinkThatLeadsElsewhereAsksFirst) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  auto print_link = [&](std::string url) {
    // The screen is cleared first, so that each link stands in the same place. OSC 8 then gives
    // the text "your bank" an address that the screen doesn't show.
    terminal.pane.print("\x1b[H\x1b[2J\x1b]8;;" + url + "\x1b\\your bank\x1b]8;;\x1b\\");
  };
  // 0 refuses and 1 opens. The prompt is cleared afterwards, so that a later check sees only a new
  // question.
  auto answer = [&](size_t index) {
    ASSERT_TRUE(desk.system->prompt);
    desk.system->prompt->answer.send(std::move(index));
    desk.system->prompt.reset();
    desk.settle();
  };
  print_link("https://evil.example/login");
  vantor::Point link = desk.place_of("your bank");
  desk.click(link, control);
  ASSERT_TRUE(desk.system->prompt);
  EXPECT_EQ(desk.system->prompt->message, "Открыть ссылку?");
  EXPECT_EQ(desk.system->prompt->detail, "Сайт: evil.example\n\nhttps://evil.example/login");
  answer(0);
  EXPECT_THAT(desk.platform->opened_urls, IsEmpty());
  desk.click(link, control);
  answer(1);
  EXPECT_THAT(desk.platform->opened_urls, ElementsAre("https://evil.example/login"));

  // While the question is open, another link takes the place of the first one.
  desk.click(link, control);
  print_link("https://worse.example/");
  desk.settle();
  // The user agrees to an address that no longer stands there. Neither the old link nor the new
  // one is opened, so the count stays at one.
  answer(1);
  EXPECT_EQ(desk.platform->opened_urls.size(), 1u);

  // Two schemes that don't lead to a site, and an address with a user name before its host. None
  // of them gets as far as a question.
  for (const char* url : {"javascript:alert(1)", "file:///etc/passwd", "https://a@b.example/"}) {
    print_link(url);
    desk.settle();
    desk.click(link, control);
    EXPECT_FALSE(desk.system->prompt) << url;
  }
  EXPECT_EQ(desk.platform->opened_urls.size(), 1u);
  EXPECT_EQ(terminal.worker.asked(), "");
}

/// Answers what the window asks about files, on a thread of its own, and counts.
class FilesOfABrain {
 public:
  explicit FilesOfABrain(headless::ScriptedBrain& brain)
      : serving_(std::async(std::launch::async, [this, &brain] { serve(brain); })) {}
  // Only raises the flag. The wait for the thread follows in the destructor of `serving_`, as a
  // future from std::async blocks until its task has ended.
  ~FilesOfABrain() { stops_ = true; }

  std::atomic<int> asked = 0;

 private:
  void serve(headless::ScriptedBrain& brain) {
    while (!stops_) {
      // The short wait lets the loop look at `stops_` again even when the window asks nothing.
      auto received = brain.next(std::chrono::milliseconds(5));
      auto* control = received ? std::get_if<mux_proto::Control>(&received->message) : nullptr;
      if (!control) continue;
      auto request = std::get<mux_proto::Request>(
          mux_proto::decode_control(std::string(control->json)).value());
      // Counted before the answer goes out, so the number is up to date by the time the window can
      // act on the answer.
      ++asked;
      json::Value file = json::Object{{"safe_preview", true},
                                      {"cloud", false},
                                      {"exists", true},
                                      {"kind", "file"},
                                      {"path", *request.params.find("path")}};
      send_control(brain, mux_proto::Response{.id = request.id, .result = std::move(file)});
    }
  }
  std::atomic<bool> stops_ = false;
  // Has to stay the last member: the thread then starts after the counter and the flag exist, and
  // has ended before they are destroyed.
  std::future<void> serving_;
};

TEST(Links, AFileOpensInTheViewerAndItsBrainIsAskedOnce) {
  std::vector<std::string> opened;
  Terminal terminal(
      [&](OpenFile file, vantor::App&) { opened.push_back(*file.server + ": " + file.path); });
  Desk& desk = terminal.desk;
  // Declared after `terminal`, and so destroyed before it: the thread uses the terminal's brain
  // until it ends.
  FilesOfABrain files(terminal.worker.brain);
  // The ":12" isn't part of the path; the file is opened without it.
  terminal.pane.print("\r\n/w/main.cc:12\r\n");
  vantor::Point path = desk.place_of("/w/main.cc");
  auto move = [&](float x) { desk.system->input(vantor::PointerMove{.position = {x, path.y}}); };
  move(path.x);
  desk.platform->fake_dispatcher->advance(std::chrono::milliseconds(75));
  desk.settle();
  EXPECT_EQ(desk.platform->cursor, vantor::CursorStyle::PointingHand);
  // The count so far is only a starting point. What matters is that a hundred more moves and the
  // click add nothing to it.
  const int asked = files.asked;
  EXPECT_GT(asked, 0);
  for (int i = 0; i < 100; ++i) {
    move(path.x + static_cast<float>(i));
    desk.settle();
  }
  EXPECT_EQ(files.asked, asked);
  desk.click(path, control);
  desk.settle();
  EXPECT_THAT(opened, ElementsAre("Локально: /w/main.cc"));
}

TEST(Questions, AConnectionGetsTheAnswerOfTheUser) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  auto ask = [&](std::string question) {
    // One end goes to the window with the question, the other stays with the story. A name from a
    // structured binding isn't moved by a plain return, hence the std::move below.
    auto [reply, answer] = base::channel<bool>(1);
    terminal.worker.session.send({SessionEvent::PermissionRequested{std::move(reply), question}});
    desk.settle();
    return std::move(answer);
  };
  desk.press("ctrl-shift-o", 'O');
  auto first = ask("Trust this host?");
  ASSERT_TRUE(desk.system->prompt);
  EXPECT_EQ(desk.system->prompt->message, "Подключению требуется разрешение");
  EXPECT_EQ(desk.system->prompt->detail, "Trust this host?");
  // The question takes the window, which closes the list and withdraws its request.
  EXPECT_EQ(terminal.worker.asked(), "<list 1><no list 1>");
  auto second = ask("And that one?");
  // An optional that holds false: the second question is refused at once, while the first stays on
  // the screen. For the first, two lines below, the optional is empty, which means no answer yet.
  EXPECT_EQ(second.try_recv(), false);
  EXPECT_EQ(desk.system->prompt->detail, "Trust this host?");
  EXPECT_FALSE(first.try_recv());
  desk.system->prompt->answer.send(1);
  desk.settle();
  EXPECT_EQ(first.try_recv(), true);

  // Refused, dropped without an answer, and closed with the window: each must come out as a no.
  // Closing comes last, since no question can follow it. The plus turns each lambda into a plain
  // function pointer, which gives the list one type.
  for (auto end : {+[](Desk& desk) { desk.system->prompt->answer.send(0); },
                   +[](Desk& desk) { desk.system->prompt.reset(); },
                   +[](Desk& desk) {
                     desk.system->close();
                     desk.system->prompt.reset();
                   }}) {
    auto answer = ask("Once more?");
    end(desk);
    desk.platform->fake_dispatcher->run();
    EXPECT_EQ(answer.try_recv(), false);
  }
}

}  // namespace
}  // namespace corvel
