/*
 * Gathers an entry's texts into one upper-case string with a span for each field, and ranks the
 * fields in which a typed word or the whole query is found. `best_field` and `phrase_field` walk
 * the spans in the order in which the constructor added them, so of equal ranks the earlier field
 * wins. `collect_matches` joins their answers for one query, and `field_text` leads from a match
 * back to the entry's text as it was written.
 */
#include "corvel/jump/jump_search.h"

#include <algorithm>

#include "base/trim.h"
#include "base/unicode/letter_case.h"
#include "base/utf8.h"

namespace corvel {

namespace {

// Ranks of a place.
constexpr uint8_t equal = 0;
constexpr uint8_t begins = 1;
constexpr uint8_t last_folder = 2;
constexpr uint8_t inside_name = 3;
constexpr uint8_t inside_path = 4;
constexpr uint8_t inside_tab_or_server = 5;
constexpr uint8_t elsewhere = 6;

// "/HOME/ME/WORK/" is first cut behind the K, then behind the last separator, which leaves "WORK".
// Without a separator `npos + 1` wraps to 0 and the whole path stays; a path of separators alone
// gives an empty piece.
std::string_view last_piece(std::string_view path) {
  size_t end = path.find_last_not_of("/\\");
  if (end == std::string_view::npos) return {};
  path = path.substr(0, end + 1);
  return path.substr(path.find_last_of("/\\") + 1);
}

/// How good it is that `text` was found in this field.
uint8_t rank_of(JumpField field, std::string_view value, std::string_view text) {
  // Doesn't check that `text` is in `value`: where it isn't, the result is `inside_name` or worse,
  // and `phrase_field` relies on that.
  switch (field) {
    case JumpField::Title:
    case JumpField::SpaceLabel:
    case JumpField::PaneId:
    case JumpField::TabLabel:
      if (value == text) return equal;
      if (value.starts_with(text)) return begins;
      return field == JumpField::TabLabel ? inside_tab_or_server : inside_name;
    case JumpField::Directory: return last_piece(value) == text ? last_folder : inside_path;
    case JumpField::Server: return inside_tab_or_server;
    default: return elsewhere;
  }
}

}  // namespace

// ---- The haystack ----

JumpHaystack::JumpHaystack(const JumpEntry& entry) {
  text.reserve(128);
  spans.reserve(8);
  const ProjectedRow& row = entry.row;
  add(JumpField::Title, 0, row.title);
  add(JumpField::SpaceLabel, 0, row.space_label);
  add(JumpField::PaneId, 0, row.pane_id);
  add(JumpField::TabLabel, 0, row.tab_label);
  add(JumpField::Directory, 0, row.directory);
  add(JumpField::Server, 0, entry.server_label);
  if (row.pane_detail) add(JumpField::PaneDetail, 0, *row.pane_detail);
  add(JumpField::SpaceId, 0, row.space_id);
  add(JumpField::SpaceRoot, 0, row.space_root);
  if (!row.title_sources) return;
  const PaneTitles& titles = *row.title_sources;
  // Counts absent titles too, so that `field_text` finds the same title by its number: a lone
  // terminal title has 2.
  uint8_t index = 0;
  for (const auto* title : {&titles.title, &titles.stripped, &titles.terminal}) {
    if (*title) add(JumpField::OtherTitle, index, **title);
    ++index;
  }
}

void JumpHaystack::add(JumpField field, uint8_t index, std::string_view value) {
  // Programs set titles of any length; nobody looks for what is behind this.
  constexpr size_t longest = 4096;
  auto start = static_cast<uint32_t>(text.size());
  text += base::to_upper(base::cut_utf8(value, longest));
  spans.push_back({field, index, start, static_cast<uint32_t>(text.size())});
  // Lies outside the span. Without it the end of one field and the start of the next would read as
  // one word when the whole `text` is searched.
  text += '\n';
}

std::string_view JumpHaystack::text_of(const Span& span) const {
  return std::string_view(text).substr(span.start, span.end - span.start);
}

std::optional<JumpMatch> JumpHaystack::best_field(const base::SearchWord& term) const {
  std::optional<JumpMatch> best;
  // One search spares the walk for panes without the word. A hit isn't enough, though: among
  // several words "12" stands in "112", but `has_word` refuses it.
  if (!text.contains(term.text)) return best;
  for (const Span& span : spans) {
    std::string_view value = text_of(span);
    if (!base::has_word(value, term)) continue;
    uint8_t rank = rank_of(span.field, value, term.text);
    if (!best || rank < best->rank) best = {rank, span.field, span.index};
    if (rank == equal) break;
  }
  return best;
}

std::optional<JumpMatch> JumpHaystack::phrase_field(std::string_view query) const {
  std::optional<JumpMatch> best;
  if (!text.contains(query)) return best;
  for (const Span& span : spans) {
    uint8_t rank = rank_of(span.field, text_of(span), query);
    // Drops fields without the query as well as those that only have it inside. An equal text, a
    // beginning or the last folder is left.
    if (rank < inside_name && (!best || rank < best->rank)) best = {rank, span.field, span.index};
  }
  return best;
}

// ---- The query ----

JumpQuery::JumpQuery(std::string_view typed)
    : text(base::to_upper(base::trim(typed))), terms(base::search_words(text)), name(typed) {}

std::vector<JumpMatch> collect_matches(const JumpHaystack& haystack, const JumpQuery& query) {
  std::vector<JumpMatch> matches;
  auto add = [&](const std::optional<JumpMatch>& match) {
    // The rank isn't compared, so the first match of a field stays: for "make all" in a title of
    // just that, the phrase gives rank 0, and MAKE with rank 1 and ALL with rank 3 are dropped.
    auto is_same = [&](const JumpMatch& other) {
      return other.field == match->field && other.index == match->index;
    };
    if (match && std::ranges::none_of(matches, is_same)) matches.push_back(*match);
  };
  if (query.is_phrase()) add(haystack.phrase_field(query.text));
  for (const base::SearchWord& term : query.terms) add(haystack.best_field(term));
  return matches;
}

// The view points into the entry, which has to outlive it. A text that the entry lacks comes back
// empty.
std::string_view field_text(const JumpEntry& entry, const JumpMatch& match) {
  const ProjectedRow& row = entry.row;
  switch (match.field) {
    case JumpField::Title: return row.title;
    case JumpField::SpaceLabel: return row.space_label;
    case JumpField::PaneId: return row.pane_id;
    case JumpField::TabLabel: return row.tab_label;
    case JumpField::Directory: return row.directory;
    case JumpField::Server: return entry.server_label;
    case JumpField::PaneDetail: return row.pane_detail ? *row.pane_detail : std::string_view();
    case JumpField::SpaceId: return row.space_id;
    case JumpField::SpaceRoot: return row.space_root;
    case JumpField::OtherTitle: break;
  }
  if (!row.title_sources) return {};
  const PaneTitles& titles = *row.title_sources;
  const auto* title = match.index == 0   ? &titles.title
                      : match.index == 1 ? &titles.stripped
                                         : &titles.terminal;
  return *title ? std::string_view(**title) : std::string_view();
}

}  // namespace corvel
