// Stories of somebody who reads files of a terminal's machine. The brain is played by the test, and
// the windows exist only on paper.
#include "corvel/viewer/viewer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/files/testing/scripted_files.h"
#include "corvel/servers/access_guard.h"
#include "corvel/viewer/link.h"
#include "corvel/viewer/location_fit.h"
#include "vantor/elements/fake/scene_text.h"
#include "vantor/platform/fake/fake_platform.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

std::string numbered(int count) {
  std::string text;
  for (int i = 1; i <= count; ++i) text += "row" + std::to_string(i) + " two words\n";
  return text;
}

// Runs the viewer against a scripted brain that serves the files map; a test steps through it with
// open, press, type and await, and reads the drawn scene as text. The order of the members
// matters: serving is declared after scripted and files, which it was given, and so is destroyed
// before them.
class ViewerTest : public testing::Test {
 protected:
  ViewerTest() {
    scripted.say_hello();
    auto connected = std::make_shared<ConnectedBrain>();
    connected->connection = scripted.connect();
    brain = connected;
    register_access_guard(guard, "viewer");
    guard->attach_connection(connected->connection, FileAccess::Allowed);
    files.files = {{"/w/main.cc", numbered(300)}, {"/w/notes.txt", "short"}};
    // Held in an optional, so that a test can silence the brain with reset() and let it answer
    // again with emplace().
    serving.emplace(files, scripted);
  }

  // Opens a path relative to /w. When a window is reused none is added to the platform's list, so
  // window then stays the newest one.
  void open(std::string path, std::optional<uint64_t> line = {}) {
    ViewerLocation location{.origin = "Local Mux", .cwd = "/w", .path = std::move(path)};
    location.set_line(line, {});
    app->update([&](vantor::App& app) {
      open_viewer({.host = host, .brain = brain, .location = location}, app);
    });
    window = platform->windows.back();
  }
  std::string seen() {
    platform->fake_dispatcher->run();
    // The first frame may ask for another, as render does when its parts have moved, so the second
    // one is the one described.
    window->request_frame({.must_present = true});
    window->request_frame({.must_present = true});
    return describe(*window->last_scene, *window->atlas);
  }
  /// Waits until this can be seen: other threads have their part in it.
  void await(const std::string& text) {
    const auto end = std::chrono::steady_clock::now() + 30s;
    while (!seen().contains(text)) {
      ASSERT_LT(std::chrono::steady_clock::now(), end) << "no " << text << " in\n" << seen();
      // Timers follow the fake clock, which has to be advanced by hand; the real sleep gives other
      // threads their time.
      platform->fake_dispatcher->advance(50ms);
      std::this_thread::sleep_for(1ms);
    }
  }
  void press(std::string_view keystroke) {
    vantor::Keystroke key = vantor::Keystroke::parse(keystroke).value();
    // A key that nobody took is typed as text if its name is one byte long and no modifier is
    // held. So "1" is typed, while "space", "enter" and the two bytes of "и" are not.
    const bool is_typed = key.key.size() == 1 && !key.modifiers.any();
    if (window->input(vantor::KeyPress{.keystroke = key}).propagate && is_typed) type(key.key);
  }
  void type(std::string_view text) {
    seen();
    ASSERT_TRUE(window->input_handler);
    window->input_handler->insert_text(std::nullopt, text);
  }
  vantor::Point place_of(std::string_view text) {
    const std::string scene = seen();
    // The entry that holds the text begins at the last "text x,y" before it. The point returned is
    // 1 to the right of that base and 3 above it, so it marks the start of the entry even if the
    // words looked for stand further in.
    const size_t line = scene.rfind("text ", scene.find(text));
    vantor::Point base;
    EXPECT_EQ(std::sscanf(scene.c_str() + line, "text %f,%f", &base.x, &base.y), 2) << scene;
    return base + vantor::Point{1, -3};
  }
  void click(vantor::Point place) {
    window->input(vantor::PointerMove{.position = place});
    window->input(vantor::ButtonPress{.position = place});
    window->input(vantor::ButtonRelease{.position = place});
  }
  void follow(std::string_view link, vantor::Modifiers held = {}) {
    seen();
    ASSERT_TRUE(app->update_root<Viewer>(
        window->id, [&](Viewer& viewer, vantor::Window& window, Viewer::Context& cx) {
          viewer.follow_link(link, held, window, cx);
        }));
  }
  std::string clipboard() { return platform->read_text_from_clipboard().value().value_or("none"); }

