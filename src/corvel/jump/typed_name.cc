#include "corvel/jump/typed_name.h"

#include <array>
#include <functional>

#include "base/search_words.h"
#include "base/trim.h"
#include "base/unicode/letter_case.h"

namespace corvel {

TypedName::TypedName(std::string_view typed) {
  for (const base::SearchWord& word : base::search_words(base::to_lower(typed)))
    words_ += (words_.empty() ? " " : "") + word.text + ' ';
}

/// Takes the whole name out of the words. False where it isn't there.
static bool take_name(std::string& words, std::string_view name) {
  name = base::trim(name);
  // No letter is more than three times as long in upper case, and titles can have any length.
  if (name.empty() || name.size() > 3 * words.size()) return false;
  const std::string folded = base::to_lower(name);
  size_t at = words.find(folded);
  while (at != std::string::npos && (words[at - 1] != ' ' || words[at + folded.size()] != ' '))
    at = words.find(folded, at + 1);
  if (at == std::string::npos) return false;
  words.erase(at, folded.size() + 1);
  return true;
}

Meant TypedName::look_at(const ProjectedRow& pane, std::string_view server, bool is_near,
                         const PaneSpace& shown) const {
  if (words_.empty()) return Meant::Found;
  const PaneTitles* titles = pane.title_sources.get();
  const bool is_named = !titles || (pane.title != titles->title && pane.title != titles->stripped);
  const std::string_view title = is_named ? std::string_view(pane.title) : std::string_view();
  auto is_typed = [this](std::string_view name) {
    std::string words = words_;
    return take_name(words, name);
  };
  const bool has_name = is_typed(pane.tab_label) || is_typed(title);
  // The longest first: "web 1" is a space, though its terminals are called 1, 2, 3, too.
  std::array<std::string_view, 4> names{pane.tab_label, title, pane.space_label, server};
  std::ranges::sort(names, std::greater(), &std::string_view::size);
  std::string left = words_;
  for (std::string_view name : names) take_name(left, name);
  const auto other_words = static_cast<size_t>(std::ranges::count(left, ' ') - 1);
  const bool is_titled = !is_named && take_name(left, pane.title);
  if (left.size() == words_.size()) return Meant::Found;
  is_near = is_near && pane.instance_uuid == shown.instance_uuid;
  return {.other_words = other_words,
          .is_untitled = !is_titled,
          .is_elsewhere = !is_near,
          .is_unnamed = !has_name,
          .is_in_other_space = !is_near || pane.space_id != shown.space_id};
}

}  // namespace corvel
