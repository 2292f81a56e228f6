/*
 * Asks one question in version 1 and accepts only an answer that fits both the route and the
 * action. Combinations that version 1 can't express are refused before anything is sent. Then
 * ask_owner sends the request and calls back into the two lambdas here, which refer to this
 * function's locals and so must not outlive the call.
 */
#include "corvel/owner/fetch_owner_state.h"

#include "base/result.h"
#include "corvel/owner/ask_owner.h"
#include "headless/records/owner_request.h"

namespace corvel {

namespace owner = headless::owner;
using base::refuse;
using base::Result;

namespace {

constexpr char invalid_answer[] = "Недопустимый ответ службы Headless";

/// Version 1 lets in and shows files only to clients like this one.
bool is_for_corvel(const owner::Action& action) {
  // Turning a device away is allowed for every kind of client; only letting one in depends on its
  // kind.
  if (const auto* decide = std::get_if<owner::Decide>(&action))
    return !decide->allow || decide->ask.corvel;
  if (const auto* files = std::get_if<owner::SetFiles>(&action)) return files->device.corvel;
  return true;
}

}  // namespace

Result<owner::ResponseV1> fetch_owner_state(const RunOnServer& run,
                                            const headless::profile::Address& route,
                                            std::string boot, owner::Action action,
                                            const std::stop_token& stop) {
  // Both flags are read here because the action is moved into the request below.
  const bool is_look = std::holds_alternative<owner::ReadSnapshot>(action);
  const bool is_invitation = std::holds_alternative<owner::Invite>(action);
  // A look must come without a boot and a change must have one, so "boot" with ReadSnapshot is
  // refused, and so is "" with Revoke.
  if (!is_for_corvel(action) || boot.empty() != is_look) return refuse(invalid_answer);
  auto check_wanted = [&]() -> Result<> {
    if (stop.stop_requested()) return refuse("Операция отменена");
    return {};
  };
  auto is_believable = [&](const owner::ResponseV1& reply) {
    const owner::AdminSnapshot& server = reply.snapshot;
    // A look accepts whichever run answers, while a change must be answered by the run it was
    // based on. An invitation has to be there after Invite and must be absent after anything else.
    return reply.version == 1 && server.instance == route.instance && !server.boot.empty() &&
           (is_look || server.boot == boot) && reply.invitation.has_value() == is_invitation;
  };
  // The boot is copied, not moved, as is_believable compares it with the answer later.
  owner::OwnerRequestV1 request{
      .instance = route.instance, .boot = boot, .action = std::move(action)};
  return ask_owner<owner::ResponseV1>(run,
                                      {.route = route,
                                       .request = json::to_value(request),
                                       .is_look = is_look,
                                       .patience = std::chrono::seconds(25),
                                       .stop = stop,
                                       .check_wanted = check_wanted,
                                       .no_answer = invalid_answer},
                                      is_believable);
}

}  // namespace corvel
