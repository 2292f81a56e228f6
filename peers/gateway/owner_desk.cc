/*
 * Answers the JSON requests with which an owner looks at a gateway and changes it. A request
 * enters through answer(), which reads its version and greets the local mux before a lock is held.
 * The handler for that version then takes the house's lock, compares the request with the present
 * state and hands the action to Work. Work changes the House that the desk refers to, and the
 * reply carries a snapshot taken under the same lock. Versions 2 and 3 share a path and part at
 * the writing of the reply; version 1 translates its actions into the same Work.
 */
#include "peers/gateway/owner_desk.h"

#include <algorithm>

#include "headless/mux/handshake.h"
#include "headless/mux/local_mux.h"
#include "headless/records/invitation.h"
#include "headless/records/owner_request.h"
#include "headless/records/setting_group.h"
#include "peers/gateway/kept_file.h"
#include "peers/server/version.h"
#include "platform/os/atomic_write.h"
#include "platform/os/environment.h"
#include "platform/os/random.h"

namespace gateway {

namespace owner = headless::owner;
namespace access = owner::access;
using base::Result;

namespace {

/// None: refused.
using Outcome = std::optional<owner::OutcomeV3>;

// Sent both as the answer to caption actions and as model_health in the snapshot, so the two
// agree.
constexpr char no_captions[] = "AI-подписей этот сервер не пишет";

/// The version of the brain that runs here; none where none does.
std::optional<std::string> find_mux(const std::string& instance) {
  // There are three results: none without a connection, the version after a good greeting, and an
  // empty string where the connection stands but the greeting fails, with two seconds allowed for
  // it. snapshot() shows the last as mux_ready with an empty mux_version.
  auto found = headless::connect_local_mux(instance);
  if (!found) return std::nullopt;
  auto transport = headless::socket_transport(std::move(found->socket));
  headless::FrameReader reader(transport);
  auto hello = headless::exchange_hellos(
      transport, reader, mux_proto::ClientHello::create(found->instance), std::chrono::seconds(2));
  return hello ? hello->mux_version : "";
}

// Reading at the start and writing in SetServerPrefs both take the path from here, so a restart
// finds what was last written.
std::string settings_path(const Options& options) {
  return options.folder + "/owner.json";
}

/// What the file has.
struct OwnerSettings {
  owner::ServerPrefs prefs;
};

const json::Record& describe(json::For<OwnerSettings>) {
  static constexpr json::Field fields[] = {json::required<&OwnerSettings::prefs>("prefs")};
  static constexpr json::Record record{"struct OwnerSettings", json::Unknown::Refused, fields};
  return record;
}

/// What the owner sees of the shared invitation. Its digest names it.
owner::PairState pairing_of(const GuestBook& guests) {
  const IssuedInvitation* shared = guests.public_invitation();
  // The word stands in for a digest, so an owner can open the first invitation by naming the
  // generation "none".
  if (!shared) return {.generation = "none"};
  // The times are unsigned, so the difference is taken only while the end lies ahead. With an end
  // of 1600, a clock at 1000 gives 600 seconds left, and a clock at 1700 gives 0 instead of
  // wrapping round. An invitation that has run out is not reported as spent.
  const uint64_t now = unix_seconds();
  const uint64_t left = shared->end > now ? shared->end - now : 0;
  return {.generation = shared->token_digest,
          .seconds_left = left,
          .spent = left > 0 && shared->is_spent};
}

// The visitor must have sent its request: both callers test asks first. Decide compares the whole
// Ask with the one the owner sends back, so the same visitor must give equal values each time.
// Request 7 has the guard "ask-7".
owner::Ask ask_of(const Visitor& visitor) {
  const Visitor::Request& asks = *visitor.asks;
  return {.key = asks.number,
          .id = asks.device.id,
          .name = asks.device.name,
          .corvel = true,
          .guard = "ask-" + std::to_string(asks.number)};
}

// These rows are for reading. A missing value is written as words or a dash, because a row with an
// empty value or source would tell the owner nothing.
std::vector<owner::Setting> list_settings(const owner::ServerPrefs& prefs, uint16_t port) {
  const std::string once = "Разовое действие: ";
  return {
      {"Адрес приглашения", prefs.invite_host.empty() ? "не задан" : prefs.invite_host,
       "owner.json", "Применение в указанной форме без перезапуска"},
      {"--port", std::to_string(port), "команда запуска",
       "Параметр запуска, не живая запись: за запуск отвечает владелец установки"},
      {"Новое устройство", "—", "—", once + "Headless → Сопряжение и устройства"},
      {"Доступ этой Corvel", "—", "—", once + "профиль SSH владельца → подключить эту Corvel"},
      {"Проверка обновлений", platform::environment_variable("ONDREL_UPDATE_MODE").value_or("off"),
       "ONDREL_UPDATE_MODE",
       "Только проверенная операция по SSH: профиль SSH владельца → Служба, доставка и обновления"},
      {"Закрытая идентичность TLS", "identity.pem", "каталог шлюза",
       "Защищено: редактора или записи из Corvel нет"},
      {"Открытые панели", "—", "mux", "Сессии → выбранная машина"},
  };
}

}  // namespace

owner::ServerPrefs read_server_prefs(const Options& options) {
  return read_or_begin_anew<OwnerSettings>(settings_path(options)).prefs;
}

Result<OwnerDesk> OwnerDesk::open(House& house, uint16_t port, std::string fingerprint) {
  // The random boot name is made once for each desk. Changes must quote it, so one prepared
  // against an earlier run is refused after a restart, even if the revision numbers happen to
  // match. Without random bytes there is no desk.
  return OwnerDesk(house, port, std::move(fingerprint), TRY(platform::random_hex(16)));
}

// ---- What is asked ----

/// Carries out one action, with the house's lock.
class OwnerDesk::Work {
 public:
  explicit Work(const OwnerDesk& desk) : desk_(desk) {}

