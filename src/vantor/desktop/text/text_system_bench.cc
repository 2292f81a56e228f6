// How long text takes that nobody has seen yet.
#include <benchmark/benchmark.h>

#include "base/utf8.h"
#include "platform/text/embedded/embedded_fonts.h"
#include "vantor/desktop/text/direct_write_text_system.h"
#include "vantor/text/window_text_system.h"

namespace vantor {
namespace {

const Font hack{.family = "Corvel Embedded Mono H"};
const Font fira{.family = "Corvel Embedded Mono F"};

std::shared_ptr<DirectWriteTextSystem> new_text_system() {
  auto text_system = std::make_shared<DirectWriteTextSystem>();
  std::vector<FontData> fonts;
  for (std::span<const uint8_t> font : platform::text::embedded_fonts()) fonts.emplace_back(font);
  // Without the embedded fonts the benchmarks would measure some other font, so they stop instead.
  if (!text_system->add_fonts(std::move(fonts))) std::abort();
  return text_system;
}

/// Shapes a line and draws each of its glyphs, as a window does when all are new to it.
size_t draw(DirectWriteTextSystem& text_system, std::string_view text, FontId font) {
  FontRun run{text.size(), font};
  LineLayout line = text_system.layout_line(text, 13, {&run, 1});
  size_t pixels = 0;
  for (const ShapedRun& run : line.runs) {
    for (const ShapedGlyph& glyph : run.glyphs) {
      RenderGlyphParams params{.font_id = run.font_id,
                               .glyph_id = glyph.id,
                               .font_size = 13,
                               .is_emoji = glyph.is_emoji};
      DeviceBounds bounds = text_system.glyph_raster_bounds(params).value();
      // Empty bounds, as for a space, are skipped because drawing them is an error. The sum is in
      // bytes, so a pixel of an emoji counts four times.
      if (!bounds.is_empty())
        pixels += text_system.rasterize_glyph(params, bounds).value().bytes.size();
    }
  }
  return pixels;
}

/// From a new text system to the first line on screen.
void first_text(benchmark::State& state) {
  bool in_embedded_font = state.range(0);
  for (auto _ : state) {
    // Making the system and adding its fonts is part of what is timed. Taking it down is not,
    // which is why it is reset by hand during the pause.
    auto text_system = new_text_system();
    FontId font = text_system->font_id(in_embedded_font ? hack : Font()).value();
    draw(*text_system, "user@host:~/src$ ls -la", font);
    state.PauseTiming();
    text_system.reset();
    state.ResumeTiming();
  }
}
BENCHMARK(first_text)->ArgName("embedded")->Arg(1)->Arg(0)->Unit(benchmark::kMillisecond);

/// 50 lines of 100 ideographs, each a new one.
void fresh_screen(benchmark::State& state) {
  std::vector<std::string> lines(50);
  // 5000 characters in a row, from U+4E00 to U+6187, so no glyph drawn for one of them can serve
  // another.
  char32_t character = 0x4E00;
  for (std::string& line : lines) {
    for (int i = 0; i < 100; ++i) base::append_char(line, character++);
  }
  for (auto _ : state) {
    state.PauseTiming();
    auto text_system = new_text_system();
    FontId font = text_system->font_id(hack).value();
    // Draws one ideograph untimed, so that the first search for a font that has them is not
    // measured. It is U+6F22, which lies outside the range of the lines.
    draw(*text_system, "漢", font);
    state.ResumeTiming();
    for (const std::string& line : lines) draw(*text_system, line, font);
  }
}
BENCHMARK(fresh_screen)->Unit(benchmark::kMillisecond);

/// A terminal row that has changed.
void changed_row(benchmark::State& state, const Font& font, std::string_view text) {
  // One system serves all rounds, so after the first one its fonts are known and the time is that
  // of laying out the row. Nothing is drawn.
  auto text_system = new_text_system();
  FontRun run{text.size(), text_system->font_id(font).value()};
  for (auto _ : state) benchmark::DoNotOptimize(text_system->layout_line(text, 13, {&run, 1}));
  // The rate is in bytes, and a Cyrillic letter has two of them, so rates of the Russian row and
  // the listing do not compare letter by letter.
  state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(text.size()));
}
constexpr std::string_view listing =
    "drwxr-xr-x 10 root root  4096 Dec 31 15:35 main     -rw-r--r--  1 root root   616 Dec 31 "
    "15:21 test  ";
// Full of pairs such as `!=`, `->` and `=>`, which a font with ligatures joins, so shaping has
// more to do than for the listing.
constexpr std::string_view code =
    "if (a != b && c->next >= 0) { return std::move(result); }  // => ready     for (auto& x : y) "
    "++x;     ";
constexpr std::string_view russian = "Файлы сервера скопированы ── 12 из 40 ──│ дальше │ отмена │";
BENCHMARK_CAPTURE(changed_row, hack_listing, hack, listing);
BENCHMARK_CAPTURE(changed_row, hack_russian, hack, russian);
BENCHMARK_CAPTURE(changed_row, fira_listing, fira, listing);
BENCHMARK_CAPTURE(changed_row, fira_code, fira, code);
BENCHMARK_CAPTURE(changed_row, fira_russian, fira, russian);
BENCHMARK_CAPTURE(changed_row, interface_font, Font(), listing);

}  // namespace
}  // namespace vantor
