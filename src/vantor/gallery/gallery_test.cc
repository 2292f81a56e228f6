/*
 * Drives the gallery with clicks and keys on a fake system and checks the text that is drawn. The
 * fixture binds the keys and sets a size before a test begins. Its find looks a text up in the
 * written form of the window and gives a point to click; a missing text fails the test, so a bare
 * find serves as a check.
 */
#include "vantor/gallery/gallery.h"

#include <gtest/gtest.h>

#include "vantor/elements/fake/shown_view.h"

namespace vantor::gallery {
namespace {

class GalleryTest : public testing::Test {
 protected:
  GalleryTest() {
    register_actions(*shown_.app);
    shown_.system->resize({900, 600});
  }
  void show(std::string_view name) {
    size_t page = std::ranges::find(Gallery::pages(), name) - Gallery::pages().begin();
    shown_.update([&](Gallery& self, auto& cx) { self.show_page(page, cx); });
    shown_.draw();
  }
  /// Where a text begins.
  Point find(std::string_view text) {
    std::string seen = shown_.seen();
    // The text has to end its line, so "an" doesn't match "ané".
    size_t end = seen.find(fmt::format(" {}\n", text));
    Point place;
    if (end == std::string::npos) {
      ADD_FAILURE() << text << " isn't there:\n" << seen;
    } else {
      std::sscanf(seen.c_str() + seen.rfind("text", end), "text %f,%f", &place.x, &place.y);
    }
    return place + Point{1, -1};
  }

  ShownView<Gallery> shown_;
};

TEST_F(GalleryTest, TurnsPages) {
  find("Growing and shrinking");
  shown_.type("ctrl-tab");
  find("Four columns, one cell over two");
  std::string last;
  for (std::string_view page : Gallery::pages()) {
    shown_.click(find(page));
    std::string seen = shown_.seen();
    EXPECT_NE(seen, last) << page;
    last = std::move(seen);
  }
  // The loop ended on the last page, so this one goes round to the first.
  shown_.type("ctrl-tab");
  find("Growing and shrinking");
}

TEST_F(GalleryTest, ComposesText) {
  show("Keyboard");
  Point field = find("Fields take what is typed, also from an input method") + Point{10, 30};
  shown_.click(field);
  shown_.type("a");
  ASSERT_TRUE(shown_.system->input_handler);
  shown_.system->input_handler->set_composition(std::nullopt, "né", std::nullopt);
  find("ané");
  // Without a range this replaces the composed "né" and doesn't add to it: "ané!", not "anéné!".
  shown_.system->input_handler->insert_text(std::nullopt, "né!");
  find("ané!");
  // The first takes "!", the second "é", which is two bytes long.
  shown_.type("backspace");
  shown_.type("backspace");
  find("an");
  // The end of a long text can be seen.
  shown_.system->input_handler->insert_text(std::nullopt, std::string(100, 'x') + "end");
  EXPECT_NE(shown_.seen().find("xend\n"), std::string::npos);

  shown_.type("ctrl-k");
  find("Waiting: ctrl-k");
  shown_.type("ctrl-c");
  find("Last: hooray");
}

TEST_F(GalleryTest, Asks) {
  // The window then draws the prompt itself, so its buttons can be found and clicked.
  shown_.system->shows_prompts = false;
  show("Prompts");
  shown_.click(find("Ask"));
  shown_.click(find("Very much"));
  // The answer is awaited in a task, which gets its turn here.
  shown_.platform->fake_dispatcher->run();
  find("Last: answer 1");
}

}  // namespace
}  // namespace vantor::gallery
