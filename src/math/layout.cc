/*
 * Turns a formula tree into one box of placed glyphs and bars. `lay_out` starts `Layout::row`,
 * which sets each node through the `part` overload for its kind; those with rows of their own call
 * `row` again, with a style that may be smaller or cramped. A box comes back measured from its own
 * base line, and the caller moves it into place with `add` or `append`. Scripts and limits are put
 * around a base that is already finished. The calls share only the fonts and the pixel size; all
 * else travels in the style and the boxes.
 */
#include "math/layout.h"

#include <cmath>
#include <optional>
#include <string_view>

#include "math/delimiters.h"

namespace math {
namespace {

/// Where a part stands. What is cramped lies below something, so its superscripts rise less.
struct Style {
  Level level = Level::Display;
  bool is_cramped = false;

  const MathConstants& constants() const { return math_constants(level); }
  float size() const { return size_of(level); }
  bool is_display() const { return level == Level::Display; }
  Style cramped() const { return {level, true}; }
  Style superscript() const {
    return {level <= Level::Text ? Level::Script : Level::ScriptScript, is_cramped};
  }
  Style subscript() const { return superscript().cramped(); }
  /// How the row above a fraction's line is set.
  Style numerator() const { return is_display() ? Style{Level::Text, is_cramped} : superscript(); }
};

/// A row's parts are laid out on their own, and then find their places beside each other.
class Layout {
 public:
  Layout(Fonts& fonts, float font_px) : fonts_(fonts), font_px_(font_px) {}

  Box row(const Row& row, Style style);

 private:
  Box node(const Node& node, Style style);
  Box with_scripts(Box base, const Node& node, Style style);
  Box with_limits(Box base, const Node& node, Style style);

  Box part(const Symbol& symbol, Style style);
  Box part(const BigSymbol& symbol, Style style);
  Box part(const Group& group, Style style) { return row(group.row, style); }
  Box part(const Space& space, Style style) {
    const float units = style.is_display() ? space.units : space.in_text.value_or(space.units);
    return {.width = units * style.constants().quad / 18};
  }
  Box part(const Fraction& fraction, Style style);
  Box part(const Root& root, Style style);
  Box part(const Accent& accent, Style style);
  Box part(const Line& line, Style style);
  Box part(const Fenced& fenced, Style style);
  Box part(const BigDelimiter& delimiter, Style style) {
    return sized_delimiter(fonts_, delimiter.character, delimiter.size, style.level);
  }

  Box character(Font font, char32_t character, float size);

  // All base lines and lines lie on whole rows of pixels.
  float snap(float y) const { return font_px_ > 0 ? std::round(y * font_px_) / font_px_ : y; }
  // The 0.01 pixels taken off keep rounding errors from costing a whole row: at 10 pixels per em,
  // 3.000001 pixels stay 3, while 3.2 become 4.
  float snap_up(float y) const {
    return font_px_ > 0 ? std::ceil(y * font_px_ - 0.01f) / font_px_ : y;
  }
  /// How thick a line is drawn: a pixel at least.
  float thickness(float thick) const {
    // At 10 pixels per em a line of 0.04 em rounds to 0 pixels, and would vanish without the
    // minimum of 1 / 10 em.
    return font_px_ > 0 ? std::max(snap(thick), 1 / font_px_) : thick;
  }

