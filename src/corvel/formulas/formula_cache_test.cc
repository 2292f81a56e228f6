/*
 * Checks what the cache finds again, what it hands out to be typeset and what it forgets. Keys are
 * made from numbers, and of a picture only its size matters, since the cache counts pixels. The
 * pointers that a test keeps decide the outcome: a formula without a holder outside the cache may
 * go.
 */
#include "corvel/formulas/formula_cache.h"

#include <gtest/gtest.h>

namespace corvel {
namespace {

FormulaKey key(int number) {
  return {.source = std::to_string(number), .font_px = 14};
}

FormulaImage image(uint32_t width, uint32_t height) {
  return {.picture = vantor::RenderImage::create({}), .width = width, .height = height};
}

/// Asks for it and has it typeset.
std::shared_ptr<const Formula> make(FormulaCache& cache, int number, FormulaImage picture) {
  // Held while the queue is emptied, or it would be forgotten there instead of finished.
  std::shared_ptr<const Formula> formula = cache.get(key(number));
  for (const auto& waiting : cache.take_waiting()) cache.finish(*waiting, picture);
  return formula;
}

TEST(FormulaCache, KnowsAFormulaByAllThatItsPictureDependsOn) {
  FormulaCache cache;
  const FormulaKey x{.source = "x", .font_px = 14, .ink = 1};
  auto formula = cache.get(x);
  EXPECT_EQ(cache.get(x), formula);
  for (FormulaKey other : {FormulaKey{"y", 14, 1}, FormulaKey{"x", 15, 1}, FormulaKey{"x", 14, 2},
                           FormulaKey{"x", 14, 1, true}})
    EXPECT_NE(cache.get(other), formula);
}

TEST(FormulaCache, HandsOutWhatIsStillWanted) {
  FormulaCache cache;
  auto first = cache.get(key(1));
  (void)cache.get(key(2));
  auto third = cache.get(key(3));
  EXPECT_EQ(cache.take_waiting(), (std::vector{first, third}));
  EXPECT_FALSE(cache.has_waiting());
  EXPECT_EQ(cache.size(), 2u) << "nobody will ever see the other one";

  cache.finish(*first, image(10, 10));
  EXPECT_TRUE(first->image);
  cache.finish(*third, {});
  (void)cache.get(key(3));
  EXPECT_FALSE(cache.has_waiting()) << "what is no formula isn't tried again";
}

TEST(FormulaCache, ForgetsTheOldestThatNobodyShows) {
  FormulaCache cache;
  auto shown = make(cache, 0, image(10, 10));
  std::weak_ptr<const vantor::RenderImage> second = make(cache, 1, image(10, 10))->image->picture;
  // Together with numbers 0 and 1 that makes 256, just the limit, so nothing has to go yet.
  for (int i = 2; i < 256; ++i) make(cache, i, image(10, 10));
  EXPECT_FALSE(second.expired());
  const size_t bytes = cache.bytes();
  for (int i = 256; i < 5000; ++i) make(cache, i, image(10, 10));
  EXPECT_EQ(cache.size(), 256u);
  // Only the sources have grown: 658 digits in all before, 1021 now.
  EXPECT_NEAR(static_cast<double>(cache.bytes()), static_cast<double>(bytes), 1000);
  EXPECT_TRUE(second.expired());
  EXPECT_EQ(cache.get(key(0)), shown);

  // 4200 times 1000 pixels are more than the 4194304 bytes allowed, so all go but the two that are
  // held.
  make(cache, 5000, image(4200, 1000));
  EXPECT_LT(cache.size(), 256u) << "large pictures take the place of many";
}

TEST(FormulaCache, KeepsAllThatIsShownHoweverMuch) {
  FormulaCache cache;
  std::vector<std::shared_ptr<const Formula>> shown;
  for (int i = 0; i < 300; ++i) shown.push_back(cache.get(key(i)));
  // The 300 numbers have 790 digits, far below the 8192 bytes of one turn, so a single call hands
  // out all.
  for (const auto& waiting : cache.take_waiting()) cache.finish(*waiting, image(10, 10));
  for (int i = 0; i < 300; ++i) EXPECT_EQ(cache.get(key(i)), shown[static_cast<size_t>(i)]);
  EXPECT_FALSE(cache.has_waiting());
  shown.clear();
  (void)cache.get(key(300));
  EXPECT_EQ(cache.size(), 256u);
}

}  // namespace
}  // namespace corvel
