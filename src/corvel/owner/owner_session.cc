/*
 * Opens owner sessions and sends requests in the version that a session has settled on. Opening
 * asks for a snapshot in version 3, then 2, then 1, going on only when the answer was unconfirmed,
 * and the first believable answer fixes the run and the certificate for the session. Later
 * requests are translated down to the session's version and their answers up to version 3. Before
 * sending and again after a reply was parsed, the saved profile is compared with the session's, so
 * a session ends as soon as its profile is edited.
 */
#include "corvel/owner/owner_session.h"

#include <fmt/format.h>

#include <functional>

#include "base/hex.h"
#include "base/result.h"
#include "corvel/owner/ask_owner.h"
#include "corvel/owner/upgrade_reply.h"
#include "corvel/provision/gateway_endpoint.h"
#include "corvel/servers/ssh_profiles.h"

namespace corvel {

namespace owner = headless::owner;
namespace access = owner::access;
using base::refuse;
using base::Result;

namespace {

// ---- What each version says about the same ----

const owner::AdminSnapshot& server_of(const owner::ResponseV1& reply) {
  return reply.snapshot;
}
// Versions 2 and 3 keep the server one level deeper in the snapshot. Version 1 has its own
// overload above, which is preferred to this template.
const owner::AdminSnapshot& server_of(const auto& reply) {
  return reply.snapshot.server;
}

bool is_complete(const owner::ResponseV1& reply) {
  // No request that is made here in version 1 is an Invite, so an invitation belongs to another
  // question.
  return reply.version == 1 && !reply.invitation;
}
bool is_complete(const owner::Response& reply) {
  // A revision of 0 counts as missing, because later changes send back the revision they were
  // based on.
  return reply.version == 2 && reply.snapshot.revision != 0;
}
bool is_complete(const owner::ResponseV3& reply) {
  return reply.version == 3 && reply.snapshot.revision != 0;
}

bool is_look(const auto& request) {
  return std::holds_alternative<owner::ReadSnapshot>(request.action);
}

/// Is it the server that the session was opened with?
bool confirm_server(const OwnerSession& session, const owner::AdminSnapshot& server) {
  const profile::Entry& profile = session.profile;
  // While a session is being opened its boot is empty, and whichever run answers is accepted.
  // After that both boot and fingerprint must stay the same.
  const bool is_same_run = session.boot.empty() || (server.boot == session.boot &&
                                                    server.fingerprint == session.fingerprint);
  // The instance and port must match the saved route even in the first answer. A profile without a
  // pair has no endpoint to compare, so that check is skipped.
  return server.instance == profile.route.instance && !server.boot.empty() &&
         base::is_hex(server.fingerprint, 64) && server.port == profile.route.port &&
         (!profile.pair || endpoint_matches_host(*profile.pair, server)) && is_same_run;
}

// ---- One request in one version ----

struct Caller {
  // These are references to the arguments of the public functions, so a Caller must not be kept
  // longer than the call that made it.
  const RunOnServer& run;
  const std::string& config_dir;
  const std::stop_token& stop;

  /// The page may be gone, and the profile another one by now.
  Result<> check_wanted(const OwnerSession& session) const {
    if (stop.stop_requested()) return ssh_profile_changed();
    auto saved = find_management_profile(config_dir, session.profile.route.id);
    // The whole entry is compared, so even a new alias makes the session stale.
    if (!saved || *saved != session.profile) return ssh_profile_changed();
    return {};
  }

  template <class Reply>
  Result<Reply> ask(const OwnerSession& session, const auto& request) const {
    const bool looks = is_look(request);
    // A look carries no boot, and a change must carry the session's. A request that was built for
    // an earlier session is refused here, before it reaches the server.
    const bool fits =
        request.instance == session.profile.route.instance &&
        (looks ? request.boot.empty() : !session.boot.empty() && request.boot == session.boot);
    if (!fits) return ssh_profile_changed();
    // The question refers to the session's route and its lambda to the session, so both have to
    // live until ask_owner returns.
    OwnerQuestion question{
        .route = session.profile.route,
        .request = json::to_value(request),
        .is_look = looks,
        .patience = std::chrono::seconds(125),
        .stop = stop,
        .check_wanted = [&] { return check_wanted(session); },
        .no_answer = fmt::format("Не удалось подтвердить owner/{}. Проверьте службу или обновите "
                                 "шлюз через «Служба и обновления».",
                                 request.version)};
    auto reply = ask_owner<Reply>(run, question, [&](const Reply& answer) {
      return is_complete(answer) && confirm_server(session, server_of(answer));
    });
    // The program on the server has run, and the gateway didn't answer it.
    if (!reply && looks && reply.error().number != 0)
      return base::fail(unconfirmed, question.no_answer);
    // A failed change keeps its unconfirmed error, and a look without an error number keeps its
    // own text, such as a timeout.
    return reply;
  }

