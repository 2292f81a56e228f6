/*
 * Makes a page about the headless service behind a saved SSH profile. ServicePage reads the
 * server's State first, then appends lines and actions to one ManagePage, so the order of its
 * calls is the layout. Management reads with a plain probe and leaves State::details empty, while
 * Operations asks for an inspection, and many branches go by details as well as by the page. A
 * failed read becomes a page of its own unless the job was stopped. Making the Management page of
 * a managed Preview service can also send a release to the server.
 */
#include "corvel/server_jobs/management_pages.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/result.h"
#include "base/sha256.h"
#include "corvel/owner/fetch_owner_state.h"
#include "corvel/provision/gateway_endpoint.h"
#include "corvel/server_jobs/service_pages.h"
#include "corvel/server_pages/display_text.h"
#include "corvel/server_pages/pairing_section.h"
#include "corvel/server_pages/ssh_profile_lines.h"
#include "corvel/servers/ssh_route.h"
#include "headless/release/version.h"

namespace corvel {

using base::refuse;
using base::Result;
using headless::admin::AdminPage;
using headless::admin::ServiceVerb;
using headless::service::Managed;
using headless::service::State;
using profile::Entry;

namespace {

std::string shown(std::string_view text) {
  return sanitize_display_text(text);
}

/// "https://releases.example.org" without what stands before the host.
std::string_view host_of(std::string_view origin) {
  const size_t start = origin.find("://");
  return start == origin.npos ? origin : origin.substr(start + 3);
}

/// As a server names the channel that its releases come from.
std::string channel_name(const profile::Channel& channel) {
  // A Preview goes by the hex SHA-256 of its key, so takes_releases can compare the name with
  // Managed::channel as text. Whatever isn't a Preview counts as Official.
  auto* preview = std::get_if<profile::Preview>(&channel);
  return preview ? base::sha256_hex(preview->key) : "Official";
}

// True if version beats every one of the others. An empty one stands for no version and never
// holds it back: 0.7.0 passes {"0.6.0", "", ""}, but not {"0.6.0", "", "0.7.1"}.
bool is_newer(std::string_view version, std::initializer_list<std::string_view> others) {
  return std::ranges::all_of(others, [&](std::string_view other) {
    return other.empty() || headless::compare_headless_versions(version, other);
  });
}

/// One of the pages while it is made, from its top to its end.
class ServicePage {
 public:
  // Keeps references to its arguments, and route_ refers into the profile, so they must outlive
  // the object. The title depends on which_; that works because members are initialized in the
  // order of their declaration, with which_ ahead of page_.
  ServicePage(const JobContext& job, const ServerWork& work, const Entry& profile, AdminPage which)
      : job_(job),
        work_(work),
        profile_(profile),
        route_(profile.route),
        which_(which),
        page_(is_operations() ? "Сеть, служба и обновления Headless" : "Управление Headless") {}

  // Can be called once, since it moves the page out. Two things end in an error instead of a page:
  // a read that failed after a stop was requested, and whatever add_state refuses or passes on.
  Result<ManagePage> make() {
    auto state = read_server();
    if (state) {
      state_ = *std::move(state);
      TRY(add_state());
    } else if (job_.stop.stop_requested()) {
      return std::unexpected(std::move(state.error()));
    } else {
      add_failure(std::move(state.error().text));
    }
    page_.push_refresh_action(route_.id, is_operations());
    return std::move(page_);
  }

 private:
  bool is_operations() const { return which_ == AdminPage::Operations; }
  const headless::service::Probe& server() const { return state_.probe; }
  /// Of a service that a client has installed, where it was looked at in detail.
  const Managed* managed() const {
    // Null on Management, where read_server leaves details empty, even if the probe says managed.
    // So null alone doesn't mean that no client installed the service; server().managed tells
    // that.
    return state_.details && state_.details->managed ? &*state_.details->managed : nullptr;
  }

  void line(std::string text) { page_.lines.push_back(std::move(text)); }
  Result<> action(std::string label, headless::admin::Task task) {
    return page_.push_task_action(std::move(label), profile_,
                                  headless::admin::Operation{which_, std::move(task)});
  }
  Result<> review(std::string label, ServiceVerb verb) {
    return action(std::move(label), headless::admin::ReviewVerb{verb});
  }
  /// Those of them that make sense now.
  Result<> offer(std::initializer_list<ServiceVerb> verbs) {
    // offered_label gives no label for a verb that doesn't fit the state, and that verb is left
    // out. The order of the list is the order of the buttons.
    for (ServiceVerb verb : verbs) {
      if (auto label = offered_label(verb, state_)) TRY(review(std::string(*label), verb));
    }
    return {};
  }
  Result<> plan(std::string label, profile::Source source) {
    return action(std::move(label), headless::admin::PlanRelease{std::move(source)});
  }

