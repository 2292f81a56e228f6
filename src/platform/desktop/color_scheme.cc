/*
 * Keeps the desktop's preference for dark or light in one atomic value that can be read without
 * waiting. A thread of its own listens to the session bus, where the first answer and later
 * changes both pass through scheme_in and take_over. Windows are told only when the value differs
 * from the one before.
 */
#include "platform/desktop/color_scheme.h"

#include <atomic>
#include <optional>
#include <stop_token>
#include <string_view>
#include <utility>

#include "base/log.h"
#include "base/thread.h"
#include "platform/desktop/bus_listener.h"
#include "platform/desktop/desktop_bus.h"
#include "platform/desktop/display_settings.h"
#include "platform/desktop/queue.h"

namespace platform {
namespace {

constexpr const char* settings_interface = "org.freedesktop.portal.Settings";
constexpr const char* scheme_section = "org.freedesktop.appearance";
constexpr const char* scheme_name = "color-scheme";

std::atomic<ColorScheme> known_scheme = ColorScheme::Any;

void take_over(ColorScheme now) {
  // Exchanging and comparing in one step means that a first answer and a signal with the same
  // scheme cause one notice, not two.
  if (known_scheme.exchange(now) == now) return;
  queue().notify([] { tell_setting_changed(0, "ImmersiveColorSet"); });
}

/// The number lies in other variants: in one when it changes, in two when it was asked for.
ColorScheme scheme_in(GVariant* value) {
  if (g_variant_is_of_type(value, G_VARIANT_TYPE_VARIANT)) {
    g_autoptr(GVariant) inner = g_variant_get_variant(value);
    return scheme_in(inner);
  }
  const bool is_number = g_variant_is_of_type(value, G_VARIANT_TYPE_UINT32);
  const guint32 number = is_number ? g_variant_get_uint32(value) : 0;
  // Anything but a number from 0 to 2 counts as no preference. An answer holding a variant around
  // the number 1 is unwrapped step by step and gives Dark.
  return number <= 2 ? static_cast<ColorScheme>(number) : ColorScheme::Any;
}

void setting_changed(GDBusConnection*, const char*, const char*, const char*, const char*,
                     GVariant* arguments, void*) {
  // g_variant_get needs arguments of exactly this shape, so others are dropped first.
  if (!g_variant_is_of_type(arguments, G_VARIANT_TYPE("(ssv)"))) return;
  const char *section, *name;
  g_autoptr(GVariant) value = nullptr;
  // The two strings are borrowed from the arguments, while the value is a new reference that
  // g_autoptr releases. The section needs no check: the subscription filters by it.
  g_variant_get(arguments, "(&s&s@v)", &section, &name, &value);
  if (name == std::string_view(scheme_name)) take_over(scheme_in(value));
}

BusListener ask_portal_for_scheme(GDBusConnection* bus) {
  // Subscribed before asking, so that a change between the two isn't missed.
  g_dbus_connection_signal_subscribe(bus, portal, settings_interface, "SettingChanged", portal_path,
                                     scheme_section, G_DBUS_SIGNAL_FLAGS_NONE, setting_changed,
                                     nullptr, nullptr);
  // G_MAXINT means no time limit. Without an answer the known scheme stays as it is.
  g_autoptr(GVariant) answer = g_dbus_connection_call_sync(
      bus, portal, portal_path, settings_interface, "Read",
      g_variant_new("(ss)", scheme_section, scheme_name), G_VARIANT_TYPE("(v)"),
      G_DBUS_CALL_FLAGS_NONE, G_MAXINT, nullptr, nullptr);
  if (!answer) return nullptr;
  g_autoptr(GVariant) value = g_variant_get_child_value(answer, 0);
  take_over(scheme_in(value));
  return nullptr;
}

struct Follower {
  // This body runs before the members are destroyed, so the thread's token is told to stop before
  // the thread's handle goes.
  ~Follower() { stop.request_stop(); }
  base::Thread thread;
  std::stop_source stop;
};
std::optional<Follower> follower;

}  // namespace

ColorScheme color_scheme() {
  return known_scheme;
}

void follow_color_scheme() {
  // A follower from an earlier call is destroyed here first, which asks its thread to stop.
  follower.emplace();
  auto thread = base::Thread::start("corvel-colors", [stop = follower->stop.get_token()] {
    listen_to_bus(G_BUS_TYPE_SESSION, stop, ask_portal_for_scheme);
  });
  if (thread) {
    follower->thread = std::move(*thread);
  } else {
    base::log(base::LogLevel::Warn, "platform::desktop", "dark or light isn't known: {}",
              thread.error().text);
  }
}

void stop_following_color_scheme() {
  // The stop is requested before the value goes back to Any. Windows aren't told of this reset.
  follower.reset();
  known_scheme = ColorScheme::Any;
}

}  // namespace platform
