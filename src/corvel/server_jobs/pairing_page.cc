/*
 * Builds the page on which the user agrees to pair this client with a server's gateway. The owner
 * state is fetched over the profile's route, and the gateway it names is turned into a pair record
 * with a new id. That one record fills both the lines on the page and the tasks behind the
 * buttons, so the fingerprint the user compares is the one that pairing goes on with. Pairing
 * itself starts later, when a button's task is run.
 */
#include "corvel/server_jobs/pairing_page.h"

#include <fmt/format.h>

#include "base/ascii.h"
#include "base/result.h"
#include "corvel/owner/fetch_owner_state.h"
#include "corvel/provision/gateway_endpoint.h"
#include "corvel/provision/provision_target.h"
#include "corvel/server_pages/display_text.h"
#include "corvel/servers/ssh_profiles.h"
#include "corvel/servers/ssh_route.h"
#include "platform/os/random.h"

namespace corvel {

using base::refuse;
using base::Result;

/// Under a new id, by which the gateway will know this client.
static Result<profile::Pair> gateway_of(const headless::owner::AdminSnapshot& server,
                                        uint16_t port) {
  profile::Pair gateway{TRY(platform::random_hex(16)), TRY(loopback_bind_addr(server)),
                        base::to_ascii_lower(server.fingerprint)};
  // Comes before the general endpoint check so that the text can name the port: with 7000 in the
  // profile and 7001 reported, the user reads 7001.
  if (server.port != port) {
    return refuse(fmt::format("Шлюз слушает другой порт: {}. Сверьте SSH-профиль.", server.port));
  }
  TRY(validate_route_endpoint(gateway, port));
  return gateway;
}

/// Where no gateway runs, the command that asks it fails without a word.
static base::Error explain(base::Error error, const JobContext& job,
                           const profile::Address& route) {
  constexpr int no_gateway = 1;
  if (error.number != no_gateway) return error;
  const auto server = run_probe_op(job.run, provision_target(route), job.stop);
  if (!server) return error;
  // A server that is installed but not managed, or managed and running, fits neither case and
  // keeps the first error's text. Where a text is replaced, the error's number stays.
  if (!server->installed) {
    error.text = "Headless на сервере ещё не установлен. В «Управлении» нажмите «Выбрать Preview».";
  } else if (server->managed && !server->running) {
    error.text = "Служба Headless остановлена. В «Управлении» нажмите «Запустить службу».";
  }
  return error;
}

Result<ManagePage> pairing_page(const JobContext& job, const profile::Entry& profile) {
  const profile::Address& route = profile.route;
  const auto state =
      fetch_owner_state(job.run, route, "", headless::owner::ReadSnapshot(), job.stop);
  // No TRY here, because the error has to pass through explain() before it leaves.
  if (!state) return std::unexpected(explain(state.error(), job, route));
  const headless::owner::AdminSnapshot& server = state->snapshot;
  const profile::Pair gateway = TRY(gateway_of(server, route.port));

  ManagePage page(
      "Подключить эту Corvel",
      {format_ssh_destination(route), "SSH · " + route.key.fingerprint,
       fmt::format("Headless {} · {}", sanitize_display_text(server.version),
                   gateway.endpoint.text()),
       "TLS SHA-256 · " + gateway.fingerprint,
       "Разрешить этому окну управление терминалом? Доступ к файлам включается отдельно."});
  if (profile.pair)
    page.lines.push_back("Будет создан новый ключ. Отзовите прежнее устройство отдельно.");
  // The first button asks for the terminal alone, the second for reading files too. Both carry the
  // boot value of this snapshot, without which the later step refuses to pair.
  for (bool read : {false, true}) {
    TRY(page.push_task_action(read ? "Подключить с чтением" : "Подключить", profile,
                              headless::admin::PairClient{server.boot, gateway, read}));
  }
  return page;
}

}  // namespace corvel
