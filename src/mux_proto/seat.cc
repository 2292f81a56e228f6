/*
 * Reads seats from JSON values that have already been parsed. Whatever is missing or has the wrong
 * type or range gives an empty optional, without a reason. The pin is the common part: a seat
 * choice reads it for the mode "pin", and a pane's seat reads it from the same object as its own
 * members.
 */
#include "mux_proto/seat.h"

#include <limits>

#include "mux_proto/hex_id.h"

namespace mux_proto {

// A missing member and one that is not a string both give null, so callers need one check.
static const std::string* text_of(const json::Value& value, std::string_view key) {
  const json::Value* member = value.find(key);
  return member ? member->string() : nullptr;
}

// Only a JSON true counts; a 1 or a missing member is false.
static bool is_true(const json::Value& value, std::string_view key) {
  const json::Value* member = value.find(key);
  return member && member->boolean() == true;
}

std::optional<SeatAgent> seat_agent_from_name(std::string_view name) {
  if (name == "codex") return SeatAgent::Codex;
  if (name == "claude") return SeatAgent::Claude;
  return {};
}

std::optional<SeatPin> SeatPin::from_value(SeatAgent agent, const json::Value& value) {
  const json::Value* n = value.find("n");
  // A missing n, or one that is no unsigned integer, becomes 0 and is refused together with a real
  // 0.
  uint64_t number = n ? n->u64().value_or(0) : 0;
  const std::string* seat = text_of(value, "seat");
  // Checked before the cast below, which would turn 4294967296 into 0.
  if (number == 0 || number > std::numeric_limits<uint32_t>::max()) return {};
  if (!seat || !is_hex_id(*seat)) return {};
  return SeatPin{*seat, static_cast<uint32_t>(number), agent};
}

std::optional<SeatChoice> seat_choice_from_value(SeatAgent agent, const json::Value& value) {
  const std::string* mode = text_of(value, "mode");
  if (!mode) return {};
  if (*mode == "auto") return SeatAuto{};
  if (*mode == "none") return SeatNone{};
  if (*mode == "pin") return SeatPin::from_value(agent, value);
  return {};
}

// The pin and why are required. The rest falls back to 0 or false, so a since_ms of -1 is read as
// 0 and doesn't cost the pane its seat.
std::optional<PaneSeat> PaneSeat::from_value(SeatAgent agent, const json::Value& value) {
  std::optional<SeatPin> pin = SeatPin::from_value(agent, value);
  const std::string* why = text_of(value, "why");
  if (!pin || !why || (*why != "auto" && *why != "pin")) return {};
  const json::Value* since = value.find("since_ms");
  return PaneSeat{.pin = std::move(*pin),
                  .is_auto = *why == "auto",
                  .since_ms = since ? since->u64().value_or(0) : 0,
                  .seat_broken = is_true(value, "seat_broken"),
                  .is_default = is_true(value, "default"),
                  .seat_rechoose = is_true(value, "seat_rechoose")};
}

}  // namespace mux_proto
