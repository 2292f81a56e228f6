/*
 * Runs the sample page in a fake window and checks it by clicks, keys and the text it shows. Input
 * goes through the page's listeners into the Names entity; the test then reads both the entity and
 * the text on show. The clicks use fixed positions, so they depend on the window's size and the
 * heights of the controls.
 */
#include "corvel/controls/controls.h"

#include <gtest/gtest.h>

#include "vantor/elements/fake/shown_view.h"
#include "vantor/elements/uniform_list.h"

namespace corvel {
namespace {

using vantor::EntityContext;
using vantor::TextEntry;
using vantor::Window;

/// The page at the top of controls.h.
struct Names {
  std::vector<std::string> names;
  TextEntry name;
  // Counts the calls of the function that `text_field` gets for changes.
  int changes = 0;

  vantor::AnyElement render(Window& window, EntityContext<Names>& cx) {
    Material material = Material::of_window(window);
    auto rows = cx.listener([](Names& self, const vantor::ListRows& rows, Window&, auto&) {
      for (size_t row : rows) rows.add(vantor::div().child(self.names[row]));
    });
    return page(material)
        .child(vantor::uniform_list("names", names.size(), rows).flex_1())
        .child(text_field(material, "name", *this, &Names::name, cx,
                          [](Names& self, auto&) { ++self.changes; })
                   .placeholder("Имя"))
        .child(button(material, "add", "Добавить")
                   .on_click(cx.listener([](Names& self, const auto&, Window&, auto& cx) {
                     self.names.push_back(self.name.text());
                     self.name.set_text("");
                     cx.notify();
                   })))
        .child(button(material, "clear", "Убрать все", ButtonKind::Danger)
                   .on_click(cx.listener([](Names& self, const auto&, Window&, auto& cx) {
                     self.names.clear();
                     cx.notify();
                   })));
  }
};

class ControlsTest : public testing::Test {
 protected:
  // The height fixes where the clicks land. Counted up from the padding of 16, the clear button
  // takes 192 to 224, the add button 152 to 184 and the field 112 to 144; the list gets the rest.
  // So y 210, 170 and 130 hit them.
  ControlsTest() { shown.system->resize({300, 240}); }
  bool sees(std::string_view text) { return shown.seen().find(text) != std::string::npos; }
  std::string typed() {
    return shown.update([](Names& self, auto&) { return self.name.text(); });
  }

  vantor::ShownView<Names> shown;
};

TEST_F(ControlsTest, MakeAPage) {
  EXPECT_TRUE(sees("Имя"));
  shown.click({50, 130});
  // Each of the six keys changes the text: a, an, anx, an, ann, anna. Hence the 6 changes below.
  for (const char* key : {"a", "n", "x", "backspace", "n", "a"}) shown.type(key);
  // The placeholder gives way once the field holds text.
  EXPECT_FALSE(sees("Имя"));
  EXPECT_EQ(typed(), "anna");
  EXPECT_EQ(shown.update([](Names& self, auto&) { return self.changes; }), 6);
  shown.click({150, 170});
  shown.type("b");  // the field has kept the focus
  EXPECT_EQ(typed(), "b");
  // The field holds only "b" now, so this must be the row in the list.
  EXPECT_TRUE(sees("anna"));
  shown.click({150, 210});
  EXPECT_FALSE(sees("anna"));
}

}  // namespace
}  // namespace corvel
