/*
 * Reads the installed fonts from fontconfig and finds faces among them by family or by character.
 * The constructor starts a thread that builds the `List` and sorts its fallbacks for both kinds of
 * pitch; the public methods go through `loaded`, so whoever comes too early waits there. Searching
 * for a character walks the sorted fallbacks and remembers the answer. Loading and sorting have
 * once-flags, but the remembered answers and the exchange in `refresh` have none, so the methods
 * are for one thread at a time.
 */
#include "platform/text/system_fonts.h"

#include <fontconfig/fontconfig.h>

#include <algorithm>
#include <cmath>
#include <optional>
#include <span>
#include <unordered_map>

namespace platform::text {
namespace {

struct Drop {
  void operator()(FcConfig* config) const { FcConfigDestroy(config); }
  void operator()(FcPattern* pattern) const { FcPatternDestroy(pattern); }
  void operator()(FcFontSet* fonts) const { FcFontSetDestroy(fonts); }
};
template <class T>
using Owned = std::unique_ptr<T, Drop>;

// ---- What fontconfig says about a face ----

std::string text_of(FcPattern* pattern, const char* what, int n = 0) {
  FcChar8* text = nullptr;
  // Empty for a missing value and for an `n` behind the last one, which is how `families_of` knows
  // that it is done.
  if (FcPatternGetString(pattern, what, n, &text) != FcResultMatch) return {};
  return reinterpret_cast<const char*>(text);
}
double number_of(FcPattern* pattern, const char* what, double otherwise) {
  // Writes only when there is a value, so otherwise the caller's default stays. Whole numbers are
  // converted.
  FcPatternGetDouble(pattern, what, 0, &otherwise);
  return otherwise;
}
bool flag_of(FcPattern* pattern, const char* what) {
  FcBool flag = FcFalse;
  FcPatternGetBool(pattern, what, 0, &flag);
  return flag == FcTrue;
}

/// All names of the family, the one in the user's language first, or else the English one.
std::vector<std::string> families_of(FcPattern* pattern, std::string_view language) {
  std::vector<std::string> families;
  int best = 0;
  for (int n = 0;; ++n) {
    std::string family = text_of(pattern, FC_FAMILY, n);
    if (family.empty()) return families;
    std::string name_language = text_of(pattern, FC_FAMILYLANG, n);
    int fit = name_language == language ? 2 : name_language == "en" ? 1 : 0;
    // Only a better fit moves to the front. For a user of "ru", names in "de", "en" and "ru" fit
    // 0, 1 and 2, and the list ends up as ru, en, de.
    bool is_best = fit > best || n == 0;
    if (is_best) best = fit;
    families.insert(is_best ? families.begin() : families.end(), std::move(family));
  }
}

/// None for what can't be shaped and for the whole range of a variable font, whose
/// instances are listed one by one.
std::optional<FontCatalog::Entry> entry_of(FcPattern* pattern) {
  std::string format = text_of(pattern, FC_FONTFORMAT);
  if (format != "TrueType" && format != "CFF") return std::nullopt;
  if (flag_of(pattern, FC_VARIABLE)) return std::nullopt;
  // Bitmaps of fixed size are left out unless they have colours, as some emoji fonts do.
  if (!flag_of(pattern, FC_SCALABLE) && !flag_of(pattern, FC_COLOR)) return std::nullopt;
  // Fontconfig has its own scale of weights, on which regular is 80; the catalog gets the 400 of
  // OpenType.
  double weight = FcWeightToOpenTypeDouble(number_of(pattern, FC_WEIGHT, FC_WEIGHT_REGULAR));
  int index = 0;
  // For an instance of a variable font the upper 16 bits hold the instance's number, so the index
  // is passed on whole.
  FcPatternGetInteger(pattern, FC_INDEX, 0, &index);
  return FontCatalog::Entry{
      .path = text_of(pattern, FC_FILE),
      .index = static_cast<uint32_t>(index),
      .style = {.weight = static_cast<float>(weight),
                .italic = number_of(pattern, FC_SLANT, FC_SLANT_ROMAN) > FC_SLANT_ROMAN},
      .width = static_cast<float>(number_of(pattern, FC_WIDTH, FC_WIDTH_NORMAL))};
}

Owned<FcPattern> default_pattern(FcConfig* config, bool fixed_pitch) {
  Owned<FcPattern> pattern(FcPatternCreate());
  auto add = [&](const char* family) {
    FcPatternAddString(pattern.get(), FC_FAMILY, reinterpret_cast<const FcChar8*>(family));
  };
  if (!fixed_pitch) add("system-ui");
  add(fixed_pitch ? "monospace" : "sans-serif");
  // The user's rules come first, and the defaults only fill what they leave open. The result also
  // holds the user's language, which `List` reads from it.
  FcConfigSubstitute(config, pattern.get(), FcMatchPattern);
  FcDefaultSubstitute(pattern.get());
  return pattern;
}

}  // namespace

// ---- The list ----

struct SystemFonts::List {
  struct Fallback {
    // Borrowed from a pattern that belongs to `config`, so it lasts as long as the list does.
    const FcCharSet* characters;
    std::string family;
    FontCatalog::Entry* entry;
    bool is_color;
  };

