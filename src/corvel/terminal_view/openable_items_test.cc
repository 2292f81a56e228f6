// What can be opened on a screen, without a window.
#include "corvel/terminal_view/openable_items.h"

#include <gtest/gtest.h>

#include "corvel/terminal_view/testing/desk.h"

namespace corvel {
namespace {

// The screen starts with two paths. The first one carries a line number, so the tests can tell the
// word that is asked about from the place that is opened.
struct OpenableItemsTest : ::testing::Test, ShownWithoutWindow {
  OpenableItemsTest() : ShownWithoutWindow("/w/a.c:7 /w/b.c") {}

  /// What the user presses and lets go of on the first cell.
  OpenItem press(OpenableItems& items) {
    // Cell {0, 0} lies in "/w/a.c:7". As in the window, note_press fills in the file before the
    // item is let go of.
    SelectionGesture gesture{.pane = shown->key(),
                             .item = find_screen_item(shown.screen().content, {0, 0})};
    items.note_press(gesture, shown);
    return {gesture.item.value(), gesture.press.cell, gesture.pane, gesture.file};
  }

  OpenableItems items{[](OpenFile, vantor::App&) {}};
};

// Follows one word through the whole cycle: next_batch, finish, underline, and then the press that
// opens it.
TEST_F(OpenableItemsTest, AWordIsAskedForOnceAndOpensTheFileThatItNames) {
  std::optional<PathBatch> batch = items.next_batch(shown);
  ASSERT_TRUE(batch);
  EXPECT_EQ(batch->words, (std::vector<std::string>{"/w/a.c", "/w/b.c"}));
  EXPECT_FALSE(items.next_batch(shown)) << "one is under way";
  // Only the first word is answered with a file. The second one counts as answered too: it gets no
  // underline and isn't asked about again.
  ASSERT_TRUE(items.finish(*batch, {{"/w/a.c", "/real/a.c"}}));
  EXPECT_TRUE(items.underline(shown));
  // The set of files is the same as a moment ago, so there is nothing new to draw.
  EXPECT_FALSE(items.underline(shown));
  EXPECT_FALSE(items.next_batch(shown));
  EXPECT_EQ(shown.screen().links.underlined(shown.screen().content).size(), 1u);

  Opening opening = items.open(press(items), shown);
  auto* file = std::get_if<OpenFile>(&opening);
  ASSERT_TRUE(file);
  EXPECT_EQ(file->path, "/real/a.c");
  EXPECT_EQ(file->line, 7u);

  print("\r\n/w/c.c");
  batch = items.next_batch(shown);
  ASSERT_TRUE(batch);
  // The two older words are still on the screen, but their answers are known, so the batch has the
  // new one alone.
  EXPECT_EQ(batch->words, std::vector<std::string>{"/w/c.c"});
}

TEST_F(OpenableItemsTest, WithoutAViewerPathsArePlainText) {
  OpenableItems none({});
  EXPECT_FALSE(none.next_batch(shown));
  SelectionGesture gesture{.item = ScreenPath{"/w/a.c", {}, {}}};
  none.note_press(gesture, shown);
  EXPECT_FALSE(gesture.item);
}

TEST_F(OpenableItemsTest, AnotherPaneOrNoneHasFilesOfItsOwn) {
  std::optional<PathBatch> batch = items.next_batch(shown);
  items.finish(*batch, {{"/w/a.c", "/w/a.c"}});
  items.underline(shown);
  // What is known of the files holds a share of the connection. The count has to fall when the
  // pane is forgotten, or the connection would live on.
  const long users = worker.connected.use_count();
  items.forget(shown);
  EXPECT_LT(worker.connected.use_count(), users) << "the connection may end";
  EXPECT_TRUE(shown.screen().links.underlined(shown.screen().content).empty());

  batch = items.next_batch(shown);
  Pane other(worker, "p2", "/w/d.c");
  show(other);
  items.next_batch(shown);
  // The batch was made for the first pane. Since then another one has been asked for, so the late
  // answer is turned down.
  EXPECT_FALSE(items.finish(*batch, {}));
  shown.clear();
  EXPECT_FALSE(items.next_batch(shown));
}

// The press notes the file's origin while reading is still allowed. After the connection is
// attached anew with access refused, the old press opens nothing and says nothing, whereas a new
// press gets the reason to show.
TEST_F(OpenableItemsTest, AFileOfAShellThatWentElsewhereIsNotOpened) {
  OpenItem pressed = press(items);
  worker.guard->attach_connection(worker.connected->connection, FileAccess::Refused);
  EXPECT_TRUE(std::holds_alternative<std::monostate>(items.open(pressed, shown)));
  Opening opening = items.open(press(items), shown);
  auto* problem = std::get_if<TellProblem>(&opening);
  ASSERT_TRUE(problem);
  EXPECT_EQ(problem->text, "На сервере не разрешено чтение файлов.");
}

}  // namespace
}  // namespace corvel
