/*
 * Turns a device's stored rights, kind and platform into yes/no answers and into the Russian text
 * an owner reads. The functions keep no state: they work from a device record or from the editor's
 * latest snapshot and clock. The warnings are appended to a list that the caller owns.
 */
#include "corvel/server_settings/device_access.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "base/trim.h"
#include "corvel/server_pages/display_text.h"
#include "corvel/server_pages/machine_text.h"

namespace corvel {

bool has_full_access(const owner::Device& device) {
  return device.rights == "full";
}
// The defaults run opposite ways: an unknown or empty `rights` counts as viewing only, while an
// unknown or empty `files` counts as reading.
bool reads_files(const owner::Device& device) {
  return device.files != "none";
}

std::string_view client_kind(bool is_corvel) {
  return is_corvel ? "Corvel" : "Полный клиент / телефон";
}

std::array<std::string, 2> device_summary_lines(const owner::DeviceInfo& info,
                                                OwnerProtocol protocol) {
  const owner::Device& device = info.device;
  std::string who = fmt::format("{} · {}", short_name(device.name), client_kind(device.corvel));
  if (!info.platform.empty()) who += " · " + short_name(info.platform);
  std::string rights = fmt::format("Права: {} · файлы: {}", device.rights, device.files);
  // V1 gets no connection state at all, rather than a wrong "не в сети".
  if (protocol != OwnerProtocol::V1) rights += info.connected ? " · на связи" : " · не в сети";
  return {fmt::format("{} · ID {}", who, device.id), std::move(rights)};
}

bool is_desktop_client(const owner::DeviceInfo& info) {
  // Trimmed and lowered first, so " iOS " is still ruled out; a blank platform gives false.
  const std::string platform = base::to_ascii_lower(base::trim(info.platform));
  return !info.device.corvel && !platform.empty() && platform != "ios" && platform != "android" &&
         platform != "before";
}

size_t count_full_corvels(const ManagementEditor& editor) {
  const uint64_t now = editor.clock().unix_seconds;
  return static_cast<size_t>(
      std::ranges::count_if(editor.snapshot.devices, [&](const owner::DeviceInfo& info) {
        // A key is out from the very second it expires: with `expires` 100 it counts at 99 and not
        // at 100. No `expires` means no limit.
        return info.device.corvel && has_full_access(info.device) &&
               (!info.expires || *info.expires > now);
      }));
}

void append_access_warnings(const ManagementEditor& editor, std::vector<std::string>& lines,
                            bool is_corvel, bool is_full) {
  // For other clients `is_full` makes no difference.
  if (!is_corvel) {
    lines.push_back(
        "Полный клиент / телефон: ограничения туннеля Corvel на него не распространяются. У "
        "полного клиента доступ к локальному mux шире.");
    return;
  }
  if (!is_full) {
    lines.push_back(
        "В режиме просмотра Corvel не сможет открыть терминал. Активные туннели закроются.");
    return;
  }
  lines.push_back(
      "Corvel full сможет выполнять команды на Headless и всех включённых SSH-машинах, в том числе "
      "добавленных позже. Запрет файлового API не ограничивает команды оболочки.");
  for (const owner::Machine& machine : editor.snapshot.machines)
    if (machine.enabled) lines.push_back(machine_ssh_target_text(machine.target));
}

}  // namespace corvel