  // Null if fontconfig can't be set up; the list then stays empty, and searches find nothing.
  Owned<FcConfig> config{FcInitLoadConfigAndFonts()};
  std::string language;
  FontCatalog catalog;
  std::unordered_map<FcPattern*, FontCatalog::Entry*> entries;

  // For text in a proportional font, and in a fixed-pitch one.
  std::once_flag sorted[2];
  std::vector<Fallback> fallbacks[2];
  std::unordered_map<uint64_t, FontFace*> face_for_char;

  List() {
    FcFontSet* fonts = config ? FcConfigGetFonts(config.get(), FcSetSystem) : nullptr;
    if (!fonts) return;
    // Has to be known before the loop, as it decides which family name goes first.
    language = text_of(default_pattern(config.get(), false).get(), FC_LANG);
    for (FcPattern* pattern : std::span(fonts->fonts, static_cast<size_t>(fonts->nfont))) {
      auto entry = entry_of(pattern);
      if (!entry) continue;
      entries[pattern] = &catalog.add(families_of(pattern, language), *std::move(entry));
    }
  }

  /// The fonts that the system would take for any character, best first.
  const std::vector<Fallback>& fallbacks_for(bool fixed_pitch) {
    // Usually done ahead by the loader thread; a caller that needs it sooner sorts here or waits.
    std::call_once(sorted[fixed_pitch], [&] {
      if (!config) return;
      FcResult result;
      // Untrimmed: fonts that add no new characters stay in the list, because `first` may turn
      // down an earlier font that has the character.
      Owned<FcFontSet> fonts(FcFontSort(config.get(),
                                        default_pattern(config.get(), fixed_pitch).get(), FcFalse,
                                        nullptr, &result));
      if (!fonts) return;
      for (FcPattern* pattern : std::span(fonts->fonts, static_cast<size_t>(fonts->nfont))) {
        // The sorted set holds the same patterns as the config, so the pointer is enough to find
        // the entry. What `entry_of` refused isn't there and is passed over.
        auto entry = entries.find(pattern);
        FcCharSet* characters = nullptr;
        FcPatternGetCharSet(pattern, FC_CHARSET, 0, &characters);
        if (entry == entries.end() || !characters) continue;
        fallbacks[fixed_pitch].push_back(
            {characters, text_of(pattern, FC_FAMILY), entry->second, flag_of(pattern, FC_COLOR)});
      }
    });
    return fallbacks[fixed_pitch];
  }

