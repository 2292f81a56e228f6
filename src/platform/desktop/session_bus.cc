/*
 * Reports over the system bus whether the session is in front, locked and saving power, and when
 * the machine goes to sleep or wakes. Services opens a proxy for each service and connects its
 * signals; a change of properties leads to tell(), which puts the whole state together anew from
 * the proxies' caches. Sleep goes straight to events.sleeps(). follow_session() makes a Services
 * for a connection that listen_to_bus() hands it, and tells a default state at the end unless it
 * was stopped.
 */
#include "platform/desktop/session_bus.h"

#include <memory>
#include <string_view>

#include "platform/desktop/bus_listener.h"

namespace platform {
namespace {

constexpr const char* login = "org.freedesktop.login1";

/// The services, each with the properties that it last told. One that isn't there has
/// none, and may still come.
class Services {
 public:
  // Keeps a reference to events, which must outlive this object. The manager has to be opened
  // before the session, which is found through it, and the first report waits until all are open,
  // so that it isn't put together from half of them.
  Services(GDBusConnection* bus, const SessionEvents& events) : bus_(bus), events_(events) {
    manager_ = open(login, "/org/freedesktop/login1", "org.freedesktop.login1.Manager");
    if (manager_) g_signal_connect(manager_, "g-signal", G_CALLBACK(manager_signalled), this);
    open_session();
    power_ = open("org.freedesktop.UPower", "/org/freedesktop/UPower", "org.freedesktop.UPower");
    profiles_ =
        open("org.freedesktop.UPower.PowerProfiles", "/org/freedesktop/UPower/PowerProfiles",
             "org.freedesktop.UPower.PowerProfiles");
    // The same service as older systems call it.
    old_profiles_ =
        open("net.hadess.PowerProfiles", "/net/hadess/PowerProfiles", "net.hadess.PowerProfiles");
    tell();
  }
  ~Services() {
    for (GDBusProxy* service : {manager_, session_, power_, profiles_, old_profiles_}) {
      if (!service) continue;
      // Somebody else may still hold a reference to the proxy; a handler left on it would be
      // called with a destroyed object.
      g_signal_handlers_disconnect_by_data(service, this);
      g_object_unref(service);
    }
  }
  // A copy would release the same proxies a second time, and the handlers know only the first
  // object's address.
  Services(const Services&) = delete;
  Services& operator=(const Services&) = delete;

 private:
  GDBusProxy* open(const char* name, const char* path, const char* interface) {
    // Asking about a service must not start it. The proxy is made even if nobody owns the name
    // yet, and its signals tell when properties come. Errors are dropped and leave a null pointer,
    // which the other methods check for.
    GDBusProxy* service = g_dbus_proxy_new_sync(bus_, G_DBUS_PROXY_FLAGS_DO_NOT_AUTO_START, nullptr,
                                                name, path, interface, nullptr, nullptr);
    if (service)
      g_signal_connect_swapped(service, "g-properties-changed", G_CALLBACK(properties_changed),
                               this);
    return service;
  }

  /// "auto" is also right for a program that the desktop started outside the session.
  void open_session() {
    if (!manager_) return;
    g_autoptr(GVariant) found =
        g_dbus_proxy_call_sync(manager_, "GetSession", g_variant_new("(s)", "auto"),
                               G_DBUS_CALL_FLAGS_NO_AUTO_START, -1, nullptr, nullptr);
    if (!found || !g_variant_is_of_type(found, G_VARIANT_TYPE("(o)"))) return;
    const char* path = nullptr;
    // The path is borrowed from found and valid only as long as that lives, here to the end of the
    // method.
    g_variant_get(found, "(&o)", &path);
    session_ = open(login, path, "org.freedesktop.login1.Session");
    if (session_) g_signal_connect(session_, "g-signal", G_CALLBACK(session_signalled), this);
  }

  // Gives `otherwise` when the service or the property is missing or has another type. Reads only
  // the cache, so it doesn't wait for the bus.
  static bool flag(GDBusProxy* service, const char* name, bool otherwise) {
    if (!service) return otherwise;
    g_autoptr(GVariant) value = g_dbus_proxy_get_cached_property(service, name);
    return value && g_variant_is_of_type(value, G_VARIANT_TYPE_BOOLEAN)
               ? g_variant_get_boolean(value)
               : otherwise;
  }

  static bool saver_chosen(GDBusProxy* profiles) {
    if (!profiles) return false;
    g_autoptr(GVariant) value = g_dbus_proxy_get_cached_property(profiles, "ActiveProfile");
    return value && g_variant_is_of_type(value, G_VARIANT_TYPE_STRING) &&
           g_variant_get_string(value, nullptr) == std::string_view("power-saver");
  }

  void tell() const {
    // What is unknown counts as a machine in use: in front, unlocked, not saving. Saving takes
    // both, running on battery and the power-saver profile under either name of the service; a
    // laptop on battery with another profile doesn't count.
    events_.changed({.in_front = flag(session_, "Active", true) && !flag(session_, "Remote", false),
                     .locked = flag(session_, "LockedHint", false),
                     .saves_battery = flag(power_, "OnBattery", false) &&
                                      (saver_chosen(profiles_) || saver_chosen(old_profiles_))});
  }

  // Connected swapped, so that self comes first and the signal's other arguments can be left out.
  static void properties_changed(Services* self) { self->tell(); }

  /// Not every screen locker sets the hint that the session is locked.
  static void session_signalled(GDBusProxy* session, const char*, const char* signal, GVariant*,
                                Services* self) {
    bool locks = signal == std::string_view("Lock");
    if (!locks && signal != std::string_view("Unlock")) return;
    // Changes only the cache, not the service, so that tell() finds the lock where it looks for
    // the hint. A later change of the property from the service replaces it.
    g_dbus_proxy_set_cached_property(session, "LockedHint", g_variant_new_boolean(locks));
    self->tell();
  }

  static void manager_signalled(GDBusProxy*, const char*, const char* signal, GVariant* arguments,
                                Services* self) {
    if (signal != std::string_view("PrepareForSleep") ||
        !g_variant_is_of_type(arguments, G_VARIANT_TYPE("(b)"))) {
      return;
    }
    // True before the machine sleeps, false once it is awake again.
    gboolean begins = false;
    g_variant_get(arguments, "(b)", &begins);
    self->events_.sleeps(begins);
  }

  GDBusConnection* const bus_;
  const SessionEvents& events_;
  GDBusProxy* manager_ = nullptr;
  GDBusProxy* session_ = nullptr;
  GDBusProxy* power_ = nullptr;
  GDBusProxy* profiles_ = nullptr;
  GDBusProxy* old_profiles_ = nullptr;
};

}  // namespace

void follow_session(const std::stop_token& stop, const SessionEvents& events) {
  // Both this lambda and the Services that it makes refer to the caller's events, so these must
  // last until the listening is over.
  listen_to_bus(G_BUS_TYPE_SYSTEM, stop,
                [&](GDBusConnection* bus) { return std::make_shared<Services>(bus, events); });
  // Nobody would tell that the session is unlocked again.
  if (!stop.stop_requested()) events.changed({});
}

}  // namespace platform
