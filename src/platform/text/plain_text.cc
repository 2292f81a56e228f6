/*
 * Sorts characters into those that can be set without the shaper and those that can't. The
 * constructor collects the font's lookups and then classifies ASCII at once; other characters are
 * classified when first asked for and remembered. Each glyph is described by its role in every
 * lookup, glyphs with the same roles share a group, and a new group is compared with all known
 * ones to fill the table of joined pairs. The lookups must be complete before the first character
 * is classified, because the descriptions have one byte for each.
 */
#include "platform/text/plain_text.h"

#include <hb-ot.h>
#include <hb.h>

#include <algorithm>

#include "platform/text/emoji.h"

namespace platform::text {
namespace {

/// Letters, signs and lines that stand for themselves: no accents to place, no joined
/// scripts, nothing invisible.
constexpr struct {
  // Both ends belong to the range. The gaps matter: 0xAD is the soft hyphen, 0x300 to 0x36F are
  // combining accents, and 0x2028 to 0x202E hold line separators and direction marks.
  char32_t first, last;
} self_contained[] = {{0x20, 0x7E},     {0xA0, 0xAC},     {0xAE, 0x24F},    {0x370, 0x482},
                      {0x48A, 0x52F},   {0x2010, 0x2027}, {0x2030, 0x205E}, {0x20A0, 0x20CF},
                      {0x2100, 0x2138}, {0x2190, 0x22FF}, {0x2500, 0x25FF}, {0x2800, 0x28FF}};

/// The features that the shaper applies to such text without being asked.
constexpr hb_tag_t usual_features[] = {HB_TAG('c', 'a', 'l', 't'), HB_TAG('c', 'c', 'm', 'p'),
                                       HB_TAG('c', 'l', 'i', 'g'), HB_TAG('l', 'i', 'g', 'a'),
                                       HB_TAG('l', 'o', 'c', 'l'), HB_TAG('r', 'c', 'l', 't'),
                                       HB_TAG('r', 'l', 'i', 'g'), HB_TAG('r', 'v', 'r', 'n'),
                                       HB_TAG('k', 'e', 'r', 'n'), HB_TAG('d', 'i', 's', 't')};

/// Numbers of the lookups that a table has for Latin, Greek and Cyrillic text.
std::vector<unsigned> lookups_of(hb_face_t* face, hb_tag_t table,
                                 std::span<const Feature> features) {
  std::vector<unsigned> lookups;
  auto add = [&](unsigned feature) {
    // The first call only counts, the second fills. With 3 numbers known and 2 new ones, the list
    // grows to 5 and is written from element 3.
    unsigned count = hb_ot_layout_feature_get_lookups(face, table, feature, 0, nullptr, nullptr);
    size_t known = lookups.size();
    lookups.resize(known + count);
    hb_ot_layout_feature_get_lookups(face, table, feature, 0, &count, lookups.data() + known);
  };
  for (hb_tag_t script : {HB_OT_TAG_DEFAULT_SCRIPT, HB_TAG('l', 'a', 't', 'n'),
                          HB_TAG('g', 'r', 'e', 'k'), HB_TAG('c', 'y', 'r', 'l')}) {
    constexpr unsigned language = HB_OT_LAYOUT_DEFAULT_LANGUAGE_INDEX;
    unsigned script_index = 0;
    unsigned feature = 0;
    // Where the table lacks the script, HarfBuzz falls back to a default one, so the same lookups
    // can turn up several times.
    hb_ot_layout_table_select_script(face, table, 1, &script, &script_index, nullptr);
    // A required feature applies whatever the text asks for, so the list of features isn't
    // consulted.
    if (hb_ot_layout_language_get_required_feature_index(face, table, script_index, language,
                                                         &feature))
      add(feature);
    for (hb_tag_t tag : usual_features) {
      // A feature that the text names is switched off: other values made the font need the shaper.
      if (std::ranges::find(features, tag, &Feature::tag) != features.end()) continue;
      if (hb_ot_layout_language_find_feature(face, table, script_index, language, tag, &feature))
        add(feature);
    }
  }
  // unique() only drops equal neighbours, hence the sorting. Each lookup must be listed once, as
  // it takes a byte in every group's key.
  std::ranges::sort(lookups);
  lookups.erase(std::ranges::unique(lookups).begin(), lookups.end());
  return lookups;
}

}  // namespace

PlainText::Lookup::Lookup()
    : before(hb_set_create(), hb_set_destroy),
      replaced(hb_set_create(), hb_set_destroy),
      after(hb_set_create(), hb_set_destroy) {}

PlainText::PlainText(const FontFace& face, std::span<const Feature> features)
    : face_(&face), far_looking_(hb_set_create(), hb_set_destroy) {
  bool has_extras = std::ranges::any_of(features, [](Feature f) { return f.value != 0; });
  // Leaves the advance at 0 and the ASCII characters special, which sends their text to the
  // shaper. Features with value 0 don't lead here; lookups_of() leaves them out instead.
  if (!face.is_fixed_pitch() || face.is_color() || has_extras) return;
  advance_ = face.advance(face.glyph_for_char(' '));
  find_lookups(features);
  // The key of a glyph that no lookup touches: with three lookups, three zero bytes. Entered
  // before any character is looked up, or the first glyph to come would get number 0.
  groups_[std::string(lookups_.size(), '\0')] = free_group;
  for (char32_t c = 0; c < ascii_.size(); ++c) ascii_[c] = look_up(c);
}

PlainText::~PlainText() = default;

void PlainText::find_lookups(std::span<const Feature> features) {
  hb_face_t* face = hb_font_get_face(face_->shaping());
  uint32_t space = face_->glyph_for_char(' ');
  for (hb_tag_t table : {HB_OT_TAG_GSUB, HB_OT_TAG_GPOS}) {
    for (unsigned index : lookups_of(face, table, features)) {
      Lookup& lookup = lookups_.emplace_back();
      lookup.table = table;
      lookup.index = index;
      hb_ot_layout_lookup_collect_glyphs(face, table, index, lookup.before.get(),
                                         lookup.replaced.get(), lookup.after.get(), nullptr);
      // Such a lookup would tie the space to other glyphs. Instead, the glyphs it changes are set
      // apart as needing the whole text, and the lookup is dropped so that it doesn't count in the
      // groups. If it replaces the space itself, it stays.
      bool looks_at_space =
          hb_set_has(lookup.before.get(), space) || hb_set_has(lookup.after.get(), space);
      if (looks_at_space && !hb_set_has(lookup.replaced.get(), space)) {
        hb_set_union(far_looking_.get(), lookup.replaced.get());
        lookups_.pop_back();
      }
    }
  }
}

const PlainText::Character& PlainText::find_other(char32_t character) {
  constexpr size_t most_characters = 1 << 16;
  // Bounds the memory by starting afresh at 65536 characters. References handed out earlier
  // survive the map's growth but not this clearing.
  if (others_.size() == most_characters) others_.clear();
  auto [known, is_new] = others_.try_emplace(character);
  if (is_new) known->second = look_up(character);
  return known->second;
}

PlainText::Character PlainText::look_up(char32_t character) {
  bool is_plain = std::ranges::any_of(self_contained, [&](const auto& range) {
    return character >= range.first && character <= range.last;
  });
  if (!is_plain || is_emoji(character)) return {};
  uint32_t glyph = face_->glyph_for_char(character);
  // A missing glyph or one of another width goes to the shaper. Widths are compared exactly, as
  // both come from the same face in its own units.
  if (glyph == 0 || face_->advance(glyph) != advance_) return {};
  // is_special keeps its default of true, so the shaper is used here as well.
  if (hb_set_has(far_looking_.get(), glyph)) return {.needs_whole_text = true};

  hb_face_t* face = hb_font_get_face(face_->shaping());
  // The last argument of the check rules out any context. Replacements that depend on neighbours
  // are left to the groups.
  for (const Lookup& lookup : lookups_) {
    // A glyph that is replaced wherever it stands always needs the shaper.
    if (lookup.table == HB_OT_TAG_GSUB && hb_set_has(lookup.replaced.get(), glyph) &&
        hb_ot_layout_lookup_would_substitute(face, lookup.index, &glyph, 1, true))
      return {};
  }
  uint8_t group = group_of(glyph);
  // max_groups means that no group was free. It has no row in joined_, so is_special must be
  // checked before is_joined() is asked.
  return {.glyph = glyph, .is_special = group == max_groups, .group = group};
}

uint8_t PlainText::group_of(uint32_t glyph) {
  constexpr char is_before = 1, is_replaced = 2, is_after = 4;
  // One byte for each lookup, with a bit for each role. A glyph that the first of two lookups
  // replaces and also looks at beforehand gets the bytes 3 and 0.
  std::string part(lookups_.size(), '\0');
  for (size_t i = 0; i < part.size(); ++i) {
    if (hb_set_has(lookups_[i].before.get(), glyph)) part[i] |= is_before;
    if (hb_set_has(lookups_[i].replaced.get(), glyph)) part[i] |= is_replaced;
    if (hb_set_has(lookups_[i].after.get(), glyph)) part[i] |= is_after;
  }
  if (auto known = groups_.find(part); known != groups_.end()) return known->second;
  if (groups_.size() == max_groups) return max_groups;

  auto group = static_cast<uint8_t>(groups_.size());
  // Entered before the loop, so that the group is also compared with itself: two equal characters
  // side by side may form a ligature.
  groups_[part] = group;
  for (const auto& [other_part, other] : groups_) {
    for (size_t i = 0; i < part.size(); ++i) {
      auto joins = [](char left, char right) {
        // One of the two must be replaced while the other is replaced too or is context on the
        // proper side. Two glyphs that are both mere context don't join.
        return (left & is_replaced && right & (is_replaced | is_after)) ||
               (left & is_before && right & is_replaced);
      };
      // The left group chooses the row: left 2 and right 5 are bit 2 * 128 + 5 = 261. Both orders
      // are entered, since joining depends on which comes first.
      if (joins(part[i], other_part[i])) joined_[group * max_groups + other] = true;
      if (joins(other_part[i], part[i])) joined_[other * max_groups + group] = true;
    }
  }
  return group;
}

}  // namespace platform::text
