/*
 * Turns an SSH target with a known host key into a saved profile. run_trust_step first handles the
 * case of replacing the login of a profile, and otherwise probes the account. An ordinary account
 * is saved at once, while root leads to a page that offers a new owner. Agreeing to that page
 * brings its Bootstrap data to run_bootstrap_step, which creates the account, probes it under the
 * new login and only then saves it. In each path the server is checked before the profile is
 * written.
 */
#include "corvel/server_jobs/trust_server.h"

#include <fmt/format.h>

#include "base/result.h"
#include "base/trim.h"
#include "corvel/connect/try_login.h"
#include "corvel/owner/fetch_owner_state.h"
#include "corvel/provision/gateway_endpoint.h"
#include "corvel/server_jobs/identity_key.h"
#include "corvel/server_jobs/profile_pages.h"
#include "corvel/server_pages/display_text.h"
#include "corvel/server_pages/ssh_profile_lines.h"
#include "corvel/servers/profile_cancel.h"
#include "corvel/servers/profile_changes.h"
#include "corvel/servers/ssh_route.h"

namespace corvel {

using base::refuse;
using base::Result;
using headless::admin::Bootstrap;
using headless::admin::Trust;
using profile::Entry;

namespace {

/// Nobody knows yet whose account it is.
template <class Step>
ProvisionTarget account_of(const Step& step) {
  return {step.target, step.key, step.instance, step.port, {}};
}

Result<ManagePage> save_profile(const JobContext& job, const ProvisionTarget& account, uint32_t uid,
                                std::optional<std::string> alias) {
  // The last look at the stop token before the profile is written, because the probe may have
  // taken long enough for the user to cancel.
  if (job.stop.stop_requested()) return refuse("Операция отменена");
  profile::Address route{.uid = uid,
                         .target = account.target,
                         .key = account.key,
                         .instance = account.instance,
                         .port = account.port};
  return profile_saved_page(
      TRY(add_management_profile(job.config_dir, std::move(route), std::move(alias))));
}

// Changes nothing on the server; it only shows what would be done. All that the next step needs
// goes into the action, including the login as trimmed here.
Result<ManagePage> offer_new_owner(const Trust& trust, const Probe& server,
                                   std::string_view input) {
  const std::string login(base::trim(input));
  // Only the name "root" is caught here. Another name that turns out to have UID 0 is refused
  // after the probe in run_bootstrap_step.
  if (login.empty() || login == "root")
    return refuse("Задайте нового непривилегированного владельца");
  // The user agrees to the fingerprint of this key. Its whole line goes into the action, so that
  // the next step can tell whether the file has changed since.
  HostKey key = TRY(read_identity_public_key(trust.target));
  ManagePage page(
      "Создать владельца?",
      {ssh_target_destination(trust.target),
       fmt::format("Linux {} · новый пользователь {}", sanitize_display_text(server.arch),
                   sanitize_display_text(login)),
       "Доступ по открытому ключу " + key.fingerprint,
       "Будет включён linger. Вход root и настройки sshd не изменятся. При сбое пользователь может "
       "остаться на сервере."});
  TRY(page.push_step_action("Создать и проверить вход", Bootstrap{.target = trust.target,
                                                                  .key = trust.key,
                                                                  .instance = trust.instance,
                                                                  .port = trust.port,
                                                                  .login = login,
                                                                  .pubkey = std::move(key.line)}));
  return page;
}

// ---- Another login for a saved server ----

/// The gateway that this client is paired with must be the one that the new login leads to.
Result<> check_same_gateway(const JobContext& job, const Entry& saved, const Entry& replacement) {
  // `saved.pair` must be set; the caller skips this check for a profile that isn't paired.
  const profile::Pair& gateway = *saved.pair;
  // The state is read through the new login, while the pair comes from the saved profile.
  // Comparing them shows whether both lead to the same gateway.
  auto state = TRY(
      fetch_owner_state(job.run, replacement.route, "", headless::owner::ReadSnapshot(), job.stop));
  if (!endpoint_matches_host(gateway, state.snapshot))
    return refuse("Адрес или сертификат Headless не совпадает. Профиль не изменён.");
  TRY(validate_route_endpoint(gateway, saved.route.port));
  // Comes last, so a login is tried only once the address, certificate and port have matched.
  return try_login(job.config_dir, saved, replacement.route.target, job.stop);
}

// Nothing is saved until all checks have passed, so a failure on the way leaves the old profile as
// it was.
Result<ManagePage> replace_profile_target(const JobContext& caller, const Entry& saved,
                                          const SshTarget& target, const std::string& alias) {
  TRY(validate_profile_alias(alias));
  // A copy keeps the id, host key, instance, port and pair; just the target and the alias are
  // replaced. The actions below can therefore go on using the same id.
  Entry replacement = saved;
  replacement.route.target = target;
  replacement.alias = alias;
  TRY(check_saved_profile(caller.config_dir, saved));
  // Joins the caller's stop with changes to this profile made elsewhere. From here on the steps
  // use `job`, not `caller`, or they would miss such a change.
  ProfileCancel cancel = TRY(ProfileCancel::start(caller.config_dir, saved, caller.stop));
  // Kept in a variable because JobContext holds only a reference to the token.
  const std::stop_token stop = cancel.token();
  const JobContext job{caller.config_dir, caller.run, stop};

  const Probe server = TRY(run_probe_op(job.run, provision_target(replacement.route), stop));
  // Without a pair there is no gateway to compare, and the probe above is the whole check.
  if (saved.pair) TRY(check_same_gateway(job, saved, replacement));
  // Gets both the old entry and the cancel test, since the profile may still change between the
  // checks and the write.
  TRY(replace_profile_login(job.config_dir, saved, replacement,
                            [&] { return cancel.is_cancelled(); }));

  ManagePage page("Профиль SSH сохранён", {format_ssh_destination(replacement.route),
                                           sanitize_display_text(server.summary)});
  const std::string& id = replacement.route.id;
  if (replacement.pair)
    page.actions.push_back({"Открыть сессии", {AdminRequest::OpenSessions{id}}});
  page.push_refresh_action(id);
  ssh_profile_choice_label(page, replacement);
  return page;
}

}  // namespace

// The order of the cases matters: a replacement returns before the rules for new accounts, so
// `input` is used only when root leads to the creation of an owner.
Result<ManagePage> run_trust_step(const JobContext& job, const Trust& trust,
                                  std::string_view input) {
  TRY(find_profile_for_target(job.config_dir, trust.target, trust.key));
  if (const std::optional<Entry>& saved = trust.replace) {
    TRY(check_profile_endpoint(job.config_dir, *saved, trust.target, trust.instance, trust.port));
    // A new login is accepted only for the same host key. The alias is required too, which is why
    // it can be dereferenced on the next line.
    if (trust.key != saved->route.key || !trust.alias) return ssh_profile_changed();
    return replace_profile_target(job, *saved, trust.target, *trust.alias);
  }
  const ProvisionTarget account = account_of(trust);
  const Probe server = TRY(run_probe_op(job.run, account, job.stop));
  // Goes by the UID and not the name: a login "admin" with UID 0 is refused below, and a login
  // "root" with another UID can't prepare the server.
  const bool is_root = server.uid == 0;
  if (trust.target.login != "root") {
    if (is_root) return refuse("Нельзя использовать root для службы");
    return save_profile(job, account, server.uid, trust.alias);
  }
  // A new owner is offered only on a server where nothing is installed yet.
  if (!is_root || server.installed) return refuse("Невозможна начальная подготовка");
  return offer_new_owner(trust, server, input);
}

// Works from the data the user agreed to, but checks again what may have changed since. Once
// prepare_service_owner succeeds the account exists, and a later failure doesn't remove it.
Result<ManagePage> run_bootstrap_step(const JobContext& job, const ServerWork& work,
                                      const Bootstrap& bootstrap) {
  TRY(find_profile_for_target(job.config_dir, bootstrap.target, bootstrap.key));
  // The file may be another one than when the user agreed.
  if (TRY(read_identity_public_key(bootstrap.target)).line != bootstrap.pubkey)
    return refuse("Открытый ключ изменился");
  ProvisionTarget root = account_of(bootstrap);
  root.uid = 0;  // as the step before has found it
  TRY(work.prepare_service_owner(job, root, bootstrap.login, bootstrap.pubkey));

  // The same server, host key, instance and port as for root; only the login differs. The UID
  // isn't known until the probe.
  ProvisionTarget account = account_of(bootstrap);
  account.target.login = bootstrap.login;
  auto server = run_probe_op(job.run, account, job.stop);
  // A failed probe gets this text and not its own error, because the user has to learn that the
  // account now exists. The new account must be unprivileged, have nothing installed and have
  // linger on, as the page promised.
  if (!server || server->uid == 0 || server->installed || !server->linger) {
    return refuse(
        "Владелец создан, но вход под ним не подтверждён. Проверьте доступ и добавьте его "
        "отдельно.");
  }
  // No alias is passed, as the bootstrap data has none.
  return save_profile(job, account, server->uid, {});
}

}  // namespace corvel
