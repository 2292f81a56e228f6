// A frame's layout from scratch: a window of 1,500 nodes like the client's, every
// node added and every text measured anew. It must not allocate.
//
//   vantor_layout_bench
#include <benchmark/benchmark.h>

#include <cmath>

#include "testing/allocations.h"
#include "vantor/layout/tree.h"

namespace vantor::layout {
namespace {

/// Text that wraps at its width; `content` is the length of its one line.
class TextMeasurer : public Measurer {
 public:
  Size measure(void* content, const MeasureRequest& request) override {
    ++questions;
    const float line = *static_cast<float*>(content);
    const Available room = request.available.width;
    const float width =
        request.known_width.value_or(room.kind == Available::Kind::Pixels ? room.pixels : line);
    if (width >= line) return {line, 20};
    return {width, 20 * std::ceil(line / std::max(width, 1.f))};
  }

  int questions = 0;
};

/// Builds the window from its leaves up. Finished nodes wait in a list until
/// their parent takes them.
class Window {
 public:
  NodeId build(LayoutTree& tree) {
    tree_ = &tree;
    nodes = texts = 0;
    waiting_.clear();
    bar();
    const size_t body = waiting_.size();
    sidebar();
    page();
    wrap(body, fill(flex(FlexDirection::Row)));
    bar();
    Style root = flex(FlexDirection::Column);
    root.width = root.height = Length::fraction(1);
    wrap(0, root);
    return waiting_.front();
  }

  int nodes = 0, texts = 0;

 private:
  static Style flex(FlexDirection direction) {
    Style style;
    style.display = Display::Flex;
    style.flex_direction = direction;
    return style;
  }

  /// Takes the room that is left, whatever is inside.
  static Style fill(Style style) {
    style.flex_grow = 1;
    style.flex_basis = style.min_width = style.min_height = Length::pixels(0);
    return style;
  }

  static Style framed(float padding) {
    Style style;
    style.padding = Lengths::all(Length::pixels(padding));
    style.border = {1, 1, 1, 1};
    return style;
  }

  void wrap(size_t first, const Style& style) {
    const NodeId node = tree_->add(style, std::span(waiting_).subspan(first));
    waiting_.resize(first);
    waiting_.push_back(node);
    ++nodes;
  }

  void text() {
    static float lengths[] = {40, 60, 90, 130, 200, 420, 700};
    waiting_.push_back(tree_->add_leaf({}, &lengths[texts++ % std::size(lengths)]));
    ++nodes;
  }

  /// An icon, a text that takes the room, and a label in a frame.
  void line() {
    const size_t first = waiting_.size();
    Style icon;
    icon.width = icon.height = Length::pixels(16);
    icon.flex_shrink = 0;
    wrap(waiting_.size(), icon);
    text();
    wrap(first + 1, fill({}));
    text();
    Style label = framed(2);
    label.flex_shrink = 0;
    wrap(first + 2, label);
    Style style = flex(FlexDirection::Row);
    style.align_items = AlignItems::Center;
    style.column_gap = Length::pixels(6);
    style.padding = Lengths::all(Length::pixels(4));
    wrap(first, style);
  }

  void bar() {
    const size_t first = waiting_.size();
    for (int i = 0; i < 3; ++i) line();
    Style style = flex(FlexDirection::Row);
    style.height = Length::pixels(32);
    style.flex_shrink = 0;
    style.justify_content = AlignContent::SpaceBetween;
    wrap(first, style);
  }

  void sidebar() {
    const size_t first = waiting_.size();
    for (int i = 0; i < 118; ++i) line();
    Style style = flex(FlexDirection::Column);
    style.width = Length::pixels(260);
    style.flex_shrink = 0;
    wrap(first, style);
  }

  /// 120 lines of text, and cards in three columns.
  void page() {
    const size_t first = waiting_.size();
    for (int i = 0; i < 120; ++i) text();
    for (int i = 0; i < 70; ++i) {
      const size_t card = waiting_.size();
      line();
      text();
      text();
      wrap(card, framed(8));
    }
    Style cards;
    cards.display = Display::Grid;
    cards.grid_columns = 3;
    cards.row_gap = cards.column_gap = Length::pixels(12);
    wrap(first + 120, cards);
    wrap(first, fill({}));
  }

  LayoutTree* tree_ = nullptr;
  std::vector<NodeId> waiting_;
};

void frame(benchmark::State& state) {
  LayoutTree tree;
  Window window;
  TextMeasurer measurer;
  const auto draw = [&] {
    tree.clear();
    const NodeId root = window.build(tree);
    tree.compute(root, {Available::exactly(1440), Available::exactly(900)}, measurer);
    benchmark::DoNotOptimize(tree.box(root));
  };
  draw();
  measurer.questions = 0;
  size_t before = testing::allocations();
  for (auto _ : state) draw();
  const auto frames = static_cast<double>(state.iterations());
  state.counters["nodes"] = window.nodes;
  state.counters["texts"] = window.texts;
  state.counters["measured"] = measurer.questions / frames;
  state.counters["allocations"] = static_cast<double>(testing::allocations() - before) / frames;
}
BENCHMARK(frame)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace vantor::layout
