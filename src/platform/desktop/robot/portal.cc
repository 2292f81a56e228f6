#include "platform/desktop/robot/portal.h"

#include <gio/gio.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <future>
#include <utility>

namespace platform::robot {

using namespace std::chrono_literals;

// ---- The bus ----

/// Gives the arguments for the daemon.
static std::vector<std::string> configure_bus(const std::string& folder,
                                              const std::string& address) {
  std::string path = folder + "/config";
  // The stream is a temporary, so the file is written and closed at the end of this statement,
  // before the daemon starts and reads it.
  std::ofstream(path) << "<busconfig><type>session</type><listen>" << address
                      << "</listen><policy context='default'><allow send_destination='*'/>"
                         "<allow receive_sender='*'/><allow own='*'/></policy></busconfig>";
  return {"--config-file=" + path, "--nofork"};
}

// The folder comes first, because the daemon's configuration and the address are made from its
// path; it also goes last, after the daemon.
MessageBus::MessageBus()
    : folder_(TemporaryFolder::create(temporary_folder_path(), "bus").value()),
      daemon_("dbus-daemon", configure_bus(folder_.path(), address())) {
  // The socket appears in the folder once the daemon listens. This waits up to 1000 times 10 ms,
  // ten seconds in all, and then goes on either way.
  for (int i = 0; i < 1000 && !std::filesystem::exists(folder_.path() + "/bus"); ++i)
    std::this_thread::sleep_for(10ms);
}

// ---- Its interfaces ----

namespace {

// `serve` picks these by position, 0 for the file dialogs and 1 for the settings, so their order
// matters.
constexpr const char* interfaces = R"(<node>
  <interface name="org.freedesktop.portal.FileChooser">
    <method name="OpenFile"><arg type="s" direction="in"/><arg type="s" direction="in"/>
      <arg type="a{sv}" direction="in"/><arg type="o" direction="out"/></method>
    <method name="SaveFile"><arg type="s" direction="in"/><arg type="s" direction="in"/>
      <arg type="a{sv}" direction="in"/><arg type="o" direction="out"/></method>
  </interface>
  <interface name="org.freedesktop.portal.Settings">
    <method name="Read"><arg type="s" direction="in"/><arg type="s" direction="in"/>
      <arg type="v" direction="out"/></method>
  </interface></node>)";

// Answers with the colour scheme whichever setting was asked for.
void setting_read(GDBusConnection*, const char*, const char*, const char*, const char*, GVariant*,
                  GDBusMethodInvocation* invocation, void* data) {
  const uint32_t scheme = static_cast<Portal*>(data)->color_scheme;
  // With one variant more than the interface tells: so do all portals.
  g_dbus_method_invocation_return_value(
      invocation, g_variant_new("(v)", g_variant_new_variant(g_variant_new_uint32(scheme))));
}

void tell_color_scheme(GDBusConnection* bus, uint32_t scheme) {
  // Without a destination the signal goes to everyone on the bus who listens for it.
  g_dbus_connection_emit_signal(bus, nullptr, "/org/freedesktop/portal/desktop",
                                "org.freedesktop.portal.Settings", "SettingChanged",
                                g_variant_new("(ssv)", "org.freedesktop.appearance", "color-scheme",
                                              g_variant_new_uint32(scheme)),
                                nullptr);
}

// Answers in two steps, as the portal interface has it: the call itself returns the path of a
// request, and the result follows as a "Response" signal on that path. The signal comes at once,
// so the caller must listen on the path before it calls.
void dialog_called(GDBusConnection* bus, const char* sender, const char*, const char*,
                   const char* method, GVariant* arguments, GDBusMethodInvocation* invocation,
                   void* data) {
  auto& self = *static_cast<Portal*>(data);
  GVariant* options = g_variant_get_child_value(arguments, 2);
  const char *token = "", *name = "";
  // "&s" gives a pointer into `options` rather than a copy, so `options` may be released only
  // after `token` and `name` were used.
  g_variant_lookup(options, "handle_token", "&s", &token);
  self.asked = method;
  for (const char* option : {"directory", "multiple", "current_folder"}) {
    // Looks only whether the option is there: "multiple" counts even when its value is false.
    if (g_variant_lookup(options, option, "*", nullptr)) self.asked += std::string(" ") + option;
  }
  if (g_variant_lookup(options, "current_name", "&s", &name)) self.asked += std::string(" ") + name;

  // The caller can work out the same path from its own name on the bus: ":1.42" loses the colon
  // and becomes "1_42", so the token "t" gives ".../request/1_42/t".
  std::string caller = sender + 1;
  std::ranges::replace(caller, '.', '_');
  std::string path = "/org/freedesktop/portal/desktop/request/" + caller + "/" + token;
  g_variant_unref(options);
  g_dbus_method_invocation_return_value(invocation, g_variant_new("(o)", path.c_str()));

  GVariantBuilder results;
  g_variant_builder_init(&results, G_VARIANT_TYPE_VARDICT);
  std::vector<const char*> files;
  for (const std::string& uri : self.uris) files.push_back(uri.c_str());
  // The files are sent whatever `code` says.
  g_variant_builder_add(&results, "{sv}", "uris",
                        g_variant_new_strv(files.data(), static_cast<gssize>(files.size())));
  g_dbus_connection_emit_signal(bus, nullptr, path.c_str(), "org.freedesktop.portal.Request",
                                "Response", g_variant_new("(ua{sv})", self.code.load(), &results),
                                nullptr);
}

/// `ready` is told once programs find the portal.
void serve(Portal& portal, const std::string& address, std::promise<void> ready,
           const std::stop_token& stop) {
  GMainContext* context = g_main_context_new();
  // GDBus delivers calls in the context that is the thread's default when an object is registered.
  // So this comes before `offer`, and the handlers run in the loop below.
  g_main_context_push_thread_default(context);
  GDBusConnection* bus = g_dbus_connection_new_for_address_sync(
      address.c_str(),
      static_cast<GDBusConnectionFlags>(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                        G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
      nullptr, nullptr, nullptr);
  GDBusNodeInfo* node = g_dbus_node_info_new_for_xml(interfaces, nullptr);
  auto offer = [&](GDBusInterfaceInfo* interface, GDBusInterfaceMethodCallFunc called) {
    const GDBusInterfaceVTable calls{
        .method_call = called, .get_property = {}, .set_property = {}, .padding = {}};
    g_dbus_connection_register_object(bus, "/org/freedesktop/portal/desktop", interface, &calls,
                                      &portal, nullptr, nullptr);
  };
  offer(node->interfaces[0], dialog_called);
  offer(node->interfaces[1], setting_read);
  // The name is asked for after the objects are registered, so that whoever finds it can call
  // them.
  g_variant_unref(g_dbus_connection_call_sync(
      bus, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", "RequestName",
      g_variant_new("(su)", "org.freedesktop.portal.Desktop", 0), nullptr, G_DBUS_CALL_FLAGS_NONE,
      -1, nullptr, nullptr));
  ready.set_value();
  uint32_t told_scheme = portal.color_scheme;
  while (!stop.stop_requested()) {
    const uint32_t scheme = portal.color_scheme;
    // `exchange` stores the new value and gives the old one, so each change that is seen is told
    // once. A change that is undone within one round isn't told.
    if (std::exchange(told_scheme, scheme) != scheme) tell_color_scheme(bus, scheme);
    // A portal that hangs doesn't iterate the context, so calls wait there unanswered. The
    // iteration doesn't block either, which lets the loop notice `stop` and a new scheme; the
    // pause keeps it from spinning when there is nothing to do.
    if (portal.hangs || !g_main_context_iteration(context, false)) std::this_thread::sleep_for(1ms);
  }
  g_dbus_node_info_unref(node);
  g_dbus_connection_close_sync(bus, nullptr, nullptr);
  g_object_unref(bus);
  g_main_context_pop_thread_default(context);
  g_main_context_unref(context);
}

}  // namespace

Portal::Portal(const std::string& address) {
  std::promise<void> ready;
  std::future<void> is_ready = ready.get_future();
  // `mutable` lets the lambda move the promise out of its capture. As the last member, `thread_`
  // starts after the other fields are set and is joined before they go.
  thread_ = std::jthread([this, address, ready = std::move(ready)](std::stop_token stop) mutable {
    serve(*this, address, std::move(ready), stop);
  });
  // Programs started after the constructor find the portal.
  is_ready.wait();
}

}  // namespace platform::robot
