/*
 * Builds the Tab order of the servers window. focus_order picks an order_of overload by the kind
 * of view, then appends the entries that several views share. Each overload lists its actions in
 * the order they are reached.
 */
#include "corvel/server_list/door_view.h"

#include "headless/records/appearance.h"

namespace corvel {

namespace {

using Order = std::vector<DoorAction>;
using enum DoorAction::Kind;

DoorAction mode(headless::Tone tone) {
  return {Mode, static_cast<size_t>(tone)};
}

Order order_of(const DoorView::List&, const ServerLists& lists) {
  const size_t row = lists.selected();
  // What Enter does comes first. For a saved SSH row 2 the order is Sessions, Manage, Profile,
  // Rename and Forget, all with index 2, then Add and Theme.
  Order order{default_action(lists)};
  if (lists.selected_row().is_ssh()) order.insert(order.end(), {{Manage, row}, {Profile, row}});
  if (lists.selected_row().is_saved()) order.insert(order.end(), {{Rename, row}, {Forget, row}});
  order.insert(order.end(), {{Add}, {Theme}});
  return order;
}
// Still reads the selected row through default_action, so the lists must have one here too.
Order order_of(const DoorView::Unavailable&, const ServerLists& lists) {
  return {{Retry}, default_action(lists), {Theme}};
}
Order order_of(const DoorView::AddServer&, const ServerLists&) {
  return {{Paste}, {File}, {Ssh}, {Back}};
}
Order order_of(const DoorView::PickingFile&, const ServerLists&) {
  return {{Back}};
}
Order order_of(const DoorView::Confirm&, const ServerLists&) {
  // Back comes before Connect, so the first stop is the one that changes nothing; ConfirmForget
  // does the same with Erase.
  return {{Back}, {Connect}};
}
Order order_of(const DoorView::ConfirmForget&, const ServerLists&) {
  return {{Back}, {Erase}};
}
Order order_of(const DoorView::Rename&, const ServerLists&) {
  return {{Field}, {ClearName}, {SaveName}, {Back}};
}
Order order_of(const DoorView::Theme&, const ServerLists&) {
  using headless::Tone;
  return {mode(Tone::White), mode(Tone::Black), mode(Tone::System), {Back}};
}
Order order_of(const DoorView::Page&, const ServerLists&) {
  return {{Back}};
}
Order order_of(const DoorView::Settings&, const ServerLists&) {
  return {{Back}};
}

}  // namespace

DoorAction default_action(const ServerLists& lists) {
  return {lists.selected_row().is_ssh() ? Sessions : Row, lists.selected()};
}

// A new kind of view needs its own order_of, or the visit won't compile.
Order focus_order(const DoorView& view, const ServerLists& lists, bool draws_title) {
  Order order = std::visit([&](const auto& what) { return order_of(what, lists); }, view.what);
  bool has_list = view.is<DoorView::List>() || view.is<DoorView::Unavailable>();
  if (has_list || view.is<DoorView::Theme>()) order.push_back({Headless});
  // The title panel is a stop only where it is drawn, and always the last one.
  if (has_list && draws_title) order.push_back({Shelf});
  return order;
}

}  // namespace corvel
