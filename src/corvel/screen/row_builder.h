// Turns the cells of a row into what is painted for them: glyphs, backgrounds and lines,
// each at its place and in its colour. ScreenRows keeps the results.
#pragma once
#include <cstdint>
#include <vector>

#include "corvel/screen/cell_metrics.h"
#include "corvel/screen/cell_shapes.h"
#include "corvel/screen/glyph_stamps.h"
#include "corvel/screen/screen_colors.h"
#include "corvel/screen/terminal_glyphs.h"
#include "headless/terminal/screen_content.h"

namespace corvel {

/// One row, ready to be painted. Places are device pixels from its upper left corner.
struct PaintedRow {
  /// Backgrounds, and lines under or through the text.
  struct Box {
    uint32_t left = 0;
    uint32_t right = 0;
    int top = 0;
    /// 0 for the whole row, which may be a pixel higher than its neighbour.
    int height = 0;
    vantor::Hsla color;
  };
  struct Glyph {
    vantor::GlyphId id;
    float x = 0;
    /// From the base line.
    float y = 0;
  };
  /// Glyphs that look the same.
  struct GlyphRun {
    GlyphStamps::Look look;
    /// In the list of glyphs, behind the last one.
    uint32_t end = 0;
  };
  struct Shape {
    char32_t character = 0;
    uint32_t left = 0;
    vantor::Hsla color;
  };

  std::vector<Box> boxes;
  std::vector<GlyphRun> runs;
  std::vector<Glyph> glyphs;
  std::vector<Shape> shapes;

  /// Keeps the memory.
  void clear();
};

/// How rows are laid out, all of them alike.
struct RowLayout {
  uint32_t cell_width = 1;
  float scale = 1;
  float font_size = 14;
  // Device pixels from the top of a row.
  int base_line = 0;
  int underline = 0;
  int second_underline = 0;
  int strikethrough = 0;
  /// How thick a line is.
  int line = 1;
  /// Signs that stand side by side may be drawn as one.
  bool has_ligatures = false;

  RowLayout() = default;
  RowLayout(const CellMetrics& metrics, const vantor::FontMetrics& font);

  CellShapeSize shape_size(uint32_t row_height) const {
    return {static_cast<int>(cell_width), static_cast<int>(row_height), line, underline};
  }
};

/// Whether two cells differ in nothing but their characters.
inline bool looks_like(const headless::ScreenCell& a, const headless::ScreenCell& b) {
  using brindle_terminal::Flags;
  return (a.flags & Flags::Look) == (b.flags & Flags::Look) && a.foreground == b.foreground &&
         a.background == b.background && a.underline == b.underline &&
         a.underline_color == b.underline_color;
}

class RowBuilder {
 public:
  RowLayout layout;
  ScreenColors colors;
  TerminalGlyphs glyphs;

  void build(const headless::ScreenRow& content, vantor::WindowTextSystem& text_system,
             PaintedRow& row);

 private:
  /// What neighbouring cells have in common.
  struct Look {
    vantor::Hsla text;
    vantor::Hsla underline;
    unsigned style = PlainText;
    bool is_hidden = false;
  };

  void start_look(const headless::ScreenCell& cell);
  void end_look(const headless::ScreenCell& cell, int first, int end);
  void add_text(const headless::ScreenCell& cell, int column);
  void end_word(int column, bool has_room);
  void show(std::span<const TerminalGlyphs::Glyph> word, std::span<const int> columns,
            bool has_room);
  void add_glyph(const TerminalGlyphs::Glyph& glyph, float x, float size);

  const headless::ScreenRow* content_ = nullptr;
  vantor::WindowTextSystem* text_system_ = nullptr;
  PaintedRow* row_ = nullptr;
  Look look_;
  // Text that is shaped as a whole, and the column of each character.
  std::u32string word_;
  std::vector<int> columns_;
};

}  // namespace corvel
