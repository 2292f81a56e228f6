/*
 * Keeps raw JSON objects and the records read from them in step. A full state is taken apart by
 * read_lists(), which moves the objects out of the message; reread_changed() then reads those
 * whose flags are set, and also panes whose telemetry tracker differs from the one in their
 * record. Records are shared with snapshots and replaced rather than edited, so decoding merely
 * gathers pointers. Code that changes a raw object has to set its flags and call reread_changed()
 * before the next decode.
 */
#include "headless/session/session_state.h"

#include <unordered_map>
#include <utility>

namespace headless {
namespace {

template <class Held>
std::vector<Held> take_objects(json::Value& snapshot, std::string_view key) {
  std::vector<Held> objects;
  json::Value* list = snapshot.find(key);
  if (!list || !list->array()) return objects;
  for (json::Value& element : *list->array()) {
    // Elements that are no objects are dropped for good, so that the held values can be treated as
    // objects elsewhere.
    if (element.object()) objects.emplace_back().raw = std::move(element);
  }
  return objects;
}

template <class Info>
std::shared_ptr<Info> read_info(const json::Value& raw) {
  auto info = std::make_shared<Info>();
  json::Problem dropped;
  // The reason for a failure is discarded; a null record marks an object that doesn't read in its
  // present form.
  return json::read(raw, *info, dropped) ? info : nullptr;
}

template <class List>
auto infos(const List& list) {
  std::vector<decltype(list[0].info)> infos;
  infos.reserve(list.size());
  for (const auto& held : list) {
    if (held.info) infos.push_back(held.info);
  }
  return infos;
}

}  // namespace

base::Result<SessionState> SessionState::read_lists(json::Value message,
                                                    std::string_view default_version) {
  auto refuse = [](const char* text) { return base::fail(base::ErrorKind::InvalidData, text); };
  if (!message.object()) return refuse("the session state is not an object");
  json::Value* snapshot = message.find("snapshot");
  if (!snapshot || !snapshot->object()) return refuse("the session state carries no snapshot");

  SessionState state;
  if (const std::string* instance = message.find_string("instance_uuid")) {
    state.instance_ = *instance;
  }
  if (const json::Value* revision = message.find("rev")) {
    // A rev that is no unsigned number, such as -1, counts as 0.
    state.revision_ = revision->u64().value_or(0);
  }
  const std::string* version = snapshot->find_string("version");
  state.version_ = version ? *version : std::string(default_version);
  state.spaces_ = take_objects<Held<WorkspaceInfo>>(*snapshot, "workspaces");
  state.tabs_ = take_objects<Held<TabInfo>>(*snapshot, "tabs");
  state.panes_ = take_objects<HeldPane>(*snapshot, "panes");
  return state;
}

base::Result<SessionState> SessionState::from_value(json::Value message,
                                                    std::string_view default_version,
                                                    base::Instant now) {
  SessionState state = TRY(read_lists(std::move(message), default_version));
  state.reread_changed(now);
  return state;
}

base::Result<> SessionState::replace_full(json::Value message, std::string_view default_version,
                                          base::Instant now) {
  // Everything is built in `next`, so an early return leaves the held state untouched.
  SessionState next = TRY(read_lists(std::move(message), default_version));
  // Revisions compare only within one instance; from another one, the feeds aren't carried over
  // either.
  if (next.instance_ == instance_) {
    if (next.revision_ < revision_) {
      return base::fail(base::ErrorKind::InvalidData, "a full state predates the held revision");
    }
    // The keys view strings in the held panes, which must stay in place until the loops are done.
    std::unordered_map<std::string_view, TelemetryFeed*> feeds;
    for (HeldPane& pane : panes_) {
      if (const std::string* id = pane.raw.find_string("pane_id")) {
        feeds.emplace(*id, &pane.telemetry);
      }
    }
    for (HeldPane& pane : next.panes_) {
      const std::string* id = pane.raw.find_string("pane_id");
      auto feed = id ? feeds.find(*id) : feeds.end();
      if (feed == feeds.end()) continue;
      pane.telemetry = std::move(*feed->second);
      // Keeps a second pane with the same id from taking a feed that was already moved.
      feeds.erase(feed);
    }
  }
  next.reread_changed(now);
  *this = std::move(next);
  return {};
}

void SessionState::reread_changed(base::Instant now) {
  for (auto& space : spaces_) {
    if (std::exchange(space.changed, false)) space.info = read_info<WorkspaceInfo>(space.raw);
  }
  for (auto& tab : tabs_) {
    if (std::exchange(tab.changed, false)) tab.info = read_info<TabInfo>(tab.raw);
  }
  for (HeldPane& pane : panes_) {
    if (std::exchange(pane.telemetry_changed, false)) {
      pane.telemetry.follow(pane.raw.find("telemetry"), now);
    } else if (pane.telemetry.is_waiting()) {
      pane.telemetry.try_again(now);
    }
    // A pane without a record gets no news from telemetry alone, as that can't make its raw object
    // readable.
    bool has_news = pane.info && pane.info->telemetry != pane.telemetry.tracker();
    // The exchange stands first so that the flag is cleared even when there is news.
    if (!std::exchange(pane.changed, false) && !has_news) continue;
    auto info = std::make_shared<PaneInfo>();
    bool reads = read_without_telemetry(pane.raw, *info);
    info->telemetry = pane.telemetry.tracker();
    pane.info = reads ? std::move(info) : nullptr;
  }
}

void SessionState::expire_telemetry(base::Instant now) {
  for (HeldPane& pane : panes_) pane.telemetry.expire(now);
  // Brings the trackers, as they are after the expiry, into the records.
  reread_changed(now);
}

std::shared_ptr<const DecodedSnapshot> decode_session_states(const SessionState& state) {
  return std::make_shared<const DecodedSnapshot>(
      DecodedSnapshot{.label = "ondrel-mux " + state.version_,
                      .spaces = infos(state.spaces_),
                      .tabs = infos(state.tabs_),
                      .panes = infos(state.panes_)});
}

}  // namespace headless
