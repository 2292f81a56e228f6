/*
 * Checks how EscapeParser cuts a byte stream by giving it a consumer that writes down each call as
 * a line of text. The cases are read whole, cut in two at every place, and byte by byte, and must
 * give the same lines each time. That works because the consumer joins neighbouring pieces of text
 * or string data before it compares. Two further tests are about the limits on parameters and on
 * the size of an OSC.
 */
#include "parvex/escape_parser.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "base/utf8.h"

namespace parvex {
namespace {

/// Writes down what the parser says. Text that arrives bit by bit is one text.
class Record {
 public:
  void print(std::string_view ascii) { text_ += ascii; }
  // Encoded as UTF-8 again, so that both kinds of text end up in one string and it doesn't show
  // which print function brought them.
  void print(std::span<const char32_t> characters) {
    for (char32_t c : characters) base::append_char(text_, c);
  }
  void execute(uint8_t byte) { add("execute {:02X}", byte); }
  void csi_dispatch(const Sequence& s, char final) { add("csi {}", describe(s, final)); }
  void esc_dispatch(const Sequence& s, char final) {
    add("esc {}{}{}", s.intermediates(), final, s.ignoring ? " ignoring" : "");
  }
  void osc_dispatch(std::span<const std::string_view> fields, bool bell_terminated) {
    add("osc {}{}", fmt::join(fields, "|"), bell_terminated ? " bell" : "");
  }
  void hook(const Sequence& s, char final) { add("hook {}", describe(s, final)); }
  void put(std::string_view bytes) { data_ += bytes; }
  void unhook() { add("unhook"); }
  bool terminated() const { return false; }

  // Text at the very end has no later call to push it out, so it must be flushed here.
  std::vector<std::string> take() {
    flush();
    return std::move(calls_);
  }

 private:
  static std::string describe(const Sequence& s, char final) {
    return fmt::format("{}{}{}{}", s.intermediates(), s.params.to_string(), final,
                       s.ignoring ? " ignoring" : "");
  }

  // Flushes first, so that text stands in the list before the call that came after it.
  template <class... Args>
  void add(fmt::format_string<Args...> format, Args&&... args) {
    flush();
    calls_.push_back(fmt::format(format, std::forward<Args>(args)...));
  }

  // Text and data are never both waiting: hook flushes the text before the first put, and unhook
  // flushes the data before text can follow. The exchange empties each string for the next run.
  void flush() {
    if (!text_.empty()) calls_.push_back("'" + std::exchange(text_, {}) + "'");
    if (!data_.empty()) calls_.push_back("put " + std::exchange(data_, {}));
  }

