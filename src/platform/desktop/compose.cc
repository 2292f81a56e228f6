#include "platform/desktop/compose.h"

#include <xkbcommon/xkbcommon-keysyms.h>

#include <algorithm>
#include <clocale>
#include <utility>

namespace platform {
namespace {

bool is_dead(xkb_keysym_t symbol) {
  return symbol >= XKB_KEY_dead_grave && symbol <= XKB_KEY_dead_greek;
}

std::string text_of(xkb_compose_state* state) {
  char text[64];
  int size = xkb_compose_state_get_utf8(state, text, sizeof text);
  return std::string(text, static_cast<size_t>(std::clamp(size, 0, int{sizeof text} - 1)));
}

}  // namespace

/// The table takes some milliseconds: it is read when it is first needed.
bool Compose::load() {
  if (std::exchange(tried_, true)) return state_ != nullptr;
  std::string locale = std::setlocale(LC_CTYPE, nullptr);
  if (locale == "C" || locale == "POSIX" || locale.starts_with("C.")) locale = "en_US.UTF-8";
  table_.reset(
      xkb_compose_table_new_from_locale(context_, locale.c_str(), XKB_COMPOSE_COMPILE_NO_FLAGS));
  if (table_) state_.reset(xkb_compose_state_new(table_.get(), XKB_COMPOSE_STATE_NO_FLAGS));
  return state_ != nullptr;
}

Typed Compose::type(xkb_keysym_t symbol, std::string plain) {
  bool begins = is_dead(symbol) || symbol == XKB_KEY_Multi_key;
  bool waiting = state_ && xkb_compose_state_get_status(state_.get()) == XKB_COMPOSE_COMPOSING;
  if ((!begins && !waiting) || !load()) return {std::move(plain)};
  if (xkb_compose_state_feed(state_.get(), symbol) == XKB_COMPOSE_FEED_IGNORED) return {};

  switch (xkb_compose_state_get_status(state_.get())) {
    case XKB_COMPOSE_COMPOSING:
      pending_ = is_dead(symbol) ? dead_character(symbol) : "";
      return {pending_, true};
    case XKB_COMPOSE_COMPOSED: {
      std::string text = text_of(state_.get());
      xkb_compose_state_reset(state_.get());
      pending_.clear();
      return {std::move(text)};
    }
    default: {
      // No such pair: both characters stand for themselves.
      xkb_compose_state_reset(state_.get());
      return {std::exchange(pending_, {}) + plain};
    }
  }
}

std::string Compose::end() {
  if (state_) xkb_compose_state_reset(state_.get());
  return std::exchange(pending_, {});
}

std::string Compose::dead_character(xkb_keysym_t symbol) {
  if (!is_dead(symbol) || !load()) return {};
  // Twice the key is the accent itself; a few have that only with the space bar.
  for (xkb_keysym_t second : {symbol, xkb_keysym_t{XKB_KEY_space}}) {
    XkbComposeState alone(xkb_compose_state_new(table_.get(), XKB_COMPOSE_STATE_NO_FLAGS));
    xkb_compose_state_feed(alone.get(), symbol);
    xkb_compose_state_feed(alone.get(), second);
    if (std::string accent = text_of(alone.get()); !accent.empty()) return accent;
  }
  return {};
}

}  // namespace platform
