// The rows of a screen as they are painted. They are kept from frame to frame; only those
// that changed are built again.
//
//   rows.apply_damage(*export_screen(terminal, content), content.rows.size());
//   rows.check_key(metrics, colors, text_system);
//   rows.built(3, content.rows[3], text_system);
#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <vector>

#include "corvel/screen/row_builder.h"
#include "headless/terminal/export_screen.h"

namespace corvel {

/// A row's text: each character once, however wide, and a space for every blank cell.
std::string row_text(const headless::ScreenRow& row);

class ScreenRows {
 public:
  /// The terminal has changed.
  void apply_damage(const headless::ExportResult& changes, std::size_t row_count);
  /// Font, size or colours may have changed: then no row is good any more.
  void check_key(const CellMetrics& metrics, const ScreenColors& colors,
                 vantor::WindowTextSystem& text_system);

  std::size_t size() const { return rows_.size(); }
  const RowLayout& layout() const { return builder_.layout; }
  /// Builds the row first if it has to.
  const PaintedRow& built(std::size_t index, const headless::ScreenRow& content,
                          vantor::WindowTextSystem& text_system);
  /// The same for cells that are no row of the screen. Valid until the next call.
  const PaintedRow& built_apart(const headless::ScreenRow& content,
                                vantor::WindowTextSystem& text_system);

 private:
  struct Row {
    PaintedRow painted;
    bool is_valid = false;
  };
  /// What rows are built with, besides their content.
  struct Key {
    std::optional<vantor::FontId> font_id;
    TerminalFace face;
    float font_size = 0;
    float scale = 0;
    float advance = 0;
    uint32_t cell_width = 0;
    double row_pitch = 0;
    ScreenColors colors;
    friend bool operator==(const Key&, const Key&) = default;
  };

  void forget_all();

  std::vector<Row> rows_;
  PaintedRow apart_;
  Key key_;
  RowBuilder builder_;
};

}  // namespace corvel
