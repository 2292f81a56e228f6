/*
 * Reads and writes the caret's motion and notices when someone else changes it. A watching thread
 * looks at the file and sends a message for a new motion; the drawing thread answers with
 * `apply_change()`, which reads the file anew. Both share a `WatchState` under its lock: saving
 * records what the file now holds, so the watcher sees nothing new in the client's own write.
 */
#include "corvel/settings/caret_settings.h"

#include "corvel/settings/json_file.h"
#include "platform/os/path.h"

namespace corvel {

using base::Result;

namespace {

std::string caret_path(const std::string& config_dir) {
  return platform::join_path(config_dir, "caret.json");
}

// None for a file that couldn't be read, so that whatever motion is read next counts as new.
std::optional<Motion> known(const Result<Motion>& motion) {
  return motion ? std::optional(*motion) : std::nullopt;
}

}  // namespace

Result<Motion> parse_caret_settings(const std::string& config_dir) {
  json::Value document = TRY(read_json_object(caret_path(config_dir)));
  const json::Value* motion = document.find("motion");
  return motion ? json::from_value<Motion>(*motion) : Motion::Smooth;
}

Result<> write_caret_settings(const std::string& config_dir, Motion motion) {
  return change_json_object(caret_path(config_dir), {{"motion", json::to_value(motion)}},
                            json::write_indented);
}

CaretSettings CaretSettings::read_caret_settings(const std::optional<std::string>& config_dir) {
  CaretSettings settings;
  if (!config_dir) return settings;
  settings.dir_ = config_dir;
  Result<Motion> saved = parse_caret_settings(*config_dir);
  settings.motion_ = saved.value_or(Motion::Smooth);
  if (!saved) settings.notice_ = "Настройка курсора не прочитана: " + saved.error().text;
  if (Result<> started = settings.start_watching(known(saved)); !started)
    settings.notice_ = "Не удалось следить за настройкой курсора: " + started.error().text;
  return settings;
}

Result<> CaretSettings::start_watching(std::optional<Motion> last_seen) {
  auto [sender, receiver] = base::channel<std::monostate>(base::unbounded);
  auto state = std::make_shared<WatchState>();
  state->last_seen = last_seen;
  auto look = [state, dir = *dir_, sender = std::move(sender)] {
    std::lock_guard held(state->lock);
    // One message is enough until it is handled, because `apply_change()` reads the file as it is
    // by then.
    if (state->pending) return true;
    Result<Motion> motion = parse_caret_settings(dir);
    if (!motion || motion.value() == state->last_seen) return true;
    state->pending = true;
    return sender.send({}) == base::ChannelStatus::Done;
  };
  auto body = [look = std::move(look)](const std::string& folder, const SharedHandle& stop) {
    watch_folder(folder, stop, look);
  };
  // The members are set only after this succeeds; while `watch_` is null, `save()` writes without
  // a lock.
  watcher_ = TRY(FolderWatcher::start("corvel-caret-watch", *dir_, std::move(body)));
  watch_ = std::move(state);
  changes_ = std::move(receiver);
  return {};
}

void CaretSettings::choose_caret_motion(Motion motion) {
  motion_ = motion;
  Result<> saved = save();
  notice_.reset();
  if (!saved) notice_ = "Выбор действует, но не сохранён: " + saved.error().text;
}

Result<> CaretSettings::save() {
  if (!dir_) return base::fail(base::ErrorKind::NotFound, "нет каталога настроек Corvel");
  if (!watch_) return write_caret_settings(*dir_, motion_);
  std::lock_guard held(watch_->lock);
  Result<> saved = write_caret_settings(*dir_, motion_);
  // After a failed write the file may hold another motion than the one in force, so it is read
  // again.
  watch_->last_seen = saved ? motion_ : known(parse_caret_settings(*dir_));
  watch_->pending = false;
  return saved;
}

bool CaretSettings::apply_change() {
  if (!watch_) return false;
  std::lock_guard held(watch_->lock);
  // Cleared even if the read below fails, or the watcher would stay silent about later changes.
  watch_->pending = false;
  Result<Motion> motion = parse_caret_settings(*dir_);
  if (!motion) return false;
  std::optional<Motion> before = std::exchange(watch_->last_seen, *motion);
  // When the file holds what it held before, a choice that couldn't be saved stands: with instant
  // on disk and smooth chosen, smooth stays.
  if (before == *motion || motion_ == *motion) return false;
  motion_ = *motion;
  notice_.reset();
  return true;
}

}  // namespace corvel
