/*
 * Records which pane of which brain was in use, and later decides whether that record still holds.
 * resolve_resume_binding builds it from a running worker and the brain's hello. matches_entry
 * compares it with a newly opened binding and with the pool, and matches_live_session with what a
 * connected brain says now. A server is known by a digest, which a local source must lack and any
 * other must have.
 */
#include "corvel/backend/resume_binding.h"

#include <algorithm>

#include "corvel/servers/pool_file.h"
#include "corvel/servers/source.h"
#include "headless/mux/local_mux.h"
#include "headless/session/snapshot.h"

namespace corvel {

using headless::is_terminal_identity;
using headless::SourceKind;

namespace {

/// A brain of this machine that the window has no other name for.
SourceKind local_source(const std::string& instance) {
  // If the usual name is "main", an instance "main" becomes the empty name and "test" stays
  // "test".
  auto usual = headless::mux_instance_name();
  return headless::LocalMux{usual && *usual == instance ? std::string() : instance};
}

std::optional<base::Sha256> digest_of(const headless::Server& server) {
  return base::sha256(server_binding_json(server));
}
std::optional<base::Sha256> digest_of(const SshRoute& route) {
  return route_identity_digest(route);
}

}  // namespace

// Between two bools != asks for exactly one of them, which gives the digest rule. The revision
// goes by ==: a FleetPlace must have one and any other source must not.
bool is_well_formed(const ResumeBinding& binding) {
  bool is_place = std::holds_alternative<headless::FleetPlace>(binding.source);
  return validate_source(binding.source) &&
         binding.binding.has_value() != is_local(binding.source) &&
         binding.revision.has_value() == is_place && is_terminal_identity(binding.pane) &&
         is_terminal_identity(binding.uuid) && is_terminal_identity(binding.instance) &&
         is_terminal_identity(binding.boot);
}

std::optional<base::Sha256> server_digest(const FarTarget& target) {
  return std::visit([](const auto& server) { return digest_of(server); }, target.server);
}

std::optional<ResumeBinding> resolve_resume_binding(const WorkerHandle& worker,
                                                    const std::optional<SourceKind>& source,
                                                    bool pinned, const ConnectedBrain& brain,
                                                    const std::string& pane_id) {
  if (worker.is_stopped() || brain.connection->is_lost()) return {};
  const mux_proto::ServerHello& hello = brain.connection->server_hello();
  ResumeBinding binding{.source = source.value_or(local_source(hello.instance)),
                        .pinned = pinned,
                        .instance = hello.instance,
                        .uuid = hello.instance_uuid,
                        .boot = hello.boot_id,
                        .pane = pane_id};
  if (auto target = worker.target()) binding.binding = server_digest(*target);
  if (const headless::Route* place = worker.place()) binding.revision = place->revision;
  // The same digest rule as in is_well_formed: a far source whose digest couldn't be made yields
  // no binding, rather than one that could never match.
  bool knows_server = binding.binding.has_value() != is_local(binding.source);
  return knows_server ? std::optional(std::move(binding)) : std::nullopt;
}

bool matches_entry(const ResumeBinding& remembered, const ResumeBinding& opened,
                   const std::vector<headless::PoolEntry>& pool) {
  // A far source that isn't pinned can match without being in the pool.
  bool needs_pool = remembered.pinned || is_local(remembered.source);
  // Differences that don't matter are levelled on a copy, so that == can compare all the rest at
  // once.
  ResumeBinding as_left = opened;
  // The pool may have taken the server in since then.
  as_left.pinned = remembered.pinned;
  if (leads_to_same(remembered.source, opened.source)) as_left.source = remembered.source;
  return is_well_formed(remembered) && remembered == as_left &&
         (!needs_pool || pool_contains_source(pool, remembered.source));
}

bool matches_live_session(const ResumeBinding& binding, const ConnectedBrain& brain) {
  const mux_proto::ServerHello& hello = brain.connection->server_hello();
  // The snapshot is held for the whole check and may be null, which matches nothing. A dormant
  // pane of the right id doesn't count either.
  auto session = brain.session->snapshot();
  return binding.instance == hello.instance && binding.uuid == hello.instance_uuid &&
         binding.boot == hello.boot_id && !brain.connection->is_lost() && session &&
         std::ranges::any_of(session->panes, [&](const auto& pane) {
           return pane->pane_id == binding.pane && !pane->dormant;
         });
}

}  // namespace corvel
