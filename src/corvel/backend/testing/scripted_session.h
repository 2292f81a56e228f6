// What a scripted brain says of its session.
//
//   answer(brain, "session.subscribe", session_state(1, "w[t:p,q, t2:r,] w2[]"));
#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "base/json/value.h"
#include "headless/mux/testing/scripted_brain.h"
#include "mux_proto/control.h"

namespace corvel {

/// Spaces with their tabs and panes, all labelled with their ids in capitals. `more` has
/// further members for a pane's record: {"p", R"({"agent":"claude"})"}.
json::Value session_state(uint64_t revision, std::string_view text,
                          const std::map<std::string, std::string>& more = {});

/// The client's next request, which must be this one; the process ends otherwise.
mux_proto::Request await_request(headless::ScriptedBrain& brain, std::string_view method);
void send_control(headless::ScriptedBrain& brain, const mux_proto::ControlMessage& message);
/// Waits for the request and gives it its result.
void answer(headless::ScriptedBrain& brain, std::string_view method, json::Value result);

/// Workers run on threads that nobody waits for. A program that looks for leaks at its end
/// takes what they are just freeing for one: it waits here first.
void wait_for_workers();

}  // namespace corvel
