// Seats: which account of an agent a session uses. A brain's session state holds
// them as JSON objects; one that doesn't fit is no seat, and never an error.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "base/json/value.h"

namespace mux_proto {

enum class SeatAgent : uint8_t { Codex, Claude };

/// "codex" or "claude", the key under which the session state holds a seat.
std::optional<SeatAgent> seat_agent_from_name(std::string_view name);

struct SeatPin {
  std::string seat;  // 16 to 64 lower-case hexadecimal digits
  uint32_t n = 0;
  SeatAgent agent = SeatAgent::Codex;

  static std::optional<SeatPin> from_value(SeatAgent agent, const json::Value& value);
  friend bool operator==(const SeatPin&, const SeatPin&) = default;
};

struct SeatAuto {
  friend bool operator==(const SeatAuto&, const SeatAuto&) = default;
};
struct SeatNone {
  friend bool operator==(const SeatNone&, const SeatNone&) = default;
};

/// What a space asks for.
using SeatChoice = std::variant<SeatAuto, SeatNone, SeatPin>;
std::optional<SeatChoice> seat_choice_from_value(SeatAgent agent, const json::Value& value);

/// What a pane has.
struct PaneSeat {
  SeatPin pin;
  /// Chosen by the brain, not pinned by a person.
  bool is_auto = false;
  uint64_t since_ms = 0;
  bool seat_broken = false;
  bool is_default = false;
  bool seat_rechoose = false;

  static std::optional<PaneSeat> from_value(SeatAgent agent, const json::Value& value);
  friend bool operator==(const PaneSeat&, const PaneSeat&) = default;
};

}  // namespace mux_proto
