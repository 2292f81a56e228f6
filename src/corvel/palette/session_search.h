// The texts of a session by which its spaces, tabs and panes are found, folded once for as long as
// the session stays as it is: a letter that is typed only looks into them.
#pragma once
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/search_words.h"
#include "corvel/backend/projected_session.h"
#include "corvel/jump/typed_name.h"

namespace corvel {

/// The typed words that were not found yet: a bit for each.
using WordsLeft = uint64_t;

/// What was typed into the filter.
struct FilterWords {
  FilterWords() = default;
  explicit FilterWords(std::string_view filter);

  bool empty() const { return words.empty(); }
  WordsLeft all() const;
  /// What is still left of `left` after looking into the text, which is in lower case.
  WordsLeft left_by(std::string_view text, WordsLeft left) const;

  /// As many as there are bits at most: nobody types more.
  std::vector<base::SearchWord> words;
  /// The same text as the name of a terminal.
  TypedName name;
};

class SessionSearch {
 public:
  explicit SessionSearch(const ProjectedSession& session);
  explicit SessionSearch(std::span<const ProjectedRow> panes);

  // The texts of a space, a tab or a pane, by its number in the whole session.

  std::string_view space(size_t index) const { return spaces_[index]; }
  std::string_view tab(size_t index) const { return tabs_[index]; }
  std::string_view pane(size_t index) const { return panes_[index]; }

 private:
  /// Texts one behind the other.
  class Texts {
   public:
    void add(std::string_view text);
    std::string_view operator[](size_t index) const;

   private:
    std::string text_;
    std::vector<size_t> ends_;
  };
  void add_pane(const ProjectedRow& row);

  Texts spaces_;
  Texts tabs_;
  Texts panes_;
  std::string line_;
};

}  // namespace corvel