  headless::ScriptedBrain scripted;
  std::shared_ptr<AccessGuard> guard = std::make_shared<AccessGuard>();
  BrainHandle brain;
  ScriptedFiles files;
  std::optional<ScriptedFiles::Serving> serving;
  ViewerHost host;
  std::shared_ptr<vantor::FakePlatform> platform = std::make_shared<vantor::FakePlatform>();
  std::shared_ptr<vantor::App> app = vantor::App::create(platform);
  std::shared_ptr<vantor::FakeWindowState> window;
};

TEST_F(ViewerTest, AFileHasOneWindow) {
  open("main.cc", 120);
  await("row120");
  EXPECT_EQ(window->title, "Local Mux / /w/main.cc:120 — Просмотр Corvel");
  // Both spellings lead to /w/main.cc, so this call finds the first window and takes it to another
  // line.
  open("./main.cc", 40);
  await("row40");
  EXPECT_EQ(platform->windows.size(), 1u);
  EXPECT_EQ(window->title, "Local Mux / /w/main.cc:40 — Просмотр Corvel");
  open("notes.txt");
  EXPECT_EQ(platform->windows.size(), 2u);
  await("short");
}

TEST_F(ViewerTest, TheLineThatWasAskedForStaysInTheMiddle) {
  open("main.cc", 150);
  await("row150");
  // The text lies between the toolbar and the row below it.
  auto resize = [&](float height) {
    window->resize({740, height});
    seen();
    // The row is expected at 211 for a height of 420, at 301 for 600 and at 201 for 400, give or
    // take 12.
    EXPECT_NEAR(place_of("row150").y, 46 + (height - 90) / 2, 12) << height;
  };
  resize(420);
  resize(600);
  press("alt-z");
  platform->fake_dispatcher->run();
  resize(400);
  // Moving by a key ends the centring: from here on a new height must leave the row where it is.
  press("down");
  const float before = place_of("row150").y;
  window->resize({740, 600});
  EXPECT_EQ(place_of("row150").y, before) << "somebody has read on";
}

TEST_F(ViewerTest, AProblemIsToldAndTheFileCanBeOpenedAgain) {
  open("gone.txt");
  await("This file was not found on the originating host.");
  EXPECT_THAT(seen(), HasSubstr("Ошибка просмотра"));
  files.files["/w/gone.txt"] = "here it is";
  open("gone.txt");
  await("here it is");
  EXPECT_EQ(platform->windows.size(), 1u);

  // What is shown stays when the connection goes.
  brain->connection->shut_down();
  // The loss has to be known before the key is pressed, or the reload might still be sent.
  ASSERT_TRUE(brain->connection->wait_lost(10s));
  press("ctrl-r");
  EXPECT_THAT(seen(), AllOf(HasSubstr("Нет связи с исходным сервером."), HasSubstr("here it is")));
  open("notes.txt");
  EXPECT_EQ(platform->windows.size(), 1u);
}

TEST_F(ViewerTest, AFileIsReadAgainWhereItWasLeft) {
  open("main.cc");
  await("row1 ");
  press("end");
  await("row300 ");
  // The new word is as long as row1, and "one more" comes below row300, so the place that was
  // reached still means the same row.
  files.files["/w/main.cc"].replace(0, 4, "new1");
  files.files["/w/main.cc"] += "one more";
  press("ctrl-r");
  EXPECT_THAT(seen(), HasSubstr("row300 ")) << "the old text stays until the new one is there";
  await("one more");
  EXPECT_THAT(seen(), HasSubstr("row300 "));
  files.files.erase("/w/main.cc");
  press("ctrl-r");
  await("This file was not found on the originating host.");
  EXPECT_THAT(seen(), Not(HasSubstr("Чтение…")));
}

