/*
 * Builds the gallery's view: a sidebar of page names beside the chosen page, made anew from the
 * view's fields when it renders. Listeners for clicks, keys and drops change fields such as page_,
 * news_ or order_ and then notify, which brings the change to the screen. Pages that need no state
 * come from pages.h; the others are members, since their listeners need the context. The keys work
 * once register_actions has run. A prompt's answer comes later, in a task that writes it into
 * news_.
 */
#include "vantor/gallery/gallery.h"

#include <algorithm>

#include "vantor/elements/div.h"
#include "vantor/elements/prompt.h"
#include "vantor/elements/text_field.h"
#include "vantor/gallery/colors.h"
#include "vantor/gallery/pages.h"
#include "vantor/platform/receive.h"
#include "vantor/window/cached_view.h"

namespace vantor::gallery {
namespace {

/// A small view with one text.
struct Note {
  SharedText text;
  AnyElement render(Window&, EntityContext<Note>&) {
    return div().px(8).py(4).rounded(4).bg(ink).text_color(page).text_size(12).child(text);
  }
};

/// A tile that can be dragged to another place.
struct Tile {
  int number;
};

}  // namespace

void register_actions(App& app) {
  app.actions.add<NextPage>({.documentation = "Shows the next page."});
  app.actions.add<Celebrate>();
  app.bind_keys({KeyBinding::create("ctrl-tab", NextPage{}).value(),
                 KeyBinding::create("ctrl-k ctrl-c", Celebrate{}).value()});
}

Gallery::Gallery(Context& cx, Window& window)
    : focus_(cx.app().new_focus_handle()),
      pending_input_(window.observe_pending_input([self = cx.weak()](Window&, App& app) {
        // The view holds the subscription, so the observer has a weak reference and doesn't keep
        // the view alive. It notifies because the keyboard page shows the pending strokes, and
        // returns false when the view can't be updated any more.
        return self.update(app, [](Gallery&, Context& cx) { cx.notify(); }).has_value();
      })) {
  password_.is_secret = true;
  // NextPage is handled on the element that tracks focus_, so ctrl-tab works from the start,
  // before anything is clicked.
  window.focus(focus_);
}

std::span<const std::string_view> Gallery::pages() {
  // The order must match the cases in render_page, which go by index. The array is static because
  // the span that is returned points into it.
  static constexpr std::string_view names[] = {"Boxes", "Grid",    "Text",     "Painting",
                                               "Lists", "Pointer", "Keyboard", "Prompts"};
  return names;
}

void Gallery::show_page(size_t page, Context& cx) {
  // Takes a page past the end too: after the last of eight pages, 7 + 1 = 8 gives 0, so ctrl-tab
  // goes round. render_page relies on page_ being below the count.
  page_ = page % pages().size();
  news_ = "nothing yet";
  cx.notify();
}

AnyElement Gallery::render(Window& window, Context& cx) {
  Div& sidebar = div().column().w(140).flex_none().p(8).gap(2).bg(raised);
  for (size_t i = 0; i < pages().size(); ++i) {
    Div& name = div()
                    .id(i)
                    .px(8)
                    .py(4)
                    .rounded(4)
                    .cursor(CursorStyle::PointingHand)
                    .child(SharedText::copy_of(pages()[i]));
    // One of the two conditions holds for a name, so the chosen one keeps its accent when the
    // pointer is over it.
    name.when(i == page_, [](Div& chosen) { chosen.bg(accent).text_color(page); });
    name.when(i != page_, [](Div& other) { other.hover(style().bg(lit)); });
    sidebar.child(name.on_click(cx.listener(
        [i](Gallery& self, const ClickEvent&, Window&, Context& cx) { self.show_page(i, cx); })));
  }
  return div()
      .row()
      .size_full()
      .bg(page)
      .text_color(ink)
      .text_size(14)
      .line_height(20)
      .track_focus(focus_)
      .on_action<NextPage>(cx.listener([](Gallery& self, const NextPage&, Window&, Context& cx) {
        self.show_page(self.page_ + 1, cx);
      }))
      .child(sidebar)
      .child(div()
                 .id("page")
                 .flex_1()
                 .p(16)
                 .overflow_y(Overflow::Scroll)
                 .child(render_page(window, cx)));
}

AnyElement Gallery::render_page(Window& window, Context& cx) {
  switch (page_) {
    case 0: return boxes_page();
    case 1: return grid_page();
    case 2: return text_page();
    case 3: return painting_page();
    case 4: return lists_page(cx);
    case 5: return pointer_page(cx);
    case 6: return keyboard_page(window, cx);
    // Page 7. A name added to pages() without a case of its own would land here as well.
    default: return prompts_page(cx);
  }
}

template <class F>
AnyElement Gallery::button(SharedText label, Context& cx, F f) {
  // The label is the id too, so buttons side by side need different labels. The id is made first
  // because the label is moved into the child below.
  ElementId id(label);
  return div()
      .id(id)
      .px(12)
      .py(5)
      .rounded(4)
      .bg(lit)
      .cursor(CursorStyle::PointingHand)
      .hover(style().bg(accent).text_color(page))
      .active(style().opacity(0.7f))
      .tab_index(0)
      .focus(style().border(1).border_color(accent))
      .child(std::move(label))
      .on_click(cx.listener([f](Gallery& self, const ClickEvent&, Window& window, Context& cx) {
        // f runs before the notify, so it needs none of its own: the button that scrolls the long
        // list relies on that for its next frame.
        f(self, window, cx);
        cx.notify();
      }));
}

AnyElement Gallery::field(ElementId id, TextEntry Gallery::* entry, SharedText placeholder,
                          Context& cx) {
  // The member pointer says which text of this view is edited, so name_ and password_ share this
  // code. The constructor makes the password secret.
  return text_field(std::move(id), *this, entry, cx)
      .placeholder(std::move(placeholder))
      .colors({.caret = accent, .placeholder = soft, .selection = accent, .selected_text = page})
      .w(320)
      .px(8)
      .py(5)
      .rounded(4)
      .bg(raised)
      .border()
      .border_color(lit)
      .focus(style().border_color(accent));
}

// ---- Pages ----

AnyElement Gallery::lists_page(Context& cx) {
  auto lines = cx.listener([](Gallery&, const ListRows& rows, Window&, Context&) {
    for (size_t row : rows)
      rows.add(div().px(8).bg(row % 2 ? raised : lit).child(fmt::format("Row {}", row)));
  });
  auto paragraphs = cx.listener([](Gallery&, const ListRows& rows, Window&, Context&) {
    for (size_t row : rows) {
      std::string words;
      // One to nine words: row 0 gets one, row 8 nine, row 9 one again. At a width of 200 the
      // longer ones wrap, so the heights differ.
      for (size_t i = 0; i < row % 9 + 1; ++i) words += fmt::format("word {} ", i);
      rows.add(div().px(8).py(4).border_b(1).border_color(lit).child(words));
    }
  });
  return div()
      .column()
      .gap(6)
      .child(heading("A million rows, all alike"))
      .child(uniform_list("million", 1'000'000, lines).h(160).track_scroll(million_))
      .child(button("To the middle", cx,
                    [](Gallery& self, Window&, Context&) {
                      // The handle given to the list shares its state with this one, so the
                      // request left here reaches the list when it is drawn next.
                      self.million_.scroll_to_item(500'000, ScrollStrategy::Center);
                    }))
      .child(heading("Rows of any height"))
      .child(list(paragraphs_, paragraphs).w(200).h(160));
}

AnyElement Gallery::pointer_page(Context& cx) {
  Div& tiles = div().row().gap(8);
  for (size_t place = 0; place < order_.size(); ++place) {
    int number = order_[place];
    tiles.child(div()
                    .id(place)
                    .size(48)
                    .center()
                    .flex()
                    .rounded(6)
                    .bg(raised)
                    .cursor(CursorStyle::OpenHand)
                    .child(std::to_string(number))
                    .on_drag(Tile{number},
                             [](const Tile& tile, Window&, App& app) {
                               return app.create_entity<Note>(fmt::format("Tile {}", tile.number));
                             })
                    .drag_over<Tile>([](const Tile&) { return style().bg(accent); })
                    .on_drop<Tile>(
                        cx.listener([place](Gallery& self, const Tile& tile, Window&, Context& cx) {
                          // The place counts in the full row. After the erase the row is one
                          // shorter, so the highest place, 3, is then just the end and still
                          // valid. With 1 2 3 4, tile 1 dropped on place 2 leaves 2 3 4 and then
                          // gives 2 3 1 4. A tile dropped on itself stays where it was.
                          std::erase(self.order_, tile.number);
                          self.order_.insert(self.order_.begin() + static_cast<ptrdiff_t>(place),
                                             tile.number);
                          cx.notify();
                        })));
  }
  return div()
      .column()
      .gap(6)
      .child(heading("Press, hover, wait"))
      .child(div().row().child(div()
                                   .id("all")
                                   .p(16)
                                   .rounded(6)
                                   .bg(raised)
                                   .hover(style().bg(lit))
                                   .active(style().bg(warm))
                                   .child(SharedText("Last: " + news_))
                                   .on_click(cx.listener([](Gallery& self, const ClickEvent& click,
                                                            Window&, Context& cx) {
                                     self.news_ = fmt::format("{} click", click.click_count());
                                     cx.notify();
                                   }))
                                   .on_scroll_wheel(cx.listener(
                                       [](Gallery& self, const WheelScroll&, Window&, Context& cx) {
                                         self.news_ = "wheel";
                                         cx.notify();
                                       }))
                                   .tooltip([](Window&, App& app) {
                                     return app.create_entity<Note>(SharedText("A tooltip"));
                                   })))
      .child(heading("Drag a tile to another place"))
      .child(tiles);
}

AnyElement Gallery::keyboard_page(Window& window, Context& cx) {
  std::string pending;
  // Each stroke brings its own blank in front, so the label "Waiting:" ends without one: ctrl-k
  // gives "Waiting: ctrl-k".
  for (const Keystroke& stroke : window.pending_keystrokes())
    pending += (stroke.modifiers.control ? " ctrl-" : " ") + stroke.key;
  return div()
      .column()
      .gap(6)
      .on_action<Celebrate>(cx.listener([](Gallery& self, const Celebrate&, Window&, Context& cx) {
        // The handler sits on this page's element, so the focus has to be inside the page, as in
        // one of the fields, for the keys to reach it.
        self.news_ = "hooray";
        cx.notify();
      }))
      .child(heading("Fields take what is typed, also from an input method"))
      .child(field("name", &Gallery::name_, "Name", cx))
      .child(field("password", &Gallery::password_, "Password", cx))
      .child(heading("ctrl-tab: next page; ctrl-k ctrl-c: celebrate"))
      .child(SharedText("Last: " + news_))
      .child(SharedText("Waiting:" + pending));
}

AnyElement Gallery::prompts_page(Context& cx) {
  return div()
      .column()
      .gap(6)
      .child(heading("The system asks where it can, or else the window"))
      .child(div().row().child(button(
          "Ask", cx, [](Gallery& self, Window& window, Context& cx) { self.ask(window, cx); })))
      .child(SharedText("Last: " + news_));
}

void Gallery::ask(Window& window, Context& cx) {
  auto answer = std::make_shared<base::Receiver<size_t>>(
      open_prompt(window, cx, PromptLevel::Info, "Do you like the gallery?",
                  "There is no wrong answer.", {"Yes", "Very much", "Cancel"}));
  cx.spawn([answer](WeakEntity<Gallery> weak, AsyncContext cx) -> Future<void> {
      // Empty if no answer comes; otherwise the place of the button in the list above, so "Very
      // much" is 1.
      std::optional<size_t> chosen = co_await next(*answer);
      (void)weak.update(cx, [&](Gallery& self, Context& cx) {
        // A view that is gone by then is left alone: the update fails and its result is dropped.
        self.news_ = chosen ? fmt::format("answer {}", *chosen) : "no answer";
        cx.notify();
      });
    }).detach();
}

}  // namespace vantor::gallery
