/*
 * Controls the service in two steps that are tied together by a guard, a value computed from an
 * inspected state. review_verb inspects the server, shows what the verb would do and puts the
 * guard into the action button. When that is pressed, apply_verb carries the guard back, so that a
 * change goes ahead only from the state the user saw. Afterwards the new state has to show the
 * effect, or the page gives way to an error. Linger takes a path of its own, because it is
 * switched on by another operation.
 */
#include "corvel/server_jobs/service_pages.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/result.h"
#include "corvel/provision/outcome_texts.h"
#include "corvel/provision/prepare_account.h"
#include "corvel/provision/service_operations.h"
#include "corvel/server_pages/display_text.h"
#include "corvel/servers/ssh_route.h"

namespace corvel {

using base::refuse;
using base::Result;
using headless::admin::ApplyVerb;
using headless::service::Managed;
using headless::service::State;

namespace {

// The label serves as the button and, with a question mark, as the title of the review page; the
// effect is that page's last line before the live details.
struct Verb {
  ServiceVerb verb;
  std::string_view label;
  std::string_view effect;
};
constexpr std::string_view effect_of_stop =
    "Соединения со шлюзом закроются. Панели останутся на сервере. Автозапуск не изменится.";
// Needs a row for every verb that is_allowed can accept, because the lookups dereference what they
// find without comparing it to the end.
constexpr Verb verbs[] = {
    {ServiceVerb::Start, "Запустить службу",
     "Будут запущены gateway и локальный mux. Настройка автозапуска не изменится. Начнётся "
     "обработка очереди обновлений."},
    {ServiceVerb::Stop, "Остановить службу", effect_of_stop},
    {ServiceVerb::Restart, "Перезапустить службу", effect_of_stop},
    {ServiceVerb::Enable, "Включить автозапуск",
     "Служба начнёт запускаться вместе с пользовательским systemd. Текущая работа службы и linger "
     "не изменятся. Для отмены отключите автозапуск."},
    {ServiceVerb::Disable, "Отключить автозапуск",
     "Служба перестанет запускаться вместе с пользовательским systemd. Это не остановка службы и "
     "не отключение linger. Для отмены включите автозапуск."},
    {ServiceVerb::Linger, "Включить linger",
     "Все пользовательские службы этой учётной записи смогут работать после выхода и запускаться "
     "при загрузке сервера. Без sudo. Установка Headless потребует отдельного подтверждения."},
};

// False also when the server gave no details or the service isn't managed. Then neither "enabled"
// nor "disabled" matches, and both autostart verbs are withheld.
bool has_autostart(const State& state, std::string_view word) {
  return state.details && state.details->managed && state.details->managed->autostart == word;
}

/// Whether it makes sense now.
bool is_allowed(ServiceVerb verb, const State& state) {
  const headless::service::Probe& probe = state.probe;
  switch (verb) {
    case ServiceVerb::Start: return probe.managed && !probe.running;
    case ServiceVerb::Stop:
    case ServiceVerb::Restart: return probe.managed && probe.running;
    case ServiceVerb::Enable: return has_autostart(state, "disabled");
    case ServiceVerb::Disable: return has_autostart(state, "enabled");
    // A service that is installed but not managed rules linger out, while a server with nothing
    // installed may have it, as a step before installation.
    case ServiceVerb::Linger: return !probe.linger && (!probe.installed || probe.managed);
  }
  // Reached only by a value outside the enumeration; refusing it also keeps it away from the table
  // lookups.
  return false;
}

// Whether the state after a verb is the one it aims at. `state.details` must be set. Stop looks at
// the probe alone, and the autostart verbs at the unit's setting.
bool shows_effect(ServiceVerb verb, const State& state) {
  const auto& live = state.details->live;
  switch (verb) {
    case ServiceVerb::Stop: return !state.probe.running;
    case ServiceVerb::Enable: return has_autostart(state, "enabled");
    case ServiceVerb::Disable: return has_autostart(state, "disabled");
    // Start and Restart count only once the mux is ready and has told its version; a running
    // process is not enough. Linger doesn't come here, since apply_linger checks it with a probe.
    default: return live && live->mux_ready && !live->mux_version.empty();
  }
}

// Compares the guard itself, since run_persistence_op isn't given one. Both the inspection and the
// check must come before the change.
Result<ManagePage> apply_linger(const OperationContext& context, const std::string& guard) {
  const State before = TRY(context.inspect());
  if (TRY(inspection_guard(before)) != guard || !is_allowed(ServiceVerb::Linger, before))
    return refuse(changed_state);
  const ProvisionTarget target = provision_target(context.entry.route);
  TRY(run_persistence_op(context.job.run, target, context.entry.route.uid, context.job.stop));
  // Not wrapped in TRY: linger may already be on by now, so a failed probe is reported as an
  // unconfirmed change and not as a plain connection error.
  auto after = run_probe_op(context.job.run, target, context.job.stop);
  if (!after || !after->linger) return refuse(unconfirmed_change);
  return ManagePage(
      "Работа после выхода разрешена",
      {context.destination(), fmt::format("UID {} · linger: да", context.entry.route.uid)});
}

}  // namespace

// Uses the same rule as review_verb, so a button is offered only for a verb that the review would
// accept in that same state.
std::optional<std::string_view> offered_label(ServiceVerb verb, const State& state) {
  if (!is_allowed(verb, state)) return std::nullopt;
  return std::ranges::find(verbs, verb, &Verb::verb)->label;
}

Result<> OperationContext::push_action(ManagePage& to, std::string label,
                                       headless::admin::Task task) const {
  // The page where the first task was chosen travels along in each operation, so later steps still
  // know it.
  return to.push_task_action(std::move(label), entry,
                             headless::admin::Operation{page, std::move(task)});
}

Result<State> OperationContext::inspect() const {
  return run_service_op(job.run, entry, {}, job.stop);
}

std::string OperationContext::destination() const {
  return format_ssh_destination(entry.route);
}

Result<ManagePage> review_verb(const OperationContext& context, ServiceVerb verb) {
  const State state = TRY(context.inspect());
  // Taken from the very state that the page describes. A second inspection could give a guard for
  // something the user hasn't seen.
  const std::string guard = TRY(inspection_guard(state));
  // The button may come from an older page. If the service was stopped meanwhile, for example,
  // Restart is no longer allowed and ends here.
  if (!is_allowed(verb, state)) return refuse(changed_state);
  const Verb& known = *std::ranges::find(verbs, verb, &Verb::verb);
  const headless::profile::Address& route = context.entry.route;
  ManagePage page(std::string(known.label) + "?",
                  {context.destination(),
                   fmt::format("Владелец: {} · UID {} · SSH {}", route.target.login, route.uid,
                               route.key.fingerprint),
                   fmt::format("ondrel-headless-{}.service · {}", route.instance,
                               sanitize_display_text(state.probe.summary)),
                   std::string(known.effect)});
  if (const auto& live = state.details->live) {
    page.lines.push_back(
        fmt::format("Подключений: {} · TLS SHA-256 {}", live->clients, live->fingerprint));
  }
  // These verbs lead to the installed release being run, now or at a later start. Stop and Disable
  // don't, so they remain possible for a release that isn't verified.
  const bool runs_release =
      verb == ServiceVerb::Start || verb == ServiceVerb::Restart || verb == ServiceVerb::Enable;
  const std::optional<Managed>& managed = state.details->managed;
  // Refuses before the action is added, so no page with a working button exists for an unverified
  // release.
  if (runs_release && managed && !managed->verified) {
    return refuse("Не подтверждён source.sha256. Сверьте источник и ключ на сервере до запуска.");
  }
  TRY(context.push_action(page, std::string(known.label), ApplyVerb{verb, guard}));
  return page;
}

// The guard goes to the server operation with the verb, and the state that comes back is judged
// here.
Result<ManagePage> apply_verb(const OperationContext& context, const ApplyVerb& change) {
  if (change.verb == ServiceVerb::Linger) return apply_linger(context, change.guard);
  const State after = TRY(run_service_op(context.job.run, context.entry,
                                         {change.verb, change.guard}, context.job.stop));
  // An unchanged guard means that nothing has happened. Restart needs this test: the mux is ready
  // before and after it, so shows_effect alone would be content with a restart that never took
  // place.
  if (TRY(inspection_guard(after)) == change.guard || !after.details->managed ||
      !shows_effect(change.verb, after)) {
    return refuse(unconfirmed_change);
  }
  return ManagePage("Состояние службы проверено",
                    {context.destination(), sanitize_display_text(after.probe.summary)});
}

}  // namespace corvel
