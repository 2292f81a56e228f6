#include "corvel/formulas/scanner.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/trim.h"
#include "base/utf8.h"
#include "corvel/formulas/is_formula.h"
#include "corvel/formulas/line_kinds.h"

namespace corvel {
namespace {

constexpr std::string_view blanks = "\t\n\f\r ";

class Scanner {
 public:
  explicit Scanner(std::string_view text) : text_(text) {}

  std::vector<MathSpan> scan() {
    for (size_t start = 0; start <= text_.size();) {
      const size_t end = std::min(text_.find('\n', start), text_.size());
      take_line(start, end);
      start = end + 1;
    }
    return std::move(spans_);
  }

 private:
  enum class Kind { Inline, Bracket, Dollar };
  struct Delimiter {
    Kind kind;
    size_t start;
  };

  void take_line(size_t start, size_t end);
  void scan_line();
  void open(Kind kind);
  void close(Kind kind);
  bool may_open() const;
  bool encloses_formula(const Delimiter& opened, size_t end) const;
  bool stands_free(const Delimiter& opened, size_t end) const;
  bool is_quotation(size_t start, size_t end) const;
  bool is_listed(size_t start, size_t end) const;
  bool begins_line(size_t at) const;
  bool ends_line(size_t at) const;

  const std::string_view text_;
  std::vector<MathSpan> spans_;
  std::optional<Delimiter> open_;
  /// So many backquotes began a piece of code in the text.
  size_t quotes_ = 0;
  // The line at hand, the place in it, and where the word at that place begins.
  size_t line_start_ = 0;
  size_t line_end_ = 0;
  size_t at_ = 0;
  size_t word_ = 0;
};

void Scanner::take_line(size_t start, size_t end) {
  const std::string_view line = text_.substr(start, end - start);
  // A prompt that is longer than its row is only known here, where the rows are one line.
  if (is_prompt_line(line)) open_.reset();
  const bool is_no_text =
      !open_ && (is_prompt_line(line) || is_agent_tool_line(line) || is_command_line(line));
  if (is_no_text || base::is_blank(line)) {
    quotes_ = 0;
    return;
  }
  line_start_ = start;
  line_end_ = end;
  scan_line();
  if (open_ && open_->kind == Kind::Inline) open_.reset();
}

void Scanner::scan_line() {
  at_ = word_ = line_start_;
  auto run_of = [&](char c) { return std::min(text_.find_first_not_of(c, at_), line_end_) - at_; };
  while (at_ < line_end_) {
    const char c = text_[at_];
    const char next = at_ + 1 < line_end_ ? text_[at_ + 1] : '\0';
    if (c == '`') {
      const size_t count = run_of('`');
      if (quotes_ == 0) {
        quotes_ = count;
      } else if (quotes_ == count) {
        quotes_ = 0;
      }
      open_.reset();
      at_ += count;
    } else if (quotes_ > 0) {
      ++at_;
    } else if (c == '$') {
      const size_t count = run_of('$');
      if (count != 2) {
        at_ += count;
      } else if (open_ && open_->kind == Kind::Dollar) {
        close(Kind::Dollar);
      } else {
        open(Kind::Dollar);
      }
    } else if (c == '\\') {
      switch (next) {
        case '$':
        case '\\':
        case '`': at_ += 2; break;
        case '(': open(Kind::Inline); break;
        case '[': open(Kind::Bracket); break;
        case ')': close(Kind::Inline); break;
        case ']': close(Kind::Bracket); break;
        default: ++at_;
      }
    } else {
      const base::DecodedChar character = base::decode_char(text_.substr(at_, line_end_ - at_));
      at_ += character.length;
      if (base::is_white_space(character.code)) word_ = at_;
    }
  }
}

/// In a path or an address a delimiter is none.
bool Scanner::may_open() const {
  std::string_view word = text_.substr(word_, at_ - word_);
  if (word.contains("://") || word.contains(":\\")) return false;
  return word.empty() ||
         (word.front() != '/' && word.front() != '\\' && word.back() != '/' && word.back() != '=');
}

void Scanner::open(Kind kind) {
  open_.reset();
  if (may_open()) open_ = {kind, at_};
  at_ += 2;
}

void Scanner::close(Kind kind) {
  const std::optional<Delimiter> opened = std::exchange(open_, std::nullopt);
  const size_t end = at_ + 2;
  if (opened && opened->kind == kind) {
    if (encloses_formula(*opened, end)) {
      spans_.push_back({opened->start, end, kind != Kind::Inline});
      word_ = end;
    } else if (kind == Kind::Dollar) {
      // The one before may have ended a formula that began above this text.
      return open(kind);
    }
  }
  at_ = end;
}

bool Scanner::encloses_formula(const Delimiter& opened, size_t end) const {
  constexpr size_t most_bytes = 2048;
  std::string_view source = text_.substr(opened.start + 2, end - opened.start - 4);
  if (source.empty() || source.size() > most_bytes || !stands_free(opened, end)) return false;
  const bool has_dollars = opened.kind == Kind::Dollar;
  if (!is_formula(source) || (has_dollars && has_statement(source)) ||
      is_quotation(opened.start, end) || is_listed(opened.start, end))
    return false;
  // In the middle of a line, "\[1\]" is a bracket that Markdown was kept from reading, and "$$"
  // with blanks on both sides an operator.
  const bool has_blanks = base::trim(source).size() < source.size();
  const bool is_doubtful = opened.kind == Kind::Bracket || (has_dollars && has_blanks);
  return !is_doubtful || has_mathematics(source) || (begins_line(opened.start) && ends_line(end));
}

/// Ordinary code has such delimiters too, but side by side with other signs.
bool Scanner::stands_free(const Delimiter& opened, size_t end) const {
  auto may_be_beside = [](char c, std::string_view allowed) {
    return (blanks.contains(c)) || static_cast<unsigned char>(c) >= 0x80 || allowed.contains(c);
  };
  // "the \(n\)th of all \(x\)'s"
  constexpr std::string_view endings[] = {"th", "st", "nd", "rd", "s", "'s"};
  std::string_view behind = text_.substr(end);
  const auto ending = std::ranges::find_if(
      endings, [&](std::string_view ending) { return behind.starts_with(ending); });
  if (opened.kind == Kind::Inline && ending != std::end(endings))
    behind.remove_prefix(ending->size());
  return (opened.start == 0 || may_be_beside(text_[opened.start - 1], "(*|,")) &&
         (behind.empty() || may_be_beside(behind.front(), ")*|.,;:!?-%"));
}

/// SQL has the lines of a function like this: "AS $$", the lines, "$$ LANGUAGE plpython3u;". Two
/// files side by side look the same.
bool Scanner::is_quotation(size_t start, size_t end) const {
  return text_.substr(start, end - start).contains('\n') && !begins_line(start) &&
         !ends_line(std::min(text_.find_first_not_of(".,", end), text_.size()));
}

/// Diffs and numbered listings have something before each line of a text: "5 $$", "6 x", "7 $$".
/// It stands further to the left than both delimiters.
bool Scanner::is_listed(size_t start, size_t end) const {
  auto column = [&](size_t at) { return at - (text_.rfind('\n', at) + 1); };
  const size_t margin = column(start);
  if (column(end - 2) - margin > 1) return false;  // a number may have a digit more
  for (size_t line = text_.find('\n', start); line < end; line = text_.find('\n', line + 1)) {
    if (text_.find_first_not_of(blanks, line + 1) <= line + margin) return true;
  }
  return false;
}

bool Scanner::begins_line(size_t at) const {
  const size_t before = text_.substr(0, at).find_last_not_of(" \t");
  return before == std::string_view::npos || text_[before] == '\n';
}

bool Scanner::ends_line(size_t at) const {
  const size_t behind = text_.find_first_not_of(" \t", at);
  return behind == std::string_view::npos || text_[behind] == '\n';
}

}  // namespace

std::vector<MathSpan> scan_spans(std::string_view text) {
  return Scanner(text).scan();
}

}  // namespace corvel
