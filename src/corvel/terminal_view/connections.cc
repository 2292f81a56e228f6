#include "corvel/terminal_view/connections.h"

#include <algorithm>
#include <utility>

#include "corvel/servers/source.h"
#include "corvel/terminal_view/several_servers.h"

namespace corvel {

namespace {

std::vector<PoolEntry> read_pool(const std::optional<std::string>& config_dir) {
  if (!config_dir) return {};
  base::Result<PoolConfig> pool = read_pool_file(*config_dir);
  return pool ? std::move(pool->entries) : std::vector<PoolEntry>();
}

}  // namespace

Connections::Connections(std::optional<std::string> config_dir, const SourceKind& first,
                         OpenWorker open)
    : config_dir_(std::move(config_dir)), open_(std::move(open)) {
  if (config_dir_)
    slots_.set_names(read_connection_names(*config_dir_).value_or(ConnectionNames()));
  current_ = slots_.seed(read_pool(config_dir_), first);
}

void Connections::label(PaneSlot& slot, std::string own_label) const {
  slot.own_label = std::move(own_label);
  slots_.relabel(slot);
}

void Connections::sync_pool() {
  if (!config_dir_) return;
  base::Result<PoolConfig> pool = read_pool_file(*config_dir_);
  if (!pool) return;
  for (const auto& slot : slots_.all()) {
    if (!slot->pooled || pool_contains_source(pool->entries, slot->source)) continue;
    slot->pooled = false;
    if (!is_current(*slot)) slot->reset();
  }
  for (const PoolEntry& entry : pool->entries) slots_.ensure(entry.source, entry.label, true);
}

// ---- A slot's worker ----

base::Result<WorkerHandle> Connections::open_worker(PaneSlot& slot) {
  WorkerHandle worker = TRY(open_(slot.source, config_dir_.value_or("")));
  // The next start opens a terminal of this machine again only if the pool has its brain.
  if (!slot.pooled && config_dir_ && is_local(slot.source))
    slot.pooled = add_to_pool(*config_dir_, {slot.source, slot.label}).has_value();
  return worker;
}

base::Receiver<WorkerEvent> Connections::follow(PaneSlot& slot, WorkerHandle worker) {
  slot.reset();
  slot.state = SlotState::Connecting{"Подключение…"};
  base::Receiver<WorkerEvent> events = std::move(worker.events);
  slot.worker = std::move(worker);
  return events;
}

base::Receiver<SessionEvent> Connections::attach(PaneSlot& slot, WorkerEvent::Attached attached) {
  if (auto target = slot.worker->target()) {
    // Until now a server that the user was just invited to had no id.
    auto* server = std::get_if<headless::Server>(&target->server);
    if (server && std::holds_alternative<headless::FarWss>(slot.source)) {
      slot.source = headless::FarWss{server->id};
      slot.key = source_key(slot.source);
    }
    // A label from the pool stays. Without one the slot gets that of the connection.
    if (slot.own_label == source_display_label(slot.source)) label(slot, std::move(attached.label));
  }
  slot.state = SlotState::Connected{std::move(attached.brain), std::move(attached.commands)};
  // The worker of a connection that came back knows neither the terminal's size nor which panes to
  // keep open: both have to be sent again.
  slot.sent_size.reset();
  slot.warm = {};
  return std::move(attached.events);
}

void Connections::fail(PaneSlot& slot, std::string text) {
  slot.reset();
  slot.state = SlotState::Failed{std::move(text)};
}

// ---- Commands ----

Connections::Sent Connections::send_to(const PaneSlot& slot, FarCommand&& command) {
  const SlotState::Connected* session = slot.connected();
  if (!session || session->brain->connection->is_lost()) return Sent::NotConnected;
  bool is_taken = session->commands.try_send(std::move(command)) == base::ChannelStatus::Done;
  return is_taken ? Sent::Yes : Sent::Refused;
}

// ---- From one server to another ----

Connections::Sent Connections::open_pane(PaneSlot& slot, uint64_t request, std::string pane_id,
                                         SlotId before) {
  const PaneSlot* left = find(before);
  if (left && before != slot.id && before != current_)
    send_to(*left, {FarCommand::Park{.keep = false}});
  if (slot.id != current_) {
    send({FarCommand::Supersede{}});
    // The size goes first: a pane that came in another size would be drawn twice.
    const std::optional<headless::PaneSize>& size = current().sent_size;
    if (size && slot.sent_size != size && send_to(slot, {FarCommand::Resize{*size}}) == Sent::Yes)
      slot.sent_size = size;
  }
  return send_to(slot, {FarCommand::ActivateServer{request, std::move(pane_id)}});
}

void Connections::make_current(const PaneSlot& slot) {
  if (is_current(slot)) return;
  send({FarCommand::Park{.keep = true}});
  current_ = slot.id;
}

PaneSlot* Connections::find_connected() const {
  auto found =
      std::ranges::find_if(slots_.all(), [](const auto& slot) { return slot->connected(); });
  return found == slots_.all().end() ? nullptr : found->get();
}

PaneSlot* Connections::find_other() const {
  auto found = std::ranges::find_if(
      slots_.all(), [&](const auto& slot) { return slot->connected() && !is_current(*slot); });
  return found == slots_.all().end() ? nullptr : found->get();
}

void Connections::keep_warm(const std::optional<std::string>& shown_pane) const {
  if (slots_.all().size() < 2) return;
  for (WarmPlan& plan : plan_warm_panes(slots_, {current_, shown_pane.value_or("")})) {
    PaneSlot& slot = *find(plan.server);
    if (slot.warm == plan.panes) continue;
    slot.warm = std::move(plan.panes);
    send_to(slot, {FarCommand::KeepWarm{slot.warm.wanted, slot.warm.pane_ids}});
  }
}

}  // namespace corvel
