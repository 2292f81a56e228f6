// What clients may ask about the session: new spaces and tabs, other names, closing.
#pragma once
#include <expected>
#include <string_view>

#include "base/json/value.h"
#include "mux_proto/control.h"
#include "peers/brain/session.h"

namespace brain {

using Answer = std::expected<json::Value, mux_proto::CtrlError>;

/// The error that a client gets; its code is for programs, its message for people.
inline std::unexpected<mux_proto::CtrlError> refuse(std::string code, std::string message) {
  return std::unexpected(mux_proto::CtrlError{std::move(code), std::move(message)});
}

/// A text among the parameters; empty where it is missing.
std::string text_in(const json::Value& params, std::string_view key);

/// The answer on its way to the client.
std::string reply_frame(uint64_t request, Answer answer);

Answer answer_request(Session& session, std::string_view method, const json::Value& params);

}  // namespace brain
