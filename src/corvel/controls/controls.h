// Buttons and text fields as they look in every window of the client. A page with a list, a field
// and two buttons:
//
//   struct Names {
//     std::vector<std::string> names;
//     TextEntry name;  // what stands in the field
//
//     AnyElement render(Window& window, EntityContext<Names>& cx) {
//       Material material = Material::of_window(window);
//       auto rows = cx.listener([](Names& self, const ListRows& rows, Window&, auto&) {
//         for (size_t row : rows) rows.add(div().child(self.names[row]));
//       });
//       return page(material)
//           .child(uniform_list("names", names.size(), rows).flex_1())
//           .child(text_field(material, "name", *this, &Names::name, cx).placeholder("Имя"))
//           .child(button(material, "add", "Добавить").on_click(cx.listener(...)))
//           .child(button(material, "clear", "Убрать все", ButtonKind::Danger).on_click(...));
//     }
//   };
//
// The list and all other elements are in vantor/elements/, colours in material.h. A page that
// hears of each change of the text gives `text_field` a function more; see
// vantor/elements/text_field.h, also for views that handle keys by themselves.
#pragma once
#include <cstdint>
#include <utility>

#include "corvel/controls/material.h"
#include "vantor/elements/div.h"
#include "vantor/elements/text_field.h"

namespace corvel {

/// A column that fills its place, with the text style that all pages have.
vantor::Div& page(const Material& material);

enum class ButtonKind : uint8_t {
  Plain,
  /// The one that most will want: at most one on a page.
  Primary,
  /// For a button by which something is lost.
  Danger,
};
/// A press leaves the focus where it is. With `.tab_index(0)` the button takes it, and Enter and
/// Space press it too; a page that hears the Tab key calls `window.focus_next()`.
vantor::Div& button(const Material& material, vantor::ElementId id, vantor::SharedText label,
                    ButtonKind kind = ButtonKind::Plain);

/// The caret and the rest of a line that is edited, without a box around it: for a field that is
/// a part of something larger.
vantor::TextField& input_line(const Material& material, vantor::TextField& field);
/// The same in a box of its own.
vantor::TextField& text_field(const Material& material, vantor::TextField& field);
/// Both take what `vantor::text_field` takes, too.
template <class... Args>
vantor::TextField& input_line(const Material& material, vantor::ElementId id, Args&&... args) {
  return input_line(material, vantor::text_field(std::move(id), std::forward<Args>(args)...));
}
template <class... Args>
vantor::TextField& text_field(const Material& material, vantor::ElementId id, Args&&... args) {
  return text_field(material, vantor::text_field(std::move(id), std::forward<Args>(args)...));
}

}  // namespace corvel
