// Writes runs of characters into cells that all look the same. This is where plain output
// spends its time: a cell is written with one store, and short runs, which words are, without
// a branch for each of their cells.
#pragma once
#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <span>

#include "brindle_terminal/cell.h"
#include "brindle_terminal/char_width.h"

#if defined(__SSE2__)
#include <emmintrin.h>
#endif

namespace brindle_terminal {

/// Cells are written in blocks of so many where what lies behind them doesn't matter.
inline constexpr int cell_block = 8;

/// Writes `count` equal cells, a block at a time: up to seven behind them are overwritten.
inline void fill_blocks(Cell* out, int count, Cell cell) {
  // As a vector the compiler writes it with one store.
  using Bits [[gnu::vector_size(sizeof(Cell))]] = uint32_t;
  auto bits = std::bit_cast<Bits>(cell);
  for (int at = 0; at < count; at += cell_block)
    for (int i = 0; i < cell_block; ++i) std::memcpy(out + at + i, &bits, sizeof bits);
}

#if defined(__SSE2__)

namespace detail {

inline void store_cell(Cell* out, __m128i character, __m128i look) {
  _mm_storeu_si128(reinterpret_cast<__m128i*>(out), _mm_or_si128(character, look));
}

/// Four characters, each a quarter of `characters`.
inline void store_four(Cell* out, __m128i characters, __m128i look) {
  const __m128i zero = _mm_setzero_si128();
  __m128i low = _mm_unpacklo_epi32(characters, zero);
  __m128i high = _mm_unpackhi_epi32(characters, zero);
  store_cell(out, _mm_unpacklo_epi64(low, zero), look);
  store_cell(out + 1, _mm_unpackhi_epi64(low, zero), look);
  store_cell(out + 2, _mm_unpacklo_epi64(high, zero), look);
  store_cell(out + 3, _mm_unpackhi_epi64(high, zero), look);
}

}  // namespace detail

/// Writes ASCII into cells of one look, a block at a time: up to seven bytes behind the text
/// are read, and as many cells overwritten.
inline void fill_blocks(Cell* out, const char* text, int count, Cell look) {
  look.character = 0;
  const __m128i cell = _mm_loadu_si128(reinterpret_cast<const __m128i*>(&look));
  const __m128i zero = _mm_setzero_si128();
  for (int at = 0; at < count; at += cell_block) {
    __m128i bytes = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(text + at));
    __m128i characters = _mm_unpacklo_epi8(bytes, zero);
    detail::store_four(out + at, _mm_unpacklo_epi16(characters, zero), cell);
    detail::store_four(out + at + 4, _mm_unpackhi_epi16(characters, zero), cell);
  }
}

struct CellsBehind {
  __m128i cells[cell_block - 1];
};

inline CellsBehind load_behind(const Cell* cells) {
  CellsBehind behind;
  for (int i = 0; i < cell_block - 1; ++i)
    behind.cells[i] = _mm_loadu_si128(reinterpret_cast<const __m128i*>(cells + i));
  return behind;
}

inline void store_behind(Cell* cells, const CellsBehind& behind) {
  for (int i = 0; i < cell_block - 1; ++i)
    _mm_storeu_si128(reinterpret_cast<__m128i*>(cells + i), behind.cells[i]);
}

#else

using CellsBehind = std::array<Cell, cell_block - 1>;

inline CellsBehind load_behind(const Cell* cells) {
  CellsBehind behind;
  std::copy_n(cells, behind.size(), behind.begin());
  return behind;
}

inline void store_behind(Cell* cells, const CellsBehind& behind) {
  std::ranges::copy(behind, cells);
}

inline void fill_blocks(Cell* out, const char* text, int count, Cell look) {
  for (int at = 0; at < count; ++at) {
    look.character = static_cast<uint8_t>(text[at]);
    out[at] = look;
  }
}

#endif

/// The same, and puts back what the last block overwrote for nothing. This costs less than a
/// branch for each cell.
inline void fill_cells(Cell* out, int count, Cell cell) {
  CellsBehind behind = load_behind(out + count);
  fill_blocks(out, count, cell);
  store_behind(out + count, behind);
}

inline void fill_cells(Cell* out, const char* text, int count, Cell look) {
  CellsBehind behind = load_behind(out + count);
  fill_blocks(out, text, count, look);
  store_behind(out + count, behind);
}

/// The start of a text: so many characters, and the cells that they take.
struct MeasuredText {
  const char32_t* characters;
  int count;
  int columns;
};

/// As much of the text as fits into `room` columns, up to a character without a known width.
inline MeasuredText measure(std::span<const char32_t> text, int room) {
  size_t count = 0;
  int left = room;
  for (; count < text.size(); ++count) {
    int width = known_width(text[count]);
    if (width <= 0 || width > left) break;
    left -= width;
  }
  return {text.data(), static_cast<int>(count), room - left};
}

/// Writes a measured text. One cell behind it may be overwritten: every character is written
/// as a wide one, and the next goes over its second half where it has none.
inline void fill_blocks(Cell* out, const MeasuredText& text, Cell look) {
  Cell spacer = look;
  spacer.character = U' ';
  spacer.flags |= Flags::WideSpacer;
  const Flags flags[] = {look.flags, look.flags, look.flags | Flags::Wide};  // by width
  for (char32_t character : std::span(text.characters, text.count)) {
    int width = known_width(character);
    look.character = character;
    look.flags = flags[width];
    out[0] = look;
    out[1] = spacer;
    out += width;
  }
}

/// The same, and puts back what was overwritten for nothing.
inline void fill_cells(Cell* out, const MeasuredText& text, Cell look) {
  Cell behind = out[text.columns];
  fill_blocks(out, text, look);
  out[text.columns] = behind;
}

}  // namespace brindle_terminal
