/*
 * Carries a command through the states Idle, Number, Payload and Ignoring in the shared
 * `output.osc`. start_osc() opens it, collect_osc_bytes() takes its bytes, and finish_osc() hands
 * the payload to interpret_osc() and queues the event. One finished event may wait in
 * `output.pending` until the next command or flush_pending() settles whether it is queued.
 */
#include "ondrel_vt/osc_collector.h"

#include <algorithm>
#include <utility>

#include "ondrel_vt/osc_interpreter.h"
#include "ondrel_vt/osc_text.h"

namespace ondrel_vt {
namespace {

using OscState = OscCollector::State;

constexpr size_t usual_limit = 4096;
constexpr size_t notification_limit = 8192;
constexpr size_t clipboard_limit = 1 << 20;
constexpr size_t report_limit = 4608;
constexpr std::string_view long_reports[] = {"ondrel;peers;", "ondrel;notes;"};

size_t payload_room(const OscCollector& osc) {
  switch (osc.number) {
    case 52: return clipboard_limit;
    case 99: return notification_limit;
    case 777:
      for (std::string_view report : long_reports) {
        if (osc.payload.starts_with(report)) return report_limit;
      }
      return usual_limit;
    default: return usual_limit;
  }
}

void release(std::string& payload) {
  payload.clear();
  if (payload.capacity() > usual_limit) payload.shrink_to_fit();
}

/// Reads one byte of the number or the separator after it.
void read_number(ShadowOutput& output, char byte) {
  OscCollector& osc = output.osc;
  // A fifth digit, an empty number or a number of no wanted group leads to Ignoring, so such
  // payloads are never stored.
  if (byte >= '0' && byte <= '9' && osc.digits < 4) {
    osc.number = static_cast<uint16_t>(osc.number * 10 + (byte - '0'));
    ++osc.digits;
  } else if (byte == ';' && osc.digits > 0 &&
             share_group(osc_groups(osc.number), output.interest)) {
    osc.state = OscState::Payload;
  } else {
    osc.state = OscState::Ignoring;
  }
}

bool makes_pending_void(const OscCollector& osc) {
  return osc.number == 777 && first_field(osc.payload) == "precmd";
}

bool is_held_back(const OscCollector& osc, const ShadowEvent& event) {
  auto* notification = std::get_if<Notification>(&event);
  return osc.number == 777 && notification && notification->title == "Command completed";
}

void remember_report(ShadowOutput& output, const ShadowEvent& event) {
  if (auto* host = std::get_if<RemoteHost>(&event)) output.host_report = host->report;
  if (auto* directory = std::get_if<WorkingDirectory>(&event)) {
    output.directory_report = directory->report;
  }
}

}  // namespace

void start_osc(ShadowOutput& output) {
  output.osc.state = OscState::Number;
  output.osc.digits = 0;
  output.osc.number = 0;
}

void collect_osc_bytes(ShadowOutput& output, std::string_view bytes) {
  OscCollector& osc = output.osc;
  while (osc.state == OscState::Number && !bytes.empty()) {
    read_number(output, bytes.front());
    bytes.remove_prefix(1);
  }
  while (osc.state == OscState::Payload && !bytes.empty()) {
    // A peers report of 4600 bytes in one piece takes two rounds: 4096 while the payload is still
    // empty and its kind unknown, then 504 of the 512 left under the higher limit. A payload of
    // exactly the limit is kept; one more byte drops it all.
    size_t room = payload_room(osc) - osc.payload.size();
    osc.payload += bytes.substr(0, room);
    bytes.remove_prefix(std::min(room, bytes.size()));
    if (room == 0) {
      release(osc.payload);
      osc.state = OscState::Ignoring;
    }
  }
}

void finish_osc(ShadowOutput& output) {
  OscCollector& osc = output.osc;
  if (std::exchange(osc.state, OscState::Idle) != OscState::Payload) {
    flush_pending(output);
    return;
  }
  std::optional<ShadowEvent> event = interpret_osc(output, osc.number, osc.payload);
  // A notification held back is dropped when precmd is the next command. Otherwise it is queued
  // here, ahead of this command's own event, which keeps the order.
  if (makes_pending_void(osc)) {
    output.pending.reset();
  } else {
    flush_pending(output);
  }
  // Has to come before the event is moved away below.
  if (event) remember_report(output, *event);
  if (event && is_held_back(osc, *event)) {
    output.pending = std::move(event);
  } else if (event) {
    output.events.push_back(*std::move(event));
  }
  release(osc.payload);
}

void flush_pending(ShadowOutput& output) {
  if (!output.pending) return;
  output.events.push_back(*std::move(output.pending));
  // Moving out of an optional leaves it engaged, so without this the event would be queued again.
  output.pending.reset();
}

}  // namespace ondrel_vt
