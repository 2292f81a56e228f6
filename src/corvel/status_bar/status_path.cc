/*
 * Turns the facts into the path that says where the user is: the connection, the space, the tab's
 * title and the pane's title. Texts from outside are cut and cleaned first, and one function
 * appends them all and drops blank ones, so that a separator stands only between texts that are
 * there. The path ends early behind the connection while something else is in front, and behind a
 * placeholder where there is no session.
 */
#include "corvel/status_bar/status_path.h"

#include "base/control_chars.h"
#include "base/trim.h"
#include "base/utf8.h"

namespace corvel {

/// Programs set titles of any length; no window shows more than this.
static constexpr size_t longest_text = 4096;

static std::string clean(std::string_view text) {
  return base::sanitize_control_chars(base::cut_utf8(text, longest_text));
}

static void add(StatusPath& path, std::string text, StatusSpanStyle kind) {
  if (base::trim(text).empty()) return;
  std::string_view separator;
  // The separator depends on the segment before, not on the new one: "local", "Проект" and
  // "Сборка" become "Локально", " · Проект" and " › Сборка". The first segment has an empty one.
  if (!path.segments.empty())
    separator = path.segments.back().kind == StatusSpanStyle::Space ? " › " : " · ";
  path.segments.push_back({std::move(text), separator, kind});
}

StatusPath status_path_segments(const StatusFacts& facts) {
  StatusPath path;
  path.named = facts.given_name && !base::trim(*facts.given_name).empty();
  std::string_view source = facts.source_caption;
  if (source == "local") source = "Локально";
  add(path, clean(path.named ? *facts.given_name : source), StatusSpanStyle::Plain);
  if (facts.palette_open) return path;
  if (!facts.session) {
    add(path, "Нет сессии", StatusSpanStyle::Plain);
    return path;
  }
  add(path, clean(*facts.session), StatusSpanStyle::Space);

  std::string title = clean(facts.title);
  std::string subtitle = clean(facts.subtitle);
  // Compared before the title is moved away below. Blanks at the ends don't count.
  bool are_equal = base::trim(title) == base::trim(subtitle);
  if (facts.tab_paused) {
    // A blank text gets no mark; with one, add() would no longer see that it is blank and would
    // show a lone "‖".
    for (std::string* text : {&title, &subtitle})
      if (!base::trim(*text).empty()) text->insert(0, "‖ ");
  }
  add(path, std::move(title), StatusSpanStyle::Tab);
  if (!are_equal) add(path, std::move(subtitle), StatusSpanStyle::Plain);
  return path;
}

}  // namespace corvel
