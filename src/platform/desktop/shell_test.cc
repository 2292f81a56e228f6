#include "platform/desktop/shell.h"

#include <gio/gio.h>
#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "platform/desktop/robot/robot.h"
#include "testing/temp_folder.h"

namespace platform {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

constexpr const char* interfaces = R"(<node>
  <interface name="org.freedesktop.portal.FileChooser">
    <method name="OpenFile"><arg type="s" direction="in"/><arg type="s" direction="in"/>
      <arg type="a{sv}" direction="in"/><arg type="o" direction="out"/></method>
    <method name="SaveFile"><arg type="s" direction="in"/><arg type="s" direction="in"/>
      <arg type="a{sv}" direction="in"/><arg type="o" direction="out"/></method>
  </interface></node>)";

/// The desktop's dialogs, with a person who answers at once.
class Portal {
 public:
  explicit Portal(const std::string& address) {
    thread_ = std::jthread([this, address](std::stop_token stop) { run(address, stop); });
    while (!ready_) std::this_thread::sleep_for(1ms);
  }

  // The next answer: 0 with files, 1 for a dialog that was closed.
  std::atomic<guint32> code = 0;
  std::vector<std::string> uris;
  /// "OpenFile directory multiple", with the options that were set.
  std::string asked;

 private:
  void run(const std::string& address, const std::stop_token& stop) {
    GMainContext* context = g_main_context_new();
    g_main_context_push_thread_default(context);
    GDBusConnection* bus = g_dbus_connection_new_for_address_sync(
        address.c_str(),
        static_cast<GDBusConnectionFlags>(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                          G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
        nullptr, nullptr, nullptr);
    GDBusNodeInfo* node = g_dbus_node_info_new_for_xml(interfaces, nullptr);
    const GDBusInterfaceVTable calls{
        .method_call = called, .get_property = {}, .set_property = {}, .padding = {}};
    g_dbus_connection_register_object(bus, "/org/freedesktop/portal/desktop", node->interfaces[0],
                                      &calls, this, nullptr, nullptr);
    g_variant_unref(g_dbus_connection_call_sync(
        bus, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", "RequestName",
        g_variant_new("(su)", "org.freedesktop.portal.Desktop", 0), nullptr, G_DBUS_CALL_FLAGS_NONE,
        -1, nullptr, nullptr));
    ready_ = true;
    while (!stop.stop_requested()) {
      if (!g_main_context_iteration(context, false)) std::this_thread::sleep_for(1ms);
    }
    g_dbus_node_info_unref(node);
    g_dbus_connection_close_sync(bus, nullptr, nullptr);
    g_object_unref(bus);
    g_main_context_pop_thread_default(context);
    g_main_context_unref(context);
  }

  static void called(GDBusConnection* bus, const char* sender, const char*, const char*,
                     const char* method, GVariant* arguments, GDBusMethodInvocation* invocation,
                     void* data) {
    auto& self = *static_cast<Portal*>(data);
    GVariant* options = g_variant_get_child_value(arguments, 2);
    const char *token = "", *name = "";
    g_variant_lookup(options, "handle_token", "&s", &token);
    self.asked = method;
    for (const char* option : {"directory", "multiple", "current_folder"}) {
      if (g_variant_lookup(options, option, "*", nullptr)) self.asked += std::string(" ") + option;
    }
    if (g_variant_lookup(options, "current_name", "&s", &name))
      self.asked += std::string(" ") + name;

    std::string caller = sender + 1;
    std::ranges::replace(caller, '.', '_');
    std::string path = "/org/freedesktop/portal/desktop/request/" + caller + "/" + token;
    g_variant_unref(options);
    g_dbus_method_invocation_return_value(invocation, g_variant_new("(o)", path.c_str()));

    GVariantBuilder results;
    g_variant_builder_init(&results, G_VARIANT_TYPE_VARDICT);
    std::vector<const char*> files;
    for (const std::string& uri : self.uris) files.push_back(uri.c_str());
    g_variant_builder_add(&results, "{sv}", "uris",
                          g_variant_new_strv(files.data(), static_cast<gssize>(files.size())));
    g_dbus_connection_emit_signal(bus, nullptr, path.c_str(), "org.freedesktop.portal.Request",
                                  "Response", g_variant_new("(ua{sv})", self.code.load(), &results),
                                  nullptr);
  }

  std::atomic<bool> ready_ = false;
  std::jthread thread_;
};

TEST(Shell, ChoosesFilesInTheDesktopsDialogs) {
  testing::TempFolder folder;
  std::string address = "unix:path=" + (folder / "bus");
  robot::Running daemon("dbus-daemon", {"--session", "--nofork", "--address=" + address});
  for (int i = 0; i < 1000 && !std::filesystem::exists(folder / "bus"); ++i)
    std::this_thread::sleep_for(10ms);
  setenv("DBUS_SESSION_BUS_ADDRESS", address.c_str(), true);
  {
    Portal portal(address);
    portal.uris = {"file:///home/a%20b", "file:///home/c"};
    auto chosen = choose_files({.folders = true, .several = true});
    ASSERT_TRUE(chosen) << chosen.error().text;
    EXPECT_THAT(chosen->value(), ElementsAre("/home/a b", "/home/c"));
    EXPECT_EQ(portal.asked, "OpenFile directory multiple");

    auto saved = choose_new_file({.folder = "/home", .name = "new.txt"});
    ASSERT_TRUE(saved);
    EXPECT_EQ(saved->value(), "/home/a b");
    EXPECT_EQ(portal.asked, "SaveFile current_folder new.txt");

    portal.code = 1;
    chosen = choose_files({});
    ASSERT_TRUE(chosen);
    EXPECT_EQ(*chosen, std::nullopt);
    portal.code = 2;
    EXPECT_FALSE(choose_files({}));
  }
  // Nobody offers dialogs.
  EXPECT_FALSE(choose_files({}));
  EXPECT_EQ(reveal_in_folder("/").error().text, "No parent folder found");
}

}  // namespace
}  // namespace platform
