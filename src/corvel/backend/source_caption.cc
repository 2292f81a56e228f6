/*
 * Chooses the words for a connection: its name beside the shown pane, and its state in lists.
 */
#include "corvel/backend/source_caption.h"

#include <fmt/format.h>

#include "base/russian_count.h"
#include "base/trim.h"
#include "corvel/backend/worker_event.h"

namespace corvel {

// The first name that isn't empty wins: pooled, then the given or the server's name, then what the
// worker said. With key "local", no given name and "local" attached, the result is "Локально".
std::string source_caption(const SourceNames& names) {
  if (!names.pooled.empty()) return std::string(names.pooled);
  bool is_local = names.source_key == "local";
  std::string_view own = is_local ? names.given : names.server;
  if (!names.source_key.empty() && !own.empty()) return std::string(own);
  return names.attached == "local" ? "Локально" : std::string(names.attached);
}

static std::string caption(SourceState::Idle) {
  return "○ не подключён";
}
static std::string caption(SourceState::Connecting) {
  return "… подключение";
}
static std::string caption(SourceState::Attached attached) {
  constexpr base::NounForms pane{"панель", "панели", "панелей"};
  return fmt::format("● {} {}", attached.panes, base::counted_form(attached.panes, pane));
}
static std::string caption(SourceState::Failed failed) {
  // That is no failure: nobody has started that brain.
  if (failed.text == brain_not_running) return fmt::format("○ {}", brain_not_running);
  // A text of mere blanks trims to nothing and reads "× оффлайн".
  std::string_view reason = base::trim(failed.text);
  return fmt::format("× {}", reason.empty() ? "оффлайн" : reason);
}

// The overload is picked by the type of the state, so a new state without a caption doesn't
// compile.
std::string pool_entry_caption(const SourceState& state) {
  return std::visit([](auto now) { return caption(now); }, state.now);
}

}  // namespace corvel
