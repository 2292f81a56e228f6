// Cutting a text to a width, with "…" where something is missing.
#pragma once
#include <functional>
#include <span>
#include <string>
#include <string_view>

#include "corvel/status_bar/status_chip.h"
#include "corvel/status_bar/status_path.h"

namespace corvel {

/// The width of a line in the status bar's font.
using MeasureText = std::function<float(std::string_view text)>;

/// Which part is kept.
enum class CutMode { Head, Tail, BothEnds };

/// Whole characters; "…" alone where not even one fits.
std::string fit_text_to_width(std::string_view text, float width, CutMode mode,
                              const MeasureText& measure);

/// The path in one chip. With budgets, one for each segment, texts are cut to them; the name that
/// the user gave to the connection keeps both ends.
StatusChip status_caption_with_fitted_name(const StatusPath& path, std::span<const float> budgets,
                                           const MeasureText& measure);

}  // namespace corvel