  std::string text_;
  std::string data_;
  std::vector<std::string> calls_;
};

// One parser reads all the inputs, so a sequence or character cut between two of them has to be
// carried over.
std::vector<std::string> parse(std::initializer_list<std::string_view> inputs) {
  EscapeParser parser;
  Record record;
  for (std::string_view input : inputs) parser.advance(record, input);
  return record.take();
}

std::string many(size_t count, std::string_view text) {
  std::string result;
  while (count-- > 0) result += text;
  return result;
}

TEST(EscapeParser, CutsOutputIntoTextControlsAndSequences) {
  struct Case {
    const char* name;
    std::string input;
    std::vector<std::string> calls;
  };
  // Some of these rules are easy to break. A newline inside a number doesn't end it, so 1 and 2
  // become 12. The byte 9C ends a device control string but is content in an OSC. The backslash of
  // an ST gives no call of its own.
  const Case cases[] = {
      {"controls in text", "ab\r\ncd\x7f", {"'ab'", "execute 0D", "execute 0A", "'cd\x7f'"}},
      {"an absent parameter is 0", "\x1b[m\x1b[;5m", {"csi [0]m", "csi [0;5]m"}},
      {"sub-parameters stay in their group",
       "\x1b[38:2::10:20:30;1m",
       {"csi [38:2:0:10:20:30;1]m"}},
      {"a private marker and an intermediate", "\x1b[?25$p", {"csi ?$[25]p"}},
      {"a marker behind a number spoils the sequence", "\x1b[1?2hx", {"'x'"}},
      {"numbers stay at their largest value", "\x1b[99999;65536;00012A", {"csi [65535;65535;12]A"}},
      {"three intermediates are too many", "\x1b[!!!p", {"csi !![0]p ignoring"}},
      {"controls work inside a sequence", "\x1b[1\n2m", {"execute 0A", "csi [12]m"}},
      {"CAN drops a sequence", "\x1b[12\x18m", {"execute 18", "'m'"}},
      {"ESC starts anew", "\x1b[12\x1b[3m", {"csi [3]m"}},
      {"bytes that mean nothing in a sequence", "\x1b[1\x7f\x80m", {"csi [1]m"}},
      {"escape sequences",
       "\x1b(0\x1b#8\x1b"
       "7",
       {"esc (0", "esc #8", "esc 7"}},
      {"a title ended by BEL", "\x1b]0;title\x07", {"osc 0|title bell"}},
      {"a title ended by ST", "\x1b]0;t\x9c\xc3\xa4\x1b\\x", {"osc 0|t\x9c\xc3\xa4", "'x'"}},
      {"controls don't belong to an OSC", "\x1b]0;a\nb\x18", {"osc 0|ab", "execute 18"}},
      {"the seventeenth field is lost",
       "\x1b]" + many(17, "a;") + "b\x07",
       {"osc " + many(15, "a|") + "a bell"}},
      {"a device control string",
       "\x1bP1;2|ab\x7f\xff"
       "c\x1b\\d",
       {"hook [1;2]|", "put abc", "unhook", "'d'"}},
      {"a device control string ended by 8-bit ST",
       "\x1bPqa\x9c"
       "b",
       {"hook [0]q", "put a", "unhook", "'b'"}},
      {"other strings are skipped", "\x1b_abc\x07\x1b\\d\x1bXe\x18", {"'d'", "execute 18"}},
      {"text of all lengths of UTF-8", "aé端🙂b", {"'aé端🙂b'"}},
      {"C1 controls, alone and as UTF-8",
       "a\x9b"
       "b\xc2\x85",
       {"'a'", "execute 9B", "'b'", "execute 85"}},
      {"bytes that are no text",
       "\xff|\xe2"
       "A|\xc0\xaf|\xed\xa0\x80|\xf4\x90\x80\x80|\xe2\x82\x1b[m",
       {"'\uFFFD|\uFFFDA|\uFFFD\uFFFD|\uFFFD\uFFFD'", "execute 80", "'|\uFFFD'", "execute 90",
        "execute 80", "execute 80", "'|\uFFFD'", "csi [0]m"}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(parse({c.input}), c.calls);
    for (size_t cut = 1; cut < c.input.size(); ++cut) {
      std::string_view input = c.input;
      // Neither part is empty, and the cut also falls inside numbers, UTF-8 characters and the ESC
      // of a terminator.
      EXPECT_EQ(parse({input.substr(0, cut), input.substr(cut)}), c.calls) << "cut at " << cut;
    }
    EscapeParser parser;
    Record record;
    for (char byte : c.input) parser.advance(record, std::string_view(&byte, 1));
    EXPECT_EQ(record.take(), c.calls) << "byte by byte";
  }
}

// 32 parameters fit. The next one is dropped and marks the sequence, while the first 32 stay, so
// the final 2 is missing from the refused ones. With ';' the input is long enough for read_csi,
// which takes sixteen parameters from its window of 32 bytes and leaves the rest to read_numbers.
// With ':' read_csi gives up at the first number.
TEST(EscapeParser, RefusesMoreThan32Parameters) {
  EXPECT_EQ(parse({"\x1b[" + many(31, "1;") + "2m"})[0], "csi [" + many(31, "1;") + "2]m");
  EXPECT_EQ(parse({"\x1b[" + many(32, "1;") + "2m"})[0], "csi [" + many(31, "1;") + "1]m ignoring");
  EXPECT_EQ(parse({"\x1b[" + many(40, "1:") + "2m"})[0], "csi [" + many(31, "1:") + "1]m ignoring");
}

TEST(EscapeParser, DropsAnOscThatIsTooLongAsAWhole) {
  // With the 0 before it, this makes exactly max_size bytes, which still arrive. The second input
  // goes beyond that: no field of it is reported, not even the short ones, and the text after BEL
  // is read as usual.
  std::string longest(OscBuffer::max_size - 1, 'a');
  EXPECT_EQ(parse({"\x1b]0", longest, "\x07"}).size(), 1u);
  EXPECT_EQ(parse({"\x1b]0;", longest,
                   "a;b\x07"
                   "c"}),
            std::vector<std::string>{"'c'"});
}

}  // namespace
}  // namespace parvex