  Result<State> read_server() const {
    if (is_operations()) return work_.inspect_service(job_, profile_);
    return State{TRY(run_probe_op(job_.run, provision_target(route_), job_.stop)), {}};
  }

  void add_failure(std::string error) {
    line(format_ssh_destination(route_));
    line(std::move(error));
    if (!is_operations()) return ssh_profile_choice_label(page_, profile_);
    line(
        "Проверьте вход владельца, UID, instance и порт. Для systemd сверяйте исходный unit, его "
        "окружение и drop-in на сервере; Corvel не перезапишет чужой запуск и не подберёт другой "
        "сокет.");
  }

  Result<> add_state() {
    // Checked before a line is added: make() hands the refusal on as its error, so for UID 0 this
    // text stands in place of the page.
    if (server().uid == 0) return refuse("Нужна отдельная учётная запись владельца службы");
    add_account();
    if (state_.details) {
      add_details();
    } else if (server().running) {
      TRY(add_clients());
    }
    if (is_operations()) {
      line(
          "Обновления: silent — установка после 600 с без ввода; ask — только проверка и загрузка; "
          "off — выключены. ONDREL_UPDATE_MODE важнее --update-mode.");
    } else {
      ssh_profile_choice_label(page_, profile_);
    }
    // A server with nothing installed takes this way as well, since it can get its first release
    // here. A service that is installed but not managed gets neither verbs nor releases.
    if (server().managed || !server().installed) {
      TRY(add_service());
      return add_releases();
    }
    line(
        "Внешняя установка: службой и выпуском управляет её установщик. Corvel не заменяет "
        "программы и unit.");
    return {};
  }

  void add_account() {
    line(format_ssh_destination(route_));
    line("SSH · " + route_.key.fingerprint);
    line(fmt::format("Linux {} · UID {} · linger: {}", shown(server().arch), server().uid,
                     server().linger ? "да" : "нет"));
    line(shown(server().summary));
    if (server().managed) line(server().running ? "Служба запущена" : "Служба остановлена");
  }

  Result<> add_clients() {
    auto state =
        fetch_owner_state(job_.run, route_, "", headless::owner::ReadSnapshot(), job_.stop);
    // A snapshot that can't be had costs the page only this section. The message becomes a line
    // and success is returned, so add_state goes on to the verbs and releases.
    if (!state) {
      line("Состояние не подтверждено: " + state.error().text);
      return {};
    }
    const headless::owner::AdminSnapshot& now = state->snapshot;
    // Without a saved pair this is false: the question is whether this client is paired with the
    // gateway. add_gateway takes a missing pair for a match, because there only a contradiction
    // counts.
    const bool is_its_pair = profile_.pair && endpoint_matches_host(*profile_.pair, now);
    return add_pairing_section(page_, profile_, now, is_its_pair);
  }

  // ---- The service in detail ----

  void add_details() {
    line(fmt::format("SSH владельца: {} · порт {}. Порт WSS в профиле: {}", route_.target.login,
                     route_.target.port, route_.port));
    line(fmt::format("IPC владельца: /run/user/{}/ondrel-gateway/{}/control.sock", route_.uid,
                     route_.instance));
    line("Другой --control-socket не ищем. Для доступа нужен штатный сокет этого UID и instance.");
    add_gateway();
    add_unit();
    line(
        "Адрес приглашения для устройства не меняет bind и не открывает сеть. Внешний адрес и "
        "доступность проверяйте отдельно.");
  }

  void add_gateway() {
    const std::optional<headless::owner::AdminSnapshot>& live = state_.details->live;
    if (!live) {
      if (server().installed) {
        line(
            "Нет живого подтверждения через штатный IPC. Адрес, TLS, клиенты и состояние mux "
            "неизвестны.");
      }
      return;
    }
    add_server_status_lines(page_, *live);
    const bool is_its_pair = !profile_.pair || endpoint_matches_host(*profile_.pair, *live);
    // live->port is compared with the WSS port of the profile, not with the SSH port in
    // route_.target. With 7000 in both and no saved pair there is no warning.
    if (live->port != route_.port || !is_its_pair) {
      line(
          "Адрес, порт или TLS не совпадает с профилем. Сверьте их на сервере до повторного "
          "сопряжения.");
    }
  }

