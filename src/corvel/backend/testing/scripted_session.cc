/*
 * Plays the brain's part in tests: builds session states from a short notation, and receives and
 * answers the client's requests. It also registers a global test environment that waits for worker
 * threads when the tests are over.
 */
#include "corvel/backend/testing/scripted_session.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cctype>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <thread>
#include <utility>

#include "base/fatal.h"
#include "base/json/parse.h"

namespace corvel {

static std::string in_capitals(std::string text) {
  // Taken as unsigned char because toupper is undefined for negative values.
  std::ranges::transform(text, text.begin(), [](unsigned char c) { return std::toupper(c); });
  return text;
}

// Letters, digits and '-' gather in `id`, and the next other character decides what it was. In
// "w[t:p,q, t2:r,]", '[' makes w a space, ':' makes t a tab of it, and the commas end the panes p
// and q; the blank after q's comma finds `id` empty and adds nothing. A pane at the very end of
// the text, with nothing after it, is not added.
json::Value session_state(uint64_t revision, std::string_view text,
                          const std::map<std::string, std::string>& more) {
  json::Array spaces, tabs, panes;
  std::string space, tab, id;
  for (char c : text) {
    if (std::isalnum(static_cast<unsigned char>(c)) || c == '-') {
      id += c;
    } else if (c == '[') {
      space = std::exchange(id, {});
      spaces.push_back(json::Object{{"workspace_id", space}, {"label", in_capitals(space)}});
    } else if (c == ':') {
      tab = std::exchange(id, {});
      tabs.push_back(
          json::Object{{"tab_id", tab}, {"workspace_id", space}, {"label", in_capitals(tab)}});
    } else if (!id.empty()) {
      json::Value pane = json::Object{
          {"pane_id", id}, {"workspace_id", space}, {"tab_id", tab}, {"agent_status", "idle"}};
      // Looks up the extra members and empties `id` for the next name in one step.
      auto extra = more.find(std::exchange(id, {}));
      if (extra != more.end()) {
        json::Value members = json::parse(extra->second).value();
        for (json::Member& member : *members.object())
          pane.set(member.key, std::move(member.value));
      }
      panes.push_back(std::move(pane));
    }
  }
  json::Value snapshot = json::Object{
      {"workspaces", std::move(spaces)}, {"tabs", std::move(tabs)}, {"panes", std::move(panes)}};
  return json::Object{{"instance_uuid", headless::ScriptedBrain::usual_hello().instance_uuid},
                      {"rev", revision},
                      {"snapshot", std::move(snapshot)}};
}

mux_proto::Request await_request(headless::ScriptedBrain& brain, std::string_view method) {
  // Copied before the awaited message, a temporary, is gone.
  std::string json(brain.await<mux_proto::Control>().json);
  auto asked = std::get<mux_proto::Request>(mux_proto::decode_control(json).value());
  if (asked.method != method) base::fatal("the client asked for {}, not {}", asked.method, method);
  return asked;
}

void send_control(headless::ScriptedBrain& brain, const mux_proto::ControlMessage& message) {
  brain.send(mux_proto::control_stream, mux_proto::Control{mux_proto::encode_control(message)});
}

// The response carries the request's own id, by which the client can match the two.
void answer(headless::ScriptedBrain& brain, std::string_view method, json::Value result) {
  mux_proto::Request asked = await_request(brain, method);
  send_control(brain, mux_proto::Response{.id = asked.id, .result = std::move(result)});
}

/// Whether threads of workers or connections still run. A connection ends on a thread of its own
/// when that was the last to use it.
static bool has_workers() {
  std::error_code gone;
  // Where the directory can't be read, the error code keeps this from throwing and the loop has
  // nothing to visit.
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task", gone)) {
    std::string name;
    // A thread that ended since it was listed leaves the name empty, which matches no prefix.
    std::getline(std::ifstream(thread.path() / "comm"), name);
    // The clock of all panes and the pool last as long as the process.
    if (name.starts_with("ondrel-mux-gla") || name.starts_with("corvel-pool")) continue;
    if (name.starts_with("ondrel-mux-") || name.starts_with("corvel-")) return true;
  }
  return false;
}

void wait_for_workers() {
  // Gives up after 10,000 naps of at least 1 ms, some ten seconds, so that a stuck thread can't
  // hold the program forever.
  for (int i = 0; i < 10'000 && has_workers(); ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

/// At the end of each test program that uses this, whatever it ran.
struct Workers : testing::Environment {
  void TearDown() override { wait_for_workers(); }
};
// GoogleTest owns the environment and deletes it. The variable exists only so that registration
// happens during static initialisation.
[[maybe_unused]] static const testing::Environment* const workers =
    testing::AddGlobalTestEnvironment(new Workers);

}  // namespace corvel
