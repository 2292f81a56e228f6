/*
 * Builds pages from a saved SSH profile alone, without asking the server for anything. They
 * confirm a save, describe the connection, and ask before a server is forgotten.
 */
#include "corvel/server_jobs/profile_pages.h"

#include <fmt/format.h>

#include "corvel/server_pages/ssh_profile_lines.h"
#include "corvel/servers/ssh_route.h"

namespace corvel {

ManagePage profile_saved_page(const headless::profile::Entry& profile) {
  const headless::profile::Address& route = profile.route;
  ManagePage page("Профиль SSH сохранён",
                  {format_ssh_destination(route),
                   fmt::format("UID {} · SSH {}", route.uid, route.key.fingerprint),
                   "Проверка выпуска, установка и доставка — отдельные действия."});
  // Holds the id alone, so the service page works on the profile as it is saved when the button is
  // pressed.
  page.actions.push_back(
      {"Получить состояние службы и обновлений", {AdminRequest::ServicePage{route.id}}});
  return page;
}

ManagePage profile_details_page(const headless::profile::Entry& profile) {
  const headless::profile::Address& route = profile.route;
  ManagePage page("Параметры подключения",
                  {ssh_target_destination(route.target),
                   fmt::format("Headless: {} · порт {}", route.instance, route.port)});
  // Appends its own lines to the page, so its place decides that they stand between the route and
  // the host key.
  ssh_profile_choice_label(page, profile);
  page.lines.push_back("Ключ сервера: " + route.key.fingerprint);
  return page;
}

base::Result<ManagePage> forget_confirmation_page(const headless::profile::Entry& profile) {
  ManagePage page("Забыть сервер?",
                  {format_ssh_destination(profile.route),
                   "Соединения этой Corvel закроются. Служба, панели и внешние ключи SSH останутся "
                   "на месте."});
  // The task holds the whole profile as shown here. If it has been changed by the time of the
  // click, forgetting is refused.
  TRY(page.push_task_action("Забыть", profile, headless::admin::Forget()));
  return page;
}

}  // namespace corvel
