#include "corvel/terminal_view/connections.h"

#include <algorithm>
#include <utility>

#include "corvel/connect/open_worker.h"

namespace corvel {

namespace {

/// The brain of this machine that new terminals come from.
SourceKind local_source(const std::vector<PoolEntry>& pool) {
  auto place = std::ranges::find_if(pool, [](const PoolEntry& entry) {
    return std::holds_alternative<headless::LocalMux>(entry.source);
  });
  return place == pool.end() ? headless::LocalMux{} : place->source;
}

std::vector<PoolEntry> read_pool(const std::optional<std::string>& config_dir) {
  if (!config_dir) return {};
  base::Result<PoolConfig> pool = read_pool_file(*config_dir);
  return pool ? std::move(pool->entries) : std::vector<PoolEntry>();
}

}  // namespace

Connections::Connections(std::optional<std::string> config_dir,
                         const std::optional<SourceKind>& first)
    : config_dir_(std::move(config_dir)) {
  std::vector<PoolEntry> pool = read_pool(config_dir_);
  current_ = slots_.seed(pool, first ? *first : local_source(pool));
}

void Connections::choose_for_new_terminal() {
  const SlotState::Connected* session = current().connected();
  bool is_connected = session && !session->brain->connection->is_lost();
  if (is_connected || std::holds_alternative<headless::LocalMux>(current().source)) return;
  std::vector<PoolEntry> pool = read_pool(config_dir_);
  current_ = slots_.seed(pool, local_source(pool));
}

// ---- A slot's worker ----

base::Result<WorkerHandle> Connections::open_worker(PaneSlot& slot) {
  WorkerHandle worker = TRY(corvel::open_worker(slot.source, config_dir_.value_or("")));
  // The next start only comes back to terminals of connections that the pool keeps.
  if (!slot.pooled && config_dir_)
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
  if (slot.label.empty()) slot.label = std::move(attached.label);
  slot.state = SlotState::Connected{std::move(attached.brain), std::move(attached.commands)};
  slot.sent_size.reset();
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

}  // namespace corvel
