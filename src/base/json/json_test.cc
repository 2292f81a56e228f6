/*
 * Checks parse(), write() and the reading and writing of C++ types through their describe()
 * functions. The first tests work on plain Value trees. The rest declare small types, whose
 * describe() overloads say how their JSON looks; reread() takes a text through from_text() and
 * to_text() and returns the new text or the error. Whole strings are compared, so the wording and
 * place of an error are checked too.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <limits>

#include "base/json/parse.h"
#include "base/json/record.h"
#include "base/json/write.h"

namespace json {
namespace {

std::string nested(int depth) {
  return std::string(depth, '[') + std::string(depth, ']');
}

/// A list of so many numbers.
std::string zeros(int count) {
  std::string text = "[0";
  for (int i = 1; i < count; ++i) text += ",0";
  return text + ']';
}

TEST(Json, EveryMalformedTextNamesItsPlace) {
  struct Case {
    std::string text;
    std::string error;
  };
  // Columns count bytes from 1, and a text that stops early fails one past its end: {"a":1 has six
  // bytes and fails at column 7. Lists nest 128 deep, so the 129th bracket is refused however many
  // follow. In zeros(value_limit) the list is a value too, so the last zero is one too many; the
  // n-th zero stands at column 2n.
  const Case cases[] = {
      {"", "EOF while parsing a value at line 1 column 1"},
      {"{\"a\":1,\n \"b\":}", "expected value at line 2 column 6"},
      {"[1 2]", "expected `,` or `]` at line 1 column 4"},
      {"[1,]", "trailing comma at line 1 column 4"},
      {"{\"a\" 1}", "expected `:` at line 1 column 6"},
      {"{a:1}", "key must be a string at line 1 column 2"},
      {"{\"a\":1", "EOF while parsing an object at line 1 column 7"},
      {"\"abc", "EOF while parsing a string at line 1 column 5"},
      {"\"a\nb\"",
       "control character (\\u0000-\\u001F) found while parsing a string at line 1 column 3"},
      {"\"\\x\"", "invalid escape at line 1 column 3"},
      {"\"\\ud800x\"", "lone leading surrogate in hex escape at line 1 column 8"},
      {"\"\xff\"", "invalid unicode code point at line 1 column 3"},
      {"01", "invalid number at line 1 column 2"},
      {"-", "EOF while parsing a value at line 1 column 2"},
      {"1.e3", "invalid number at line 1 column 3"},
      {"1e999", "number out of range at line 1 column 1"},
      {"nul", "EOF while parsing a value at line 1 column 4"},
      {"truth", "expected ident at line 1 column 4"},
      {"1 1", "trailing characters at line 1 column 3"},
      {nested(129), "recursion limit exceeded at line 1 column 129"},
      {std::string(1 << 20, '['), "recursion limit exceeded at line 1 column 129"},
      {zeros(value_limit), "too many values at line 1 column 2000000"},
  };
  for (const Case& c : cases) {
    base::Result<Value> parsed = parse(c.text);
    ASSERT_FALSE(parsed) << c.text.substr(0, 40);
    EXPECT_EQ(parsed.error().text, c.error) << c.text.substr(0, 40);
  }
  // Right at both limits: 128 levels, and a list that together with its zeros makes value_limit
  // values.
  EXPECT_TRUE(parse(nested(128)));
  EXPECT_TRUE(parse(zeros(value_limit - 1)));
}

TEST(Json, WhatIsParsedIsWrittenBack) {
  // The ends of the unsigned and signed 64-bit ranges have to survive exactly, and members keep
  // their order, b before a.
  const char* same[] = {
      "null",
      "[]",
      "{}",
      "18446744073709551615",
      "-9223372036854775808",
      "1.5",
      "1e+300",
      "-0.0",
      R"({"b":[true,false,{}],"a":"ж\"\\\n\u0001\b"})",
  };
  for (const char* text : same) EXPECT_EQ(write(parse(text).value()), text);
  // The surrogate pair joins into one character and the slash loses its escape. 1E2 has an
  // exponent and stays a floating number, hence 100.0; 18446744073709551616 is one more than 64
  // bits hold and becomes one too.
  EXPECT_EQ(write(parse(R"( [ "\u0416\ud83d\ude00\/" , 1E2, 18446744073709551616 ] )").value()),
            "[\"Ж😀/\",100.0,1.8446744073709552e+19]");
  EXPECT_EQ(write_indented(parse(R"({"a":[],"b":[1,{"c":2}]})").value()),
            "{\n  \"a\": [],\n  \"b\": [\n    1,\n    {\n      \"c\": 2\n    }\n  ]\n}");
  EXPECT_EQ(write(std::numeric_limits<double>::infinity()), "null");
}

TEST(Json, TheLastOfEqualKeysCountsAtTheFirstOnesPlace) {
  EXPECT_EQ(write(parse(R"({"a":1,"b":2,"a":3})").value()), R"({"a":3,"b":2})");
  // These 52 members go through the table in merge_members(), while the few above are compared
  // pairwise. k0 to k24 come twice, which leaves 26 with "first"; k24 is last set at i = 49.
  std::string many = "{\"first\":0";
  for (int i = 0; i < 50; ++i) many += fmt::format(",\"k{}\":{}", i % 25, i);
  Value merged = parse(many + ",\"first\":1}").value();
  EXPECT_EQ(merged.object()->size(), 26);
  EXPECT_EQ(merged.object()->front().value, Value(1));
  EXPECT_EQ(*merged.find("k24"), Value(49));

  Value kept = parse(R"([{"a":1,"b":{"c":1,"c":2},"a":3}])", Duplicates::Kept).value();
  merge_duplicates(kept);
  EXPECT_EQ(write(kept), R"([{"a":3,"b":{"c":2}}])");
}

TEST(Json, IntegersStayApartFromFractions) {
  // A point makes a number floating even when only a zero follows it; the other way, an integer
  // may be read as a floating number.
  EXPECT_FALSE(parse("1.0")->u64());
  EXPECT_EQ(parse("1")->f64(), 1.0);
  EXPECT_EQ(parse("18446744073709551615")->i64(), std::nullopt);
  EXPECT_EQ(parse("-1")->i64(), -1);
}

// ---- Records ----

enum class Motion { Smooth, Instant };
enum class Status { Idle, Working, Other };
struct Key {
  std::string target;
  uint16_t port = 0;
  bool operator==(const Key&) const = default;
};
// The initial values are what a missing field is left with, which is why 7 turns up in the
// expected texts.
struct Pane {
  std::string id;
  std::optional<std::string> label;
  uint32_t count = 7;
  Status status = Status::Other;
  std::map<std::string, std::string> tokens;
};
struct Local {};
struct Far {
  std::string route;
  std::array<uint8_t, 2> check{};
};
using Source = std::variant<Local, Far>;
struct Official {};
struct Preview {
  std::string key;
};
using Channel = std::variant<Official, Preview>;

// The unnamed parameter only picks the overload. The table is returned by reference and so has to
// be static, here and in the other overloads.
const Names& describe(For<Motion>) {
  static constexpr std::string_view names[] = {"smooth", "instant"};
  static constexpr Names table{names};
  return table;
}
// The flag lets a name that isn't listed read as Other, which is written as null. Motion's table
// goes without it and refuses such a name.
const Names& describe(For<Status>) {
  static constexpr std::string_view names[] = {"idle", "working"};
  static constexpr Names table{names, true};
  return table;
}
const Record& describe(For<Key>) {
  // This is the order of writing, and of the elements when a record comes as a list: ["a",65535]
  // is target, then port.
  static constexpr Field fields[] = {required<&Key::target>("target"),
                                     required<&Key::port>("port")};
  static constexpr Record record{"struct Key", Unknown::Refused, fields};
  return record;
}
const Record& describe(For<Pane>) {
  // The wrappers differ in what they forgive: id must be there, defaulted fields may be missing,
  // and the lenient one may also hold an unusable value such as -1. A null label isn't written.
  static constexpr Field fields[] = {
      required<&Pane::id>("id"),          left_out_when_null(defaulted<&Pane::label>("label")),
      lenient<&Pane::count>("count"),     defaulted<&Pane::status>("status"),
      defaulted<&Pane::tokens>("tokens"),
  };
  static constexpr Record record{"struct Pane", Unknown::Ignored, fields};
  return record;
}
const Record& describe(For<Local>) {
  static constexpr Record record{"struct variant Source::Local", Unknown::Refused, {}};
  return record;
}
const Record& describe(For<Far>) {
  static constexpr Field fields[] = {required<&Far::route>("route"),
                                     required<&Far::check>("check")};
  static constexpr Record record{"struct variant Source::Far", Unknown::Refused, fields};
  return record;
}
const Choices& describe(For<Source>) {
  static constexpr std::string_view names[] = {"local", "far"};
  // The names follow the order of the variant's alternatives. "kind" is a member beside the
  // fields: {"kind":"far","route":"r","check":[1,2]}.
  static constexpr Choices table = choices<Source>("kind", names);
  return table;
}
const Record& describe(For<Official>) {
  static constexpr Record record{"struct variant Channel::Official", Unknown::Refused, {}};
  return record;
}
const Record& describe(For<Preview>) {
  static constexpr Field fields[] = {required<&Preview::key>("key")};
  static constexpr Record record{"struct variant Channel::Preview", Unknown::Refused, fields};
  return record;
}
const Choices& describe(For<Channel>) {
  static constexpr std::string_view names[] = {"Official", "Preview"};
  // Here the name stands around the content instead, as in {"Preview":{"key":"k"}}, or alone for
  // Official, which has no fields.
  static constexpr Choices table = choices<Channel>("", names);
  return table;
}

struct Stop {};
struct Wait {
  float seconds = 0;
};
struct Mark {
  std::string text;
  std::set<int> places;
};
using Order = std::variant<Stop, Wait, Mark>;

const Record& describe(For<Wait>) {
  static constexpr Field fields[] = {required<&Wait::seconds>("seconds")};
  // Bare drops the object around the single field: {"Wait":14.1}, not {"Wait":{"seconds":14.1}}.
  static constexpr Record record{"Order::Wait", Unknown::Refused, fields, /*bare=*/true};
  return record;
}
const Record& describe(For<Mark>) {
  // An empty text isn't written and a missing one is accepted; places is a set, so [3,1,3] comes
  // out as [1,3].
  static constexpr Field fields[] = {left_out_when_empty(defaulted<&Mark::text>("text")),
                                     required<&Mark::places>("places")};
  static constexpr Record record{"struct variant Order::Mark", Unknown::Refused, fields};
  return record;
}
const Choices& describe(For<Order>) {
  static constexpr std::string_view names[] = {"Stop", "Wait", "Mark"};
  static constexpr Choices table = choices<Order>("", names);
  return table;
}

