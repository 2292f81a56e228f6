/*
 * Draws the card in a fake window and checks the scene, a text listing of what was drawn. Each
 * test changes the fields of one Card, which keeps its DictationView from frame to frame, so the
 * text stored in the view is tested as well.
 */
#include "corvel/dictation/view/dictation_view.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "vantor/elements/div.h"
#include "vantor/elements/fake/shown_view.h"

namespace corvel {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

struct Card {
  DictationPhase phase = DictationPhase::Listening;
  std::string text;
  std::optional<int> caret_row;
  DictationView view;

  vantor::AnyElement render(vantor::Window& window, vantor::EntityContext<Card>&) {
    const CellMetrics metrics = cell_metrics(window, 14, 12, 36, {});
    return vantor::div().size_full().relative().child(
        view.render({phase, text}, metrics, caret_row, window));
  }
};

struct ShownCard : vantor::ShownView<Card> {
  ShownCard() { system->resize({940, 600}); }
  template <class F>
  std::string seen_with(F change) {
    update([&](Card& card, auto& cx) {
      change(card);
      cx.notify();
    });
    return seen();
  }
  /// How far down the card's title stands.
  float place(std::optional<int> caret_row) {
    const std::string scene = seen_with([&](Card& card) { card.caret_row = caret_row; });
    vantor::Point place;
    // Goes back from the title to the nearest "text " before it and reads the two numbers that
    // follow as x and y. This needs the Listening phase, whose title it looks for.
    std::sscanf(scene.c_str() + scene.rfind("text ", scene.find("Слушаю")), "text %f,%f", &place.x,
                &place.y);
    return place.y;
  }
};

TEST(DictationView, KeepsClearOfTheCaret) {
  ShownCard shown;
  const int rows = shown.with_window([](vantor::Window& window, vantor::App&) {
    return cell_metrics(window, 14, 12, 36, {}).rows;
  });
  EXPECT_LT(shown.place(std::nullopt), 100);
  // rows / 2 is the first row of the lower half and one less is the last of the upper, so the card
  // changes its edge between the two.
  EXPECT_LT(shown.place(rows / 2), 100);
  EXPECT_GT(shown.place(rows / 2 - 1), 500);
}

TEST(DictationView, ShowsTheEndOfALongText) {
  ShownCard shown;
  std::string words;
  // 11 bytes each time, 1.1 million in all, of which only the last 2048 are fitted to the card.
  for (int i = 0; i < 100'000; ++i) words += "слово ";
  const std::string scene = shown.seen_with([&](Card& card) { card.text = words + "и\nконец"; });
  EXPECT_THAT(scene, HasSubstr("и конец"));
  EXPECT_THAT(scene, HasSubstr("…"));
  EXPECT_LT(scene.size(), 2000u);
  // The same view and width with another text: the stored end must give way.
  EXPECT_THAT(shown.seen_with([](Card& card) { card.text = "ещё"; }), Not(HasSubstr("конец")));
}

TEST(DictationView, AMessageIsShownWhole) {
  ShownCard shown;
  shown.system->resize({360, 220});
  const std::string scene = shown.seen_with([](Card& card) {
    card.phase = DictationPhase::Message;
    card.text = "Проверьте ключ Google и доступ к Gemini Live";
  });
  EXPECT_THAT(scene, HasSubstr("Проверьте"));
  EXPECT_THAT(scene, Not(HasSubstr("…")));
}

}  // namespace
}  // namespace corvel
