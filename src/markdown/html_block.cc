/*
 * Decides whether a line begins a block of raw HTML, and which line ends it. `html_block_end`
 * picks the end from the way the line starts, and its result is what `ends_html_block` takes as
 * `end`. Such an end is a text to look for, or empty if a blank line ends the block, or
 * `verbatim_end`, which stands for the closing tag of any verbatim element.
 */
#include "markdown/html_block.h"

#include <algorithm>

#include "base/ascii.h"
#include "markdown/scan.h"

namespace markdown {

/// Elements whose text is no Markdown; each ends with the tag of any of them.
static constexpr std::string_view verbatim_tags[] = {"pre", "script", "style", "textarea"};
static constexpr std::string_view verbatim_end = "</";

static constexpr std::string_view block_tags[] = {
    "address",  "article",  "aside",    "base",       "basefont", "blockquote", "body",   "caption",
    "center",   "col",      "colgroup", "dd",         "details",  "dialog",     "dir",    "div",
    "dl",       "dt",       "fieldset", "figcaption", "figure",   "footer",     "form",   "frame",
    "frameset", "h1",       "h2",       "h3",         "h4",       "h5",         "h6",     "head",
    "header",   "hr",       "html",     "iframe",     "legend",   "li",         "link",   "main",
    "menu",     "menuitem", "nav",      "noframes",   "ol",       "optgroup",   "option", "p",
    "param",    "search",   "section",  "summary",    "table",    "tbody",      "td",     "tfoot",
    "th",       "thead",    "title",    "tr",         "track",    "ul"};

static bool starts_with_tag(std::string_view text, std::string_view tag) {
  // Only the text is put in lower case, so `tag` must be so already. A text shorter than the tag
  // is unequal.
  return std::ranges::equal(text.substr(0, tag.size()), tag, {}, base::ascii_lower);
}

std::optional<std::string_view> html_block_end(std::string_view line, bool is_in_paragraph) {
  if (line.starts_with("<!--")) return "-->";
  if (line.starts_with("<?")) return "?>";
  if (line.starts_with("<![CDATA[")) return "]]>";
  if (line.starts_with("<!") && line.size() > 2 && base::is_ascii_letter(line[2])) return ">";

  const bool closes = line.starts_with("</");
  // Without "</" the first character is dropped unseen, so the line must begin with "<"; an empty
  // one would make `substr` throw.
  const std::string_view name = line.substr(closes ? 2 : 1);
  auto is = [&](std::string_view tag) {
    if (!starts_with_tag(name, tag)) return false;
    const std::string_view rest = name.substr(tag.size());
    // The name has to end here, or "<preface>" would count as "pre".
    return rest.empty() || is_blank(rest[0]) || rest[0] == '>' || rest.starts_with("/>");
  };
  if (!closes && std::ranges::any_of(verbatim_tags, is)) return verbatim_end;
  if (std::ranges::any_of(block_tags, is)) return "";
  // Any other tag has the line for itself.
  std::optional<size_t> end = is_in_paragraph ? std::nullopt : scan_tag(line, 0);
  return end && skip_blanks(line, *end) == line.size() ? std::optional(std::string_view())
                                                       : std::nullopt;
}

bool ends_html_block(std::string_view line, std::string_view end) {
  if (end.empty()) return false;
  if (end != verbatim_end) return line.contains(end);
  // Goes on behind a tag that doesn't fit: in "</b></pre>" the second one ends the block.
  for (size_t at = 0; (at = line.find(verbatim_end, at)) != line.npos;) {
    at += verbatim_end.size();
    for (std::string_view tag : verbatim_tags) {
      if (starts_with_tag(line.substr(at), tag) && line.substr(at + tag.size()).starts_with('>'))
        return true;
    }
  }
  return false;
}

}  // namespace markdown
