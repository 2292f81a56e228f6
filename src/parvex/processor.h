// The entry for a program's output: bytes in, calls on a Handler out.
//
//   parvex::Processor processor;
//   processor.feed(term, bytes);
//
// Keeps whatever a chunk left unfinished, so that output may be cut anywhere. Between
// "begin synchronized update" and its end the bytes are withheld and then handled in one
// go; there is no timer, so the owner watches `sync_deadline` and calls `stop_sync` when
// it has passed. One thread at a time.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/instant.h"
#include "parvex/control_functions.h"
#include "parvex/escape_parser.h"
#include "parvex/handler.h"

namespace parvex {

class Processor {
 public:
  using Instant = base::Instant;
  using Clock = Instant (*)();

  explicit Processor(Clock now = Instant::clock::now) : now_(now) {}

  void feed(Handler& handler, std::string_view bytes);

  /// When the pending synchronized update must end at the latest; none is pending without it.
  std::optional<Instant> sync_deadline() const { return sync_deadline_; }
  /// Handles what a pending synchronized update withheld, and ends it.
  void stop_sync(Handler& handler);

 private:
  size_t withhold(Handler& handler, std::string_view bytes);
  void replay(Handler& handler);

  EscapeParser parser_;
  ControlState controls_;
  Clock now_;
  std::optional<Instant> sync_deadline_;
  std::string withheld_;
};

}  // namespace parvex
