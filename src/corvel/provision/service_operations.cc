/*
 * Asks a server for the state of its service or changes it, and decides whether that state can be
 * acted upon. run_service_op refuses bad input before any contact, sends one line of JSON, and
 * passes the reply through read_receipt and is_acceptable. A state yields a guard, which the next
 * change carries back to the server. check_plan holds a planned release against such a state: its
 * guard, source and versions. Once a change has been sent, a failure is reported as unconfirmed,
 * unless the server says that the plan has changed.
 */
#include "corvel/provision/service_operations.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/hex.h"
#include "base/json/record.h"
#include "base/result.h"
#include "base/sha256.h"
#include "corvel/provision/outcome_texts.h"
#include "corvel/provision/receipt.h"
#include "corvel/provision/server_programs.h"
#include "corvel/servers/ssh_profiles.h"
#include "headless/release/version.h"

namespace corvel {

using base::refuse;
using base::Result;
using headless::admin::Delivery;
using headless::profile::Entry;
using headless::profile::Source;
using headless::service::Details;
using headless::service::Managed;
using headless::service::State;

namespace {

constexpr char invalid_reply[] = "Недопустимый ответ службы Headless";
// The name goes into the request and must come back in the receipt. An empty one stands for a verb
// that this program doesn't take, and run_service_op refuses it.
std::string_view op_name(const ServiceOp& op) {
  if (!op.verb) return "inspect";
  switch (*op.verb) {
    case ServiceVerb::Start: return "start";
    case ServiceVerb::Stop: return "stop";
    case ServiceVerb::Restart: return "restart";
    case ServiceVerb::Enable: return "enable";
    case ServiceVerb::Disable: return "disable";
    case ServiceVerb::Linger: break;  // has a program of its own
  }
  return "";
}

std::chrono::seconds patience_for(const ServiceOp& op) {
  const bool starts = op.verb == ServiceVerb::Start || op.verb == ServiceVerb::Restart;
  return std::chrono::seconds(starts ? 150 : 60);
}

// 64 hex digits, the length of a SHA-256.
bool is_digest(std::string_view text) {
  return base::is_hex(text, 64);
}

// ---- Is it the state of this server, and does it fit together? ----

bool managed_state_is_well_formed(const Managed& managed) {
  // A queued version and its digest come together or not at all. The channel has the form that
  // release_source_label gives.
  return is_digest(managed.generation) &&
         (managed.channel == "Official" || is_digest(managed.channel)) &&
         (managed.queued.empty() ? managed.queued_digest.empty()
                                 : is_digest(managed.queued_digest));
}

bool live_snapshot_matches(const Details& details, const headless::owner::AdminSnapshot& live,
                           const Entry& entry) {
  const headless::profile::Address& route = entry.route;
  return live.instance == route.instance && live.version == details.version && !live.boot.empty() &&
         is_digest(live.fingerprint) && live.port != 0 && normalize_ip_address(live.address) &&
         (!details.managed || (live.address == "127.0.0.1" && live.port == route.port));
}

bool is_acceptable(const State& state, const Entry& entry) {
  const headless::service::Probe& probe = state.probe;
  if (!state.details) return false;
  const Details& details = *state.details;
  const bool is_there = !probe.gateway.empty();
  // The gateway's path decides which half applies. With a path there must be an installation and a
  // version; without one, nothing may claim to be installed, managed or running. An empty path
  // beside running = true is refused.
  const bool fits = is_there ? probe.installed && probe.gateway.starts_with('/') &&
                                   !details.version.empty() &&
                                   details.managed.has_value() == probe.managed
                             : !probe.installed && !probe.managed && !probe.running &&
                                   details.version.empty() && !details.managed;
  // Live data must be there exactly when the service runs, and the uid must be the profile's. The
  // optional parts are looked into only where they exist.
  return fits && probe.uid == entry.route.uid && is_digest(details.guard) &&
         (probe.arch == "x86_64" || probe.arch == "aarch64") &&
         details.live.has_value() == probe.running &&
         (!details.managed || managed_state_is_well_formed(*details.managed)) &&
         (!details.live || live_snapshot_matches(details, *details.live, entry));
}

}  // namespace

Result<State> run_service_op(const RunOnServer& run, const Entry& entry, const ServiceOp& op,
                             const std::stop_token& stop) {
  const headless::profile::Address& route = entry.route;
  TRY(validate_owner_target(route));
  const std::string_view name = op_name(op);
  // A change without a proper guard never leaves the client. A look needs none, and sends an empty
  // one whatever op.guard holds.
  if (op.verb && !is_digest(op.guard))
    return refuse("Профиль SSH изменён или недоступен. Откройте список заново.");
  if (name.empty()) return refuse(invalid_reply);
  // Nothing has been sent yet, so even a change is simply cancelled here. After the call the same
  // stop leaves its outcome unconfirmed.
  if (stop.stop_requested()) return refuse("Операция отменена");

  const std::string request = json::write(json::Object{{"version", 1},
                                                       {"op", name},
                                                       {"guard", op.verb ? op.guard : ""},
                                                       {"login", route.target.login},
                                                       {"uid", route.uid},
                                                       {"instance", route.instance},
                                                       {"port", route.port}}) +
                              "\n";
  auto answer =
      run({route.target, route.key, transaction_program(), request, patience_for(op), stop});
  // A change may have happened, whatever became of its answer.
  if (!answer) return op.verb ? refuse(unconfirmed_change) : std::unexpected(answer.error());
  if (stop.stop_requested()) return refuse(op.verb ? unconfirmed_change : "Операция отменена");
  const auto refuse_reply = [&] { return refuse(op.verb ? unconfirmed_change : invalid_reply); };
  std::optional<Receipt> receipt = read_receipt(*answer, name);
  if (!receipt) return refuse_reply();
  // The server has found that the guard no longer fits. This is the one refusal of a change that
  // comes without the warning about its outcome.
  if (receipt->error == "Service plan changed") return refuse(changed_state);
  if (receipt->error)
    return refuse(op.verb ? *receipt->error + "\n" + unconfirmed_change : *receipt->error);
  auto state = json::from_value<State>(receipt->result);
  if (!state || !is_acceptable(*state, entry)) return refuse_reply();
  return state;
}

// ---- What may be done with a state ----

Result<std::string> inspection_guard(const State& state) {
  if (!state.details || state.details->guard.empty()) return refuse(invalid_reply);
  return state.details->guard;
}

// A preview channel is named by the hash of its key, so another key makes another channel.
std::string release_source_label(const headless::profile::Channel& channel) {
  const auto* preview = std::get_if<headless::profile::Preview>(&channel);
  return preview ? base::sha256_hex(preview->key) : "Official";
}

Result<std::string> check_for_change(const State& state, const Entry& entry, const Source& source) {
  std::string guard = TRY(inspection_guard(state));
  if (state.probe.installed && !state.probe.managed) return refuse("Нельзя менять чужую установку");
  if (!state.probe.linger) return refuse("Linger выключен. Обновите состояние сервера.");
  const std::optional<Managed>& managed = state.details->managed;
  // Without a managed installation there is no record to compare, and this part passes. The
  // profile's source is compared below only if it has one.
  const bool is_trusted = !managed || (managed->verified && managed->phase != "halted" &&
                                       managed->channel == release_source_label(source.channel));
  if ((entry.source && *entry.source != source) || !is_trusted) {
    return refuse(
        "Не подтверждены канал, ключ или состояние обновлений. Повторно проверьте источник "
        "сервера.");
  }
  return guard;
}

// The comparison is strict: with 0.6.0 blocked, 0.6.0 itself fails and 0.6.1 may pass. Empty
// entries don't count, and without a managed installation nothing stands in the way.
bool is_newer_than_all(std::string_view version, const Details& details) {
  if (!details.managed) return true;
  return std::ranges::all_of(
      std::array<std::string_view, 3>{details.version, details.managed->blocked,
                                      details.managed->queued},
      [&](std::string_view other) {
        return other.empty() || headless::compare_headless_versions(version, other);
      });
}

Result<> check_manageable(const Source& source, std::string_view version, const Entry& entry,
                          bool is_installed) {
  const bool is_official = std::holds_alternative<headless::profile::Official>(source.channel);
  // Matches this one version as text, and only from the official channel. The advice depends on
  // whether the server already has an installation or a source; if neither, a preview build is
  // suggested.
  if (!is_official || version != "0.5.50") return {};
  return refuse(fmt::format(
      "Официальный Headless {} не поддерживает управление из Corvel. {}", version,
      is_installed || entry.source
          ? "Нужен более новый официальный выпуск."
          : "В «Управлении» нажмите «Выбрать Preview», если у вас есть совместимая подписанная "
            "сборка."));
}

// A first delivery needs a server without an installation, any other needs one that has it:
// initial and installed both true, or both false, mean that the state has moved on. The details
// may be dereferenced because check_for_change has already refused a state without them.
Result<> check_plan(const Delivery& plan, const Entry& entry, const State& state) {
  const std::string guard = TRY(check_for_change(state, entry, plan.source));
  if (plan.initial == state.probe.installed || plan.guard != guard ||
      !is_newer_than_all(plan.version, *state.details)) {
    return refuse(changed_state);
  }
  return check_manageable(plan.source, plan.version, entry, state.probe.installed);
}

}  // namespace corvel
