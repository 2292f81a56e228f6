// A map from agents to seats, as spaces and panes of a session state carry one.
#pragma once
#include <map>
#include <optional>

#include "base/json/record.h"
#include "mux_proto/seat.h"

namespace headless {

template <class Seat>
using SeatsByAgent = std::map<mux_proto::SeatAgent, Seat>;

/// The row for such a map in a record's table. A member that `read_seat` can't
/// read is left out; the record never fails for it.
template <auto member, auto read_seat>
constexpr json::Field seats_field(std::string_view key) {
  using Access = json::detail::Access<member>;
  auto read = [](const json::Value& value, void* record, json::Problem&) {
    auto& seats = static_cast<typename Access::Class*>(record)->*member;
    if (const json::Object* members = value.object()) {
      for (const json::Member& entry : *members) {
        auto agent = mux_proto::seat_agent_from_name(entry.key);
        if (!agent) continue;
        if (auto seat = read_seat(*agent, entry.value)) seats.emplace(*agent, std::move(*seat));
      }
    }
    return true;
  };
  return {key, json::Field::Absent::KeepsDefault, read, nullptr};
}

}  // namespace headless
