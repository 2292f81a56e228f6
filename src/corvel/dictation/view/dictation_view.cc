/*
 * Builds the dictation card for one frame: a title row with the keys that apply, and the text
 * below it. The phase picks the title, its colour and whether the text is cut. Dictated text goes
 * through end_of, which keeps the last bytes, replaces control characters and then fits the rest
 * to the width; a message skips these steps. The cut text is kept between frames and made anew
 * when the text or the width changes.
 */
#include "corvel/dictation/view/dictation_view.h"

#include <algorithm>
#include <array>

#include "base/control_chars.h"
#include "corvel/status_bar/fit_text.h"
#include "corvel/terminal_card/terminal_card.h"

namespace corvel {

using vantor::Div;
using vantor::div;

namespace {

// Used both to measure the text and to draw it; with two sizes the cut would miss the card's
// width.
constexpr float text_size = 14;
/// No card can show more bytes, so nobody has to measure them.
constexpr size_t longest = 2048;

struct Title {
  std::string_view text;
  // Has to stand before short_hint, which copies it when a phase gives no shorter one.
  std::string_view hint;
  /// The hint on a card with less room.
  std::string_view short_hint = hint;
};

Title title_of(DictationPhase phase) {
  constexpr std::string_view cancel = "Esc — отменить";
  switch (phase) {
    case DictationPhase::Connecting: return {"Подключение…", cancel};
    case DictationPhase::Listening:
      return {"Слушаю", "Enter — вставить без отправки · Esc — отменить",
              "Enter — вставить · Esc — отмена"};
    case DictationPhase::Finishing: return {"Завершаю…", cancel};
    case DictationPhase::Pasting: return {"Вставляю…", ""};
    case DictationPhase::ReturnedText: return {"Несколько строк", "Ctrl+Shift+C — копия · Esc"};
    case DictationPhase::Message: break;
  }
  return {"Диктовка", ""};
}

/// What of the text could be seen at all, in whole characters.
std::string_view last_bytes(std::string_view text) {
  if (text.size() <= longest) return text;
  // 3000 bytes start at 952. If that falls inside a UTF-8 character, its remaining continuation
  // bytes (10xxxxxx) are skipped, so slightly less than 2048 bytes may be left.
  size_t from = text.size() - longest;
  while (from < text.size() && (text[from] & 0xC0) == 0x80) ++from;
  return text.substr(from);
}

float width_of(std::string_view text, vantor::Window& window) {
  if (text.empty()) return 0;
  const vantor::TextRun run{.len = text.size()};
  return window.text_system.layout_line(text, text_size, {&run, 1})->width;
}

}  // namespace

std::string DictationView::end_of(std::string_view text, float width, vantor::Window& window) {
  text = last_bytes(text);
  // The text is shortened before this, so at most 2048 bytes are compared and kept, however long
  // the dictation gets.
  if (text != text_.text() || width != width_) {
    text_ = platform::Secret(text);
    width_ = width;
    end_ = platform::Secret(
        fit_text_to_width(base::sanitize_control_chars(text), width, CutMode::Tail,
                          [&](std::string_view part) { return width_of(part, window); }));
  }
  return end_.string();
}

vantor::AnyElement DictationView::render(const DictationCard& card, const CellMetrics& metrics,
                                         std::optional<int> caret_row, vantor::Window& window) {
  constexpr float sides = 26;
  const Material material = Material::of_window(window);
  const float width = terminal_card_width(metrics);
  const bool is_narrow = width < 390;
  const bool is_message = card.phase == DictationPhase::Message;
  const Title title = title_of(card.phase);
  // With 20 rows, a caret in row 9 sends the card to the bottom and one in row 10 to the top.
  // Without a caret it stays at the top.
  const bool is_caret_above = caret_row && *caret_row < metrics.rows / 2;

  Div& box = terminal_card(metrics, material, is_caret_above ? CardEdge::Bottom : CardEdge::Top);
  box.id("voice-live").text_size(is_narrow ? 12 : 13);
  // A left click on the card ends here, so that it does not also act on what lies below.
  box.occlude().on_mouse_down(vantor::MouseButton::Left,
                              [](const auto&, vantor::Window& window, vantor::App& app) {
                                window.prevent_default();
                                app.stop_propagation();
                              });
  box.child(div()
                .row()
                .align_items(vantor::AlignItems::Center)
                .justify_content(vantor::AlignContent::SpaceBetween)
                .gap(4)
                .child(div()
                           .flex_none()
                           .font_weight(vantor::FontWeight::semibold)
                           .text_color(is_message ? material.error() : material.accent())
                           .child(std::string(title.text)))
                .child(div()
                           .text_color(material.muted_text())
                           .child(std::string(is_narrow ? title.short_hint : title.hint))));
  // A message has to be readable to its end, so it is not cut.
  std::string text = is_message ? std::string(card.text) : end_of(card.text, width - sides, window);
  if (!text.empty())
    box.child(div().w(vantor::part(1)).text_size(text_size).line_height(19).child(std::move(text)));
  return box;
}

}  // namespace corvel
