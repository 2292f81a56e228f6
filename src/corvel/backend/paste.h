// Pastes that are typed by a connection's worker, at most once, and only into the pane
// that they were made for.
#pragma once
#include <atomic>
#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <variant>

#include "base/channel.h"
#include "corvel/backend/active_pane_key.h"
#include "headless/mux/connection.h"
#include "headless/mux/pane_stream.h"
#include "headless/terminal/glass_pane.h"

namespace corvel {

/// What became of a pasted text.
struct TextPasteReply {
  struct Confirmed {};
  /// Nothing was typed.
  struct Refused {};
  /// Nobody knows whether it was typed.
  struct Unconfirmed {};
  /// Several lines may only be typed as a bracketed paste, which the pane's program
  /// doesn't take now. Nothing was typed.
  struct ReturnedText {
    std::string text;
  };

  std::variant<Confirmed, Refused, Unconfirmed, ReturnedText> what;
};

/// The pane that a pasted image is meant for, as it was when the user pasted. Shared by
/// the window and whoever works on the paste; keeps neither pane nor connection alive.
struct ImagePasteTarget {
  ActivePaneKey key;
  std::weak_ptr<headless::GlassPane> glass;
  std::weak_ptr<headless::MuxConnection> connection;
  /// The stream that the pane had when the user pasted.
  headless::PaneHandle pane;
  /// Cleared when the window gives up.
  std::atomic<bool> usable = true;
  /// Cleared by whoever types the path: nobody types it twice.
  std::atomic<bool> unused = true;

  bool same_pane_and_connection(const headless::GlassPane& glass,
                                const headless::MuxConnection& connection) const;
};

// Texts for the user.
inline constexpr char image_pane_changed[] = "Панель изменилась. Снимок не вставлен";
inline constexpr char image_not_stored[] = "Не удалось подготовить изображение на стороне mux";
inline constexpr char image_unconfirmed[] = "Вставка не подтверждена. Проверьте панель";

/// Why no image's path may be typed into a pane now, for the user; null where it may. A pane that
/// leads on to another machine has its programs there, and the image would be here.
const char* image_paste_obstacle(bool leads_on, const headless::GlassPane& glass,
                                 const headless::MuxConnection& connection);

/// Has the pane still the stream that it had when the user pasted?
bool is_pane_target_live(const ImagePasteTarget& target);
/// Is a paste that the window waits for still meant for the pane that it shows?
bool image_paste_target_matches(const ImagePasteTarget& target, const ActivePaneKey& key,
                                const headless::GlassPane& glass,
                                const headless::MuxConnection& connection);

}  // namespace corvel
