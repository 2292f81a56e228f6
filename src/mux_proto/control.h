// Control messages: JSON texts in frames of their own on stream 1. The client
// sends requests; the brain answers them and reports events.
#pragma once
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "base/json/record.h"
#include "base/result.h"

namespace mux_proto {

struct Request {
  uint64_t id = 0;
  std::string method;
  json::Value params;
  std::optional<uint64_t> deadline_ms;
};

struct CtrlError {
  std::string code;
  std::string message;

  /// "unknown_verb: there is no such request"
  std::string text() const { return code + ": " + message; }
  friend bool operator==(const CtrlError&, const CtrlError&) = default;
};

struct Response {
  uint64_t id = 0;
  std::optional<json::Value> result;
  std::optional<CtrlError> error;
};

struct Event {
  uint64_t seq = 0;
  std::string kind;
  json::Value data;
};

using ControlMessage = std::variant<Request, Response, Event>;

std::string encode_control(const ControlMessage& message);

/// A key of the message itself that is given twice is an error; inside `params`,
/// `result` and `data` the last one counts.
base::Result<ControlMessage> decode_control(std::string_view json);

/// What the sender of the request gets: the result, null without one, or the error.
std::expected<json::Value, CtrlError> response_outcome(Response response);

/// The body of the frame that opens a pane's stream.
struct OpenRecord {
  std::string pane;
  std::optional<uint64_t> from_offset;
  std::optional<std::string> boot_id;
  /// Lines of history wanted.
  uint64_t history = 1000;
  std::string mode = "live";
};

const json::Record& describe(json::For<Request>);
const json::Record& describe(json::For<Response>);
const json::Record& describe(json::For<CtrlError>);
const json::Record& describe(json::For<Event>);
const json::Record& describe(json::For<OpenRecord>);

}  // namespace mux_proto
