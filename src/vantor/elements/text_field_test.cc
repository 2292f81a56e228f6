/*
 * Drives a text field in a small view with simulated clicks, keys and pointer moves, and checks
 * both the entry that the view keeps and the caret that the tracked layout reports. `set` replaces
 * the entry and draws, so that the events after it meet a frame with the new text.
 */
#include "vantor/elements/text_field.h"

#include <gtest/gtest.h>

#include "vantor/elements/div.h"
#include "vantor/elements/fake/shown_view.h"

namespace vantor {
namespace {

struct Form {
  TextEntry name;
  int changes = 0;
  TextFieldLayout layout;

  AnyElement render(Window&, EntityContext<Form>& cx) {
    return div().child(
        text_field("name", *this, &Form::name, cx, [](Form& self, auto&) { ++self.changes; })
            .placeholder("Name")
            .track_layout(layout)
            .w(100));
  }
};

class TextFieldTest : public testing::Test {
 protected:
  TextEntry name() {
    return shown.update([](Form& self, auto&) { return self.name; });
  }
  void set(const TextEntry& entry) {
    shown.update([&](Form& self, auto& cx) { self.name = entry, cx.notify(); });
    shown.draw();
  }
  Point caret() {
    return shown.update([](Form& self, auto&) { return self.layout.caret().center(); });
  }

  ShownView<Form> shown;
};

TEST_F(TextFieldTest, FollowsThePointer) {
  set(TextEntry("some dog"));
  shown.click({5, 5});
  shown.type("home");
  shown.type("right");
  // After "home" and "right" the caret stands behind the first letter, so the test learns that
  // place without knowing how wide letters are.
  Point second = caret();
  shown.type("end");
  shown.click(second);
  EXPECT_EQ(name().cursor(), 1u);
  shown.press({0, 5});
  shown.move({second.x, 500}, MouseButton::Left);  // also outside of the field
  shown.release({second.x, 500});
  EXPECT_EQ(name().selected_text(), "s");
  // The button is up again, so this move must leave the selection as it was.
  shown.move({50, 5});
  EXPECT_EQ(name().selected_text(), "s");
  shown.click(second, 2);
  EXPECT_EQ(name().selected_text(), "some");
  shown.click(second, 3);
  EXPECT_EQ(name().selected_text(), "some dog");
}

TEST_F(TextFieldTest, KeepsTheCaretInSight) {
  set(TextEntry("0123456789012345678901234567890123456789 end"));
  EXPECT_NE(shown.seen().find("012"), std::string::npos);  // without the focus
  shown.click({5, 5});
  // The keys jump between both ends, so the text has to scroll either way to keep the caret inside
  // the box.
  for (const char* key : {"end", "left", "home", "right", "end", "backspace"}) {
    shown.type(key);
    EXPECT_TRUE((Bounds{{0, 0}, {100, 50}}).contains(caret())) << key;
  }
  EXPECT_NE(shown.seen().find("9 en\n"), std::string::npos);
  shown.type("ctrl-a");
  shown.type("x");
  EXPECT_LT(caret().x, 20);  // nothing is left to scroll
}

TEST_F(TextFieldTest, UsesTheClipboard) {
  set(TextEntry("secret"));
  shown.click({5, 5});
  for (const char* key :
       {"ctrl-a", "ctrl-insert", "shift-insert", "ctrl-a", "ctrl-x", "ctrl-v", "ctrl-м"})
    shown.type(key);
  EXPECT_EQ(name().text(), "secretsecret");
  // Pasting "secret" over the selected "secret" leaves the text equal and isn't counted; the cut
  // and the two pastes after it are.
  EXPECT_EQ(shown.update([](Form& self, auto&) { return self.changes; }), 3);

  // Emptied first, so that anything copied from the secret entry would show up here.
  shown.platform->clipboard.reset();
  TextEntry hidden = name();
  hidden.is_secret = true;
  set(hidden);
  for (const char* key : {"ctrl-a", "ctrl-c", "ctrl-x"}) shown.type(key);
  EXPECT_EQ(shown.platform->clipboard, std::nullopt);
  EXPECT_EQ(name().text(), "secretsecret");
  EXPECT_EQ(shown.seen().find("secret"), std::string::npos);
}

}  // namespace
}  // namespace vantor