  Outcome operator()(const owner::ReadSnapshot&) { return owner::Done(); }

  // ---- Who may connect ----

  Outcome operator()(const owner::Access& asked) { return std::visit(*this, asked.op); }
  Outcome operator()(const access::Public& asked) {
    // The owner must name the invitation that is being replaced. Of two requests that both saw
    // generation A, the first makes B and the second is refused, so it cannot silently replace B.
    if (!is_current(asked.generation)) return std::nullopt;
    return invite(asked.host, asked.seconds);
  }
  Outcome operator()(const access::Close& asked) {
    if (!is_current(asked.generation)) return std::nullopt;
    return house_.guests.close_public_invitation() ? changed() : std::nullopt;
  }
  Outcome operator()(const access::ChangeLock& asked) {
    if (!is_current(asked.generation)) return std::nullopt;
    // The list is copied before the lock changes, since afterwards the book no longer has these
    // guests and their links could not be found by id. They are cut off only once the new
    // invitation exists; a refusal leaves them connected.
    const std::vector<Guest> guests = house_.guests.guests();
    Outcome invited = invite(asked.host, house_.prefs.default_invite_ttl, &GuestBook::change_lock);
    if (!invited) return std::nullopt;
    for (const Guest& guest : guests) house_.cut_off(guest.info.device.id);
    return invited;
  }
  Outcome operator()(const access::Decide& asked) {
    // A visitor that already has a verdict is passed over, and the complete Ask must match, so an
    // answer cannot land on another visitor or on a request that looks different from what the
    // owner saw.
    for (const auto& visitor : house_.visitors) {
      if (!visitor->asks || visitor->verdict || ask_of(*visitor) != asked.ask) continue;
      if (!house_.decide(*visitor, asked.allow, asked.full, asked.read)) return std::nullopt;
      return owner::Done();
    }
    return std::nullopt;
  }
  Outcome operator()(const access::Rights& asked) {
    return change(asked.device, {.rights = asked.full});
  }
  Outcome operator()(const access::Files& asked) {
    return change(asked.device, {.files = asked.read});
  }
  Outcome operator()(const access::Expiry& asked) {
    // Zero seconds is a value and means an end right now; no value means that the end is lifted.
    // The second case cannot go through change(), where an empty field leaves things as they are.
    if (asked.seconds) return change(asked.device, {.expiry = asked.seconds});
    auto guest = find(asked.device);
    if (!guest) return std::nullopt;
    guest->info.expires.reset();
    return keep(*std::move(guest));
  }
  Outcome operator()(const access::Letters& asked) {
    return change(asked.device, {.letters = asked.on});
  }
  Outcome operator()(const access::Own& asked) { return change(asked.device, {.own = asked.on}); }
  Outcome operator()(const access::Rekey& asked) {
    auto guest = find(asked.device);
    if (!guest) return std::nullopt;
    // The device stays in the list, but nothing opens the door to it until it is invited again.
    guest->key_digest.clear();
    // An end at the present second closes the entry by time as well as by its missing key, and the
    // right to files has to be given anew.
    guest->info.expires = unix_seconds();
    guest->info.device.files = "none";
    return keep_and_cut_off(*std::move(guest));
  }
  Outcome operator()(const access::Revoke& asked) {
    // The device is cut off after its removal has succeeded. If the book cannot remove it, the
    // request is refused and the link stays.
    if (!find(asked.device) || !house_.guests.remove(asked.device.id)) return std::nullopt;
    house_.cut_off(asked.device.id);
    return changed();
  }
  Outcome operator()(const owner::UpdateDevice& asked) {
    return change(asked.patch.device, asked.patch);
  }

