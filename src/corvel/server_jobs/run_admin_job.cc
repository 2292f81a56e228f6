/*
 * Carries out the job behind a page's button by visiting it with JobRunner, which has an overload
 * for each kind. Changes to devices take two steps: ConfirmAction makes a page with the question,
 * and that page's button holds an ApplyAction, which sends the operation to the server. Pairing
 * sends nothing from here: it returns a route together with the data for a new pairing. The
 * profile passed in serves as the state to start from throughout.
 */
#include "corvel/server_jobs/run_admin_job.h"

#include <fmt/format.h>

#include "corvel/owner/fetch_owner_state.h"
#include "corvel/provision/gateway_endpoint.h"
#include "corvel/server_jobs/pairing_page.h"
#include "corvel/server_pages/display_text.h"
#include "corvel/server_pages/pairing_section.h"
#include "corvel/servers/profile_changes.h"
#include "corvel/servers/ssh_route.h"

namespace corvel {

namespace admin = headless::admin;
namespace owner = headless::owner;
using base::Result;
using profile::Entry;

namespace {

/// What the owner is asked to agree to, and whom it is about.
struct Question {
  std::string title;
  std::string name;
  // Kept as the operation holds it, since it is compared with the id of the profile's pair. It is
  // sanitized when it is put on the page.
  std::string id;
};

// An overload for each kind. None where there is nothing to ask.

std::optional<Question> question(const owner::Decide& decide) {
  // The refusal is looked at first, so with allow unset the title is the refusal even if read is
  // set.
  const char* title = !decide.allow ? "Отклонить заявку"
                      : decide.read ? "Разрешить терминал и чтение"
                                    : "Разрешить терминал без файлов";
  return Question{title, decide.ask.name, decide.ask.id};
}
std::optional<Question> question(const owner::SetFiles& files) {
  return Question{files.read ? "Разрешить чтение файлов" : "Закрыть доступ к файлам",
                  files.device.name, files.device.id};
}
std::optional<Question> question(const owner::Revoke& revoke) {
  return Question{"Отозвать доступ", revoke.device.name, revoke.device.id};
}
std::optional<Question> question(const owner::Invite&) {
  return {};
}
std::optional<Question> question(const owner::PairClient&) {
  return {};
}
// ConfirmAction turns ReadSnapshot into the pairing page before it looks for a question. The
// overload is still needed, because std::visit must compile for each alternative.
std::optional<Question> question(const owner::ReadSnapshot&) {
  return {};
}

// Holds references and a view, so it must not outlive the call of run_admin_job() that creates it.
struct JobRunner {
  const JobContext& job;
  const ServerWork& work;
  const Entry& profile;
  std::string_view input;

  using Outcome = Result<AdminOutcome>;

  Outcome operator()(const admin::Operation& operation) const {
    return TRY(work.run_operations_task(job, profile, operation, input));
  }
  /// Needs no server.
  Outcome operator()(const admin::Forget&) const { return ssh_profile_changed(); }

  Outcome operator()(const admin::ConfirmAction& confirm) const {
    if (std::holds_alternative<owner::ReadSnapshot>(confirm.op))
      return TRY(pairing_page(job, profile));
    const std::optional<Question> asked =
        std::visit([](const auto& op) { return question(op); }, confirm.op);
    // Operations without a question can't be confirmed, so such a task is answered like one from
    // an outdated page.
    if (!asked) return ssh_profile_changed();
    ManagePage page(asked->title, {format_ssh_destination(profile.route),
                                   fmt::format("{} · {}", short_name(asked->name),
                                               sanitize_display_text(asked->id))});
    if (is_this_client(asked->id)) {
      page.lines.push_back(
          "Это ваша Corvel. Активное соединение будет закрыто; после отзыва потребуется новое "
          "сопряжение.");
    }
    // Boot and operation go on unchanged, so what is applied is what the question was about.
    TRY(page.push_task_action("Подтвердить", profile,
                              admin::ApplyAction{confirm.boot, confirm.op}));
    return page;
  }

  Outcome operator()(const admin::ApplyAction& apply) const {
    const auto state =
        TRY(fetch_owner_state(job.run, profile.route, apply.boot, apply.op, job.stop));
    ManagePage page("Сервер подтвердил действие", {format_ssh_destination(profile.route)});
    Entry now = profile;
    auto* revoke = std::get_if<owner::Revoke>(&apply.op);
    // The saved pairing is dropped after the server has answered. The other way round, a failed
    // request would leave this client without its pairing while the server still accepts it.
    if (revoke && is_this_client(revoke->device.id)) {
      page.lines.push_back("Доступ этой Corvel отозван. Автоматического допуска не будет.");
      now = TRY(drop_pairing(job.config_dir, profile));
    }
    // Uses the profile as it is after a revocation. A pair whose endpoint doesn't match this
    // snapshot isn't counted as belonging to this server.
    const bool is_its_pair = now.pair && endpoint_matches_host(*now.pair, state.snapshot);
    TRY(add_pairing_section(page, now, state.snapshot, is_its_pair));
    page.push_refresh_action(now.route.id);
    return page;
  }

  Outcome operator()(const admin::PairClient& pair) const {
    // The gateway comes back out of a task, so it is checked again, now against the port of the
    // profile this job runs with.
    TRY(validate_route_endpoint(pair.pair, profile.route.port));
    if (pair.boot.empty()) return ssh_profile_changed();
    return PairedRoute{headless::FarSsh{profile.route.id},
                       NewPairing{profile, pair.pair, pair.boot, pair.read}};
  }

 private:
  // A profile without a pair matches no id, so then no device is taken for this client.
  bool is_this_client(std::string_view id) const { return profile.pair && profile.pair->id == id; }
};

}  // namespace

Result<AdminOutcome> run_admin_job(const JobContext& job, const ServerWork& work,
                                   const Entry& profile, const admin::Job& what,
                                   std::string_view input) {
  return std::visit(JobRunner{job, work, profile, input}, what);
}

}  // namespace corvel
