// The way to a server that this client doesn't know yet.
#pragma once
#include "corvel/server_pages/manage_page.h"

namespace corvel {

inline ManagePage ssh_form_page() {
  ManagePage form("Через SSH · ключ или агент");
  form.prompt = "Имя Host или user@host:порт";
  form.actions = {{"Проверить сервер", {AdminRequest::CheckEntry()}},
                  {"Найти профиль SSH", {AdminRequest::FindProfiles()}}};
  return form;
}

}  // namespace corvel
