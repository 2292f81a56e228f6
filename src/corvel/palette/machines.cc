/*
 * Remembers which machine is selected, keeps a caption for it, and tells whether a target's
 * sessions belong to it. Both a new catalog and a new selection go through name_selected(), which
 * rewrites the caption if the id can be resolved.
 */
#include "corvel/palette/machines.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/ascii.h"
#include "headless/mux/terminal_target.h"

namespace corvel {

using headless::TerminalTarget;

void Machines::set_catalog(std::shared_ptr<const Catalog> catalog) {
  catalog_ = std::move(catalog);
  name_selected();
}

const Machines::Place* Machines::find(std::string_view id) const {
  const Place* found = nullptr;
  if (!catalog_) return found;
  for (const Place& place : catalog_->places) {
    if (place.route.id != id) continue;
    if (found) return nullptr;
    found = &place;
  }
  return found;
}

void Machines::select(std::string id) {
  if (id == selected_) return;
  selected_ = std::move(id);
  // The bare id stands in until a catalog names the machine; without this the caption of the
  // previous one would stay.
  caption_ = selected_;
  name_selected();
}

void Machines::name_selected() {
  if (selected_ == own) {
    caption_ = "Headless · локально";
  } else if (const Place* place = find(selected_)) {
    caption_ = fmt::format("{} · {}", place->name, selected_);
  }
}

bool Machines::leads_to(const std::string& target_key) const {
  std::optional<TerminalTarget> target = headless::parse_target_key(target_key);
  const auto* far = target ? std::get_if<TerminalTarget::Far>(&target->place) : nullptr;
  if (!far) return false;
  const bool is_direct = std::holds_alternative<std::monostate>(far->via);
  // The server itself takes every direct target, whatever its route. Another machine is matched by
  // its route here, or by its SSH host below.
  if (selected_ == own || (is_direct && far->route == selected_)) return is_direct;
  bool is_plain = std::ranges::all_of(selected_, [](unsigned char c) {
    return base::is_ascii_letter_or_digit(c) || c == '_' || c == '-';
  });
  const auto* machine = std::get_if<TerminalTarget::Ssh>(&far->via);
  return is_plain && machine && machine->host == selected_;
}

}  // namespace corvel
