/*
 * Tests the shadow reader by writing what it found and what it left open as one line of text.
 * Tables of short inputs fix the expected line. Random streams from make_mess are then read whole,
 * cut in two and byte by byte, which must all give the same line. Another set of them goes through
 * both the shadow and the real parser, whose callbacks ParserFindings writes down in the words of
 * event_text, so that the two can be compared as strings.
 */
#include "ondrel_vt/shadow.h"

#include <gtest/gtest.h>

#include <random>

#include "base/trim.h"
#include "base/utf8.h"
#include "ondrel_vt/testing/event_text.h"
#include "parvex/escape_parser.h"

namespace ondrel_vt {
namespace {

// The bytes are printed escaped, so an ESC or half a character can be read in a table. They are a
// view that lasts only until the next bytes, so they are formatted at once.
std::string tail_text(const Shadow& shadow) {
  ShadowTail tail = shadow_tail(shadow);
  std::string last;
  if (tail.last_char) base::append_char(last, *tail.last_char);
  return fmt::format("{:?} last={}{}{}", tail.bytes, last, tail.is_truncated ? " truncated" : "",
                     tail.c1_pending ? " c1" : "");
}

// Nothing here takes events out of the shadow, so the text lists those of all chunks so far. With
// no events it begins with " | ".
std::string outcome(const Shadow& shadow) {
  return fmt::format("{} | {}{}", event_text(shadow.output.events), tail_text(shadow),
                     shadow.output.mouse_enabled ? " mouse" : "");
}

std::string outcome_of(std::initializer_list<std::string_view> chunks,
                       OscInterest interest = OscInterest::All) {
  Shadow shadow(interest);
  // One shadow reads all chunks, so what the first leaves open is carried into the next.
  for (std::string_view chunk : chunks) feed_shadow_bytes(shadow, chunk);
  return outcome(shadow);
}

/// Output that is mostly sequences, whole, broken and nested.
std::string make_mess(std::mt19937& random, size_t pieces) {
  // Neighbours join into larger things: "\x1b[?", "1000" and "h" switch the mouse on, and
  // "\xE7\xAB" with "\x80" is a whole character. Alone, the same parts are broken or unfinished.
  static constexpr std::string_view parts[] = {"\x1b",
                                               "\x1b[",
                                               "\x1b]2;",
                                               "\x1bP",
                                               "\x1b\\",
                                               "\x1b(",
                                               "\x1b_",
                                               "\x1b[?",
                                               "\x1b]",
                                               "\x1b]2;a;b",
                                               "\x1b]777;precmd",
                                               "\x07",
                                               "\x18",
                                               "\x1a",
                                               "[",
                                               "]",
                                               "2",
                                               ";",
                                               ":",
                                               "?",
                                               "1000",
                                               "h",
                                               "c",
                                               "m",
                                               "q",
                                               "x",
                                               " ",
                                               "é",
                                               "端",
                                               "😀",
                                               "\xF0\x9F",
                                               "\xE7\xAB",
                                               "\x80",
                                               "\x9C",
                                               "\x9B>0",
                                               "\xC2\x9B>",
                                               "\x90+qa",
                                               "\xFF",
                                               "\r\n",
                                               "\x7f",
                                               "\x01",
                                               "\x1b]777;notify;Command completed;"};
  std::string mess;
  // The generator's numbers are fixed by the standard, so taking them directly gives the same mess
  // for a seed on every platform. A library distribution would not promise that.
  for (size_t i = 0; i < pieces; ++i) mess += parts[random() % std::size(parts)];
  return mess;
}

/// What the parser itself finds of the things that the shadow reports.
struct ParserFindings {
  std::string events;
  std::optional<char32_t> last_char;
  bool mouse_enabled = false;

