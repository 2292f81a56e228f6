// The fast way for terminal text. In a fixed-pitch font most characters are one glyph of
// one width, whatever stands around them; this knows which, and the shaper only gets the
// rest.
//
// A font's substitutions look at certain glyphs. Two neighbours need shaping if one of
// them may be replaced because of the other. Characters that all substitutions treat alike
// share a group, so that a small table answers for every pair.
#pragma once
#include <array>
#include <bitset>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "platform/text/font_face.h"

struct hb_set_t;

namespace platform::text {

/// In the units of its face, y upwards.
struct Glyph {
  uint32_t id = 0;
  /// The byte that its characters begin at.
  size_t index = 0;
  float advance = 0;
  float x_offset = 0;
  float y_offset = 0;
};

class PlainText {
 public:
  struct Character {
    uint32_t glyph = 0;
    /// The character always needs the shaper.
    bool is_special = true;
    /// The shaper also needs the text around the word that the character stands in.
    bool needs_whole_text = false;
    uint8_t group = 0;
  };
  /// The characters that no substitution ever looks at: text can be cut around them.
  static constexpr uint8_t free_group = 0;

  PlainText(const FontFace& face, std::span<const Feature> features);
  ~PlainText();

  /// The width that all plain characters have. 0 for a font in which all text needs the shaper.
  float advance() const { return advance_; }
  const Character& find(char32_t character) {
    return character < 128 ? ascii_[character] : find_other(character);
  }
  bool is_joined(const Character& left, const Character& right) const {
    return joined_[left.group * max_groups + right.group];
  }

  /// Short texts that the shaper has seen, with the places of their glyphs in them.
  struct TextHash : std::hash<std::string_view> {
    using is_transparent = void;
  };
  std::unordered_map<std::string, std::vector<Glyph>, TextHash, std::equal_to<>> words;

 private:
  /// The glyphs that a substitution looks at: those that it replaces and their surroundings.
  struct Lookup {
    Lookup();
    std::shared_ptr<hb_set_t> before, replaced, after;
    uint32_t table = 0;
    uint32_t index = 0;
  };
  static constexpr size_t max_groups = 128;

  void find_lookups(std::span<const Feature> features);
  const Character& find_other(char32_t character);
  Character look_up(char32_t character);
  uint8_t group_of(uint32_t glyph);

  const FontFace* face_;
  float advance_ = 0;
  std::array<Character, 128> ascii_;
  std::unordered_map<char32_t, Character> others_;
  std::vector<Lookup> lookups_;
  /// Glyphs that change because of a space or of what is beyond it. Few fonts have any; with
  /// them apart, text can be cut at its spaces.
  std::shared_ptr<hb_set_t> far_looking_;
  // What is known of a group: for each lookup, which of its sets hold the glyph.
  std::unordered_map<std::string, uint8_t> groups_;
  std::bitset<max_groups * max_groups> joined_;
};

}  // namespace platform::text