TEST_F(ViewerTest, AReloadThatTheConnectionCutsLeavesTheText) {
  // A pane is still busy with the end while the reader's question has failed already.
  struct BusyPane : headless::StreamSink {
    std::promise<void> done;
    void frame(const mux_proto::Message&) override {}
    // Blocks the thread that tells of the end until the test fulfils done, so the connection
    // cannot finish with its closing meanwhile.
    void closed(const std::string&) override { done.get_future().wait(); }
  };
  auto pane = std::make_shared<BusyPane>();
  brain->connection->subscribe(9, pane);
  open("main.cc");
  await("row1 ");
  serving.reset();
  press("ctrl-r");
  // Waits until the reader's question has been sent, so that hang_up cuts a reload that is under
  // way.
  scripted.await<mux_proto::Control>();
  scripted.hang_up();
  await("Нет связи с исходным сервером.");
  EXPECT_THAT(seen(), HasSubstr("row1 "));
  // Lets go of the thread that waits in closed(). Without it that thread would still be stuck when
  // the fixture is taken down.
  pane->done.set_value();
}

TEST_F(ViewerTest, WhoReadsOnDuringAReloadStaysThere) {
  files.files["/w/notes.md"] = "# Notes\n" + numbered(300);
  open("notes.md");
  await("█ Notes");
  // With nobody serving, the reload stays open while the form is changed and the end is reached;
  // emplace() below lets it finish.
  serving.reset();
  press("ctrl-r");
  press("ctrl-2");
  await("# Notes");
  press("ctrl-end");
  EXPECT_THAT(seen(), HasSubstr("row300 "));
  files.files["/w/notes.md"] += "one more";
  serving.emplace(files, scripted);
  await("one more");
  EXPECT_THAT(seen(), AllOf(HasSubstr("row300 "), HasSubstr(" 302\n")))
      << "a preview has no numbers";
}

TEST_F(ViewerTest, AFieldThatIsOpenHasTheKeyboard) {
  open("main.cc");
  await("row1 ");
  press("ctrl-f");
  type("row");
  press("tab");
  seen();
  press("tab");
  type("20");
  // The two tabs came back to the field, so the query is "row20". It matches row20 and row200 to
  // row209, eleven in all, and with another 0 just row200 is left.
  await("1/11");
  open("main.cc");
  type("0");
  await("1/1");

  // Without a text there is no field, and keys still do what they did.
  files.files.erase("/w/main.cc");
  // The failed reload takes the text away, and render closes the field with it. The keyboard has
  // to return to the viewer for the next ctrl-r to work.
  press("ctrl-r");
  await("This file was not found on the originating host.");
  files.files["/w/main.cc"] = "here again";
  press("ctrl-r");
  await("here again");
}

TEST_F(ViewerTest, TheFilesDetailsNeedNoMouse) {
  files.files["/w/notes.txt"] = "\xCF\xF0\xE8";
  open("notes.txt");
  await("При");
  // Puts the focus on the location below the text, where enter acts as a click and calls
  // show_details.
  press("tab");
  seen();
  press("enter");
  ASSERT_TRUE(window->prompt);
  EXPECT_EQ(window->prompt->detail,
            "Local Mux / /w/notes.txt\nОткрыто из: /w\nText · CP1251  ·  1 line  ·  3 bytes");
}

TEST_F(ViewerTest, WordsAreSearchedForWhileTheyAreTyped) {
  open("main.cc");
  await("row1 ");
  press("ctrl-f");
  type("ROW1");
  press("space");
  type(" two");
  await("1/1");
  press("ctrl-a");
  type("row29");
  // Eleven again: row29 and row290 to row299.
  await("1/11");
  await("row29 ");
  press("f3");
  await("2/11");
  await("row290 ");
  press("shift-enter");
  await("1/11");
  press("escape");
  EXPECT_THAT(seen(), HasSubstr("Строка"));
  press("space");
  EXPECT_THAT(seen(), Not(HasSubstr("row29 ")));
  press("escape");
  platform->fake_dispatcher->run();
  EXPECT_TRUE(window->closed);
}

TEST_F(ViewerTest, WhatIsFoundFarToTheRightComesIntoSight) {
  files.files["/w/main.cc"] = "begin " + std::string(300, '.') + " needle!\n";
  open("main.cc");
  await("begin");
  press("ctrl-f");
  type("needle");
  await("needle!");
  EXPECT_THAT(seen(), Not(HasSubstr("begin")));
  press("ctrl-g");
  type("1:3");
  press("enter");
  await("begin");
  for (int i = 0; i < 30; ++i) press("right");
  EXPECT_THAT(seen(), Not(HasSubstr("begin")));
  press("ctrl-2");
  await("begin");  // another form has other columns
}