  // ---- The rest ----

  Outcome operator()(const owner::SetServerPrefs& asked) {
    // The file is written before the memory is changed, so a failed write leaves the running
    // gateway and its next start with the same old prefs.
    const std::string text = json::to_text(OwnerSettings{asked.prefs});
    if (!platform::write_atomic(settings_path(house_.options), text)) return std::nullopt;
    house_.prefs = asked.prefs;
    return changed();
  }
  Outcome operator()(const owner::SetCaptions&) { return owner::Message{no_captions}; }
  Outcome operator()(const owner::TestModel&) { return owner::Message{no_captions}; }
  Outcome operator()(const owner::ListPanes&) { return owner::Message{no_captions}; }
  Outcome operator()(const owner::Discover&) {
    return owner::Message{
        "Этот сервер не подключается к другим машинам. Добавьте машину в список серверов Corvel."};
  }
  /// About a machine, and there is none.
  Outcome operator()(const auto&) { return std::nullopt; }

  // ---- Only in version 1 ----

  /// Gives the token.
  std::optional<std::string> invite_over_ssh(const std::string& device_id) {
    // Seconds. The invitation is bound to one device id and is not the public one, so the shared
    // invitation and its generation stay as they are.
    constexpr uint64_t enough = 180;
    auto token = house_.guests.invite(
        {.kind = Invitation::Owner, .end = unix_seconds() + enough, .device_id = device_id});
    return token ? std::optional(*std::move(token)) : std::nullopt;
  }
  Outcome pair(const owner::PairClient& asked) {
    for (const auto& visitor : house_.visitors) {
      const auto& asks = visitor->asks;
      // An empty nonce marks a visitor who waits for Decide and must not match here, or a request
      // with an empty nonce could let it in by its id alone.
      bool is_meant = asks && !visitor->verdict && !asks->nonce.empty() &&
                      asks->nonce == asked.nonce && asks->device.id == asked.id;
      if (is_meant && house_.decide(*visitor, true, true, asked.read)) return owner::Done();
    }
    return std::nullopt;
  }

 private:
  Outcome changed(owner::OutcomeV3 outcome = owner::Done()) {
    // Version 2 and 3 requests quote the revision, so raising it makes any other change that was
    // prepared on the old snapshot out of date. It is raised after success, which lets a refused
    // request be sent again unchanged.
    ++house_.revision;
    return outcome;
  }

  /// The device, if it is as the owner has seen it.
  std::optional<Guest> find(const owner::Device& device) {
    // The whole device is compared, not just its id: if its rights went from "full" to "view"
    // since the owner looked, nothing is found. The result is a copy, so edits reach the book only
    // through keep().
    const Guest* guest = house_.guests.find(device.id);
    return guest && guest->info.device == device ? std::optional(*guest) : std::nullopt;
  }
  Outcome keep(Guest guest) {
    return house_.guests.keep(std::move(guest)) ? changed() : std::nullopt;
  }
  /// It comes back with what it may do now.
  Outcome keep_and_cut_off(Guest guest) {
    // The id is taken first because the guest is moved away in the next step. Cutting off comes
    // after keeping, so that the device, when it returns, meets the new rights and a failed write
    // disturbs nobody.
    const std::string id = guest.info.device.id;
    Outcome kept = keep(std::move(guest));
    if (kept) house_.cut_off(id);
    return kept;
  }
  /// All that is set in the patch.
  Outcome change(const owner::Device& device, const owner::DevicePatch& changes) {
    auto guest = find(device);
    if (!guest) return std::nullopt;
    owner::DeviceInfo& info = guest->info;
    // An engaged optional that holds false is still a change: rights set to false gives "view",
    // while no value leaves the old rights.
    if (changes.rights) info.device.rights = *changes.rights ? "full" : "view";
    if (changes.files) info.device.files = *changes.files ? "read" : "none";
    if (changes.expiry) info.expires = unix_seconds() + *changes.expiry;
    if (changes.letters) info.letters = *changes.letters;
    if (changes.own) info.own = *changes.own;
    // Rights and files call for a new link. The other fields are kept without cutting the device
    // off here.
    if (changes.rights || changes.files) return keep_and_cut_off(*std::move(guest));
    return keep(*std::move(guest));
  }

