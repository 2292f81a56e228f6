/*
 * Builds a page with one prompt and two actions, to check the typed server or look for profiles.
 */
#include "corvel/server_pages/ssh_form_page.h"

namespace corvel {

ManagePage ssh_form_page() {
  ManagePage form("Через SSH · ключ или агент");
  form.prompt = "Имя Host или user@host:порт";
  form.actions = {{"Проверить сервер", {AdminRequest::CheckEntry()}},
                  {"Найти профиль SSH", {AdminRequest::FindProfiles()}}};
  return form;
}

}  // namespace corvel