TEST_F(ViewerTest, ProseIsWrappedUnlessTheUserSaysOtherwise) {
  std::string text = "begin";
  for (int i = 0; i < 60; ++i) text += " words";
  files.files["/w/notes.md"] = text + " end!";
  open("notes.md");
  await("end!");
  press("ctrl-1");
  await(" 1\n");
  EXPECT_THAT(seen(), Not(HasSubstr("end!"))) << "the source is code";
  press("alt-z");
  await("end!");
}

TEST_F(ViewerTest, ALineIsGoneToByItsNumber) {
  open("main.cc");
  await("row1 ");
  // Lines and columns count from 1, a colon needs a column after it, and the last text has 21
  // digits, more than a 64-bit number can hold.
  for (const char* text : {"0", "-3", "+", "42:", "42:0", "4x2", "111111111111111111111"}) {
    press("ctrl-g");
    type(text);
    press("enter");
    EXPECT_THAT(seen(), HasSubstr("Нужен номер")) << text;
    press("escape");
  }
  press("ctrl-g");
  type("+200:2");
  press("enter");
  await("row200 ");
  EXPECT_EQ(window->title, "Local Mux / /w/main.cc:200:2 — Просмотр Corvel");
  press("ctrl-g");
  type("999");
  press("enter");
  EXPECT_THAT(seen(), AllOf(HasSubstr("Строка 999 недоступна"),
                            HasSubstr("Requested line 999 is past the end of this file.")));
}

TEST_F(ViewerTest, WhatIsSelectedIsCopied) {
  open("main.cc");
  await("row1 ");
  press("ctrl-c");
  EXPECT_THAT(seen(), HasSubstr("Нет выделения"));
  vantor::Point row = place_of("row2 ");
  window->input(vantor::ButtonPress{.position = row});
  // Dragging 28 to the right covers the four characters of row2, and letting go copies them
  // without a key.
  window->input(vantor::PointerMove{.position = row + vantor::Point{28, 0},
                                    .pressed_button = vantor::MouseButton::Left});
  window->input(vantor::ButtonRelease{.position = row + vantor::Point{28, 0}});
  EXPECT_EQ(clipboard(), "row2");
  EXPECT_THAT(seen(), HasSubstr("Скопировано: 4 симв."));
  press("ctrl-a");
  press("ctrl-с");  // the Russian one
  EXPECT_EQ(clipboard(), files.files["/w/main.cc"]);
  press("ctrl-3");
  await("00000000 72 6F 77");
  press("ctrl-f");
  type("77 31");
  // 77 31 are the bytes of "w1", which stands in row1, in row10 to row19 and in row100 to row199:
  // 1 + 10 + 100 places.
  await("1/111");
  press("ctrl-c");
  EXPECT_EQ(clipboard(), files.files["/w/main.cc"]) << "nothing is selected in the dump";
}

TEST_F(ViewerTest, LinksLeadToOtherFilesAndBack) {
  files.files["/w/docs/guide.md"] = numbered(100);
  // Reports docs/guide as missing, so that the viewer has to come to docs/guide.md instead.
  files.spoil = [](const std::string&, const std::string& path, json::Value& reply) {
    if (path == "/w/docs/guide") reply.set("exists", false);
  };
  open("main.cc", 150);
  await("row150 ");
  follow("docs/guide#L50");
  await("row50 ");
  EXPECT_EQ(window->title, "Local Mux / /w/docs/guide.md:50 — Просмотр Corvel");
  follow("#L90");
  await("row90 ");
  press("alt-left");
  await("row50 ");
  press("alt-left");
  await("row150 ");
  EXPECT_EQ(window->title, "Local Mux / /w/main.cc:150 — Просмотр Corvel");
  press("alt-right");
  await("row50 ");
  follow("#nowhere");
  EXPECT_THAT(seen(), HasSubstr("Не найдено: #nowhere"));
  follow("file:///etc/passwd");
  EXPECT_THAT(seen(), HasSubstr("Недопустимая ссылка"));
  // With control held the target gets a window of its own. The link is relative to /w/docs, where
  // guide.md lies, and so means /w/notes.txt.
  follow("../notes.txt", {.control = true});
  seen();
  EXPECT_EQ(platform->windows.size(), 2u);
}

