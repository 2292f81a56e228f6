/*
 * Reads JSON text into a tree of Values by recursive descent. parse() runs a Parser, whose methods
 * move the shared position at_ forward and return false once a fault is recorded; run() turns the
 * message and its place into an error through error_at(). Limits on text size, nesting and the
 * number of values stop a costly text early. Equal keys are settled as an object closes, or later
 * by merge_duplicates() for a tree that was parsed with them kept.
 */
#include "base/json/parse.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <limits>
#include <unordered_map>

#include "base/ascii.h"
#include "base/json/plain_text.h"
#include "base/utf8.h"

namespace json {
namespace {

/// The last value of a key counts, at the place of the first.
void merge_members(Object& members) {
  // Few members are compared with each other; many go through a table, so
  // that a hostile text can't cost quadratic time.
  if (members.size() <= 32) {
    // After an erase the next member slides into place i, so i moves on only when the member
    // stays. With a, b, a the third value moves into the first member, and a, b remain.
    for (size_t i = 1; i < members.size();) {
      auto earlier = std::find_if(members.begin(), members.begin() + i, [&](const Member& member) {
        return member.key == members[i].key;
      });
      if (earlier == members.begin() + i) {
        ++i;
      } else {
        earlier->value = std::move(members[i].value);
        members.erase(members.begin() + i);
      }
    }
    return;
  }
  std::unordered_map<std::string, size_t> places;
  size_t kept = 0;
  for (Member& member : members) {
    // The table copies the key, so the member can be moved afterwards. A new key gets the slot at
    // kept, a known one leads to its first slot.
    auto [place, is_new] = places.try_emplace(member.key, kept);
    if (!is_new) {
      members[place->second].value = std::move(member.value);
    } else {
      // Until the first duplicate a member already stands in its slot, and a string moved onto
      // itself may lose its text.
      if (&members[kept] != &member) members[kept] = std::move(member);
      ++kept;
    }
  }
  members.resize(kept);
}

/// Reads by recursion. The first fault is kept in `fault_`, with its place, and
/// every step after it gives up.
class Parser {
 public:
  Parser(std::string_view text, Duplicates duplicates) : text_(text), duplicates_(duplicates) {}

  base::Result<Value> run() {
    Value value;
    // Offsets are stored in 32 bits, so a place further on couldn't be named.
    if (text_.size() > std::numeric_limits<uint32_t>::max()) {
      fault("text too long");
    } else if (read_value(value)) {
      skip_space();
      if (at_ < text_.size()) fault("trailing characters");
    }
    if (fault_) return std::unexpected(error_at(text_, static_cast<uint32_t>(fault_at_), fault_));
    return value;
  }

 private:
  bool fault(const char* what) { return fault_here(at_, what); }
  // Overwrites what is there: the first fault survives because callers give up at once. The result
  // is false so that they can return the call itself.
  bool fault_here(size_t place, const char* what) {
    fault_ = what;
    fault_at_ = place;
    return false;
  }
  bool fault_or_end(const char* what, const char* at_end) {
    return fault(at_ < text_.size() ? what : at_end);
  }

  // A zero byte in the text looks like its end here, so fault_or_end() compares positions instead.
  char peek() const { return at_ < text_.size() ? text_[at_] : '\0'; }

  void skip_space() {
    while (at_ < text_.size() &&
           (text_[at_] == ' ' || text_[at_] == '\n' || text_[at_] == '\t' || text_[at_] == '\r')) {
      ++at_;
    }
  }

  bool read_value(Value& value) {
    skip_space();
    // Lists and objects count as well as what they hold; keys don't.
    if (++values_ > value_limit) return fault("too many values");
    size_t start = at_;
    bool read = read_kind(value);
    // Set last, since read_kind() assigns a new value.
    value.set_offset(static_cast<uint32_t>(start));
    return read;
  }

  bool read_kind(Value& value) {
    switch (peek()) {
      case '{': return read_object(value);
      case '[': return read_array(value);
      case '"': {
        std::string text;
        if (!read_string(text)) return false;
        value = std::move(text);
        return true;
      }
      case 't': return read_word("true", value, true);
      case 'f': return read_word("false", value, false);
      case 'n': return read_word("null", value, nullptr);
      default: return read_number(value);
    }
  }

