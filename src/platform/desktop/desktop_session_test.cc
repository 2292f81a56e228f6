/*
 * Runs DesktopSession against a bus daemon of the test's own, on which one object plays the login
 * manager, the power service and the power profiles. The test changes a property or emits a
 * signal, the session's thread hears it over the bus, and the message it posts ends up in `told`.
 * The fake services answer from the test's thread, so waiting has to serve GLib's main context as
 * well as the windows. A second test covers buses that can't be reached or stay silent.
 */
#include "platform/desktop/desktop_session.h"

#include <gio/gio.h>
#include <gmock/gmock.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <thread>

#include "platform/desktop/robot/robot.h"
#include "platform/desktop/robot/wait.h"
#include "platform/desktop/window.h"
#include "testing/temp_folder.h"

namespace platform {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

/// Handles the messages of windows and the calls that this thread's services get.
bool wait(const std::function<bool()>& done) {
  // The null context is the default one, where the calls to Services arrive. If it weren't
  // iterated here, the session's questions would stay unanswered and the condition might not come
  // true.
  return robot::wait([&] {
    while (g_main_context_iteration(nullptr, false)) {
    }
    return done();
  });
}

// One object on the bus. `members` is the inside of its interface in D-Bus introspection XML,
// which `add` wraps into a complete node.
struct Object {
  const char* name;
  const char* path;
  const char* interface;
  const char* members;
};
// The method's signature, a string in and an object path out, has to fit the "(o)" that `called`
// returns.
constexpr Object manager{
    "org.freedesktop.login1", "/org/freedesktop/login1", "org.freedesktop.login1.Manager",
    R"(<method name="GetSession"><arg type="s" direction="in"/><arg type="o" direction="out"/>
       </method>)"};
constexpr Object login{"org.freedesktop.login1", "/org/freedesktop/login1/session/_32",
                       "org.freedesktop.login1.Session",
                       R"(<property name="Active" type="b" access="read"/>
                          <property name="Remote" type="b" access="read"/>
                          <property name="LockedHint" type="b" access="read"/>)"};
constexpr Object power{"org.freedesktop.UPower", "/org/freedesktop/UPower",
                       "org.freedesktop.UPower",
                       R"(<property name="OnBattery" type="b" access="read"/>)"};
constexpr Object profiles{"net.hadess.PowerProfiles", "/net/hadess/PowerProfiles",
                          "net.hadess.PowerProfiles",
                          R"(<property name="ActiveProfile" type="s" access="read"/>)"};

/// The desktop's services, all in one program.
class Services {
 public:
  // Opens a private connection instead of the shared one, so that closing it affects nobody else
  // in the process. The second flag makes it register with the daemon, without which it could own
  // no names.
  explicit Services(const std::string& address)
      : bus_(g_dbus_connection_new_for_address_sync(
            address.c_str(),
            static_cast<GDBusConnectionFlags>(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                              G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
            nullptr, nullptr, nullptr)) {
    for (const Object& object : {manager, login, power, profiles}) add(object);
  }
  ~Services() {
    // Closing makes the daemon release the names, which the session sees as the services going
    // away.
    g_dbus_connection_close_sync(bus_, nullptr, nullptr);
    g_object_unref(bus_);
  }

  // `value` is in GVariant's text form, so strings carry quotes of their own: "true", but
  // "'power-saver'". The value is stored for later queries and also announced, for example as
  // ('org.freedesktop.UPower', {'OnBattery': <true>}, @as []). Values are kept by property name
  // alone, which works while no two objects share a name.
  void set(const Object& object, const char* property, const char* value) {
    values_[property] = value;
    g_autofree char* change =
        g_strdup_printf("('%s', {'%s': <%s>}, @as [])", object.interface, property, value);
    emit(object.path, "org.freedesktop.DBus.Properties", "PropertiesChanged", change);
  }
  void emit(const char* path, const char* interface, const char* signal, const char* arguments) {
    // Without a destination the signal goes to whoever subscribed. The parsed arguments are
    // floating, and the call consumes them.
    g_dbus_connection_emit_signal(bus_, nullptr, path, interface, signal,
                                  g_variant_new_parsed(arguments), nullptr);
  }

 private:
  void add(const Object& object) {
    std::string xml = std::string("<node><interface name=\"") + object.interface + "\">" +
                      object.members + "</interface></node>";
    GDBusNodeInfo* node = g_dbus_node_info_new_for_xml(xml.c_str(), nullptr);
    static constexpr GDBusInterfaceVTable calls{
        .method_call = called, .get_property = property, .set_property = {}, .padding = {}};
    // The object is registered before its name is requested, so whoever sees the name appear finds
    // the object there.
    g_dbus_connection_register_object(bus_, object.path, node->interfaces[0], &calls, this, nullptr,
                                      nullptr);
    // The registration keeps its own reference to the interface, so the node can go.
    g_dbus_node_info_unref(node);
    g_variant_unref(g_dbus_connection_call_sync(
        bus_, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus",
        "RequestName", g_variant_new("(su)", object.name, 0), nullptr, G_DBUS_CALL_FLAGS_NONE, -1,
        nullptr, nullptr));
  }

  static void called(GDBusConnection*, const char*, const char*, const char*, const char*,
                     GVariant*, GDBusMethodInvocation* invocation, void*) {
    // GetSession is the one method declared, so neither the method's name nor the argument is
    // looked at.
    g_dbus_method_invocation_return_value(invocation, g_variant_new("(o)", login.path));
  }
  static GVariant* property(GDBusConnection*, const char*, const char*, const char*,
                            const char* name, GError**, void* self) {
    // GLib asks for declared properties only, and `values_` starts with an entry for each of them.
    // A property added to an Object needs one there too, or `at` throws.
    return g_variant_new_parsed(static_cast<Services*>(self)->values_.at(name).c_str());
  }

  GDBusConnection* bus_;
  // These match what the session assumes without services, so a fresh set of them gives no news.
  std::map<std::string, std::string> values_{{"Active", "true"},
                                             {"Remote", "false"},
                                             {"LockedHint", "false"},
                                             {"OnBattery", "false"},
                                             {"ActiveProfile", "'balanced'"}};
};

class DesktopSessionTest : public testing::Test {
 protected:
  DesktopSessionTest() {
    WNDCLASSW description{.lpfnWndProc = procedure, .lpszClassName = "Watcher"};
    RegisterClassW(&description);
    window = CreateWindowExW(0, "Watcher", nullptr, 0, 0, 0, 0, 0, HWND_MESSAGE, nullptr, nullptr,
                             nullptr);
    // `told` is static because the window procedure has no access to the fixture. It outlives a
    // test and has to start empty.
    told.clear();
  }
  ~DesktopSessionTest() override { DestroyWindow(window); }