  Fonts& fonts_;
  const float font_px_;
};

// ---- Rows ----

/// An operator without something on both of its sides is a sign like others: "-1", "(+)".
std::vector<Atom> atoms_of(const Row& row) {
  std::vector<Atom> atoms;
  Atom* last = nullptr;
  // `last` points into the vector, so it must not reallocate while the loop runs.
  atoms.reserve(row.size());
  auto ends_operand = [](Atom atom) {
    return atom == Atom::Ord || atom == Atom::Close || atom == Atom::Inner;
  };
  for (const Node& node : row) {
    Atom atom = node.atom;
    atoms.push_back(atom);
    // Spaces keep their entry, so that the indices match those of the row, but operators look past
    // them for their neighbours.
    if (std::holds_alternative<Space>(node.what)) continue;
    if (atom == Atom::Bin && (!last || !ends_operand(*last))) atoms.back() = Atom::Ord;
    bool ends_row = atom == Atom::Rel || atom == Atom::Close || atom == Atom::Punct;
    // In "(x-)" the sign turns out to lack a right side only when ")" arrives, so it is changed in
    // hindsight.
    if (last && *last == Atom::Bin && ends_row) *last = Atom::Ord;
    last = &atoms.back();
  }
  if (last && *last == Atom::Bin) *last = Atom::Ord;
  return atoms;
}

/// The space between two parts, in units of which a quad has 18.
float space_between(Atom left, Atom right, Level level) {
  // By row and column in the order of `Atom`: none, thin, medium or thick; in capitals where
  // scripts have it, too.
  constexpr std::string_view spaces[] = {
      " Tmk   t",  // Ord
      "TT k   t",  // Op
      "mm  m  m",  // Bin
      "kk  k  k",  // Rel
      "        ",  // Open
      " Tmk   t",  // Close
      "tt ttttt",  // Punct
      "tTmkt tt",  // Inner
  };
  const char space = spaces[static_cast<size_t>(left)][static_cast<size_t>(right)];
  if (space == 'T') return 3;
  if (level >= Level::Script) return 0;
  return space == 't' ? 3 : space == 'm' ? 4 : space == 'k' ? 5 : 0;
}

Box Layout::row(const Row& row, Style style) {
  // A lone part is handed on as it is, since a new box would lose its italic, skew and
  // is_character, which scripts and accents around it need. Height and depth are kept from going
  // below 0, as they are in the box of a longer row.
  if (row.size() == 1) {
    Box box = node(row.front(), style);
    box.height = std::max(box.height, 0.0f);
    box.depth = std::max(box.depth, 0.0f);
    return box;
  }
  const std::vector<Atom> atoms = atoms_of(row);
  Box box;
  std::optional<Atom> last;
  for (size_t i = 0; i < row.size(); ++i) {
    if (!std::holds_alternative<Space>(row[i].what)) {
      // The space depends on the last part that isn't itself a space, so an explicit space comes
      // on top of it and doesn't replace it.
      if (last)
        box.width += space_between(*last, atoms[i], style.level) * style.constants().quad / 18;
      last = atoms[i];
    }
    box.append(node(row[i], style));
  }
  return box;
}

Box Layout::node(const Node& node, Style style) {
  Box base = std::visit([&](const auto& what) { return part(what, style); }, node.what);
  if (!node.superscript && !node.subscript) return base;
  const bool has_limits = node.limits == Node::Limits::Always ||
                          (node.limits == Node::Limits::InDisplay && style.is_display());
  return has_limits ? with_limits(std::move(base), node, style)
                    : with_scripts(std::move(base), node, style);
}

// ---- Scripts ----

Box Layout::with_scripts(Box base, const Node& node, Style style) {
  const MathConstants& own = style.constants();
  Box above;
  Box below;
  float rise = 0;
  float drop = 0;
  if (node.superscript) {
    above = row(*node.superscript, style.superscript());
    const float least = style.is_cramped ? own.sup3 : style.is_display() ? own.sup1 : own.sup2;
    // The lower end of the superscript stays at least a quarter of the x-height above the base
    // line. Around anything but a single character the rise also follows the height of the base,
    // so that the script of a high fraction stands near its upper corner.
    rise = std::max(least, above.depth + own.x_height / 4);
    if (!base.is_character)
      rise = std::max(rise, base.height - style.superscript().constants().sup_drop);
  }
  if (node.subscript) {
    below = row(*node.subscript, style.subscript());
    drop = node.superscript ? own.sub2 : std::max(own.sub1, below.height - 0.8f * own.x_height);
    if (!base.is_character)
      drop = std::max(drop, base.depth + style.subscript().constants().sub_drop);
  }
  if (node.superscript && node.subscript) {
    const float gap = (rise - above.depth) - (below.height - drop);
    // Too small a gap is widened by lowering the subscript: with a rule of 0.04 and a gap of 0.1
    // it drops by 0.06, to reach 0.16. If the lower end of the superscript is below 0.8 of the
    // x-height, both then go up together, which leaves the gap as it is.
    if (gap < 4 * own.rule) {
      drop += 4 * own.rule - gap;
      const float lift = 0.8f * own.x_height - (rise - above.depth);
      if (lift > 0) {
        rise += lift;
        drop -= lift;
      }
    }
  }
  rise = snap(rise);
  drop = snap(drop);
  constexpr float space_behind = 0.05f;
  const float right = base.width;
  // The width of a leaning character includes its lean. The superscript stands behind that, while
  // the subscript is pulled back by it.
  const float left = right - base.italic;
  const float end =
      std::max(node.superscript ? right + above.width : 0, node.subscript ? left + below.width : 0);
  Box box{.width = end + space_behind};
  box.add(std::move(base), 0);
  if (node.superscript) box.add(std::move(above), right, rise);
  if (node.subscript) box.add(std::move(below), left, -drop);
  return box;
}

Box Layout::with_limits(Box base, const Node& node, Style style) {
  const MathConstants& own = style.constants();
  const float lean = base.italic / 2;
  Box above;
  Box below;
  if (node.superscript) above = row(*node.superscript, style.superscript());
  if (node.subscript) below = row(*node.subscript, style.subscript());
  Box box{.width = std::max({base.width, above.width, below.width})};
  auto centred = [&](const Box& part) { return (box.width - part.width) / 2; };
  if (node.superscript) {
    // This meets two demands: a gap of at least `upper_gap`, and a base line at least `upper_rise`
    // above the operator. With 0.1 and 0.2 for these, a limit of depth 0.05 gets a gap of 0.15,
    // and one of depth 0.15 gets 0.1.
    const float gap = std::max(own.upper_gap, own.upper_rise - above.depth);
    const float x = centred(above) + lean;
    box.add(std::move(above), x, snap_up(base.height + gap + above.depth));
    box.height += own.outer_gap;
  }
  if (node.subscript) {
    const float gap = std::max(own.lower_gap, own.lower_drop - below.height);
    const float x = centred(below) - lean;
    box.add(std::move(below), x, -snap_up(base.depth + gap + below.height));
    box.depth += own.outer_gap;
  }
  const float x = centred(base);
  box.add(std::move(base), x);
  return box;
}

// ---- Characters ----

Box Layout::character(Font font, char32_t character, float size) {
  const CharSize measured = fonts_.measure(font, character);
  // Words have their letters side by side, however these lean.
  const bool is_word = font == Font::MainItalic || font == Font::MainBoldItalic;
  const float italic = is_word ? 0 : measured.italic * size;
  return {.width = measured.width * size + italic,
          .height = measured.height * size,
          .depth = measured.depth * size,
          .italic = italic,
          .skew = measured.skew * size,
          .is_character = true,
          .pieces = {{.shape = Glyph{font, character, size}}}};
}

Box Layout::part(const Symbol& symbol, Style style) {
  // No font has these as one character.
  const char32_t crossed_out = symbol.character == U'≠'   ? U'='
                               : symbol.character == U'∉' ? U'∈'
                                                          : 0;
  if (!crossed_out) return character(symbol.font, symbol.character, style.size());
  constexpr char32_t slash = 0xE020;
  Box box = character(Font::Main, crossed_out, style.size());
  Box line = character(Font::Main, slash, style.size());
  const float x = (box.width - line.width) / 2;
  // `add` leaves the width alone, so the sign takes as much room as without its slash, and it
  // still counts as a single character for its scripts.
  box.add(std::move(line), x);
  return box;
}

Box Layout::part(const BigSymbol& symbol, Style style) {
  const Font font = style.is_display() ? Font::Size2 : Font::Size1;
  Box sign = character(font, symbol.character, style.size());
  // Moves the middle of the sign to the axis. Height 1 and depth 0.2 have their middle at 0.4, so
  // with an axis of 0.25 the sign goes down by 0.15.
  sign.raise(-snap((sign.height - sign.depth) / 2 - style.constants().axis));
  sign.is_character = false;
  return sign;
}

// ---- Parts with parts ----

Box Layout::part(const Fraction& fraction, Style style) {
  // The style is a copy: both rows, the distances and the delimiters follow the level asked for,
  // but what surrounds the fraction doesn't.
  if (fraction.level) style.level = *fraction.level;
  const MathConstants& own = style.constants();
  Box above = row(fraction.above, style.numerator());
  Box below = row(fraction.below, style.numerator().cramped());
  const float line = fraction.is_binomial ? 0 : thickness(own.rule);
  const float line_y = snap(own.axis - line / 2);  // its lower edge
  float rise = style.is_display() ? own.num1 : fraction.is_binomial ? own.num3 : own.num2;
  float drop = style.is_display() ? own.denom1 : own.denom2;
  if (fraction.is_binomial) {
    const float least = (style.is_display() ? 7 : 3) * own.rule;
    const float gap = (rise - above.depth) - (below.height - drop);
    // Without a line between them, the two rows share what is missing evenly.
    if (gap < least) {
      rise += (least - gap) / 2;
      drop += (least - gap) / 2;
    }
  } else {
    const float least = (style.is_display() ? 3 : 1) * own.rule;
    rise = std::max(rise, line_y + line + least + above.depth);
    drop = std::max(drop, least + below.height - line_y);
  }
  // Rounding up moves the rows apart, where rounding to the nearest pixel could eat into the least
  // gap.
  rise = snap_up(rise);
  drop = snap_up(drop);

  const float height = style.is_display() ? own.delim1 : own.delim2;
  auto side = [&](char32_t delimiter) {
    return tall_delimiter(fonts_, fraction.is_binomial ? delimiter : 0, height, style.level);
  };
  Box box = side(U'(');
  const float width = std::max(above.width, below.width);
  const float left = box.width;
  // `add` doesn't widen the box, so its width is set here, before `append` puts the right side
  // behind it.
  box.width += width;
  if (line > 0) box.pieces.push_back({left, line_y, Bar{width, line}});
  const float above_x = left + (width - above.width) / 2;
  const float below_x = left + (width - below.width) / 2;
  box.add(std::move(above), above_x, rise);
  box.add(std::move(below), below_x, -drop);
  box.append(side(U')'));
  return box;
}

Box Layout::part(const Root& root, Style style) {
  const MathConstants& own = style.constants();
  Box inner = row(root.row, style.cramped());
  if (inner.height == 0) inner.height = own.x_height;
  const float content = inner.height + inner.depth;
  const float least = own.rule + (style.is_display() ? own.x_height : own.rule) / 4;
  Box sign = tall_delimiter(fonts_, U'√', content + least + own.rule, style.level);
  const float height = sign.height + sign.depth;
  const float thick = thickness(0.04f * std::min(height, 1.0f));
  // The sign may be higher than needed, and then the content is set lower to share the surplus.
  // With least 0.05, height 1, thick 0.04 and content 0.7, the gap is (0.05 + 0.26) / 2 = 0.155.
  const float gap = std::max(least, (least + height - thick - content) / 2);

  const float top = snap_up(inner.height + gap + thick);
  Box box{.width = sign.width + inner.width, .height = top + thick};
  const float left = sign.width;
  // The top of the sign meets the upper edge of the line, so its own base line needn't lie on a
  // whole pixel.
  const float sign_y = top - sign.height;
  box.add(std::move(sign), 0, sign_y);
  box.pieces.push_back({left, top - thick, Bar{inner.width, thick}});
  box.add(std::move(inner), left);
  if (root.index.empty()) return box;

  Box index = row(root.index, {Level::ScriptScript});
  const float rise = snap(0.6f * (box.height - box.depth));
  const float unit = own.quad / 18;
  // It stands in the bend of the sign.
  const float x = std::max(0.0f, index.width - 5 * unit);
  Box whole{.width = x + box.width};
  // The index ends 10 units behind the left end of the sign. One of 8 units would start at 2, so
  // the root moves right by 3 and the index starts at 5. One of 3 units starts at 7, and the root
  // stays where it is.
  const float index_x = x + 10 * unit - index.width;
  whole.add(std::move(index), index_x, rise);
  whole.add(std::move(box), x);
  return whole;
}

Box Layout::part(const Accent& accent, Style style) {
  Box base = row(accent.row, style.cramped());
  const platform::text::FontFace& font = fonts_.face(Font::Main);
  const platform::text::InkBox ink = font.ink_box(font.glyph_for_char(accent.mark));
  const float em = style.size() / static_cast<float>(font.metrics().units_per_em);
  // The middle of the mark's ink is what counts, since the ink needn't lie in the middle of the
  // character's width.
  const float x = (base.width - base.italic) / 2 + base.skew - (ink.left + ink.width / 2) * em;
  Box mark = character(Font::Main, accent.mark, style.size());
  // A base no higher than the x-height adds nothing to the rise; a higher one lifts the mark by
  // the difference.
  const float rise =
      snap(base.height - std::min(base.height, style.constants().x_height) + mark.depth);
  base.add(std::move(mark), x, rise);
  return base;
}

Box Layout::part(const Line& line, Style style) {
  const float thick = thickness(style.constants().rule);
  const float gap = 3 * style.constants().rule;
  Box box = row(line.row, line.is_above ? style.cramped() : style);
  // This is the lower edge of the line, and the box goes one thickness beyond the line. With
  // height 0.43 and a rule of 0.04, unrounded, the line reaches from 0.55 to 0.59 and the box to
  // 0.63.
  const float y = line.is_above ? snap_up(box.height + gap) : -snap_up(box.depth + gap + thick);
  (line.is_above ? box.height : box.depth) = line.is_above ? y + 2 * thick : thick - y;
  box.pieces.push_back({0, y, Bar{box.width, thick}});
  box.italic = 0;
  box.is_character = false;
  return box;
}

Box Layout::part(const Fenced& fenced, Style style) {
  const float axis = style.constants().axis;
  Box inner = row(fenced.row, style);
  // Delimiters cover most of it, and leave out at most a little.
  const float farthest = std::max(inner.height - axis, inner.depth + axis);
  // Twice the farthest distance would cover everything. For a distance of 1 this gives max(1.802,
  // 1.5) = 1.802, for 4 it gives max(7.208, 7.5) = 7.5, so at most 0.5 em is left out.
  const float height = std::max(farthest * 2 * 0.901f, 2 * farthest - 0.5f);
  Box box = tall_delimiter(fonts_, fenced.left, height, style.level);
  box.append(std::move(inner));
  box.append(tall_delimiter(fonts_, fenced.right, height, style.level));
  return box;
}

}  // namespace

Box lay_out(const Row& formula, Level level, Fonts& fonts, float font_px) {
  return Layout(fonts, font_px).row(formula, {level});
}

}  // namespace math