  // Must join events just as event_text does, since the two texts are compared as they are.
  void add(std::string_view event) {
    if (!events.empty()) events += " / ";
    events += event;
  }
  // Taking the last byte as the character is right only for characters of one byte. The other
  // overload gets code points.
  void print(std::string_view text) { last_char = static_cast<unsigned char>(text.back()); }
  void print(std::span<const char32_t> text) { last_char = text.back(); }
  void execute(uint8_t) {}
  void csi_dispatch(const parvex::Sequence& sequence, char final) {
    if (final != 'h' || sequence.intermediates() != "?" || sequence.ignoring) return;
    sequence.params.for_each([&](parvex::Params::Group group) {
      // Only the first value of a group is a mode: "?25;1000" has a group that starts with 1000,
      // while "?1:1000" is one group that starts with 1.
      if (group[0] == 1000 || group[0] == 1002 || group[0] == 1003) mouse_enabled = true;
    });
  }
  void esc_dispatch(const parvex::Sequence& sequence, char final) {
    // With an intermediate it is another command: ESC ( c is no reset.
    if (final == 'c' && sequence.intermediates().empty()) add("Reset");
  }
  void osc_dispatch(std::span<const std::string_view> fields, bool) {
    // The first field is the command's number, so a title needs at least one more.
    if (fields[0] != "2" || fields.size() < 2) return;
    std::string title;
    for (std::string_view field : fields.subspan(1)) {
      // A title may itself contain semicolons, at which the parser has split it. The fields "a"
      // and "b" become ";a;b", and the first semicolon is cut off below. A field that isn't valid
      // UTF-8 is left out alone, without losing the others.
      if (base::is_valid_utf8(field)) title += fmt::format(";{}", field);
    }
    if (!title.empty()) title.erase(0, 1);
    add(fmt::format("Title {}", base::trim(title)));
  }
  void hook(const parvex::Sequence&, char) {}
  void put(std::string_view) {}
  void unhook() {}
  bool terminated() const { return false; }
};

}  // namespace

TEST(Shadow, KnowsWhatAChunkLeftUnfinished) {
  struct Case {
    std::string bytes;
    const char* outcome;
  };
  // Long enough to be cut short: of the command only its introducer "\x1b]" stays in the tail, of
  // the device control string below everything up to its "q".
  const std::string long_osc = "\x1b]0;" + std::string(5000, 'x');
  const std::string long_dcs = "a\x1bP1;2q" + std::string(5000, 'x');
  // Rows to know before a change: a control byte inside a sequence is left out of the tail, and
  // nothing is kept after a "?" in the wrong place. What follows an 8-bit introducer still counts
  // as printed, so "a\x9b>00" ends with last=0 and only the c1 flag tells of the sequence. An ESC
  // ends one begun by 0x9B, but one begun by 0x90 stays open until the backslash. After 1025
  // digits it is no longer reported as open.
  const Case cases[] = {
      {"abc\r\n", R"( | "" last=c)"},
      {"a\xC3", R"( | "\xc3" last=a)"},
      {"a\x1b[3", R"( | "\x1b[3" last=a)"},
      {"\x1b[1;\x01", R"( | "\x1b[1;" last=)"},
      {"\x1b[1?2$", R"( | "\x1b[1?" last=)"},
      {"\x1b[3mx", R"( | "" last=x)"},
      {"\x1b[?1002h", R"( | "" last= mouse)"},
      {"\x1b[?25;1000h", R"( | "" last= mouse)"},
      {"\x1b[?1:1000h\x1b[?1001h\x1b[?1002l\x1b[1003h", R"( | "" last=)"},
      {"\x1b"
       "c\x1b(c",
       R"(Reset | "" last=)"},
      {long_osc, R"( | "\x1b]" last= truncated)"},
      {long_osc + "\x07", R"( | "" last=)"},
      {long_dcs, R"( | "\x1bP1;2q" last=a truncated)"},
      {"\x1b_secret", R"( | "\x1b_" last=)"},
      {"a\x9b", R"( | "" last=a c1)"},
      {"a\x9b>00", R"( | "" last=0 c1)"},
      {"a\x9b>0c", R"( | "" last=c)"},
      {"a\x9b\x1b", R"( | "\x1b" last=a)"},
      {"a\x90+q41;", R"( | "" last=; c1)"},
      {"a\x90+q41\x1b", R"( | "\x1b" last=1 c1)"},
      {"a\x90+q41\x1b\\", R"( | "" last=1)"},
      {"a\x90+q" + std::string(1025, '4'), R"( | "" last=4)"},
  };
  for (const Case& c : cases) EXPECT_EQ(outcome_of({c.bytes}), c.outcome) << c.bytes;
}

TEST(Shadow, HeldBackNotificationWaitsForTheNextCommandOnly) {
  const std::string completed = "\x1b]777;notify;Command completed\x1b\\";
  const std::string notification = "Notification Command completed|";
  const std::string after = R"( | "" last=)";
  // The prompt mark comes next, so the notification is dropped and the mark alone is reported.
  EXPECT_EQ(outcome_of({completed, "\x1b]777;precmd\x07"}), "PromptStart 0" + after);
  // A printed character is enough to release it; "x" also becomes the last character.
  EXPECT_EQ(outcome_of({completed, "x"}), notification + after + "x");
  EXPECT_EQ(outcome_of({completed, "\x1b[m"}), notification + after);
  EXPECT_EQ(outcome_of({completed,
                        "\x1b"
                        "7"}),
            notification + after);
  EXPECT_EQ(outcome_of({completed, "\x1b\\", "\x1b]777;precmd\x07"}),
            notification + " / PromptStart 0" + after);
}

TEST(Shadow, ChunksMakeNoDifference) {
  std::mt19937 random(1);
  for (int round = 0; round < 500; ++round) {
    std::string mess = make_mess(random, 1 + random() % 80);
    // Half of the rounds use the narrower interest, because ignored commands must survive a cut as
    // well.
    OscInterest interest = round % 2 == 0 ? OscInterest::All : client_interest;
    std::string whole = outcome_of({mess}, interest);
    // Tries every border between two bytes, so characters, introducers and terminators are all cut
    // somewhere.
    for (size_t cut = 1; cut < mess.size(); ++cut) {
      ASSERT_EQ(outcome_of({mess.substr(0, cut), mess.substr(cut)}, interest), whole)
          << fmt::format("{:?} cut at {}", mess, cut);
    }
    Shadow shadow(interest);
    // Here the state has to last over many chunks, which a single cut doesn't show. Each view
    // covers a loop variable, so the shadow must keep copies.
    for (char byte : mess) feed_shadow_bytes(shadow, {&byte, 1});
    ASSERT_EQ(outcome(shadow), whole) << fmt::format("{:?} byte by byte", mess);
  }
}

TEST(Shadow, AgreesWithTheParser) {
  std::mt19937 random(2);
  for (int round = 0; round < 8000; ++round) {
    std::string mess = make_mess(random, 1 + random() % 80);
    // ParserFindings knows no command but the title, so any other interest would report events
    // that it lacks.
    Shadow shadow(OscInterest::Title);
    // One chunk is enough, as the test above covers the cuts.
    feed_shadow_bytes(shadow, mess);
    parvex::EscapeParser parser;
    ParserFindings findings;
    parser.advance(findings, mess);
    ASSERT_EQ(event_text(shadow.output.events), findings.events) << fmt::format("{:?}", mess);
    ASSERT_EQ(shadow.last_char, findings.last_char) << fmt::format("{:?}", mess);
    ASSERT_EQ(shadow.output.mouse_enabled, findings.mouse_enabled) << fmt::format("{:?}", mess);
  }
}

}  // namespace ondrel_vt
