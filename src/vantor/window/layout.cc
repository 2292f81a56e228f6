// Where elements stand: the window's side of the layout, which works in device pixels.
#include <cmath>

#include "base/fatal.h"
#include "vantor/window/window.h"

namespace vantor {
namespace {

/// To logical pixels. What came from there returns as it was: a text whose width
/// lost its last bit on the way would need another line.
float to_logical(float length, float scale_factor) {
  constexpr float steps = 256;
  return std::round(length / scale_factor * steps) / steps;
}

layout::Available converted(layout::Available available, auto convert) {
  if (available.kind == Available::Kind::Pixels) available.pixels = convert(available.pixels);
  return available;
}

/// Asks the content of leaves.
class ContentMeasurer final : public layout::Measurer {
 public:
  ContentMeasurer(Window& window, App& app) : window_(window), app_(app) {}

  layout::Size measure(void* content, const layout::MeasureRequest& request) override {
    float scale = window_.scale_factor();
    auto convert = [&](float length) { return to_logical(length, scale); };
    layout::MeasureRequest logical{
        .available = {.width = converted(request.available.width, convert),
                      .height = converted(request.available.height, convert)}};
    if (request.known_width) logical.known_width = convert(*request.known_width);
    Size size = static_cast<MeasuredContent*>(content)->measure(logical, window_, app_);
    return {size.width * scale, size.height * scale};
  }

 private:
  Window& window_;
  App& app_;
};

}  // namespace

LayoutId Window::add_layout_node(const Style& style, std::span<const LayoutId> children) {
  if (computing_layout_) base::fatal("a layout was requested while one is computed");
  return layout_.add(style.to_layout_style(rem_size_, scale_factor_), children);
}

LayoutId Window::request_layout(const Style& style, const ArenaList<AnyElement>& children,
                                App& app) {
  // The children ask their own children meanwhile, and leave the list as they found it.
  size_t first = child_layouts_.size();
  for (const AnyElement& child : children) {
    LayoutId id = child.request_layout(*this, app);
    child_layouts_.push_back(id);
  }
  LayoutId id = add_layout_node(style, std::span(child_layouts_).subspan(first));
  child_layouts_.resize(first);
  return id;
}

LayoutId Window::request_measured_layout(const Style& style, MeasuredContent& content) {
  if (computing_layout_) base::fatal("a layout was requested while one is computed");
  return layout_.add_leaf(style.to_layout_style(rem_size_, scale_factor_), &content);
}

void Window::compute_layout(LayoutId node, const AvailableSpace& space, App& app) {
  if (computing_layout_) base::fatal("a layout was computed inside of another");
  auto convert = [&](float length) { return length * scale_factor_; };
  ContentMeasurer measurer(*this, app);
  computing_layout_ = true;
  layout_.compute(node, {converted(space.width, convert), converted(space.height, convert)},
                  measurer);
  computing_layout_ = false;
}

Bounds Window::layout_bounds(LayoutId node) const {
  layout::Box box = layout_.box(node);
  float factor = 1 / scale_factor_;
  return {Point{box.x, box.y} * factor + element_offset_, Size{box.width, box.height} * factor};
}

}  // namespace vantor