  void add_unit() {
    if (server().installed && !server().managed) {
      return line(
          "Внешний запуск: --bind, --port, --config-dir, --auto-start-mux и --update-mode задаёт "
          "владелец в исходной службе при перезапуске. Проверяйте фактическое окружение службы.");
    }
    // What gets here is either managed or not installed at all; in the second case the same lines
    // describe the plan.
    line(fmt::format("{}: systemd --user · ondrel-headless-{}.service",
                     server().managed ? "Проверенный unit" : "План установки", route_.instance));
    line(fmt::format("WSS через SSH · --bind 127.0.0.1 --port {} · --auto-start-mux включён",
                     route_.port));
    line(
        "ONDREL_UPDATE_MODE=silent · --update-mode silent · Restart=on-failure · "
        "KillMode=process");
    line(fmt::format("--config-dir ~/.local/share/ondrel-managed/{}/config", route_.instance));
    line(
        "Loopback, порт, каталог TLS, запуск mux и silent закреплены в unit. Другие параметры — "
        "отдельный instance или установка у владельца, не правка unit и не открытие порта ради "
        "QR.");
  }

  // ---- What can be done with the service ----

  Result<> add_service() {
    TRY(offer({ServiceVerb::Restart, ServiceVerb::Stop, ServiceVerb::Start}));
    if (managed()) TRY(add_managed(*managed()));
    return {};
  }

  Result<> add_managed(const Managed& service) {
    // systemd knows more states than these two, such as static. Neither flag is set then: the
    // value is shown as it came, and no button to enable or disable is offered below.
    const bool is_enabled = service.autostart == "enabled";
    const bool is_disabled = service.autostart == "disabled";
    line(fmt::format(
        "Автозапуск systemd: {} (UnitFileState={}). Не равен запуску mux и не меняет текущие "
        "соединения.",
        is_enabled    ? "включён"
        : is_disabled ? "выключен"
                      : "внешнее состояние",
        shown(service.autostart)));
    line("Текущее поколение SHA-256: " + shown(service.generation));
    line(service.verified ? "Закреплённый источник: source.sha256 подтверждён"
                          : "Источник не подтверждён: сверьте source.sha256 на сервере");
    add_source(service);
    line(fmt::format("Очередь inbox (по метаданным): {} · update-state: {}",
                     service.queued.empty() ? "пусто" : shown(service.queued),
                     shown(service.phase)));
    line(service.recovery
             ? "Восстановление при старте: проверенный ExecStartPre. Автоматический откат "
               "выполняет сервер."
             : "Старый unit без автоматического восстановления при старте. Corvel не переписывает "
               "его.");
    line(
        "Канал, ключ и silent закреплены при установке. Смена источника — отдельная проверенная "
        "установка. При сбое проверьте update.log и журнал службы, не удаляйте .lock и не "
        "переключайте current вручную.");
    if (!service.blocked.empty()) line(refusal_text(service));
    if (is_enabled || is_disabled) return offer({ServiceVerb::Disable, ServiceVerb::Enable});
    line(
        "Необычное состояние автозапуска. Владелец должен проверить systemctl --user и ссылки "
        "unit.");
    return {};
  }

  void add_source(const Managed& service) {
    if (service.channel != "Official") {
      return line("source.json: Preview · только подписанная очередь · ключ SHA-256 " +
                  shown(service.channel));
    }
    const std::string origin = headless::official_releases().origin;
    // The second placeholder holds the space after the host. With an empty origin both are empty,
    // and the words around them keep a single space.
    line(fmt::format("source.json: Official · проверка {}{}на сервере и доставка через Corvel",
                     host_of(origin), origin.empty() ? "" : " "));
  }

  // ---- Releases ----

