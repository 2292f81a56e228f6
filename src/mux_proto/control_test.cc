/*
 * Pins down the JSON form of control messages by reading texts and writing them again. One table
 * covers both the accepted shapes and the exact wording of errors, because the helper returns
 * either as a string. The other tests build structs directly, to check which part of a response
 * counts and which fields of an open record are written.
 */
#include "mux_proto/control.h"

#include <gtest/gtest.h>

#include "base/json/write.h"

namespace mux_proto {
namespace {

/// The shape that a text is read as, written again, or the error.
std::string reread(std::string_view text) {
  base::Result<ControlMessage> message = decode_control(text);
  if (!message) return message.error().text;
  // Indexed by the variant's alternative, so these names must keep the order of `ControlMessage`.
  const char* shapes[] = {"request ", "response ", "event "};
  return shapes[message->index()] + encode_control(*message);
}

TEST(Control, AMessageIsReadByTheKeysThatItHas) {
  struct Case {
    const char* text;
    const char* result;
  };
  // Where the result differs from the text, it shows what reading drops or fills in: unknown keys
  // go, even repeated ones, null optionals vanish, and a missing `id` becomes 0. The cases after
  // the gap are errors, whose columns count from 1; in {"id":-1} the complaint comes at column 7,
  // the last character of the number.
  const Case cases[] = {
      {R"({"id":1,"method":"fs.stat","params":{"path":"~"},"deadline_ms":1500})",
       R"(request {"id":1,"method":"fs.stat","params":{"path":"~"},"deadline_ms":1500})"},
      {R"({"seq":1,"id":2,"method":"m"} )", R"(request {"id":2,"method":"m","params":null})"},
      {R"({"method":"m","deadline_ms":null})", R"(request {"id":0,"method":"m","params":null})"},
      {R"({"id":3})", R"(response {"id":3})"},
      {R"({"id":3,"seq":4,"result":null,"error":null,"x":1,"x":2})", R"(response {"id":3})"},
      {R"({"error":["gone","no such pane"],"id":3})",
       R"(response {"id":3,"error":{"code":"gone","message":"no such pane"}})"},
      {R"({"error":{"code":"gone"},"id":3})",
       R"(response {"id":3,"error":{"code":"gone","message":""}})"},
      {R"({"seq":9})", R"(event {"seq":9,"kind":"","data":null})"},
      {R"({"seq":9,"kind":"session.delta","data":{"a":1,"b":{"c":1,"c":2},"a":3}})",
       R"(event {"seq":9,"kind":"session.delta","data":{"a":3,"b":{"c":2}}})"},

      {"{}", "a control message with no method, id or seq"},
      {"[1]", "a control message is a JSON object"},
      {R"("id")", "a control message is a JSON object"},
      {"", "EOF while parsing a value at line 1 column 1"},
      {R"({"id":1} x)", "trailing characters at line 1 column 10"},
      {R"({"id":1,"id":1})", "duplicate field `id` at line 1 column 14"},
      {R"({"id":1,"error":{"code":"a","code":"a"}})", "duplicate field `code` at line 1 column 36"},
      {R"({"id":-1})", "invalid value: integer `-1`, expected u64 at line 1 column 7"},
      {R"({"id":1.5})", "invalid type: floating point `1.5`, expected u64 at line 1 column 7"},
      {R"({"id":1,"error":["gone"]})",
       "invalid length 1, expected struct CtrlError with 2 elements at line 1 column 17"},
  };
  for (const Case& c : cases) EXPECT_EQ(reread(c.text), c.result) << c.text;
}

TEST(Control, AnErrorCountsMoreThanAResult) {
  // Both parts are set here, which the struct allows, and the result of 5 must not come through.
  EXPECT_EQ(response_outcome({.id = 1, .result = 5, .error = CtrlError{"gone", "no pane"}}).error(),
            (CtrlError{"gone", "no pane"}));
  EXPECT_EQ(response_outcome({.id = 1, .result = 5}).value(), json::Value(5));
  // With neither part the outcome is still a success, holding JSON null.
  EXPECT_EQ(response_outcome({.id = 1}).value(), json::Value());
}

TEST(Control, AnOpenRecordLeavesOutWhatIsNotSet) {
  EXPECT_EQ(json::to_text(OpenRecord{.pane = "p1"}),
            R"({"pane":"p1","history":1000,"mode":"live"})");
  // The keys stand in the order in which they are written, so the texts can be compared whole. A
  // history of 0 must stay 0 and not turn into the initial 1000.
  std::string full = R"({"pane":"p1","from_offset":5,"boot_id":"b","history":0,"mode":"live"})";
  EXPECT_EQ(json::to_text(json::from_text<OpenRecord>(full).value()), full);
}

}  // namespace
}  // namespace mux_proto