  bool is_current(const std::string& generation) const {
    return generation == pairing_of(house_.guests).generation;
  }
  using Issue = Result<std::string> (GuestBook::*)(IssuedInvitation);
  // The caller chooses which GuestBook method issues the token, so a plain invitation and a change
  // of lock share the same checks and the same payload.
  Outcome invite(const std::string& host, uint64_t seconds, Issue issue = &GuestBook::invite) {
    constexpr uint64_t year = 365 * 86400;
    // The checks come before the book is touched. Zero is refused and 365 days, 31536000 seconds,
    // is the longest allowed. A default_invite_ttl of 0 therefore stops ChangeLock before a guest
    // is lost.
    if (!headless::normalize_pairing_host(host) || seconds == 0 || seconds > year)
      return std::nullopt;
    auto token = (house_.guests.*issue)({.end = unix_seconds() + seconds, .is_public = true});
    if (!token) return std::nullopt;
    // The token and the fingerprint travel together, so the device can both prove its invitation
    // and pin the gateway that it dials.
    headless::PairPayload payload{
        .host = host, .port = desk_.port_, .token = *token, .fp = desk_.fingerprint_};
    return changed(owner::Invitation{json::to_text(payload)});
  }

  // This must stay above house_, which is initialised from it in order of declaration. The desk is
  // const here, but its reference leads to a House that can be changed.
  const OwnerDesk& desk_;
  House& house_ = desk_.house_;
};

// ---- What is answered ----

owner::SnapshotV3 OwnerDesk::snapshot(const RunningMux& mux) const {
  owner::AdminSnapshot server{
      .boot = boot_,
      .instance = house_.options.instance.empty() ? "main" : house_.options.instance,
      .version = server::version(),
      .address = "127.0.0.1",
      .port = port_,
      .fingerprint = fingerprint_,
      .clients = house_.visitors.size()};
  server.mux_ready = mux.has_value();
  server.mux_version = mux.value_or("");
  for (const auto& visitor : house_.visitors) {
    // Visitors with a nonce are left out, because they are answered by pair() in version 1 and not
    // from this list.
    bool waits = visitor->asks && !visitor->verdict && visitor->asks->nonce.empty();
    if (waits) server.asks.push_back(ask_of(*visitor));
  }

  std::vector<owner::DeviceInfo> devices;
  for (const Guest& guest : house_.guests.guests()) {
    owner::DeviceInfo& info = devices.emplace_back(guest.info);
    // Whether a device is connected is worked out anew from the present visitors, whatever the
    // stored entry says.
    info.connected = std::ranges::any_of(
        house_.visitors, [&](const auto& visitor) { return visitor->device_id == info.device.id; });
    server.devices.push_back(info.device);
  }

  owner::SnapshotV3 state{.server = std::move(server),
                          .revision = house_.revision,
                          .devices = std::move(devices),
                          .pairing = pairing_of(house_.guests),
                          .policy = owner::first_policy(),
                          .model_health = no_captions,
                          .prefs = house_.prefs};
  for (owner::Setting& setting : list_settings(house_.prefs, port_))
    state.settings.push_back(upgrade_setting(std::move(setting)));
  return state;
}

namespace {

/// For those who speak version 2.
std::string write_older(owner::SnapshotV3 state, owner::OutcomeV3 outcome) {
  // The prefs are not carried over, and each setting is reduced to the four texts that this reply
  // has.
  owner::Response reply{.version = 2,
                        .snapshot = {.server = std::move(state.server),
                                     .revision = state.revision,
                                     .devices = std::move(state.devices),
                                     .pairing = std::move(state.pairing),
                                     .machines = std::move(state.machines),
                                     .policy = std::move(state.policy),
                                     .has_key = state.has_key,
                                     .model_health = std::move(state.model_health)}};
  for (owner::SettingV3& setting : state.settings)
    reply.snapshot.settings.push_back({setting.id, setting.value, setting.source, setting.note});
  std::visit(
      [&]<class T>(T& result) {
        // Panes has no place in this reply's result, so the branch must be dropped at compile
        // time. The result then keeps its default.
        if constexpr (!std::is_same_v<T, owner::Panes>) reply.result = std::move(result);
      },
      outcome);
  return json::to_text(reply);
}

}  // namespace

std::optional<std::string> OwnerDesk::answer(std::string_view text) const {
  auto parsed = json::parse(text);
  const json::Value* number = parsed ? parsed->find("version") : nullptr;
  // A missing version, or one that is not an unsigned number, becomes 0 and is refused. With
  // owner_protocol at 2, versions 1 and 2 pass and 3 does not.
  const uint64_t asked_version = number ? number->u64().value_or(0) : 0;
  if (asked_version == 0 || asked_version > house_.options.owner_protocol) return std::nullopt;
  const RunningMux mux = find_mux(house_.options.instance);  // it may let us wait
  return asked_version == 1 ? answer_old(text, mux) : answer_new(text, mux);
}

std::optional<std::string> OwnerDesk::answer_new(std::string_view text,
                                                 const RunningMux& mux) const {
  auto request = json::from_text<owner::OwnerRequest>(text);
  if (!request) return std::nullopt;
  std::lock_guard held(house_.lock);
  // Taken before the action, this gives the instance name with its "main" default filled in, and
  // it serves as the whole answer to a look.
  owner::SnapshotV3 before = snapshot(mux);
  const bool is_look = std::holds_alternative<owner::ReadSnapshot>(request->action);
  if (request->instance != before.server.instance) return std::nullopt;
  // A look needs neither boot nor revision, for it is how a client learns them.
  if (!is_look && (request->boot != boot_ || request->revision != house_.revision))
    return std::nullopt;
  // Counted before the action is tried, so a change that Work then refuses still moves the time of
  // the last input.
  if (!is_look) house_.last_input = base::Instant::clock::now();
  if (request->version == 2 && is_only_in_version_3(request->action)) return std::nullopt;

  Work work(*this);
  Outcome outcome = std::visit(work, request->action);
  if (!outcome) return std::nullopt;
  // After a change the state is taken again, so the reply has the new revision and the client can
  // send its next change without another look.
  owner::SnapshotV3 state = is_look ? std::move(before) : snapshot(mux);
  if (request->version == 2) return write_older(std::move(state), *std::move(outcome));
  return json::to_text(owner::ResponseV3{3, std::move(state), *std::move(outcome)});
}

std::optional<std::string> OwnerDesk::answer_old(std::string_view text,
                                                 const RunningMux& mux) const {
  auto request = json::from_text<owner::OwnerRequestV1>(text);
  if (!request) return std::nullopt;
  std::lock_guard held(house_.lock);
  const bool is_look = std::holds_alternative<owner::ReadSnapshot>(request->action);
  if (request->instance != snapshot(mux).server.instance) return std::nullopt;
  // Version 1 is held to the boot but not to a revision. Its actions on devices still compare the
  // device itself in find().
  if (!is_look && request->boot != boot_) return std::nullopt;
  if (!is_look) house_.last_input = base::Instant::clock::now();

  Work work(*this);
  owner::ResponseV1 reply{.version = 1};
  // Translates the actions of version 1. The token goes straight into the reply through a
  // reference, since an Outcome of Done has no room for it.
  struct Carry {
    Work& work;
    std::optional<std::string>& token;
    Outcome operator()(const owner::ReadSnapshot&) const { return owner::Done(); }
    Outcome operator()(const owner::Invite& asked) const {
      token = work.invite_over_ssh(asked.id);
      return token ? Outcome(owner::Done()) : std::nullopt;
    }
    Outcome operator()(const owner::PairClient& asked) const { return work.pair(asked); }
    Outcome operator()(const owner::Decide& asked) const {
      // Version 1 has no choice of rights, so whoever is allowed gets full ones.
      return work(access::Decide{asked.ask, asked.allow, true, asked.read});
    }
    Outcome operator()(const owner::SetFiles& asked) const {
      return work(access::Files{asked.device, asked.read});
    }
    Outcome operator()(const owner::Revoke& asked) const {
      return work(access::Revoke{asked.device});
    }
  };
  if (!std::visit(Carry{work, reply.invitation}, request->action)) return std::nullopt;
  reply.snapshot = snapshot(mux).server;
  return json::to_text(reply);
}

}  // namespace gateway