/// What a text reads as, written again, or the error.
template <class T>
std::string reread(std::string_view text) {
  base::Result<T> read = from_text<T>(text);
  return read ? to_text(*read) : read.error().text;
}

struct Reread {
  const char* text;
  const char* result;
};

TEST(JsonRecord, AStrictRecordRefusesWhatItDoesNotDeclare) {
  // A fault in a field is placed at its value, as keys carry no offset: in the third text "x"
  // starts at column 24, but its 2 at column 28 is named. A missing field is placed at the record
  // itself. Equal keys must arrive unmerged, or the duplicate would go unseen. 65535 is the most
  // that a u16 holds.
  const Reread cases[] = {
      {R"({"port":1,"target":"a"})", R"({"target":"a","port":1})"},
      {R"(["a",65535])", R"({"target":"a","port":65535})"},
      {R"({"target":"a","port":1,"x":2})",
       "unknown field `x`, expected `target` or `port` at line 1 column 28"},
      {R"({"target":"a","target":"a","port":1})", "duplicate field `target` at line 1 column 24"},
      {R"({"target":"a"})", "missing field `port` at line 1 column 1"},
      {R"(["a"])", "invalid length 1, expected struct Key with 2 elements at line 1 column 1"},
      {R"(["a",1,2])", "invalid length 3, expected struct Key with 2 elements at line 1 column 1"},
      {R"({"target":"a","port":-1})",
       "invalid value: integer `-1`, expected u16 at line 1 column 22"},
      {R"({"target":"a","port":65536})",
       "invalid value: integer `65536`, expected u16 at line 1 column 22"},
      {R"({"target":"a","port":1.5})",
       "invalid type: floating point `1.5`, expected u16 at line 1 column 22"},
      {R"({"target":null,"port":1})", "invalid type: null, expected a string at line 1 column 11"},
      {"3", "invalid type: integer `3`, expected struct Key at line 1 column 1"},
  };
  for (const Reread& c : cases) EXPECT_EQ(reread<Key>(c.text), c.result) << c.text;
}

