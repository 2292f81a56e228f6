/*
 * Describes an entity handle by its id number for debugging, and stops the process with a message
 * naming the refused operation and type.
 */
#include "vantor/app/entity.h"

#include "base/fatal.h"
#include "vantor/values/debug_text.h"

namespace vantor {

std::string debug_text(const AnyEntity& entity) {
  return DebugText("AnyEntity")
      .field("entity_id", std::to_string(entity.entity_id().number()))
      .finish();
}

void detail::entity_in_use(const char* operation, TypeId type) {
  base::fatal("cannot {} {} while it is already being updated", operation, type->name);
}

}  // namespace vantor