  Result<> add_releases() {
    // Without linger the user's services end with the last login, so setting it up is the only
    // thing offered here and no release can be planned yet.
    if (!server().linger) {
      line("Для установки и обновлений нужна работа службы после выхода из SSH (linger).");
      return review("Настроить работу после выхода", ServiceVerb::Linger);
    }
    if (is_operations()) {
      line(
          "Linger действует на всю учётную запись. Отключить может её владелец через loginctl "
          "после проверки остальных служб.");
      line(
          "Здесь проверка выпуска не доставляет его. Для установки или доставки потребуется "
          "отдельное подтверждение.");
    }
    // Asked only where details are known. The return leaves out the choice of a source and the
    // plan, so a halted or unverified service gets no release action.
    if (managed() && !takes_releases(*managed())) {
      line(
          "Доставка недоступна. Проверьте source.json, source.sha256, профиль канала и "
          "update-state на сервере. Corvel не меняет закреплённый ключ и не снимает блокировки.");
      return {};
    }
    if (!profile_.source) return add_source_choice();
    if (auto* preview = std::get_if<profile::Preview>(&profile_.source->channel)) {
      add_preview(*preview);
    } else {
      line("Официальный канал · автообновление на сервере после 10 минут без ввода");
    }
    return plan("Проверить обновления", *profile_.source);
  }

  bool takes_releases(const Managed& service) const {
    const bool is_its_source =
        !profile_.source || channel_name(profile_.source->channel) == service.channel;
    return service.verified && service.phase != "halted" && is_its_source;
  }

  Result<> add_source_choice() {
    // An installed channel isn't swapped here: Official gets only the check of official releases,
    // another channel only the choice of a Preview. If managed() is null, as with nothing
    // installed, both are offered.
    const bool is_official = managed() && managed()->channel == "Official";
    if (!managed() || is_official) {
      TRY(plan(server().installed ? "Проверить официальный выпуск" : "Установить выпуск",
               {profile::Official(), {}}));
    }
    if (!is_official) TRY(action("Выбрать Preview", headless::admin::ChoosePreview()));
    return {};
  }

  void add_preview(const profile::Preview& preview) {
    if (is_operations())
      return line("Подписанная Preview · ключ SHA-256 " + base::sha256_hex(preview.key));
    line("Подписанная Preview · доставка при открытии управления");
    if (!server().managed) return;
    // Sends a new release while the page is being made. A failure turns into a warning, and
    // add_releases still adds its action.
    auto told = deliver_preview();
    const PageTone tone = told ? PageTone::Good : PageTone::Warning;
    // Must come before the status is set, as the status copies lines.back(). A status that
    // deliver_preview has set already is kept.
    line(told ? *std::move(told) : "Preview: " + told.error().text);
    // What many have opened the page for stands at its top.
    if (!page_.extras.status) page_.extras.status = {page_.lines.back().text, tone};
  }

  /// Gives what is to be said about it. A release that waits already, or was refused, isn't sent
  /// once more.
  Result<std::string> deliver_preview() {
    // Management was read by probe alone, so the versions have to be fetched now. installed and
    // service refer into this State, which must stay alive as long as they are used.
    const State now = TRY(work_.inspect_service(job_, profile_));
    if (!now.details || !now.details->managed) return invalid_headless_reply();
    const std::string& installed = now.details->version;
    const Managed& service = *now.details->managed;
    auto release = TRY(work_.prepare_release(server().arch, *profile_.source, job_.stop));
    const std::string& version = release.version;
    // With 0.6.0 installed and nothing queued or blocked, 0.7.0 is staged. It is not if 0.7.0
    // waits in the queue already, or if 0.7.1 was blocked, since a block covers the earlier
    // versions too.
    if (is_newer(version, {installed, service.queued, service.blocked})) {
      TRY(work_.stage_release(job_, profile_, release));
      return delivery_text(version);
    }
    // The queue is looked at first; an empty one can't hold a version back. If the version is
    // newer than the installed one as well, only the block can have stopped it.
    if (!is_newer(version, {service.queued})) {
      page_.extras.status = {delivery_text(service.queued), PageTone::Good};
    } else if (is_newer(version, {installed})) {
      page_.extras.status = {refusal_text(service), PageTone::Warning};
    }
    return "Новой Preview нет";
  }

  static std::string delivery_text(std::string_view version) {
    return fmt::format("Preview {} доставлена. Установка в простое.", shown(version));
  }
  static std::string refusal_text(const Managed& service) {
    return fmt::format("Сервер отклонил {} и более ранние версии.", shown(service.blocked));
  }

  const JobContext& job_;
  const ServerWork& work_;
  const Entry& profile_;
  const profile::Address& route_;
  const AdminPage which_;
  State state_;
  ManagePage page_;
};

}  // namespace

Result<ManagePage> service_page(const JobContext& job, const ServerWork& work, const Entry& profile,
                                AdminPage which) {
  return ServicePage(job, work, profile, which).make();
}

}  // namespace corvel
