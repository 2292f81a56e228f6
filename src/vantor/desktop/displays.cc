#include "vantor/desktop/displays.h"

#include <openssl/evp.h>

#include <algorithm>

#include "platform/desktop/composition.h"
#include "platform/desktop/settings.h"
#include "vantor/desktop/system_call.h"

namespace vantor {
namespace {

using namespace platform;

std::vector<HMONITOR> enumerate_monitors() {
  std::vector<HMONITOR> monitors;
  auto add = [](HMONITOR monitor, void*, RECT*, LPARAM list) {
    reinterpret_cast<std::vector<HMONITOR>*>(list)->push_back(monitor);
    return 1;
  };
  log_failure(EnumDisplayMonitors(nullptr, nullptr, add, reinterpret_cast<LPARAM>(&monitors)));
  return monitors;
}

/// A UUID (version 5) of the device's name, each unit of it with the high byte first.
std::array<uint8_t, 16> uuid_of(std::span<const char16_t> device) {
  std::vector<uint8_t> bytes = {0x6b, 0xa7, 0xb8, 0x10, 0x9d, 0xad, 0x11, 0xd1,
                                0x80, 0xb4, 0x00, 0xc0, 0x4f, 0xd4, 0x30, 0xc8};
  for (char16_t unit : device) {
    bytes.push_back(static_cast<uint8_t>(unit >> 8));
    bytes.push_back(static_cast<uint8_t>(unit));
  }
  uint8_t hash[EVP_MAX_MD_SIZE];
  EVP_Digest(bytes.data(), bytes.size(), hash, nullptr, EVP_sha1(), nullptr);
  std::array<uint8_t, 16> uuid;
  std::copy_n(hash, uuid.size(), uuid.begin());
  uuid[6] = (uuid[6] & 0x0F) | 0x50;
  uuid[8] = (uuid[8] & 0x3F) | 0x80;
  return uuid;
}

std::optional<PlatformDisplay> describe(HMONITOR monitor, uint32_t id) {
  MONITORINFOEXW info;
  UINT dpi = 0, vertical = 0;
  if (!GetMonitorInfoW(monitor, &info) ||
      GetDpiForMonitor(monitor, MDT_EFFECTIVE_DPI, &dpi, &vertical) != S_OK) {
    return std::nullopt;  // unplugged meanwhile
  }
  PlatformDisplay display{.display_id = id,
                          .scale_factor = static_cast<float>(dpi) / 96,
                          .uuid = uuid_of(info.szDevice),
                          .handle = reinterpret_cast<uintptr_t>(monitor)};
  const RECT& area = info.rcMonitor;
  display.physical_bounds = {{area.left, area.top}, {width_of(area), height_of(area)}};
  auto logical = [&](int32_t length) { return static_cast<float>(length) / display.scale_factor; };
  display.bounds = {{logical(area.left), logical(area.top)},
                    {logical(width_of(area)), logical(height_of(area))}};
  return display;
}

}  // namespace

std::vector<PlatformDisplay> displays() {
  std::vector<PlatformDisplay> all;
  for (HMONITOR monitor : enumerate_monitors()) {
    auto id = static_cast<uint32_t>(all.size());
    if (std::optional<PlatformDisplay> display = describe(monitor, id)) all.push_back(*display);
  }
  return all;
}

std::optional<PlatformDisplay> display_of(HMONITOR monitor) {
  std::vector<PlatformDisplay> all = displays();
  auto found =
      std::ranges::find(all, reinterpret_cast<uintptr_t>(monitor), &PlatformDisplay::handle);
  return found == all.end() ? std::nullopt : std::optional(*found);
}

std::optional<PlatformDisplay> primary_display() {
  HMONITOR monitor = MonitorFromPoint({0, 0}, MONITOR_DEFAULTTOPRIMARY);
  log_failure(monitor != nullptr, "can not find the primary monitor");
  return monitor ? display_of(monitor) : std::nullopt;
}

bool is_connected(const PlatformDisplay& display) {
  return std::ranges::count(enumerate_monitors(), reinterpret_cast<HMONITOR>(display.handle)) > 0;
}

base::Result<WindowAppearance> system_appearance() {
  UISettings::Color text = TRY(ui_settings().foreground());
  bool is_light_text = 5 * text.green + 2 * text.red + text.blue > 1024;
  return is_light_text ? WindowAppearance::Dark : WindowAppearance::Light;
}

void set_dark_mode(HWND window, WindowAppearance appearance) {
  BOOL dark = is_dark(appearance);
  HRESULT result = DwmSetWindowAttribute(window, DWMWA_USE_IMMERSIVE_DARK_MODE, &dark, sizeof dark);
  if (result != S_OK) log_failure(false, "dark title bar");
}

}  // namespace vantor
