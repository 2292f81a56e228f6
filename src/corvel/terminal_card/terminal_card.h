// A card over the terminal, which tells of something that is under way there:
//
//   terminal_card(metrics, material).child("Копирование…")
#pragma once
#include <cstdint>

#include "corvel/controls/material.h"
#include "corvel/screen/cell_metrics.h"
#include "vantor/elements/div.h"

namespace corvel {

/// The edge of the terminal at which it lies.
enum class CardEdge : uint8_t { Top, Bottom };

/// How wide a card is with its border, in logical pixels.
float terminal_card_width(const CellMetrics& metrics);

/// A column, which finds its place in the window as a whole.
vantor::Div& terminal_card(const CellMetrics& metrics, const Material& material,
                           CardEdge edge = CardEdge::Top);

}  // namespace corvel
