/*
 * Turns an entered line, or a host that is already resolved, into a page that shows the server's
 * SSH key. check_ssh_entry parses and resolves the text, then hands over to host_key_check_page,
 * which checks the request, fetches the key and builds the page with a Trust request as its
 * action. A failing step ends the work with its error, so no page comes without a key.
 */
#include "corvel/server_jobs/check_server.h"

#include <fmt/format.h>

#include "corvel/server_jobs/server_line.h"
#include "corvel/server_pages/ssh_profile_lines.h"
#include "corvel/servers/ssh_route.h"
#include "corvel/ssh/probe.h"
#include "corvel/ssh/resolve.h"
#include "headless/mux/local_mux.h"
#include "platform/os/environment.h"

namespace corvel {

using base::Result;

static Result<HostKey> ask_for_key(const OpenSshClient& client, const SshTarget& target,
                                   const std::stop_token& stop) {
  platform::Wake cancel = TRY(platform::Wake::create());
  // `call_off` must come after `cancel`: it is destroyed first, and its destructor waits for a
  // callback running on another thread, so set() never reaches a dead Wake. If the stop was
  // requested earlier, the callback runs at once and the probe starts with `cancel` set.
  std::stop_callback call_off(stop, [&] { cancel.set(); });
  return probe_host_keys(client, target, &cancel);
}

Result<ManagePage> check_ssh_entry(const std::string& config_dir, const OpenSshClient& client,
                                   std::string_view text, const std::stop_token& stop) {
  ServerLine line = TRY(parse_server_line(text));
  // An empty text parses without error, to an empty entry with the default instance and port, so
  // it is refused here.
  if (line.entry.empty())
    return base::fail(base::ErrorKind::InvalidData, "Введите SSH-адрес или имя профиля");
  const std::string home = platform::home_folder();
  if (home.empty()) return base::fail(base::ErrorKind::NotFound, "Нет домашнего каталога");
  AdminRequest::CheckKey check{.instance = std::move(line.instance),
                               .target = TRY(resolve_ssh_entry(line.entry, home)),
                               .port = line.port};
  // Whoever gives no login has named a host of the configuration.
  if (!line.entry.contains('@')) check.alias = line.entry;
  return host_key_check_page(config_dir, client, check, stop);
}

Result<ManagePage> host_key_check_page(const std::string& config_dir, const OpenSshClient& client,
                                       const AdminRequest::CheckKey& check,
                                       const std::stop_token& stop) {
  const auto& [alias, instance, target, replace, port] = check;
  // A request that replaces a profile takes instance and port from that profile and not from
  // parse_server_line, so both are checked here too.
  if (port == 0 || !headless::validate_instance_name(instance)) return ssh_profile_changed();
  if (alias) TRY(validate_profile_alias(*alias));
  if (replace) TRY(check_profile_endpoint(config_dir, *replace, target, instance, port));
  HostKey key = TRY(ask_for_key(client, target, stop));
  // Needs the fetched key, so it can't move before the probe. Its value is dropped; only an error
  // counts.
  TRY(find_profile_for_target(config_dir, target, key));

  ManagePage page("Проверьте ключ SSH");
  page.lines = {ssh_target_destination(target),
                fmt::format("Headless: {} · порт {}", instance, port), key.fingerprint,
                "Сверьте полный отпечаток у владельца сервера. Это ключ SSH, не сертификат шлюза."};
  for (std::string& line : describe_ssh_target(alias, target))
    page.lines.push_back(std::move(line));
  if (replace) {
    page.lines.push_back(fmt::format("Заменить профиль «{}» после проверки входа?",
                                     replace->alias.value_or("Без имени Host")));
  }
  if (target.login == "root") {
    page.lines.push_back(
        "Root только для подготовки отдельного пользователя. Сейчас — диагностика без изменений.");
    page.prompt = "Новый владелец, например deck";
  }
  // The key is moved only now, after its fingerprint was copied to the page: the action carries
  // the very key that the person compares.
  TRY(page.push_step_action(replace ? "Проверить и сохранить профиль" : "Доверять и проверить",
                            headless::admin::Trust{.alias = alias,
                                                   .replace = replace,
                                                   .target = target,
                                                   .key = std::move(key),
                                                   .instance = instance,
                                                   .port = port}));
  return page;
}

}  // namespace corvel