  /// What the window was told until now, once there is something.
  static std::vector<WPARAM> news() {
    wait([] { return !told.empty(); });
    // Emptying the list makes the next expectation see just the messages that came after this one.
    return std::exchange(told, {});
  }

  HWND window;
  inline static std::vector<WPARAM> told;

 private:
  static LRESULT procedure(HWND handle, UINT message, WPARAM wparam, LPARAM lparam) {
    // Both messages share one list. That is unambiguous for the codes expected here: a lock is 7
    // and a suspend 4, for example.
    if (message == WM_WTSSESSION_CHANGE || message == WM_POWERBROADCAST) told.push_back(wparam);
    return DefWindowProcW(handle, message, wparam, lparam);
  }
};

TEST_F(DesktopSessionTest, TellsWhatTheServicesTell) {
  testing::TempFolder folder;
  std::string address = "unix:path=" + (folder / "bus");
  // Optional, so that the test can end the daemon while the session still runs.
  std::optional<robot::Running> daemon(
      std::in_place, "dbus-daemon",
      std::vector<std::string>{"--session", "--nofork", "--address=" + address});
  // The daemon is ready once its socket exists. The wait gives up after 1000 times 10 ms, about 10
  // seconds.
  for (int i = 0; i < 1000 && !std::filesystem::exists(folder / "bus"); ++i)
    std::this_thread::sleep_for(10ms);
  // GLib takes the address of the system bus from here, so it is set before `watch` causes a
  // connection.
  setenv("DBUS_SYSTEM_BUS_ADDRESS", address.c_str(), true);
  std::optional<Services> services(address);
  // Locked before anybody watches: the first report then differs from the assumed state in one
  // field and gives exactly one message.
  services->set(login, "LockedHint", "true");

  DesktopSession session;
  EXPECT_TRUE(session.is_local_and_unlocked());
  ASSERT_TRUE(session.watch(window));
  EXPECT_THAT(news(), ElementsAre(WTS_SESSION_LOCK));
  EXPECT_FALSE(session.is_local_and_unlocked());
  services->set(login, "LockedHint", "false");
  EXPECT_THAT(news(), ElementsAre(WTS_SESSION_UNLOCK));
  EXPECT_TRUE(session.is_local_and_unlocked());

  // The signals count by themselves; the LockedHint property stays false throughout.
  services->emit(login.path, login.interface, "Lock", "()");
  EXPECT_THAT(news(), ElementsAre(WTS_SESSION_LOCK));
  services->emit(login.path, login.interface, "Unlock", "()");
  EXPECT_THAT(news(), ElementsAre(WTS_SESSION_UNLOCK));

  services->set(login, "Active", "false");
  EXPECT_THAT(news(), ElementsAre(WTS_CONSOLE_DISCONNECT));
  EXPECT_FALSE(session.is_local_and_unlocked());
  services->set(login, "Active", "true");
  EXPECT_THAT(news(), ElementsAre(WTS_CONSOLE_CONNECT));
  // A remote session isn't in front even though it is active, so it gives the same message as an
  // inactive one.
  services->set(login, "Remote", "true");
  EXPECT_THAT(news(), ElementsAre(WTS_CONSOLE_DISCONNECT));
  services->set(login, "Remote", "false");
  EXPECT_THAT(news(), ElementsAre(WTS_CONSOLE_CONNECT));

  // The saver saves no battery while the machine is plugged in.
  services->set(profiles, "ActiveProfile", "'power-saver'");
  // The list expected next holds nothing but the suspend, which also shows that the change of
  // profile before it told the windows nothing.
  services->emit(manager.path, manager.interface, "PrepareForSleep", "(true,)");
  EXPECT_THAT(news(), ElementsAre(PBT_APMSUSPEND));
  EXPECT_FALSE(session.saves_battery());
  services->emit(manager.path, manager.interface, "PrepareForSleep", "(false,)");
  EXPECT_THAT(news(), ElementsAre(PBT_APMRESUMEAUTOMATIC));
  // The second of the two conditions, battery and power saver, makes the state change.
  services->set(power, "OnBattery", "true");
  EXPECT_THAT(news(), ElementsAre(PBT_APMPOWERSTATUSCHANGE));
  EXPECT_TRUE(session.saves_battery());

  // Nobody is left to tell that this is over.
  services->set(login, "LockedHint", "true");
  EXPECT_THAT(news(), ElementsAre(WTS_SESSION_LOCK));
  session.unwatch(window);
  // Takes back the lock and the battery saving at once. The state returns to its defaults, yet
  // `told` stays empty because the window no longer watches.
  services.reset();
  EXPECT_TRUE(wait([&] { return session.is_local_and_unlocked() && !session.saves_battery(); }));
  EXPECT_THAT(told, IsEmpty());
  // The thread from the first `watch` still runs; this adds the window to the list without
  // starting another.
  session.watch(window);
  services.emplace(address);
  // On battery with the balanced profile nothing is saved yet, so the two changes together give
  // one message.
  services->set(power, "OnBattery", "true");
  services->set(profiles, "ActiveProfile", "'power-saver'");
  EXPECT_THAT(news(), ElementsAre(PBT_APMPOWERSTATUSCHANGE));
  // Now the bus itself goes. Battery saving falls back to false, which is the one difference to
  // tell.
  daemon.reset();
  EXPECT_THAT(news(), ElementsAre(PBT_APMPOWERSTATUSCHANGE));
  EXPECT_FALSE(session.saves_battery());
}

TEST_F(DesktopSessionTest, IsInUseWithoutABus) {
  // Nobody listens, or somebody who never answers.
  GSocketListener* silent = g_socket_listener_new();
  // The system picks a free port. Connections to it succeed, but nobody accepts them or replies,
  // so a client waits in the middle of its greeting.
  guint16 port = g_socket_listener_add_any_inet_port(silent, nullptr, nullptr);
  for (const std::string& address :
       {std::string("unix:path=/nowhere"), "tcp:host=127.0.0.1,port=" + std::to_string(port)}) {
    setenv("DBUS_SYSTEM_BUS_ADDRESS", address.c_str(), true);
    DesktopSession session;
    // Each round also leaves the scope with its session, so the destructor has to cope with a
    // thread that got no answer.
    EXPECT_TRUE(session.watch(window));
    robot::settle();
    EXPECT_TRUE(session.is_local_and_unlocked());
    EXPECT_FALSE(session.saves_battery());
    EXPECT_THAT(told, IsEmpty());
  }
  g_object_unref(silent);
}

}  // namespace
}  // namespace platform