TEST_F(ViewerTest, AMarkdownTextIsReadAsItIsMeant) {
  files.files["/w/notes.md"] =
      "# Notes\n[down](#end)\n[over](other.md#there)\n> [!tip]- Fold\n> hidden\n\n" +
      numbered(100) + "\n## End\n";
  files.files["/w/other.md"] = numbered(100) + "\n# There";
  open("notes.md");
  await("█ Notes");
  EXPECT_THAT(seen(), AllOf(HasSubstr("Просмотр"), Not(HasSubstr("hidden"))));
  click(place_of("▸ Fold"));
  await("hidden");
  click(place_of("down"));
  await("▌ End");
  press("alt-left");
  await("█ Notes");
  click(place_of("over"));
  await("█ There");
  // Plays the second press of a double click, which falls on the new document because the first
  // one has already followed the link.
  window->input(vantor::ButtonPress{.position = place_of("There"), .click_count = 2});
  window->input(vantor::ButtonRelease{.position = place_of("There")});
  EXPECT_EQ(clipboard(), "none") << "the link was clicked twice, and no word selected";
  press("alt-left");
  await("█ Notes");
  EXPECT_THAT(seen(), HasSubstr("hidden")) << "what was unfolded still is";

  // Going back over a fold needs no brain.
  follow("#end");
  await("▌ End");
  press("home");
  await("▾ Fold");
  press("alt-enter");
  await("▸ Fold");
  // Empties the list of questions, so that the check below sees just those asked by going back.
  // The fold was closed after the jump, and going back shows it open, as it was when the place was
  // left.
  files.take_asked();
  press("alt-left");
  await("▾ Fold");
  EXPECT_THAT(files.take_asked(), IsEmpty());

  // A line is one of the source.
  open("notes.md", 40);
  await("row34 ");
  press("home");
  await("> hidden");
}

TEST_F(ViewerTest, TheWebIsAskedAboutFirst) {
  open("notes.txt");
  await("short");
  // Answer 0 must open nothing, which the check of opened_urls in the second round shows, and
  // answer 1 opens the address once.
  for (size_t answer : {0, 1}) {
    follow("https://example.org/a");
    ASSERT_TRUE(window->prompt);
    EXPECT_EQ(window->prompt->message, "Открыть ссылку в браузере?");
    EXPECT_THAT(platform->opened_urls, IsEmpty());
    window->prompt->answer.send(std::move(answer));
    window->prompt.reset();
    seen();
  }
  EXPECT_THAT(platform->opened_urls, ElementsAre("https://example.org/a"));
}

TEST_F(ViewerTest, AWindowClosesWhileItsBrainIsSilent) {
  serving.reset();
  open("main.cc");
  scripted.await<mux_proto::Control>();
  EXPECT_THAT(seen(), HasSubstr("Открытие файла"));
  std::weak_ptr<headless::MuxConnection> connection = brain->connection;
  brain.reset();
  EXPECT_TRUE(window->close());
  platform->fake_dispatcher->run();
  const auto end = std::chrono::steady_clock::now() + 30s;
  // Waits in real time, because the loading thread does not follow the fake clock. brain was reset
  // above, as its handle would have kept the connection alive.
  while (!connection.expired() && std::chrono::steady_clock::now() < end)
    std::this_thread::sleep_for(1ms);
  EXPECT_TRUE(connection.expired()) << "the thread of the load holds it";
}

// ---- What needs no window ----

