// Finds what isn't plain text, in time that grows with the length of the text: whatever looks for
// an end remembers where there is none.
#include "markdown/inlines.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <array>

#include "base/ascii.h"
#include "base/byte_set.h"
#include "base/trim.h"
#include "base/utf8.h"
#include "markdown/entities.h"
#include "markdown/scan.h"

namespace markdown {

// ---- The text ----

void LineText::clear() {
  text.clear();
  shifts_.clear();
}

// A shift is noted only where the distance between text and source changes. With "> ab\n> cd",
// "ab\n" stands at place 0 and offset 2, "cd" at 3 and 7: the steps 3 and 5 differ, so a second
// shift is needed. Both numbers are held in 32 bits.
void LineText::add(std::string_view piece, size_t offset) {
  const auto place = static_cast<uint32_t>(text.size()), source = static_cast<uint32_t>(offset);
  if (shifts_.empty() || place - shifts_.back().place != source - shifts_.back().offset)
    shifts_.push_back({place, source});
  text += piece;
}

// The last shift at or before the place counts. In the example of `add`, place 4 gives 4 - 3 + 7 =
// 8. Places ahead of the first shift are returned as they are.
size_t LineText::offset_of(size_t place) const {
  auto after = std::ranges::upper_bound(shifts_, place, {}, &Shift::place);
  return after == shifts_.begin() ? place : place - after[-1].place + after[-1].offset;
}

// Drops what was found in the last text, then reads from left to right; each reader returns the
// place to go on from. Emphasis is paired at the end, except within links, where `close_bracket`
// has done it already. `text` must not change meanwhile, as a view into it is kept.
void InlineReader::read(const LineText& text, size_t start) {
  lines_ = &text;
  text_ = text.text;
  marks_.clear();
  delimiters_.clear();
  brackets_.clear();
  closed_brackets_ = 0;
  links_.clear();
  characters_.clear();
  // The lists of closers and the notes of missing ends hold for one text; kept, they would speak
  // of places in the last one.
  has_backticks_ = has_dollars_ = false;
  std::ranges::fill(is_gone_, false);

  static constexpr base::ByteSet signs("\\`$<&*_~[!]");
  size_t at = start;
  while ((at = signs.find_in(text_, at)) != text_.npos) at = read_mark(at);
  match_delimiters(0);
  // The outer of two emphases is found after the inner one.
  std::ranges::sort(marks_, {}, &Mark::start);
  // Put in after the sort: with `start` 0 it is empty and may share its place with another mark,
  // and behind that one it would set `tell` back to 0.
  marks_.insert(marks_.begin(), Mark{.start = 0, .length = static_cast<uint32_t>(start)});
  tell();
}

// Each way out yields a place behind `at`, or the loop in `read` would not end. A sign that proves
// to be plain gets no mark, so `tell` passes it on as text.
size_t InlineReader::read_mark(size_t at) {
  const bool opens_bracket = at + 1 < text_.size() && text_[at + 1] == '[';
  switch (text_[at]) {
    case '\\': return read_backslash(at);
    case '`': return read_code(at);
    case '$': return read_math(at);
    case '<': return read_angle(at);
    case '[': return open_bracket(at);
    case ']': return close_bracket(at);
    case '!': return opens_bracket ? open_bracket(at) : at + 1;
    case '&': {
      scratch_.clear();
      const size_t length = read_entity(text_.substr(at), scratch_);
      if (length == 0) return at + 1;
      characters_.push_back(scratch_);
      return add(Mark::Type::Characters, at, at + length, characters_.size() - 1);
    }
    default: return read_delimiters(at);
  }
}

size_t InlineReader::add(Mark::Type type, size_t start, size_t end, size_t index) {
  marks_.push_back({static_cast<uint32_t>(start), static_cast<uint32_t>(end - start), type,
                    static_cast<uint32_t>(index)});
  return end;
}

// The mark covers the backslash alone, so that isn't told, while the sign behind it remains text;
// going on two places further keeps the sign from being read. Before a letter or at the end of the
// text the backslash itself stays. Before a line feed it makes a hard break, which takes the feed
// with it.
size_t InlineReader::read_backslash(size_t at) {
  if (at + 1 == text_.size()) return at + 1;
  if (text_[at + 1] == '\n') return add(Mark::Type::HardBreak, at, at + 2);
  if (!is_ascii_punctuation(text_[at + 1])) return at + 1;
  add(Mark::Type::Nothing, at, at + 1);
  return at + 2;
}

// ---- What ends with the same signs as it begins ----

size_t InlineReader::count_signs(size_t at) const {
  return std::min(text_.find_first_not_of(text_[at], at), text_.size()) - at;
}

// The list must be sorted by length, then by start, so the first entry not below the pair is the
// nearest run of that length. With the runs (1, 0), (1, 7) and (2, 3), a search for length 1 from
// place 1 finds the one at 7.
const InlineReader::Closer* InlineReader::find_closer(const std::vector<Closer>& closers,
                                                      size_t length, size_t from) {
  const Closer first{static_cast<uint32_t>(length), static_cast<uint32_t>(from)};
  auto closer = std::ranges::lower_bound(closers, first);
  return closer != closers.end() && closer->length == length ? &*closer : nullptr;
}

void InlineReader::list_backticks() {
  has_backticks_ = true;
  backticks_.clear();
  for (size_t at = 0; (at = text_.find('`', at)) != text_.npos;) {
    // Runs are listed whole: three backticks can't end a code that two began. Backslashes aren't
    // heeded, as they have no force within code.
    const size_t count = count_signs(at);
    backticks_.push_back({static_cast<uint32_t>(count), static_cast<uint32_t>(at)});
    at += count;
  }
  std::ranges::sort(backticks_);
}

size_t InlineReader::read_code(size_t at) {
  if (!has_backticks_) list_backticks();
  const size_t count = count_signs(at);
  const Closer* closer = find_closer(backticks_, count, at + count);
  // Without an end the whole run is passed over; its shorter parts aren't tried.
  return closer ? add(Mark::Type::Code, at, closer->start + count) : at + count;
}

void InlineReader::list_dollars() {
  has_dollars_ = true;
  dollars_.clear();
  static constexpr base::ByteSet signs("$\\");
  for (size_t at = 0; (at = signs.find_in(text_, at)) != text_.npos;) {
    if (text_[at] == '\\') {
      // The character after a backslash is skipped, so an escaped dollar closes nothing.
      at += 2;
      continue;
    }
    // A single dollar closes right behind something that isn't blank, and not before a digit; in
    // "$5 to $6" the second one fails on both counts. Runs of three or more close nothing.
    const size_t count = count_signs(at), end = at + count;
    // "from $5 to $6" is about money.
    const bool closes = count == 2 || (count == 1 && at > 0 && !is_blank_or_feed(text_[at - 1]) &&
                                       (end == text_.size() || !base::is_digit(text_[end])));
    if (closes) dollars_.push_back({static_cast<uint32_t>(count), static_cast<uint32_t>(at)});
    at = end;
  }
  std::ranges::sort(dollars_);
}

size_t InlineReader::read_math(size_t at) {
  if (!has_dollars_) list_dollars();
  const size_t count = count_signs(at), end = at + count;
  // Three or more dollars, dollars at the very end, or a single one before a blank open nothing.
  if (count > 2 || end == text_.size() || (count == 1 && is_blank_or_feed(text_[end]))) return end;
  const Closer* closer = find_closer(dollars_, count, end);
  if (!closer) return end;
  return add(count == 2 ? Mark::Type::DisplayMath : Mark::Type::Math, at, closer->start + count);
}

// ---- "<" ----

/// "<https://example.org>" or "<me@example.org>"; 0 for anything else.
static size_t scan_autolink(std::string_view text, size_t at, bool& is_email) {
  static constexpr base::ByteSet ends = base::ByteSet("<> \t\n").add_range(0, 0x1F);
  // The search stops at the first blank, control character or "<", so an address can't hold any of
  // them.
  const size_t end = ends.find_in(text, at + 1);
  if (end == text.npos || text[end] != '>') return 0;
  std::string_view target = text.substr(at + 1, end - at - 1);
  auto is_scheme_char = [](char c) {
    return base::is_ascii_letter_or_digit(c) || c == '+' || c == '.' || c == '-';
  };
  // A scheme has 2 to 32 characters and starts with a letter, so the "c" of "c:x" isn't one. What
  // follows the colon isn't checked further.
  const size_t scheme = std::ranges::find_if_not(target, is_scheme_char) - target.begin();
  if (scheme >= 2 && scheme <= 32 && scheme < target.size() && target[scheme] == ':' &&
      base::is_ascii_letter(target[0]))
    return end + 1;

  const size_t sign = target.find('@');
  static constexpr std::string_view name_signs = ".!#$%&'*+/=?^_`{|}~-";
  auto is_name_char = [](char c) {
    return base::is_ascii_letter_or_digit(c) || name_signs.contains(c);
  };
  if (sign == target.npos || sign == 0 ||
      !std::ranges::all_of(target.substr(0, sign), is_name_char))
    return 0;
  std::string_view host = target.substr(sign + 1);
  // Checks the host part by part between its dots. "a..b" fails for the empty part; a host without
  // a dot passes if it is one good part.
  for (;;) {
    std::string_view part = host.substr(0, host.find('.'));
    const bool is_name = !part.empty() && part.size() <= 63 && !part.starts_with('-') &&
                         !part.ends_with('-') && std::ranges::all_of(part, [](char c) {
                           return base::is_ascii_letter_or_digit(c) || c == '-';
                         });
    if (!is_name) return 0;
    if (part.size() == host.size()) break;
    host.remove_prefix(part.size() + 1);
  }
  is_email = true;
  return end + 1;
}

/// A comment, an instruction, a declaration, a section or a tag.
std::optional<size_t> InlineReader::scan_html(size_t at) {
  struct Form {
    std::string_view start, end;
  };
  // "<!" comes last, since comments and sections begin with it too.
  static constexpr Form forms[] = {
      {"<!--", "-->"}, {"<?", "?>"}, {"<![CDATA[", "]]>"}, {"<!", ">"}};
  const std::string_view rest = text_.substr(at);
  // These two are whole comments; the search below begins behind "<!--" and would miss their end.
  if (rest.starts_with("<!-->")) return at + 5;
  if (rest.starts_with("<!--->")) return at + 6;
  for (size_t i = 0; i < std::size(forms); ++i) {
    const Form& form = forms[i];
    if (!rest.starts_with(form.start)) continue;
    if (form.start == "<!" && (rest.size() < 3 || !base::is_ascii_letter(rest[2]))) break;
    // If no end was found from an earlier place, there is none from here either. A text full of
    // beginnings without an end thus costs one search to its end for each form.
    if (is_gone_[i]) return std::nullopt;
    const size_t end = text_.find(form.end, at + form.start.size());
    is_gone_[i] = end == text_.npos;
    return is_gone_[i] ? std::nullopt : std::optional(end + form.end.size());
  }
  return scan_tag(text_, at);
}

size_t InlineReader::read_angle(size_t at) {
  bool is_email = false;
  if (size_t end = scan_autolink(text_, at, is_email))
    return add(is_email ? Mark::Type::Email : Mark::Type::Autolink, at, end);
  if (std::optional<size_t> end = scan_html(at)) return add(Mark::Type::Html, at, *end);
  return at + 1;
}

// ---- Emphasis ----

enum class CharClass : uint8_t { Space, Punctuation, Other };

// Control characters below the space count as spaces, and symbols such as "€" as punctuation.
static CharClass class_of(char32_t code) {
  if (code < 0x80) {
    const char c = static_cast<char>(code);
    if (c <= ' ') return CharClass::Space;
    return is_ascii_punctuation(c) ? CharClass::Punctuation : CharClass::Other;
  }
  if (base::is_white_space(code)) return CharClass::Space;
  const auto mask = U_GET_GC_MASK(static_cast<UChar32>(code));
  return (mask & (U_GC_P_MASK | U_GC_S_MASK)) != 0 ? CharClass::Punctuation : CharClass::Other;
}

// Steps back over the trailing bytes of a UTF-8 character (10xxxxxx) to its first one. The start
// of the text counts as a space.
static CharClass class_before(std::string_view text, size_t at) {
  if (at == 0) return CharClass::Space;
  size_t start = at - 1;
  while (start > 0 && (text[start] & 0xC0) == 0x80) --start;
  return class_of(base::decode_char(text.substr(start)).code);
}

size_t InlineReader::read_delimiters(size_t at) {
  const char sign = text_[at];
  const size_t count = count_signs(at), end = at + count;
  if (sign == '~' && count > 2) return end;
  using enum CharClass;
  const CharClass before = class_before(text_, at);
  const CharClass after =
      end == text_.size() ? Space : class_of(base::decode_char(text_.substr(end)).code);
  // A left run can stand before a word and a right one behind it; punctuation on the inner side
  // asks for a space or punctuation on the outer. In "a*b" the star is both, and may open or
  // close. In "a_b" the underscore is both too, but then needs punctuation outside, so it does
  // neither and gets no entry.
  const bool is_left = after != Space && (after != Punctuation || before != Other);
  const bool is_right = before != Space && (before != Punctuation || after != Other);
  // Underscores join the parts of a name.
  const bool joins = sign == '_';
  const bool opens = is_left && (!joins || !is_right || before == Punctuation);
  const bool closes = is_right && (!joins || !is_left || after == Punctuation);
  const auto length = static_cast<uint32_t>(count);
  if (opens || closes)
    delimiters_.push_back({static_cast<uint32_t>(at), length, length, sign, opens, closes});
  return end;
}

/// Pairs the delimiters that emphasise something, from number `first` on, and forgets them all.
void InlineReader::match_delimiters(size_t first) {
  using Type = Mark::Type;
  // A stack of the runs that may still open something, the innermost last.
  std::vector<Delimiters> openers;
  // Where no opener was found for one kind of closer, there is none for the next.
  std::array<size_t, 3 * 2 * 3> bottoms{};
  auto kind_of = [](const Delimiters& closer) {
    // Makes an index from 0 to 17 of the sign, whether the run can open too, and its length modulo
    // 3; what `fits` asks of a closer depends on no more. A "**" that can also open gives (0 * 2 +
    // 1) * 3 + 2 = 5. Tildes come by one or two, so the remainder tells their count as well.
    const size_t sign = closer.sign == '*' ? 0 : closer.sign == '_' ? 1 : 2;
    return (sign * 2 + closer.opens) * 3 + closer.whole % 3;
  };
  auto fits = [](const Delimiters& opener, const Delimiters& closer) {
    if (opener.sign != closer.sign) return false;
    if (opener.sign == '~') return opener.count == closer.count;
    // In "*a**b*" the middle run can open and close, and 1 + 2 is a multiple of 3, so it doesn't
    // close the first star; the last star does. Two lengths that are both multiples of 3 may pair.
    const bool is_odd = (opener.closes || closer.opens) && closer.whole % 3 != 0 &&
                        (opener.whole + closer.whole) % 3 == 0;
    return !is_odd;
  };
  for (size_t i = first; i < delimiters_.size(); ++i) {
    // A copy, since its start and count change as signs are used up, and what is left may become
    // an opener.
    Delimiters closer = delimiters_[i];
    while (closer.closes && closer.count > 0) {
      size_t& bottom = bottoms[kind_of(closer)];
      size_t place = openers.size();
      while (place > bottom && !fits(openers[place - 1], closer)) --place;
      if (place <= bottom) {
        // Closers of this kind pass over the openers that were looked at in vain.
        bottom = openers.size();
        break;
      }
      Delimiters& opener = openers[place - 1];
      const uint32_t used = opener.count >= 2 && closer.count >= 2 ? 2 : 1;
      const bool is_struck = closer.sign == '~', is_strong = used == 2;
      opener.count -= used;
      // The opener gives its last signs and the closer its first, so pairs nest. In "***a***" the
      // strong marks take places 1 to 2 and 4 to 5; the next round leaves 0 and 6 for the emphasis
      // around them.
      const size_t start = opener.start + opener.count;
      add(is_struck   ? Type::StrikethroughStart
          : is_strong ? Type::StrongStart
                      : Type::EmphasisStart,
          start, start + used);
      add(is_struck   ? Type::StrikethroughEnd
          : is_strong ? Type::StrongEnd
                      : Type::EmphasisEnd,
          closer.start, closer.start + used);
      closer.start += used;
      closer.count -= used;
      // Openers inside the new pair go, or a later closer could pair with them across its end.
      openers.resize(opener.count == 0 ? place - 1 : place);
      // A bottom above the shrunken stack would hide openers that are pushed later.
      for (size_t& each : bottoms) each = std::min(each, openers.size());
    }
    if (closer.opens && closer.count > 0) openers.push_back(closer);
  }
  // Delimiters before `first` stand outside the brackets just closed, and wait for their own turn.
  delimiters_.resize(first);
}

// ---- Links ----

size_t InlineReader::read_text_in_brackets(size_t at) {
  // Takes "[[page]]", "![[page]]" or "[^note]" in one step. With 0, `open_bracket` treats the sign
  // as the start of a normal link or image.
  const bool is_image = text_[at] == '!';
  const size_t start = at + (is_image ? 1 : 0);
  const char next = start + 1 < text_.size() ? text_[start + 1] : '\0';
  const bool is_wiki = next == '[';
  if (!is_wiki && (next != '^' || is_image)) return 0;
  static constexpr base::ByteSet ends("[]\n");
  const size_t end = ends.find_in(text_, start + (is_wiki ? 2 : 1));
  if (end == text_.npos || text_[end] != ']') return 0;
  if (is_wiki) {
    const std::string_view text = text_.substr(start + 2, end - start - 2);
    const bool is_link =
        text_.substr(end).starts_with("]]") && !base::is_blank(text.substr(0, text.find('|')));
    if (!is_link) return 0;
    // No bracket that is open here can become a link any more; images still can.
    if (!is_image) closed_brackets_ = brackets_.size();
    return add(is_image ? Mark::Type::WikiImage : Mark::Type::WikiLink, at, end + 2);
  }
  // Sought as written, unlike the labels of links. One that isn't defined stays a normal bracket.
  const std::string label(text_.substr(start + 2, end - start - 2));
  const bool is_footnote = definitions_.footnotes.contains(label);
  return is_footnote ? add(Mark::Type::Footnote, at, end + 1) : 0;
}

size_t InlineReader::open_bracket(size_t at) {
  if (size_t end = read_text_in_brackets(at)) return end;
  if (!brackets_.empty()) brackets_.back().has_inner = true;
  const bool is_image = text_[at] == '!';
  // The number of delimiters so far marks where those within the brackets begin.
  brackets_.push_back({static_cast<uint32_t>(at), is_image, false, delimiters_.size()});
  return at + (is_image ? 2 : 1);
}

/// What follows the "]" at a place and makes a link of the brackets.
std::optional<size_t> InlineReader::read_link(const Bracket& opener, size_t at, Link& link) {
  const size_t next = at + 1;
  // Tries "(target 'title')" first. If that fails, the brackets may still name a definition.
  if (next < text_.size() && text_[next] == '(') {
    const size_t start = skip_blanks_and_feeds(text_, next + 1);
    if (std::optional<Destination> target = scan_destination(text_, start)) {
      size_t end = skip_blanks_and_feeds(text_, target->end);
      if (end > target->end) {
        if (std::optional<size_t> title = scan_title(text_, end))
          end = skip_blanks_and_feeds(text_, *title);
      }
      if (end < text_.size() && text_[end] == ')') {
        link = {.type = LinkType::Inline, .target = unescape(target->text)};
        return end + 1;
      }
    }
  }
  if (definitions_.targets.empty()) return std::nullopt;
  size_t end = next;
  std::string_view label;
  if (std::optional<size_t> label_end = scan_label(text_, next)) {
    end = *label_end;
    // Cuts off both brackets: in "[a][b]", `next` is 3 and `end` is 6, so the label is one
    // character from 4 on.
    label = text_.substr(next + 1, end - next - 2);
  } else {
    // In "[a][]" and "[a]" the text is the label itself, and the empty pair is taken along.
    if (text_.substr(next).starts_with("[]")) end = next + 2;
    const size_t start = opener.start + (opener.is_image ? 1 : 0);
    // No label has brackets in it.
    if (opener.has_inner || scan_label(text_, start) != next) return std::nullopt;
    label = text_.substr(start + 1, at - start - 1);
  }
  const std::string* target = definitions_.target(label);
  if (!target) return std::nullopt;
  link = {.type = LinkType::Reference, .shared = target};
  return end;
}

size_t InlineReader::close_bracket(size_t at) {
  if (brackets_.empty()) return at + 1;
  const Bracket opener = brackets_.back();
  brackets_.pop_back();
  // After the pop, the size is the opener's own number, and links can't begin at numbers below
  // `closed_brackets_`. In "[a [b](c) d](e)" the inner link has number 1 and sets the limit to 1,
  // so the outer bracket, number 0, stays text. The limit then sinks to 0, which frees brackets
  // opened later.
  const bool can_link = opener.is_image || brackets_.size() >= closed_brackets_;
  closed_brackets_ = std::min(closed_brackets_, brackets_.size());
  if (!can_link) return at + 1;
  Link link;
  std::optional<size_t> end = read_link(opener, at, link);
  if (!end) return at + 1;
  // What is emphasised within a link ends there.
  match_delimiters(opener.delimiters);
  using enum Mark::Type;
  // The link is pushed right after this, so the size is its index.
  add(opener.is_image ? ImageStart : LinkStart, opener.start,
      opener.start + (opener.is_image ? 2 : 1), links_.size());
  links_.push_back(std::move(link));
  // There are no links within links.
  if (!opener.is_image) closed_brackets_ = brackets_.size();
  // The mark reaches from the "]" to the end of the target or label, so none of that is told as
  // text.
  return add(opener.is_image ? ImageEnd : LinkEnd, at, *end);
}

}  // namespace markdown
