// Files that clients send into the folder of a Space. Each comes in pieces under a ticket, and has
// a name only when all of it is there: whatever happens before, nothing is left.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "peers/brain/requests.h"

namespace brain {

/// Why files may not be dropped there, or `true`. For a request to prepare one, whose target must
/// be as the session has it now.
Answer check_drop(const Session& session, std::string_view boot_id, const json::Value& params);

/// Belongs to the thread that writes.
class Drops {
 public:
  Drops();
  ~Drops();

  /// May take as long as the disk does.
  Answer answer(uint64_t client, const json::Value& params);
  void client_left(uint64_t client);

 private:
  struct Ticket;

  Answer prepare(uint64_t client, const json::Value& params);
  Answer take_chunk(Ticket& ticket, const json::Value& params);
  Answer finish(Ticket& ticket, const json::Value& params);

  std::map<std::string, std::unique_ptr<Ticket>, std::less<>> tickets_;
};

}  // namespace brain
