#include "corvel/jump/typed_name.h"

#include "base/trim.h"
#include "base/unicode/letter_case.h"

namespace corvel {

TypedName::TypedName(std::string_view typed) : name_(base::to_lower(base::trim(typed))) {}

bool TypedName::is(std::string_view name) const {
  name = base::trim(name);
  // No letter is more than three times as long in upper case, and titles can have any length.
  return name.size() <= 3 * name_.size() && base::to_lower(name) == name_;
}

Meant TypedName::look_at(const ProjectedRow& pane, bool is_near, const PaneSpace& shown) const {
  if (name_.empty() || (!is(pane.title) && !is(pane.tab_label))) return Meant::Found;
  if (!is_near || pane.instance_uuid != shown.instance_uuid) return Meant::Elsewhere;
  return pane.space_id == shown.space_id ? Meant::InShownSpace : Meant::OnShownServer;
}

}  // namespace corvel
