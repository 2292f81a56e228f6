/*
 * Pins down the edge cases of the small value types: geometry, colors, keystrokes, clipboard
 * items, caption buttons, shared text and debug output. Most tests compare a result with a value
 * worked out by hand, and the keystroke and color tests run through tables of cases. The shared
 * text test also hands a copy to another thread, which must end before the remaining copy is
 * checked.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <thread>

#include "vantor/values/caption_buttons.h"
#include "vantor/values/clipboard_item.h"
#include "vantor/values/color.h"
#include "vantor/values/debug_text.h"
#include "vantor/values/geometry.h"
#include "vantor/values/keystroke.h"
#include "vantor/values/shared_text.h"

namespace vantor {
namespace {

TEST(Geometry, AnEmptyRectangleAddsNothingToAUnion) {
  Bounds box{{10, 20}, {30, 40}};
  Bounds far_line{{-500, -500}, {0, 900}};
  // The line is 900 high but has no width, so it counts as empty and its far-off origin must not
  // stretch the result.
  EXPECT_EQ(bounds_union(far_line, box), box);
  EXPECT_EQ(bounds_union(box, far_line), box);
  // The corners run from (0, 20) to (40, 100), hence the size of 40 by 80.
  EXPECT_EQ(bounds_union(box, {{0, 50}, {5, 50}}), (Bounds{{0, 20}, {40, 80}}));
}

TEST(Geometry, RectanglesApartIntersectInANegativeSize) {
  Bounds common = Bounds{{0, 0}, {10, 10}}.intersect({{30, 2}, {5, 5}});
  // The larger origin is (30, 2) and the smaller far corner (10, 7); their difference gives the
  // width of -20.
  EXPECT_EQ(common, (Bounds{{30, 2}, {-20, 5}}));
  EXPECT_TRUE(common.is_empty());
}

TEST(Geometry, FloatsAreOrderedTotally) {
  const float nan = std::numeric_limits<float>::quiet_NaN();
  const float inf = std::numeric_limits<float>::infinity();
  // Unlike with `<`, each NaN has a place by its sign, at the outer ends, and -0 comes before +0.
  const float rising[] = {-nan, -inf, -1.5f, -0.0f, 0.0f, 1.5f, inf, nan};
  for (size_t i = 1; i < std::size(rising); ++i) {
    EXPECT_TRUE(total_less(rising[i - 1], rising[i])) << i;
    EXPECT_FALSE(total_less(rising[i], rising[i - 1])) << i;
  }
}

TEST(Geometry, ATurnedRectangleIsHeldByItsBox) {
  Bounds box{{0, 0}, {4, 2}};
  TransformationMatrix quarter_turn{{{0, -1}, {1, 0}}, {10, 0}};
  // A point (x, y) goes to (10 - y, x), so x runs from 8 to 10 and y from 0 to 4.
  EXPECT_EQ(quarter_turn.transformed_bounding_box(box), (Bounds{{8, 0}, {2, 4}}));
  EXPECT_EQ(TransformationMatrix{}.transformed_bounding_box(box), box);
}

TEST(Color, ConvertsBetweenRgbAndHsl) {
  struct Case {
    Rgba rgba;
    Hsla hsla;
  };
  const Case cases[] = {
      {{1, 0, 0, 1}, {0, 1, 0.5f, 1}},
      {{0, 1, 0, 1}, {1 / 3.0f, 1, 0.5f, 1}},
      {{0, 0, 1, 1}, {2 / 3.0f, 1, 0.5f, 1}},
      {{1, 0, 1, 1}, {5 / 6.0f, 1, 0.5f, 1}},
      {{0.5f, 0.5f, 0.5f, 0.2f}, {0, 0, 0.5f, 0.2f}},
      {{1, 1, 1, 1}, {0, 0, 1, 1}},
      {{0, 0, 0, 0}, {0, 0, 0, 0}},
  };
  for (const Case& c : cases) {
    Hsla hsla = c.rgba.to_hsla();
    EXPECT_FLOAT_EQ(hsla.hue, c.hsla.hue);
    EXPECT_FLOAT_EQ(hsla.saturation, c.hsla.saturation);
    EXPECT_FLOAT_EQ(hsla.lightness, c.hsla.lightness);
    EXPECT_FLOAT_EQ(hsla.alpha, c.hsla.alpha);
    Rgba back = hsla.to_rgba();
    EXPECT_NEAR(back.red, c.rgba.red, 1e-6);
    EXPECT_NEAR(back.green, c.rgba.green, 1e-6);
    EXPECT_NEAR(back.blue, c.rgba.blue, 1e-6);
  }
  // Hue is a fraction of the full circle, so 1 is red again, just like 0.
  EXPECT_EQ((Hsla{1, 1, 0.5f, 1}).to_rgba(), (Hsla{0, 1, 0.5f, 1}).to_rgba());
  // A hue that is NaN gives the same red as hue 0.
  EXPECT_EQ((Hsla{NAN, 1, 0.5f, 1}).to_rgba(), (Rgba{1, 0, 0, 1}));
  // The lowest byte is the alpha.
  EXPECT_EQ(color_from_rgba_hex(0xFFFFFF00), (Rgba{1, 1, 1, 0}));
}

TEST(Color, ABlendKeepsTheAlphaOfWhatLiesBelow) {
  Hsla half_black{0, 0, 0, 0.5f};
  Hsla mixed = Hsla(white).blend(half_black);
  EXPECT_FLOAT_EQ(mixed.lightness, 0.5f);
  EXPECT_FLOAT_EQ(mixed.alpha, 1);
  EXPECT_EQ(Hsla(white).blend(transparent), white);
  EXPECT_EQ(Hsla(white).blend(black), black);
}

TEST(Color, TotalEqualityTellsZerosApart) {
  // Plain `==` would answer the other way in both cases: it takes the two zeros as equal and NaN
  // as unequal to itself.
  EXPECT_FALSE(hsla_total_eq({0.0f, 0, 0, 1}, {-0.0f, 0, 0, 1}));
  EXPECT_TRUE(hsla_total_eq({NAN, 0, 0, 1}, {NAN, 0, 0, 1}));
}

TEST(Keystroke, IsParsedFromWords) {
  struct Case {
    const char* text;
    Keystroke expected;
  };
  constexpr Modifiers none, control{.control = true}, shift{.shift = true},
      platform{.platform = true};
  // A lone modifier word becomes the key itself, and in "ctrl-shift" only the last one does. A
  // capital ASCII letter turns into Shift and the small letter, but "A->b" keeps its "A" and "É"
  // stays as it is. A trailing "-" after a plain key replaces that key, while after a modifier it
  // takes a second "-" to name the minus key.
  const Case cases[] = {
      {"", {none, "", {}}},
      {"-", {none, "-", {}}},
      {"a-", {none, "-", {}}},
      {"ctrl-", {control, "", {}}},
      {"ctrl--", {control, "-", {}}},
      {"A", {shift, "a", {}}},
      {"Shift-A", {shift, "a", {}}},
      {"shift-Enter", {shift, "enter", {}}},
      {"CTRL-alt-Del", {{.control = true, .alt = true}, "del", {}}},
      {"secondary-s", {control, "s", {}}},
      {"cmd-=", {platform, "=", {}}},
      {"win-=", {platform, "=", {}}},
      {"fn", {none, "function", {}}},
      {"ctrl", {none, "control", {}}},
      {"ctrl-shift", {control, "shift", {}}},
      {"a->é", {none, "a", "é"}},
      {"A->b", {none, "A", "b"}},
      {"É", {none, "É", {}}},
  };
  for (const Case& c : cases) {
    auto parsed = Keystroke::parse(c.text);
    ASSERT_TRUE(parsed.has_value()) << c.text;
    EXPECT_EQ(debug_text(*parsed), debug_text(c.expected)) << c.text;
  }
  // "control" names a key but isn't a modifier word, so "control-a" fails where "ctrl-a" is
  // accepted.
  for (const char* text : {"a-b", "ctrl-a-b", "a-->x", "control-a", "a->"}) {
    auto parsed = Keystroke::parse(text);
    ASSERT_FALSE(parsed.has_value()) << text;
    EXPECT_EQ(parsed.error().keystroke, text);
  }
}

TEST(Keystroke, TellsTypingFromCommands) {
  // Only "f1" to "f35" are taken as function keys; "f36" and "f01" fall outside and count as
  // typing, as does an empty key.
  for (const char* text : {"a", "shift-a", "enter", "tab", "space", "f36", "f01", ""})
    EXPECT_TRUE(Keystroke::parse(text)->is_typing_key()) << text;
  for (const char* text :
       {"f1", "f12", "f35", "ctrl-a", "alt-enter", "pageup", "backspace", "a->b"})
    EXPECT_FALSE(Keystroke::parse(text)->is_typing_key()) << text;
}

TEST(ClipboardItem, JoinsItsTexts) {
  // The image between the texts is passed over, and no separator is put in its place.
  ClipboardItem item{{ClipboardText{"a", {}}, ClipboardImage{}, ClipboardText{"b", {}}}};
  EXPECT_EQ(item.text(), "ab");
  EXPECT_EQ((ClipboardItem{{ClipboardImage{}}}).text(), std::nullopt);
  EXPECT_EQ(ClipboardItem{}.text(), std::nullopt);
}

TEST(CaptionRegions, TheTopmostButtonIsHit) {
  // The buttons overlap from x = 10 to 20, where the later one in the list wins.
  CaptionRegions regions{
      {{CaptionHit::Minimize, {{0, 0}, {20, 10}}}, {CaptionHit::Close, {{10, 0}, {10, 10}}}},
      Bounds{{0, 0}, {100, 10}}};
  EXPECT_EQ(regions.hit_test({5, 5}), CaptionHit::Minimize);
  EXPECT_EQ(regions.hit_test({15, 5}), CaptionHit::Close);
  // Right and bottom edges are exclusive: x = 20 is past both buttons, and y = 10 below is past
  // the drag area too.
  EXPECT_EQ(regions.hit_test({20, 5}), CaptionHit::DragArea);
  EXPECT_EQ(regions.hit_test({20, 10}), CaptionHit::None);
  EXPECT_EQ(caption_command(CaptionHit::MaximizeOrRestore, true), CaptionCommand::Restore);
}

TEST(SharedText, LiteralsAreNotCopiedAndCopiesShare) {
  // The constructor for literals is `consteval`, so the pointer has to be a constant expression.
  static constexpr const char* literal = "Save";
  SharedText fixed = literal;
  EXPECT_EQ(fixed.view().data(), literal);

  SharedText copied = std::string("a text that is longer than any short string");
  SharedText second = copied;
  EXPECT_EQ(second.view().data(), copied.view().data());
  // The moved copy is released on the other thread, yet `second` must still be able to read the
  // shared bytes afterwards.
  std::thread other([moved = std::move(copied)] { EXPECT_EQ(moved.size(), 43u); });
  other.join();
  EXPECT_EQ(second, SharedText("a text that is longer than any short string"));
  // By now `second` is the last holder, so this assignment frees the counted block.
  second = fixed;
  EXPECT_EQ(second, fixed);
  EXPECT_EQ(debug_text(second), "\"Save\"");
}

TEST(DebugText, ShowsRecordsWithWhatTheyLeaveOut) {
  EXPECT_EQ(debug_text(Point{1, 2.5f}), "Point { x: 1.0, y: 2.5 }");
  EXPECT_EQ(DebugText("Style").skip().finish(), "Style { .. }");
  EXPECT_EQ(DebugText("Style").field("a", "1").skip().finish(), "Style { a: 1, .. }");
}

}  // namespace
}  // namespace vantor