  // For "truth" against "true" at_ stops at the fourth letter; "nul" matches to its end and is
  // reported as EOF. Letters after a complete word are left for the next step to refuse.
  bool read_word(std::string_view word, Value& value, Value meaning) {
    if (!text_.substr(at_).starts_with(word)) {
      // The place is the first letter that differs.
      for (char letter : word) {
        if (peek() != letter) break;
        ++at_;
      }
      return fault_or_end("expected ident", "EOF while parsing a value");
    }
    at_ += word.size();
    value = std::move(meaning);
    return true;
  }

  bool skip_digits() {
    if (!base::is_digit(peek())) return false;
    while (base::is_digit(peek())) ++at_;
    return true;
  }

  bool read_number(Value& value) {
    size_t start = at_;
    bool negative = peek() == '-';
    if (negative) ++at_;
    if (!base::is_digit(peek())) {
      return fault_or_end(negative ? "invalid number" : "expected value",
                          "EOF while parsing a value");
    }
    if (peek() == '0') {
      ++at_;
      if (base::is_digit(peek())) return fault("invalid number");
    } else {
      skip_digits();
    }
    bool whole = true;
    if (peek() == '.') {
      whole = false;
      ++at_;
      if (!skip_digits()) return fault_or_end("invalid number", "EOF while parsing a value");
    }
    if (peek() == 'e' || peek() == 'E') {
      whole = false;
      ++at_;
      if (peek() == '+' || peek() == '-') ++at_;
      if (!skip_digits()) return fault_or_end("invalid number", "EOF while parsing a value");
    }
    return number_value(text_.substr(start, at_ - start), whole, value) ||
           fault_here(start, "number out of range");
  }

  /// An integer that fits stays one; a longer one and "-0" become floating numbers.
  static bool number_value(std::string_view digits, bool whole, Value& value) {
    const char* end = digits.data() + digits.size();
    uint64_t natural;
    // from_chars() takes no minus for an unsigned type, so -1 falls through to the signed attempt.
    // 18446744073709551616 is too large for both and goes on to the floating one.
    if (whole && std::from_chars(digits.data(), end, natural).ec == std::errc()) {
      value = natural;
      return true;
    }
    int64_t integer;
    // Only "-0" gets here with a zero, and an integer would lose its sign.
    if (whole && std::from_chars(digits.data(), end, integer).ec == std::errc() && integer != 0) {
      value = integer;
      return true;
    }
    double number;
    if (std::from_chars(digits.data(), end, number).ec != std::errc()) {
      // Too small is zero; too large has no value.
      std::string exact(digits);
      // from_chars() gives the same error for both ends of the range. strtod(), which needs the
      // terminated copy, tells them apart: 1e999 becomes infinite and is refused, 1e-999 ends up
      // at zero.
      number = std::strtod(exact.c_str(), nullptr);
      if (number > 1 || number < -1) return false;
    }
    value = number;
    return true;
  }

  bool read_string(std::string& text) {
    ++at_;
    unsigned char bits = 0;
    while (true) {
      // Whatever count_plain() stops at has to be a quote, a backslash or a control character:
      // anything else would be reported as the last.
      const std::string_view rest = text_.substr(at_);
      const std::string_view run = rest.substr(0, count_plain(rest));
      for (char c : run) bits |= static_cast<unsigned char>(c);
      text += run;
      at_ += run.size();
      if (at_ == text_.size()) return fault("EOF while parsing a string");
      if (text_[at_] == '"') break;
      if (text_[at_] != '\\')
        return fault("control character (\\u0000-\\u001F) found while parsing a string");
      ++at_;
      if (!read_escape(text)) return false;
    }
    bool is_ascii = bits < 0x80;  // what escapes add is valid anyway
    // Checked once for the whole string, so the place is the closing quote and not the bad byte.
    if (!is_ascii && !base::is_valid_utf8(text)) return fault("invalid unicode code point");
    ++at_;
    return true;
  }

  bool read_escape(std::string& text) {
    static constexpr std::string_view letters = "\"\\/bfnrt";
    static constexpr std::string_view meanings = "\"\\/\b\f\n\r\t";
    char letter = peek();
    if (letter == 'u') {
      ++at_;
      return read_unicode_escape(text);
    }
    size_t index = letters.find(letter);
    if (letter == '\0' || index == std::string_view::npos) {
      return fault_or_end("invalid escape", "EOF while parsing a string");
    }
    text += meanings[index];
    ++at_;
    return true;
  }

