// One pane in the list.
#pragma once
#include "corvel/controls/material.h"
#include "corvel/jump/jump_model.h"
#include "vantor/elements/div.h"

namespace corvel {

inline constexpr float jump_row_height = 44;

/// Names the row of this pane, whatever else changes.
vantor::ElementId row_id(const JumpEntry& entry);
/// `is_narrow` has no room for long labels.
vantor::Div& jump_row(const JumpModel& model, size_t index, bool is_paused, bool is_narrow,
                      const Material& material);

}  // namespace corvel
