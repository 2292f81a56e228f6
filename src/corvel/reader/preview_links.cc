/*
 * Turns link destinations into targets and heading texts into slugs, and keeps the place of each
 * slug. Names go through the same slug function when they are entered and when they are looked up,
 * so a link may spell a heading loosely.
 */
#include "corvel/reader/preview_links.h"

#include "base/ascii.h"
#include "base/trim.h"
#include "base/unicode/letter_case.h"
#include "base/unicode/letters.h"
#include "base/utf8.h"

namespace corvel {

std::string normalize_link_target(markdown::LinkType type, std::string_view destination) {
  std::string target(destination);
  if (type == markdown::LinkType::Email) return "mailto:" + target;
  if (type != markdown::LinkType::Wiki) return target;
  // Without a '#' this is the whole length, so the insertion below appends: "b" gets "b.md", and
  // "a/b#c" gets "a/b.md#c".
  const size_t sign = std::min(destination.find('#'), destination.size());
  const std::string_view path = destination.substr(0, sign);
  const std::string_view name = path.substr(path.find_last_of("/\\") + 1);
  const bool lacks_ending = !name.empty() && !name.contains('.') && !path.contains(':');
  return lacks_ending ? target.insert(sign, ".md") : target;
}

std::string heading_slug(std::string_view text) {
  std::string slug;
  bool is_apart = false, is_ascii = true;
  while (!text.empty()) {
    const base::DecodedChar next = base::decode_char(text);
    if (base::is_white_space(next.code)) {
      // The hyphen waits for the next character that is kept, so white space at either end adds
      // none.
      is_apart = !slug.empty();
    } else if (next.code == '_' || next.code == '-' || base::is_letter_or_digit(next.code)) {
      if (is_apart) slug += '-';
      is_apart = false;
      slug += base::ascii_lower(text[0]);
      slug += text.substr(1, next.length - 1);
      is_ascii &= next.length == 1;
    }
    text.remove_prefix(next.length);
  }
  return is_ascii ? slug : base::to_lower(slug);
}

void AnchorMap::insert_unique(std::string_view text, size_t offset) {
  // Nobody links to what follows after a million headings, but everybody would wait for it.
  constexpr size_t most = 1 << 20;
  const std::string slug = heading_slug(text);
  if (slug.empty() || anchors_.size() == most) return;
  const Anchor anchor{static_cast<uint32_t>(offset)};
  auto [first, is_new] = anchors_.try_emplace(slug, anchor);
  if (is_new) return;
  // The map doesn't move its entries when names are added, so this reference stays good.
  uint32_t& uses = first->second.uses;
  // With "x", "X" and "x-1" in this order, the second becomes "x-1" and the third, finding that
  // taken, "x-1-1". The count stays with the first entry, so a later "x" goes on from there.
  do is_new = anchors_.try_emplace(slug + '-' + std::to_string(uses++), anchor).second;
  while (!is_new);
}

std::optional<size_t> AnchorMap::find(std::string_view text) const {
  auto anchor = anchors_.find(heading_slug(text));
  return anchor == anchors_.end() ? std::nullopt : std::optional<size_t>(anchor->second.offset);
}

}  // namespace corvel