TEST(Links, OnlyHarmlessOnesAreFollowed) {
  auto read = [](std::string_view text) -> std::string {
    LinkTarget target = read_link(text);
    if (auto* web = std::get_if<WebLink>(&target)) return "web " + web->url;
    if (auto* file = std::get_if<FileLink>(&target))
      return "file " + file->path + (file->fragment ? " # " + *file->fragment : "");
    return "none";
  };
  EXPECT_EQ(read("HTTP://example.org"), "web http://example.org/");
  EXPECT_EQ(read("a%20b.md#%D0%B0"), "file a b.md # а");
  EXPECT_EQ(read("a\\b"), "file a/b");
  EXPECT_EQ(read("C:/a.md"), "file C:/a.md");
  EXPECT_EQ(read("#L12"), "file  # L12");
  // Refused in turn: nothing at all, a user name in the address, another scheme, a host without a
  // scheme, an escape cut short, one that is not hex, a zero byte, broken UTF-8, a colon inside a
  // path, and a host written with backslashes.
  for (const char* text : {"", "https://me@example.org/", "javascript:alert(1)", "//host/a", "a%2",
                           "a%zz", "a%00", "%C3%28", "C:/a:b", "\\\\host\\a"})
    EXPECT_EQ(read(text), "none") << text;
  EXPECT_EQ(line_of_fragment("L+12"), 12u);
  for (const char* text : {"L", "L-3", "L12a", "l12", "L+"})
    EXPECT_FALSE(line_of_fragment(text)) << text;
  // What counts is the folder of the file that holds the link, not cwd.
  EXPECT_EQ(linked_file({.cwd = "/w", .path = "/srv/wiki/index.md"}, "notes").path,
            "/srv/wiki/notes");
}

TEST(Locations, FoldersGiveWayFirst) {
  const LocationWidths natural{
      .origin = 60, .separator = 17, .folder = 200, .name = 80, .position = 20};
  auto fit = [&](float room) {
    LocationFit fit = fit_location(natural, room);
    return std::tuple(fit.is_one_line, fit.folder, fit.name);
  };
  // The parts add up to 377, so 400 holds them whole. At 200 the folder gets 200 - 177 = 23. At
  // 150 one line is too short even without the folder, so the path has its own, where 150 - 100
  // leaves 50. At 60 the folder is gone and the name gets 60 - 20 = 40.
  EXPECT_EQ(fit(400), std::tuple(true, 200, 80));
  EXPECT_EQ(fit(200), std::tuple(true, 23, 80));
  EXPECT_EQ(fit(150), std::tuple(false, 50, 80));
  EXPECT_EQ(fit(60), std::tuple(false, 0, 40));
  EXPECT_EQ(fit(-5), std::tuple(false, 0, 0));
}

// ---- Pictures ----

TEST_F(ViewerTest, APictureIsSeenAndSoAreItsBytes) {
  using namespace std::string_literals;
  // The s suffix keeps the zero bytes; a plain literal would end at the first of them.
  files.files["/w/dot.gif"] =
      "GIF89a\1\0\1\0\x80\0\0\xFF\0\0\0\xFF\0,\0\0\0\0\1\0\1\0\0\2\2\x44\1\0;"s;
  open("dot.gif");
  await("image ");
  EXPECT_THAT(seen(), AllOf(HasSubstr("Вписать"), HasSubstr("dot.gif"), Not(HasSubstr("Hex"))));
  // Beside a picture the modes are in the folded toolbar, which this button opens in the row
  // below.
  click(place_of("…"));
  EXPECT_THAT(seen(), HasSubstr("Медиа Hex"));
  press("ctrl-2");
  await("47 49 46 38");
  EXPECT_THAT(seen(), AllOf(HasSubstr("Медиа"), Not(HasSubstr("image "))));
  // A field has no place beside a picture, and takes no key from it.
  press("ctrl-f");
  type("47");
  press("ctrl-1");
  await("image ");
  press("1");
  EXPECT_THAT(seen(), HasSubstr("100%"));
  const std::string on_squares = seen();
  press("и");
  EXPECT_NE(seen(), on_squares) << "where a Latin layout has the B";
  // A file that was loaded anew is seen as it is now.
  press("ctrl-2");
  await("47 49 46 38 39 61 01");
  // This one byte makes the picture twice as wide as it is high, which 976x488 shows; one kept
  // from before the reload would still be square.
  files.files["/w/dot.gif"][6] = 2;
  press("ctrl-r");
  await("47 49 46 38 39 61 02");
  press("ctrl-1");
  await("976x488");

  // A broken picture has bytes, too.
  files.files["/w/dot.png"] = "\x89PNG\r\n\x1A\n and no more"s;
  open("dot.png");
  await("Image could not be decoded: PNG: ");
  EXPECT_THAT(seen(), HasSubstr("Ошибка просмотра"));
  press("ctrl-2");
  await("89 50 4E 47");
}

}  // namespace
}  // namespace corvel