  /// The first face that may have the character and for which `shows` is true.
  template <class F>
  FontFace* first(char32_t character, FaceStyle style, bool fixed_pitch, bool color, F shows) {
    for (const Fallback& fallback : fallbacks_for(fixed_pitch)) {
      // The character set comes from fontconfig, so fonts without the character are ruled out
      // before a face is asked for.
      if (fallback.is_color != color || !FcCharSetHasChar(fallback.characters, character)) continue;
      // The family may have a face in that very style.
      FontFace* face = catalog.find(fallback.family, style);
      if (shows(face)) return face;
      // The face in the wanted style may lack the character, so next comes the very one whose
      // character set had it.
      face = catalog.open(*fallback.entry, style);
      if (shows(face)) return face;
    }
    return nullptr;
  }
};

SystemFonts::SystemFonts() {
  auto loader = base::Thread::start("font-list", [this] {
    List& list = loaded();
    list.fallbacks_for(false);
    list.fallbacks_for(true);
  });
  // If the thread can't be started, the first method that needs the list builds it.
  if (loader) loader_ = std::move(*loader);
}

SystemFonts::~SystemFonts() = default;

SystemFonts::List& SystemFonts::loaded() {
  // Runs once in the life of the object; after that only `refresh` replaces `list_`.
  std::call_once(load_, [&] { list_ = std::make_unique<List>(); });
  return *list_;
}

bool SystemFonts::refresh() {
  List& list = loaded();
  if (!list.config || FcConfigUptoDate(list.config.get())) return false;
  // The thread may still be reading `list_` or sorting, so it has to end before the list is
  // exchanged.
  loader_.join();
  // The old list is kept because faces that were given out belong to its catalog.
  old_lists_.push_back(std::exchange(list_, std::make_unique<List>()));
  return true;
}

// ---- Choices ----

const std::vector<std::string>& SystemFonts::families() {
  return loaded().catalog.families();
}

FontFace* SystemFonts::find(std::string_view family, FaceStyle style) {
  return loaded().catalog.find(family, style);
}

const std::string& SystemFonts::language() {
  return loaded().language;
}

std::string SystemFonts::default_family(bool fixed_pitch) {
  List& list = loaded();
  if (!list.config) return {};
  FcResult result;
  Owned<FcPattern> match(FcFontMatch(
      list.config.get(), default_pattern(list.config.get(), fixed_pitch).get(), &result));
  return match ? text_of(match.get(), FC_FAMILY) : std::string();
}

FontFace* SystemFonts::find_for_char(char32_t character, FaceStyle style, bool fixed_pitch,
                                     bool emoji) {
  List& list = loaded();
  // At most 1000, the weight needs 10 bits and can't reach the flags from bit 48 on; the character
  // has the low 32 bits. Fractions are dropped, so 400.5 shares its answer with 400.
  uint64_t weight = static_cast<uint64_t>(std::clamp(style.weight, 0.0f, 1000.0f));
  uint64_t key = character | weight << 32 | uint64_t{style.italic} << 48 |
                 uint64_t{fixed_pitch} << 49 | uint64_t{emoji} << 50;
  constexpr size_t most_characters = 1 << 16;
  // Has to come before the new entry, since `known` points into the map until the answer is
  // stored.
  if (list.face_for_char.size() == most_characters) list.face_for_char.clear();
  // The entry starts as null, and a search without result leaves it so: a character that no font
  // has isn't searched for again.
  auto [known, is_new] = list.face_for_char.try_emplace(key);
  if (!is_new) return known->second;

  // A colour font needn't have colours for each character, nor in a form that can be drawn.
  auto shows = [&](const FontFace* face) {
    uint32_t glyph = face ? face->glyph_for_char(character) : 0;
    if (glyph == 0 || !face->is_color()) return glyph != 0;
    return face->has_color(glyph) || (!emoji && face->ink_box(glyph).width > 0);
  };
  FontFace* face = list.first(character, style, fixed_pitch, emoji, shows);
  // Better a face of the other kind than none: an emoji without colours, or a plain character from
  // a colour font that can draw it.
  if (!face) face = list.first(character, style, fixed_pitch, !emoji, shows);
  return known->second = face;
}

FontFace* SystemFonts::find_narrow(char32_t character, FaceStyle style, float most_ems) {
  // Unlike `find_for_char`, this remembers nothing and walks the fallbacks at each call.
  return loaded().first(character, style, true, false, [&](const FontFace* face) {
    return face && face->is_narrow(character, most_ems);
  });
}

}  // namespace platform::text
