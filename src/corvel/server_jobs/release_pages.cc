/*
 * Takes a release from its source to a server in steps, where the button of one page holds the
 * input of the next: a Preview folder, its key, the plan, the delivery. The plan page fixes
 * version, digest and a guard string in a Delivery, and deliver_release() refuses when any of
 * these no longer fits. After sending, the server is inspected again, and what it reports decides
 * the outcome. The profile takes over the new source only after that.
 */
#include "corvel/server_jobs/release_pages.h"

#include <fmt/format.h>

#include "base/result.h"
#include "base/sha256.h"
#include "corvel/provision/deliver.h"
#include "corvel/provision/outcome_texts.h"
#include "corvel/provision/service_operations.h"
#include "corvel/server_pages/display_text.h"
#include "corvel/servers/server_list_file.h"
#include "corvel/servers/ssh_profiles.h"
#include "platform/os/disk.h"
#include "platform/os/environment.h"

namespace corvel {

using base::refuse;
using base::Result;
using headless::ManagedRelease;
using headless::OfficialReleases;
using headless::admin::Delivery;
using headless::profile::Official;
using headless::profile::Preview;
using headless::profile::Source;
using headless::service::State;

namespace {

Result<ManagedRelease> find_release(const OperationContext& context, const State& state,
                                    const Source& source, const OfficialReleases& official) {
  // An official channel without an origin has nothing to prepare from, so the user is pointed to
  // Preview instead. A Preview source passes whether or not there is an origin.
  if (std::holds_alternative<Official>(source.channel) && official.origin.empty()) {
    return refuse(
        "Официальных выпусков для этой сборки Corvel нет. Выполните ./server в папке с её исходным "
        "кодом, затем в «Управлении» нажмите «Выбрать Preview».");
  }
  // The architecture is the one probed on the server, which may differ from that of this machine.
  return headless::prepare_release(state.probe.arch, source.channel, source.local, official,
                                   context.job.stop);
}

// Needs state.details to be set. The page has no action, so the path to a delivery ends here.
ManagePage nothing_new_page(const OperationContext& context, const State& state,
                            const ManagedRelease& release) {
  return ManagePage("Нет нового подходящего выпуска",
                    {context.destination(),
                     fmt::format("На сервере: {} · проверено: {}",
                                 sanitize_display_text(state.details->version), release.version),
                     "Учитываются установленная версия, очередь и отказы сервера. Ничего не "
                     "доставлено."});
}

/// Whether the server has the release now, or will install it by itself.
enum class Arrival { Unconfirmed, Queued, Installed };
// Judges by what the server reports after the delivery, not by the delivery having returned. For
// an update from 1.4 to 1.5, a server still at 1.4 with 1.5 and the planned digest in its queue
// gives Queued; one at 1.5 whose generation is the planned digest gives Installed.
Arrival arrival_of(const Delivery& plan, const State& before, const State& after) {
  const auto& managed = after.details->managed;
  // Without a verified managed section, or with another architecture or channel than planned, the
  // versions below would prove nothing about this plan.
  if (!managed || !managed->verified || after.probe.arch != before.probe.arch ||
      managed->channel != release_source_label(plan.source.channel)) {
    return Arrival::Unconfirmed;
  }
  const bool is_installed =
      managed->generation == plan.digest && after.details->version == plan.version;
  // A first installation must also be running and have autostart enabled. For an update the
  // matching version and digest are enough.
  if (is_installed && (!plan.initial || (after.probe.running && managed->autostart == "enabled")))
    return Arrival::Installed;
  const bool is_queued = managed->queued == plan.version && managed->queued_digest == plan.digest;
  // A queue entry doesn't count for a first installation: with plan.initial set, the same report
  // gives Unconfirmed.
  return is_queued && !plan.initial ? Arrival::Queued : Arrival::Unconfirmed;
}

/// Later releases for this server come from the same place.
Result<> remember_source(const OperationContext& context, const Source& source) {
  // With the same source there is nothing to write, so the lock isn't taken.
  if (context.entry.source == source) return {};
  headless::profile::Entry changed = context.entry;
  changed.source = source;
  // The server has acted already, so others who write are waited for.
  auto lock = lock_server_list(context.job.config_dir, patience_for_keys);
  // A failure at this point doesn't undo the delivery, so the user is told that the change is
  // unconfirmed, not that it failed.
  if (!lock || !replace_management_entry(*lock, context.entry, std::move(changed)))
    return refuse(unconfirmed_change);
  return {};
}

}  // namespace

Result<ManagePage> preview_folder_page(const OperationContext& context) {
  ManagePage page("Локальная Preview",
                  {context.destination(),
                   "Введите путь к папке с local-key.pub и подписанным выпуском Linux."});
  page.prompt = "Папка Preview";
  // Where ./server puts them.
  const std::string own = platform::home_folder() + "/.local/share/corvel-server";
  // The path is filled in where a latest release is found there. Otherwise the prompt stands
  // without a suggestion.
  if (platform::real_path(own + "/latest"))
    page.extras.fields = {{.label = *page.prompt, .value = own, .is_fixed_width = true}};
  TRY(context.push_action(page, "Проверить ключ", headless::admin::CheckPreviewKey()));
  return page;
}

Result<ManagePage> preview_key_page(const OperationContext& context, std::string_view folder,
                                    const OfficialReleases& official) {
  // The path is kept in the source and used again by later steps, where a relative one would
  // depend on the working directory. Empty input and a path that begins with a tilde are refused
  // here too.
  if (!folder.starts_with('/')) return refuse("Укажите абсолютный путь к Preview");
  const std::string path(folder);
  headless::PreviewKey key = TRY(headless::read_preview_key(path, official));
  ManagePage page(
      "Сверьте ключ Preview",
      {context.destination(), sanitize_display_text(path), "SHA-256 local-key.pub: " + key.digest,
       "Подтвердите отпечаток отдельно у автора этой сборки. Доверие к ключу разрешает запуск "
       "подписанного кода от имени владельца службы.",
       "В Настройках доставка — только после подтверждения. Прежняя команда «Управление» может "
       "автоматически доставлять подписанные версии."});
  // The key's text travels with the folder, so the plan goes on with the key whose digest was
  // shown here.
  TRY(context.push_action(
      page, "Доверять и проверить архив",
      headless::admin::PlanRelease{Source{Preview{std::move(key.text)}, path}}));
  return page;
}

Result<ManagePage> release_plan_page(const OperationContext& context, const Source& source,
                                     const OfficialReleases& official) {
  const State state = TRY(context.inspect());
  // Stands before the release is prepared, so that a server in an unfit state is refused without
  // that work. The guard it returns goes into the plan.
  std::string guard = TRY(check_for_change(state, context.entry, source));
  const ManagedRelease release = TRY(find_release(context, state, source, official));
  const bool is_installed = state.probe.installed;
  TRY(check_manageable(source, release.version, context.entry, is_installed));
  if (!is_newer_than_all(release.version, *state.details))
    return nothing_new_page(context, state, release);

  const headless::profile::Address& route = context.entry.route;
  const auto* preview = std::get_if<Preview>(&source.channel);
  // Computed once for both the page and the Delivery, so the digest the user reads is the one
  // compared again before sending.
  const std::string digest = headless::archive_sha256(release);
  ManagePage page(
      is_installed ? "Доставить обновление?" : "Установить Headless?",
      {context.destination(),
       fmt::format("UID {} · SSH {}", state.probe.uid, route.key.fingerprint),
       fmt::format("{} · Linux {} · {}", preview ? "Preview" : "Официальный выпуск",
                   state.probe.arch, release.version),
       "SHA-256 " + digest, "~/.local/share/ondrel-managed/" + route.instance,
       fmt::format("systemd --user · ondrel-headless-{}.service", route.instance),
       "Gateway и mux устанавливаются вместе. Обновления применяются после 600 с без ввода. "
       "Закрытие Corvel их не отменяет."});
  if (source.local) {
    page.lines.push_back(sanitize_display_text(*source.local));
    page.lines.push_back("Ключ SHA-256 " + release_source_label(source.channel));
  }
  if (is_installed) {
    page.lines.push_back("Сейчас " + sanitize_display_text(state.details->version));
  } else {
    page.lines.push_back(fmt::format("Автозапуск · адрес 127.0.0.1:{} на сервере", route.port));
    page.lines.push_back(
        "Первичная установка создаст отдельный unit, конфигурацию и ключи. При ошибке может "
        "остаться неполная установка.");
  }
  // The last field becomes plan.initial. It later chooses between Install and Stage, and how
  // strictly the arrival is judged.
  TRY(context.push_action(
      page, is_installed ? "Доставить" : "Установить и запустить",
      Delivery{source, release.version, digest, std::move(guard), !is_installed}));
  return page;
}

Result<ManagePage> deliver_release(const OperationContext& context, const Delivery& plan,
                                   const OfficialReleases& official) {
  const headless::profile::Entry& entry = context.entry;
  State before = TRY(context.inspect());
  // The first check spares preparing a release for a plan that no longer fits. The same check is
  // made again after it, on a new state.
  TRY(check_plan(plan, entry, before));
  const ManagedRelease release = TRY(find_release(context, before, plan.source, official));
  // The source may offer something else by now. If 1.4 was confirmed and 1.5 is found, or 1.4 with
  // another digest, nothing is sent and a new plan is needed.
  if (release.version != plan.version || headless::archive_sha256(release) != plan.digest)
    return refuse("Комплект изменился. Подтвердите новый план.");
  before = TRY(context.inspect());  // fetching it may have taken long
  TRY(check_plan(plan, entry, before));
  // The last check before the server is changed. A profile that can't be read compares unequal
  // too, so it is refused like a changed one.
  auto saved = find_management_profile(context.job.config_dir, entry.route.id);
  if (saved != entry) return refuse("Профиль SSH изменён или недоступен. Откройте список заново.");

  TRY(deliver_verified_pair(context.job.run, provision_target(entry.route),
                            plan.initial ? DeliveryKind::Install : DeliveryKind::Stage, release,
                            official, context.job.stop));
  auto after = context.inspect();
  // The delivery has gone out by now, so a failed inspection leaves its result unknown. The
  // inspection's own error would read as if nothing had happened.
  if (!after) return refuse(unconfirmed_change);
  TRY(inspection_guard(*after));
  const Arrival arrival = arrival_of(plan, before, *after);
  if (arrival == Arrival::Unconfirmed) return refuse(unconfirmed_change);
  // Follows the arrival check, so a delivery without confirmation leaves the profile's source as
  // it was.
  TRY(remember_source(context, plan.source));
  // A first installation gets here only as Installed, since arrival_of() doesn't give Queued for
  // it. Its title therefore needs no look at the arrival.
  const char* title = plan.initial                    ? "Headless запущен"
                      : arrival == Arrival::Installed ? "Поколение обновлено"
                                                      : "Обновление доставлено в очередь";
  return ManagePage(
      title,
      {context.destination(), fmt::format("Версия {} · Linux {}", plan.version, after->probe.arch),
       sanitize_display_text(after->probe.summary),
       "Применение обновлений — после 10 минут без ввода. Доставка не подтверждает "
       "смену живого mux."});
}

}  // namespace corvel
