// The gallery: a list of pages at the left, and the page that was chosen.
#pragma once
#include <cstddef>
#include <span>
#include <string>
#include <vector>

#include "vantor/elements/list.h"
#include "vantor/elements/text_entry.h"
#include "vantor/elements/uniform_list.h"
#include "vantor/window/window.h"

namespace vantor::gallery {

struct NextPage {
  static constexpr std::string_view action_name = "gallery::NextPage";
};
struct Celebrate {
  static constexpr std::string_view action_name = "gallery::Celebrate";
};

/// Announces the commands and binds their keys. Once, before there is a window.
void register_actions(App& app);

class Gallery {
 public:
  using Context = EntityContext<Gallery>;

  Gallery(Context& cx, Window& window);

  static std::span<const std::string_view> pages();
  void show_page(size_t page, Context& cx);

  AnyElement render(Window& window, Context& cx);

 private:
  AnyElement render_page(Window& window, Context& cx);
  AnyElement lists_page(Context& cx);
  AnyElement pointer_page(Context& cx);
  AnyElement keyboard_page(Window& window, Context& cx);
  AnyElement prompts_page(Context& cx);
  /// A button that does `f(self, Window&, Context&)`.
  template <class F>
  AnyElement button(SharedText label, Context& cx, F f);
  /// A field for one of the view's texts.
  AnyElement field(ElementId id, TextEntry Gallery::* entry, SharedText placeholder, Context& cx);
  void ask(Window& window, Context& cx);

  size_t page_ = 0;
  const FocusHandle focus_;
  /// The keys of a binding that isn't finished are shown.
  const Subscription pending_input_;
  UniformListScrollHandle million_;
  ListState paragraphs_{1000, ListAlignment::Top, 100};
  TextEntry name_;
  TextEntry password_;
  /// What happened last on the page.
  std::string news_ = "nothing yet";
  std::vector<int> order_ = {1, 2, 3, 4};
};

}  // namespace vantor::gallery
