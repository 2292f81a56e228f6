// A box with one line of text that can be edited. The view keeps the text, and the field does
// the rest: keys, the pointer, the clipboard, an input method.
//
//   struct Form {
//     TextEntry name;
//     AnyElement render(Window&, EntityContext<Form>& cx) {
//       return text_field("name", *this, &Form::name, cx).placeholder("Name").w(200).border();
//     }
//   };
//
// A view that handles keys and text itself shows an entry with `text_field("name", entry)`.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <utility>

#include "vantor/elements/interactive.h"
#include "vantor/elements/text_entry.h"
#include "vantor/window/text_target.h"
#include "vantor/window/window.h"

namespace vantor {

/// Where the text of a field was drawn last, and how far it is scrolled. Copies share the state.
class TextFieldLayout {
 public:
  /// Where the caret stands in the window, also while it isn't drawn. Input methods open there.
  const Bounds& caret() const { return state_->caret; }
  /// The place in the entry's text that is nearest to a place in the window.
  size_t index_for_position(const TextEntry& entry, Point position) const;

 private:
  friend class TextField;

  struct State {
    std::shared_ptr<const LineLayout> line;
    Point origin;
    Bounds caret;
    float scroll = 0;
    /// A selection that began here follows the pointer.
    bool selects = false;
  };
  std::shared_ptr<State> state_ = std::make_shared<State>();
};

/// The way from an input method to an entry.
class TextEntryInput : public TextInputHandler {
 public:
  TextEntryInput(TextEntry& entry, const TextFieldLayout& layout)
      : entry_(entry), layout_(layout) {}

  std::optional<Utf16Selection> selection() override { return entry_.utf16_selection(); }
  std::optional<Utf16Range> composition() override { return entry_.utf16_composition(); }
  std::optional<std::string> text_for_range(Utf16Range range) override {
    return entry_.text_for_range(range);
  }
  void insert_text(std::optional<Utf16Range> range, std::string_view text) override {
    entry_.insert_text(range, text);
  }
  void set_composition(std::optional<Utf16Range>, std::string_view text,
                       std::optional<Utf16Range>) override {
    entry_.set_marked(text);
  }
  void clear_composition() override { entry_.set_marked(""); }
  std::optional<Bounds> composition_bounds(Utf16Range) override { return layout_.caret(); }
  std::optional<size_t> index_for_point(Point point) override;

 private:
  TextEntry& entry_;
  const TextFieldLayout layout_;
};

struct TextFieldColors {
  Hsla caret = black;
  Hsla placeholder{0, 0, 0.5f, 1};
  Hsla selection{0.6f, 0.6f, 0.8f, 1};
  Hsla selected_text = black;
};

class TextField final : public Element, public Interactive<TextField>, private MeasuredContent {
 public:
  TextField(ElementId id, const TextEntry& entry);

  /// Shown while there is no text.
  TextField& placeholder(SharedText text) {
    placeholder_ = std::move(text);
    return *this;
  }
  TextField& colors(const TextFieldColors& colors) {
    colors_ = colors;
    return *this;
  }
  /// Whether it shows the caret and the selection. A field that isn't told does so while it has the
  /// focus.
  TextField& shows_caret(bool shows) {
    shows_caret_ = shows;
    return *this;
  }
  /// For a view that wants to know where the caret is.
  TextField& track_layout(const TextFieldLayout& layout) {
    layout_ = layout;
    return *this;
  }

  /// Calls its argument with the entry, in an update of the view that keeps it.
  using Edit = std::function<void(Window&, App&, const std::function<void(TextEntry&)>&)>;
  /// Lets the user edit the text.
  TextField& edits(Edit edit);

 protected:
  const ElementId* element_id() const override { return interactivity_.element_id(); }
  LayoutId request_layout(Window& window, App& app) override;
  void prepaint(const Bounds& bounds, Window& window, App& app) override;
  void paint(const Bounds& bounds, Window& window, App& app) override;

 private:
  Size measure(const layout::MeasureRequest& request, Window& window, App& app) override;
  void place_line(const Bounds& bounds, Window& window);
  void paint_line(Window& window);
  void listen_to_pointer(Window& window);

  const ShownEntry shown_;
  SharedText placeholder_;
  TextFieldColors colors_;
  std::optional<bool> shows_caret_;
  std::optional<TextFieldLayout> layout_;
  std::shared_ptr<const Edit> edit_;

  // Known from the layout on.
  float font_size_ = 0;
  float line_height_ = 0;
  ShapedLine line_;
  /// Where text can be seen.
  Bounds inside_;
};

inline TextField& text_field(ElementId id, const TextEntry& entry) {
  return make_element<TextField>(std::move(id), entry);
}

/// `entry` is the member of the view that keeps the text, or a function that finds it;
/// `changed(view, cx)` is called when the user has changed it.
template <class V, class Entry, class Changed>
TextField& text_field(ElementId id, V& view, Entry entry, EntityContext<V>& cx, Changed changed) {
  return text_field(std::move(id), std::invoke(entry, view))
      .edits([view = cx.weak(), entry, changed](Window&, App& app,
                                                const std::function<void(TextEntry&)>& edit) {
        (void)view.update(app, [&](V& self, EntityContext<V>& cx) {
          TextEntry& now = std::invoke(entry, self);
          const TextEntry before = now;
          edit(now);
          if (now == before) return;
          cx.notify();
          if (now.text() != before.text()) changed(self, cx);
        });
      });
}
template <class V, class Entry>
TextField& text_field(ElementId id, V& view, Entry entry, EntityContext<V>& cx) {
  return text_field(std::move(id), view, entry, cx, [](V&, EntityContext<V>&) {});
}

}  // namespace vantor