TEST(JsonRecord, ATolerantRecordFillsInWhatIsMissing) {
  // Unknown fields are skipped, even twice. A list may be shorter than the record if the rest can
  // default: ["a",null,3] leaves out status and tokens, while [] lacks the required id. A wrong
  // type in status or tokens still fails, unlike one in count.
  const Reread cases[] = {
      {R"({"id":"a","x":[1],"x":2})", R"({"id":"a","count":7,"status":null,"tokens":{}})"},
      {R"({"id":"a","label":"l","count":-1,"status":"idle"})",
       R"({"id":"a","label":"l","count":7,"status":"idle","tokens":{}})"},
      {R"({"id":"a","status":{"working":null},"tokens":{"k":"v"}})",
       R"({"id":"a","count":7,"status":"working","tokens":{"k":"v"}})"},
      {R"({"id":"a","status":{"working":1}})",
       "invalid type: integer `1`, expected unit variant at line 1 column 31"},
      {R"({"id":"a","status":"new"})", R"({"id":"a","count":7,"status":null,"tokens":{}})"},
      {R"({"id":"a","tokens":{"k":1}})",
       "invalid type: integer `1`, expected a string at line 1 column 25"},
      {R"(["a",null,3])", R"({"id":"a","count":3,"status":null,"tokens":{}})"},
      {"[]", "invalid length 0, expected struct Pane with 5 elements at line 1 column 1"},
  };
  for (const Reread& c : cases) EXPECT_EQ(reread<Pane>(c.text), c.result) << c.text;
}

