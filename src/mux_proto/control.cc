/*
 * Turns control messages into JSON text and back. The `describe` functions hold tables of fields,
 * by which the JSON library reads and writes the structs. Encoding writes whichever shape the
 * variant holds; decoding parses the text, settles repeated keys in the free-form members, picks a
 * shape by the keys present and reads the value into it. A decoded response can then be reduced to
 * its result or its error.
 */
#include "mux_proto/control.h"

#include "base/json/parse.h"
#include "base/json/write.h"

namespace mux_proto {

using json::defaulted;
using json::left_out_when_null;
using json::Record;
using json::Unknown;

// The tables are static, so the reference stays good after the call. An unset deadline is left out
// of the text, while params without a value are written as null.
const Record& describe(json::For<Request>) {
  static constexpr json::Field fields[] = {
      defaulted<&Request::id>("id"), defaulted<&Request::method>("method"),
      defaulted<&Request::params>("params"),
      left_out_when_null(defaulted<&Request::deadline_ms>("deadline_ms"))};
  static constexpr Record record{"struct Request", Unknown::Ignored, fields};
  return record;
}

// The order of the fields matters here: ["gone","no such pane"] is read by position, code first.
const Record& describe(json::For<CtrlError>) {
  // Optional, not defaulted: the array form has both.
  static constexpr json::Field fields[] = {json::optional<&CtrlError::code>("code"),
                                           json::optional<&CtrlError::message>("message")};
  static constexpr Record record{"struct CtrlError", Unknown::Ignored, fields};
  return record;
}

const Record& describe(json::For<Response>) {
  static constexpr json::Field fields[] = {
      defaulted<&Response::id>("id"), left_out_when_null(defaulted<&Response::result>("result")),
      left_out_when_null(defaulted<&Response::error>("error"))};
  static constexpr Record record{"struct Response", Unknown::Ignored, fields};
  return record;
}

const Record& describe(json::For<Event>) {
  static constexpr json::Field fields[] = {defaulted<&Event::seq>("seq"),
                                           defaulted<&Event::kind>("kind"),
                                           defaulted<&Event::data>("data")};
  static constexpr Record record{"struct Event", Unknown::Ignored, fields};
  return record;
}

// Only the pane must be given. The history and the mode are written even when they have their
// initial values.
const Record& describe(json::For<OpenRecord>) {
  static constexpr json::Field fields[] = {
      json::required<&OpenRecord::pane>("pane"),
      left_out_when_null(defaulted<&OpenRecord::from_offset>("from_offset")),
      left_out_when_null(defaulted<&OpenRecord::boot_id>("boot_id")),
      defaulted<&OpenRecord::history>("history"), defaulted<&OpenRecord::mode>("mode")};
  static constexpr Record record{"struct OpenRecord", Unknown::Ignored, fields};
  return record;
}

std::string encode_control(const ControlMessage& message) {
  return std::visit([](const auto& shape) { return json::to_text(shape); }, message);
}

template <class T>
static base::Result<ControlMessage> read_as(const json::Value& value, std::string_view text) {
  // `text` must be what `value` was parsed from, since the offset of a problem is turned into a
  // line and column of it.
  T message;
  json::Problem problem;
  if (json::read(value, message, problem)) return message;
  return std::unexpected(json::error_at(text, problem.offset, problem.text));
}

base::Result<ControlMessage> decode_control(std::string_view text) {
  // Repeated keys have to survive the parsing, or reading the struct could not report a second
  // `id`.
  json::Value value = TRY(json::parse(text, json::Duplicates::Kept));
  auto refuse = [](const char* why) { return base::fail(base::ErrorKind::InvalidData, why); };
  if (!value.object()) return refuse("a control message is a JSON object");
  // Merging is limited to these members and reaches into nested objects. Doing it to the whole
  // message would hide its own repeated keys.
  for (const char* free_form : {"params", "result", "data"}) {
    if (json::Value* member = value.find(free_form)) json::merge_duplicates(*member);
  }
  // The order decides: requests have an `id` too, so `method` is looked for first. A text with
  // `seq`, `id` and `method` is a request.
  if (value.find("method")) return read_as<Request>(value, text);
  if (value.find("id")) return read_as<Response>(value, text);
  if (value.find("seq")) return read_as<Event>(value, text);
  return refuse("a control message with no method, id or seq");
}

// An error wins even when there is a result. The response is taken by value so that its parts can
// be moved out.
std::expected<json::Value, CtrlError> response_outcome(Response response) {
  if (response.error) return std::unexpected(std::move(*response.error));
  return std::move(response.result).value_or(json::Value());
}

}  // namespace mux_proto
