// The short texts that a headless server lets a language model write about its
// panes: which panes, which model, and where the client shows them.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "headless/records/place.h"

namespace headless::owner {

/// Read and replaced as a whole.
struct Policy {
  bool enabled = false;
  std::vector<std::string> places;
  /// Panes whose output the model never sees.
  std::vector<PlacePane> muted;
  /// Gemini instead of the service at `endpoint`.
  bool gemini = false;
  std::string endpoint;
  std::string model;
  uint64_t seconds = 0;
  bool no_think = false;
  bool reuse = false;
  bool tree = false;
  bool status = false;
  bool scroll = false;
  friend bool operator==(const Policy&, const Policy&) = default;
};

/// No captions, and a model on the server itself.
Policy first_policy();

/// A pane as its place lists it.
struct PaneSummary {
  std::string place;
  std::string uuid;
  std::string pane_id;
  std::string label;
  std::string workspace;
  std::string tab;
  /// Empty: no agent runs there.
  std::string agent_kind;
  bool muted = false;
  friend bool operator==(const PaneSummary&, const PaneSummary&) = default;
};

const json::Record& describe(json::For<Policy>);
const json::Record& describe(json::For<PaneSummary>);

}  // namespace headless::owner