  template <class Reply>
  Result<OpenedOwner> open(const std::string& profile_id, OwnerProtocol protocol, auto request,
                           auto upgrade) const {
    // The profile is read from the saved ones each time, so every attempt of the fallback starts
    // from what is stored now.
    OwnerSession session{.profile = TRY(find_management_profile(config_dir, profile_id)),
                         .protocol = protocol};
    request.instance = session.profile.route.instance;
    // The session has no boot yet, so ask() lets only a look through at this point.
    Reply reply = TRY(ask<Reply>(session, request));
    // Boot and fingerprint are copied out before the reply is moved into `upgrade`.
    session.boot = server_of(reply).boot;
    session.fingerprint = server_of(reply).fingerprint;
    return OpenedOwner{std::move(session), upgrade(std::move(reply))};
  }
};

// ---- Requests in the words of older versions ----

Result<owner::Action> in_version_1(access::Decide&& asked) {
  // Version 1 has no field for `full`, so a partial approval can't be expressed in it and is
  // refused rather than widened. A denial passes for any device.
  if (asked.allow && !(asked.ask.corvel && asked.full))
    return refuse("Одобрение этого устройства требует обновления Headless (owner/2+).");
  return owner::Decide{std::move(asked.ask), asked.allow, asked.read};
}
Result<owner::Action> in_version_1(access::Files&& asked) {
  if (!asked.device.corvel) {
    return refuse(
        "Файловый доступ для не-Corvel устройств требует обновления Headless (owner/2+).");
  }
  return owner::SetFiles{std::move(asked.device), asked.read};
}
Result<owner::Action> in_version_1(access::Revoke&& asked) {
  return owner::Revoke{std::move(asked.device)};
}
Result<owner::Action> in_version_1(owner::ReadSnapshot&&) {
  return owner::ReadSnapshot();
}
// Catches each action without an overload of its own, so a new kind of action is refused for
// version 1 until somebody adds one.
Result<owner::Action> in_version_1(auto&&) {
  return refuse("Эта функция требует обновления Headless во вкладке «Служба» (owner/3).");
}
Result<owner::Action> in_version_1(owner::Access&& asked) {
  // The overloads for the access operations must be declared above this line. One declared below
  // wouldn't be found, and its operation would end in the general refusal.
  return std::visit([](auto& op) { return in_version_1(std::move(op)); }, asked.op);
}

}  // namespace

Result<OpenedOwner> open_owner_session(const std::string& config_dir, const std::string& profile,
                                       const std::stop_token& stop) {
  return open_owner_session(TRY(run_over_ssh()), config_dir, profile, stop);
}

Result<owner::ResponseV3> run_owner_request(const OwnerSession& session,
                                            const std::string& config_dir,
                                            owner::OwnerRequest request,
                                            const std::stop_token& stop) {
  return run_owner_request(TRY(run_over_ssh()), session, config_dir, std::move(request), stop);
}

Result<OpenedOwner> open_owner_session(const RunOnServer& run, const std::string& config_dir,
                                       const std::string& profile, const std::stop_token& stop) {
  using enum OwnerProtocol;
  Caller caller{run, config_dir, stop};
  auto open_newest = [&] {
    return caller.open<owner::ResponseV3>(profile, V3, owner::OwnerRequest(), std::identity());
  };
  auto opened = open_newest();
  // Only an unconfirmed answer hints at an older version. A timeout would just repeat itself in
  // the next one, so it ends the search.
  auto may_be_older = [&] {
    return !opened && opened.error().kind == unconfirmed && !stop.stop_requested();
  };
  // `opened` is replaced by each attempt, so when all three fail the user reads the error of
  // version 1.
  if (may_be_older()) {
    opened = caller.open<owner::Response>(profile, V2, owner::OwnerRequest{.version = 2},
                                          upgrade_owner2_reply);
  }
  if (may_be_older()) {
    opened =
        caller.open<owner::ResponseV1>(profile, V1, owner::OwnerRequestV1(), upgrade_owner1_reply);
  }
  // If this last try fails, the session in the older version is still good and is returned below.
  if (opened && opened->session.protocol != V3) {
    // A gateway that was still starting has missed the first question.
    if (auto newest = open_newest()) return newest;
  }
  return opened;
}

Result<owner::ResponseV3> run_owner_request(const RunOnServer& run, const OwnerSession& session,
                                            const std::string& config_dir,
                                            owner::OwnerRequest request,
                                            const std::stop_token& stop) {
  Caller caller{run, config_dir, stop};
  switch (session.protocol) {
    case OwnerProtocol::V3: return caller.ask<owner::ResponseV3>(session, request);
    case OwnerProtocol::V2:
      if (is_only_in_version_3(request.action))
        return refuse("Эта функция требует обновления Headless (owner/3).");
      // Versions 2 and 3 share the request type, and only this number tells them apart.
      request.version = 2;
      return upgrade_owner2_reply(TRY(caller.ask<owner::Response>(session, request)));
    case OwnerProtocol::V1: {
      auto action = TRY(
          std::visit([](auto& asked) { return in_version_1(std::move(asked)); }, request.action));
      // The revision is left out, as a request in version 1 has none.
      owner::OwnerRequestV1 old{.instance = std::move(request.instance),
                                .boot = std::move(request.boot),
                                .action = std::move(action)};
      return upgrade_owner1_reply(TRY(caller.ask<owner::ResponseV1>(session, old)));
    }
  }
  // Each case above returns. A new protocol needs its own case, since getting here is undefined
  // behaviour.
  std::unreachable();
}

}  // namespace corvel