TEST(JsonRecord, AMapTakesTheLastOfEqualKeysWhole) {
  auto panes =
      from_text<std::map<std::string, Pane>>(R"({"a":{"id":"1","label":"old"},"a":{"id":"2"}})");
  ASSERT_TRUE(panes);
  EXPECT_EQ(panes->at("a").id, "2");
  // Were the second object read over the first one, "old" would remain.
  EXPECT_EQ(panes->at("a").label, std::nullopt);
}

TEST(JsonRecord, EnumerationsReadByTagAndByName) {
  // The tag may come after the fields but is written first. Keys of digits are indexes into the
  // fields, so "0" is route and "1" is check; "2" is out of range.
  const Reread sources[] = {
      {R"({"kind":"local"})", R"({"kind":"local"})"},
      {R"({"route":"r","kind":"far","check":[1,2]})",
       R"({"kind":"far","route":"r","check":[1,2]})"},
      {R"({"kind":"far","0":"r","1":[1,2]})", R"({"kind":"far","route":"r","check":[1,2]})"},
      {R"({"kind":"far","2":"r"})",
       "invalid value: integer `2`, expected field index 0 <= i < 2 at line 1 column 19"},
      {R"({"kind":"far","route":"r","check":[1]})",
       "invalid length 1, expected an array of length 2 at line 1 column 35"},
      {R"({"kind":"local","route":"r"})",
       "unknown field `route`, there are no fields at line 1 column 25"},
      {R"({"route":"r"})", "missing field `kind` at line 1 column 1"},
      {R"({"kind":"wsl"})", "unknown variant `wsl`, expected `local` or `far` at line 1 column 9"},
  };
  for (const Reread& c : sources) EXPECT_EQ(reread<Source>(c.text), c.result) << c.text;
  // The alternative without fields is read from its name, alone or with null, but not with an
  // empty object. The one with fields takes an object or a list. Two keys would leave the choice
  // open and are refused.
  const Reread channels[] = {
      {R"("Official")", R"("Official")"},
      {R"({"Official":null})", R"("Official")"},
      {R"({"Official":{}})", "invalid type: map, expected unit variant at line 1 column 13"},
      {R"({"Preview":{"key":"k"}})", R"({"Preview":{"key":"k"}})"},
      {R"({"Preview":["k"]})", R"({"Preview":{"key":"k"}})"},
      {R"({"Preview":[]})",
       "invalid length 0, expected struct variant Channel::Preview with 1 element at line 1 column "
       "12"},
      {R"("Preview")", "invalid type: unit variant, expected struct variant at line 1 column 1"},
      {R"({"Official":null,"Preview":null})",
       "invalid value: map, expected map with a single key at line 1 column 1"},
  };
  for (const Reread& c : channels) EXPECT_EQ(reread<Channel>(c.text), c.result) << c.text;
  EXPECT_EQ(reread<Motion>(R"("Smooth")"),
            "unknown variant `Smooth`, expected `smooth` or `instant` at line 1 column 1");
  EXPECT_EQ(reread<Motion>("1"),
            "invalid type: integer `1`, expected variant identifier at line 1 column 1");
}

TEST(JsonRecord, AlternativesHoldNothingOneValueOrFields) {
  // "Wait" alone is refused because its value is missing. Three names are listed after "one of",
  // where two are joined by "or".
  const Reread cases[] = {
      {R"({"Stop":null})", R"("Stop")"},
      {R"({"Wait":14.1})", R"({"Wait":14.1})"},
      {R"("Wait")", "invalid type: unit variant, expected newtype variant at line 1 column 1"},
      {R"({"Mark":{"text":"","places":[3,1,3]}})", R"({"Mark":{"places":[1,3]}})"},
      {R"("Go")",
       "unknown variant `Go`, expected one of `Stop`, `Wait`, `Mark` at line 1 column 1"},
  };
  for (const Reread& c : cases) EXPECT_EQ(reread<Order>(c.text), c.result) << c.text;
}

TEST(JsonRecord, AValueTreeHasNoPlaces) {
  // Value(1) was never parsed, so there is no text to count lines and columns in.
  EXPECT_EQ(from_value<Key>(Value(1)).error().text,
            "invalid type: integer `1`, expected struct Key");
}

}  // namespace
}  // namespace json
