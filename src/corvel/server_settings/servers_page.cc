#include "corvel/server_settings/servers_page.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "corvel/server_pages/display_text.h"

namespace corvel {

static bool is_current(const ManagedServers& servers, const OwnerProfileRow& profile) {
  if (servers.current_key == ssh_name_key(profile.id)) return true;
  return servers.current_fingerprint && profile.paired_fingerprint &&
         std::ranges::equal(*servers.current_fingerprint, *profile.paired_fingerprint, {},
                            base::ascii_lower, base::ascii_lower);
}

static void add_profile(ManagePage& page, const ManagedServers& servers,
                        const OwnerProfileRow& profile) {
  auto name = servers.names.find(ssh_name_key(profile.id));
  const std::string title = sanitize_display_text(
      name == servers.names.end() ? profile.label
                                  : fmt::format("{} ({})", name->second, profile.label));
  const bool is_open = is_current(servers, profile);
  page.actions.push_back(
      {fmt::format("{} · {}{} · Открыть управление", title, is_open ? "Текущий сервер · " : "",
                   profile.is_paired() ? "Сопряжено" : "Без пары"),
       {AdminRequest::OpenEditor{profile.id}},
       is_open ? ActionLook::Primary : ActionLook::Row});
  if (profile.is_paired()) return;
  page.actions.push_back({title + " · Подключить эту Corvel",
                          {AdminRequest::Pairing{profile.id}},
                          ActionLook::Secondary});
}

ManagePage servers_page(const ManagedServers& servers) {
  ManagePage page("Управление сервером",
                  {"Выберите профиль SSH владельца. Пара для терминала не даёт прав управления. До "
                   "выбора действия сеть не используется."});
  if (!servers.listed.empty()) page.lines.push_back("Серверы в пуле:");
  for (const ListedServer& server : servers.listed) {
    page.lines.push_back(sanitize_display_text(fmt::format(
        "• {} — {} · {}{}", server.label, server.caption,
        server.is_pooled ? "✓ В пуле" : "не в пуле", server.is_active ? " · активный" : "")));
  }
  if (!servers.profiles) {
    page.extras.status = {"Каталог SSH недоступен. Проверьте доступ к профилю Corvel.",
                          PageTone::Error};
    return page;
  }

  std::vector<OwnerProfileRow> profiles = *servers.profiles;
  std::ranges::stable_partition(
      profiles, [&](const OwnerProfileRow& profile) { return is_current(servers, profile); });
  if (profiles.empty()) {
    page.lines.push_back(
        "Пока нет профилей владельца. Добавьте подключение по SSH и сверьте ключ.");
  }
  for (const OwnerProfileRow& profile : profiles) add_profile(page, servers, profile);
  page.actions.push_back(
      {"Добавить профиль SSH владельца", {AdminRequest::OpenSshForm()}, ActionLook::Secondary});
  return page;
}

}  // namespace corvel
