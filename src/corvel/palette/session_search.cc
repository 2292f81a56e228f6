/*
 * Splits the filter into words and keeps the lower-case texts they are looked up in. FilterWords
 * tracks the missing words as bits, which callers pass from one text to the next until none is
 * left. SessionSearch numbers its texts in the order SessionMatch visits the session, and both
 * must change together.
 */
#include "corvel/palette/session_search.h"

#include <fmt/format.h>

#include "base/unicode/letter_case.h"
#include "base/utf8.h"
#include "corvel/palette/session_rows.h"

namespace corvel {

// ---- What is typed ----

FilterWords::FilterWords(std::string_view filter)
    : words(base::search_words(base::to_lower(filter))), name(filter) {
  constexpr size_t most = 64;
  if (words.size() > most) words.resize(most);
}

WordsLeft FilterWords::all() const {
  // Three words give 7, the lowest three bits. No words are a case apart, because a shift by all
  // 64 bits is undefined.
  return words.empty() ? 0 : ~WordsLeft{0} >> (64 - words.size());
}

WordsLeft FilterWords::left_by(std::string_view text, WordsLeft left) const {
  for (size_t i = 0; i < words.size(); ++i) {
    WordsLeft bit = WordsLeft{1} << i;
    if ((left & bit) && base::has_word(text, words[i])) left &= ~bit;
  }
  return left;
}

// ---- Where it is looked for ----

void SessionSearch::Texts::add(std::string_view text) {
  text_ += base::to_lower(text);
  ends_.push_back(text_.size());
}

std::string_view SessionSearch::Texts::operator[](size_t index) const {
  // Only the ends are stored: after "ab" and "cde" they are 2 and 5, so text 1 starts at 2 and has
  // 3 bytes. An empty text still takes a number.
  size_t start = index == 0 ? 0 : ends_[index - 1];
  return std::string_view(text_).substr(start, ends_[index] - start);
}

SessionSearch::SessionSearch(std::span<const ProjectedRow> panes) {
  for (const ProjectedRow& pane : panes) add_pane(pane);
}

SessionSearch::SessionSearch(const ProjectedSession& session) {
  for (const SpaceNode& space : session.spaces) {
    spaces_.add(fmt::format("{}\n{}\n{}", space.label, space.id, space.root));
    for (size_t i = 0; i < space.tabs.size(); ++i) {
      // The displayed title goes in, so an unnamed tab is found by its "Вкладка 2" too.
      tabs_.add(fmt::format("{}\n{}", tab_title(space, i), space.tabs[i].id));
      for (const PaneNode& pane : space.tabs[i].panes) add_pane(pane.row);
    }
  }
}

void SessionSearch::add_pane(const ProjectedRow& row) {
  line_.clear();
  auto add = [this](std::string_view text) {
    // Programs set titles of any length; nobody looks for what is behind this.
    constexpr size_t longest = 4096;
    line_.append(base::cut_utf8(text, longest)).push_back('\n');
  };
  add(row.title);
  add(row.directory);
  add(row.pane_id);
  if (row.pane_detail) add(*row.pane_detail);
  if (const PaneTitles* titles = row.title_sources.get()) {
    for (const auto* title : {&titles->title, &titles->stripped, &titles->terminal})
      if (*title) add(**title);
  }
  panes_.add(line_);
}

}  // namespace corvel
