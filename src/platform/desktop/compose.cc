#include "platform/desktop/compose.h"

#include <xkbcommon/xkbcommon-keysyms.h>

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "base/utf8.h"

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

/// An accent and a letter make other characters in Brazil than in France.
std::string users_locale() {
  for (const char* name : {"LC_ALL", "LC_CTYPE", "LANG"}) {
    const char* value = std::getenv(name);
    if (!value || !*value) continue;
    const std::string_view locale = value;
    if (locale == "C" || locale == "POSIX" || locale.starts_with("C.")) break;
    return value;
  }
  return "en_US.UTF-8";
}

}  // namespace

/// The table takes some milliseconds: it is read when it is first needed.
bool Compose::load() {
  if (std::exchange(tried_, true)) return state_ != nullptr;
  for (const std::string& locale : {users_locale(), std::string("en_US.UTF-8")}) {
    table_.reset(
        xkb_compose_table_new_from_locale(context_, locale.c_str(), XKB_COMPOSE_COMPILE_NO_FLAGS));
    if (table_) break;
  }
  if (!table_) return false;
  state_.reset(xkb_compose_state_new(table_.get(), XKB_COMPOSE_STATE_NO_FLAGS));
  trial_.reset(xkb_compose_state_new(table_.get(), XKB_COMPOSE_STATE_NO_FLAGS));
  return state_ && trial_;
}

Typed Compose::type(xkb_keysym_t symbol) {
  bool begins = is_dead(symbol) || symbol == XKB_KEY_Multi_key;
  bool waiting = state_ && xkb_compose_state_get_status(state_.get()) == XKB_COMPOSE_COMPOSING;
  if ((!begins && !waiting) || !load()) return {plain_text(symbol)};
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
      return {std::exchange(pending_, {}) + plain_text(symbol)};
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
    if (std::string accent = join({symbol, second}); !accent.empty()) return accent;
  }
  return {};
}

std::string Compose::plain_text(xkb_keysym_t symbol) {
  // Arabic and Khmer keyboards have keys for two letters. Only young symbols are among them.
  constexpr xkb_keysym_t first_of_unicode = 0x1000100;
  if (symbol >= first_of_unicode && load()) {
    if (std::string letters = join({symbol}); !letters.empty()) return letters;
  }
  std::string text;
  if (char32_t character = xkb_keysym_to_utf32(symbol)) base::append_char(text, character);
  return text;
}

std::string Compose::join(std::initializer_list<xkb_keysym_t> symbols) {
  xkb_compose_state_reset(trial_.get());
  for (xkb_keysym_t symbol : symbols) xkb_compose_state_feed(trial_.get(), symbol);
  return text_of(trial_.get());
}

}  // namespace platform
