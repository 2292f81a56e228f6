// Leaves: boxes whose content only the measurer knows. Measuring text is dear, so
// an answer serves every question that it settles.
#include <algorithm>
#include <cmath>

#include "vantor/layout/engine.h"
#include "vantor/layout/resolved_box.h"

namespace vantor::layout {
namespace {

using Kind = Available::Kind;

/// Whether content that took `size` of the room `then` takes as much of `now`.
bool holds(Available then, float size, Available now) {
  if (then == now) return true;
  const bool left_room =
      then.kind == Kind::MaxContent || (then.kind == Kind::Pixels && size < then.pixels);
  const bool fits = now.kind == Kind::MaxContent ||
                    (now.kind == Kind::Pixels && size <= now.pixels + rounding_error);
  return left_room && fits;
}

bool holds(const LeafAnswer& answer, const MeasureRequest& now) {
  const MeasureRequest& then = answer.request;
  if (!holds(then.available.height, answer.size.height, now.available.height)) return false;
  if (now.known_width) {
    const float width = *now.known_width;
    if (then.known_width) return *then.known_width == width;
    return std::abs(answer.size.width - width) < rounding_error ||
           holds(then.available.width, answer.size.width, Available::exactly(width));
  }
  // Some content fills a width in pixels, however little it needs.
  const bool may_fill =
      then.available.width.kind == Kind::MaxContent && now.available.width.kind != Kind::MaxContent;
  return !then.known_width && !may_fill &&
         holds(then.available.width, answer.size.width, now.available.width);
}

Size ask(Engine& engine, Node& leaf, const MeasureRequest& request) {
  const Size size = engine.measurer.measure(leaf.content, request);
  auto& answers = leaf.leaf_answers;
  std::ranges::move_backward(answers.begin(), answers.end() - 1, answers.end());
  answers[0] = {request, {size.width > 0 ? size.width : 0, size.height > 0 ? size.height : 0}};
  leaf.answer_count = std::min<uint8_t>(leaf.answer_count + 1, answers.size());
  return answers[0].size;
}

Size measure(Engine& engine, Node& leaf, const MeasureRequest& request) {
  for (size_t i = 0; i < leaf.answer_count; ++i) {
    if (holds(leaf.leaf_answers[i], request)) return leaf.leaf_answers[i].size;
  }
  return ask(engine, leaf, request);
}

MeasureRequest request_for(const Given& given, const Edges& rim) {
  const float width = inside(given.width, rim.across());
  const float height = inside(known_or(given.height, given.most_height), rim.down());
  return {.known_width = width,
          .available = {Available::exactly(width),
                        known(height) ? Available::exactly(height) : Available::max_content()}};
}

}  // namespace

float leaf_content_width(Engine& engine, Node& leaf, Available room) {
  return measure(engine, leaf, {.known_width = {}, .available = {room, {}}}).width;
}

Outcome lay_out_leaf(Engine& engine, Node& leaf, const Given& given) {
  const Edges rim = rim_of(leaf.style, given.room_width);
  return {.height = measure(engine, leaf, request_for(given, rim)).height + rim.down()};
}

void settle_leaf(Engine& engine, Node& leaf) {
  const MeasureRequest request = request_for(leaf.given, rim_of(leaf.style, leaf.given.room_width));
  if (leaf.answer_count > 0) {
    // Who measures may keep what it found for painting, but only widths matter to it.
    LeafAnswer latest = leaf.leaf_answers[0];
    latest.request.available.height = request.available.height;
    if (holds(latest, request)) return;
  }
  ask(engine, leaf, request);
}

}  // namespace vantor::layout
