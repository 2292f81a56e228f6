// Which parts of a row are drawn in another way than plain text: code in its colours, and above
// that what is selected, found or was asked for.
#pragma once
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "corvel/controls/material.h"
#include "corvel/reader/reader.h"
#include "vantor/elements/text.h"

namespace corvel {

/// What a frame shows of a reader.
struct ReaderFrame {
  std::shared_ptr<const Document> document;
  std::optional<Range> selection;
  std::shared_ptr<const Matches> matches;
  std::optional<size_t> current_match;
  std::optional<Reader::Target> target;
  Material material;
  float font_size = 14;

  explicit ReaderFrame(const Reader& reader, const Material& material, float font_size);
};

struct RowMark {
  /// Bytes from the start of the row, in their order.
  size_t start = 0;
  size_t end = 0;
  vantor::HighlightStyle style;
};

/// The character that was asked for may stand behind the last one: `text` then ends with a space.
std::vector<RowMark> row_marks(const ReaderFrame& frame, size_t index, const Row& row,
                               std::string_view text, const RowForm& form = {});

}  // namespace corvel