  bool read_unicode_escape(std::string& text) {
    size_t start = at_;
    char32_t code = 0;
    if (!read_hex(code)) return false;
    if (code >= 0xDC00 && code < 0xE000)
      return fault_here(start, "lone trailing surrogate in hex escape");
    if (code >= 0xD800 && code < 0xDC00) {
      char32_t low = 0;
      if (!text_.substr(at_).starts_with("\\u"))
        return fault("lone leading surrogate in hex escape");
      at_ += 2;
      if (!read_hex(low)) return false;
      if (low < 0xDC00 || low >= 0xE000)
        return fault_here(start, "lone leading surrogate in hex escape");
      code = 0x10000 + ((code - 0xD800) << 10) + (low - 0xDC00);
    }
    base::append_char(text, code);
    return true;
  }

  bool read_hex(char32_t& code) {
    std::string_view digits = text_.substr(at_, 4);
    if (digits.size() < 4) return fault("EOF while parsing a string");
    unsigned number = 0;
    // With an unsigned number neither a sign nor 0x is accepted, so only four hexadecimal digits
    // reach the end.
    if (std::from_chars(digits.data(), digits.data() + 4, number, 16).ptr != digits.data() + 4) {
      return fault("invalid escape");
    }
    code = number;
    at_ += 4;
    return true;
  }

  // Each level is a level of recursion, so the limit bounds the stack. The bracket isn't passed
  // yet, so the place is the one that goes too deep.
  bool enter() { return ++depth_ <= depth_limit || fault("recursion limit exceeded"); }

  bool read_array(Value& value) {
    if (!enter()) return false;
    ++at_;
    Array elements;
    skip_space();
    while (peek() != ']') {
      // The element is read in place; nested lists grow their own storage, so the reference holds.
      if (!read_value(elements.emplace_back())) return false;
      if (!read_comma(']', "expected `,` or `]`", "EOF while parsing a list")) return false;
    }
    ++at_;
    --depth_;
    value = std::move(elements);
    return true;
  }

  /// After an element: a comma that another one follows, or the closing bracket.
  bool read_comma(char closing, const char* expected, const char* at_end) {
    skip_space();
    if (peek() == closing) return true;
    if (peek() != ',') return fault_or_end(expected, at_end);
    ++at_;
    skip_space();
    // A text that ends after the comma passes here; the next read reports it.
    return peek() != closing || fault("trailing comma");
  }

  bool read_object(Value& value) {
    if (!enter()) return false;
    ++at_;
    Object members;
    skip_space();
    if (peek() == '"') members.reserve(4);
    while (peek() != '}') {
      if (peek() != '"') return fault_or_end("key must be a string", "EOF while parsing an object");
      Member& member = members.emplace_back();
      if (!read_string(member.key)) return false;
      skip_space();
      if (peek() != ':') return fault_or_end("expected `:`", "EOF while parsing an object");
      ++at_;
      if (!read_value(member.value)) return false;
      if (!read_comma('}', "expected `,` or `}`", "EOF while parsing an object")) return false;
    }
    ++at_;
    --depth_;
    if (duplicates_ == Duplicates::LastWins) merge_members(members);
    value = std::move(members);
    return true;
  }

  std::string_view text_;
  Duplicates duplicates_;
  size_t at_ = 0;
  int depth_ = 0;
  int values_ = 0;
  // Null as long as nothing failed; it points at string literals, which need no owner.
  const char* fault_ = nullptr;
  size_t fault_at_ = 0;
};

}  // namespace

base::Result<Value> parse(std::string_view text, Duplicates duplicates) {
  return Parser(text, duplicates).run();
}

void merge_duplicates(Value& value) {
  if (Array* elements = value.array()) {
    for (Value& element : *elements) merge_duplicates(element);
  } else if (Object* members = value.object()) {
    // Merged first, so that values which drop out aren't walked.
    merge_members(*members);
    for (Member& member : *members) merge_duplicates(member.value);
  }
}

base::Error error_at(std::string_view text, uint32_t offset, std::string_view what) {
  std::string_view before = text.substr(0, offset);
  auto line = 1 + std::ranges::count(before, '\n');
  size_t line_start = before.rfind('\n') + 1;  // npos + 1 is 0
  return {base::ErrorKind::InvalidData, 0,
          fmt::format("{} at line {} column {}", what, line, offset - line_start + 1)};
}

}  // namespace json
