// Does a pane match what was typed, how well, and where? Each pane's texts are put into one
// haystack once; a word is then looked up in it. All texts here are in upper case.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/search_words.h"
#include "corvel/backend/projected_session.h"
#include "corvel/backend/slot_id.h"
#include "corvel/jump/typed_name.h"

namespace corvel {

/// A pane that can be jumped to.
struct JumpEntry {
  std::string server_label;
  ProjectedRow row;
  SlotId connection = SlotId::None;
};

enum class JumpField : uint8_t {
  Title,
  SpaceLabel,
  PaneId,
  TabLabel,
  Directory,
  Server,
  PaneDetail,
  SpaceId,
  SpaceRoot,
  /// One of the pane's other titles.
  OtherTitle,
};

/// The place where something was found. A smaller rank is a better one.
struct JumpMatch {
  uint8_t rank = 0;
  JumpField field = JumpField::Title;
  /// Which of the other titles it is.
  uint8_t index = 0;
  friend bool operator==(const JumpMatch&, const JumpMatch&) = default;
};

struct JumpHaystack {
  explicit JumpHaystack(const JumpEntry& entry);

  /// All fields, a line each.
  std::string text;
  struct Span {
    JumpField field;
    uint8_t index;
    uint32_t start;
    uint32_t end;
  };
  std::vector<Span> spans;

  /// None when the word is in no field.
  std::optional<JumpMatch> best_field(const base::SearchWord& term) const;
  /// The best field that is the whole query, or begins with it.
  std::optional<JumpMatch> phrase_field(std::string_view query) const;

 private:
  void add(JumpField field, uint8_t index, std::string_view value);
  std::string_view text_of(const Span& span) const;
};

struct JumpQuery {
  JumpQuery() = default;
  explicit JumpQuery(std::string_view typed);

  /// Without blanks at its ends.
  std::string text;
  std::vector<base::SearchWord> terms;
  TypedName name;

  bool is_phrase() const { return terms.size() > 1; }
};

/// The places where the query was found: the one for the whole query first, each place once.
std::vector<JumpMatch> collect_matches(const JumpHaystack& haystack, const JumpQuery& query);

/// The text of the entry that a match was found in.
std::string_view field_text(const JumpEntry& entry, const JumpMatch& match);

}  // namespace corvel
