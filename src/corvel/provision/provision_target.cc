#include "corvel/provision/provision_target.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/control_chars.h"
#include "base/json/record.h"
#include "base/result.h"
#include "corvel/provision/receipt.h"
#include "corvel/provision/server_programs.h"

namespace corvel {

using base::refuse;
using base::Result;
using std::chrono::seconds;

namespace {

seconds patience_for(std::string_view op) {
  if (op == "install" || op == "stage") return seconds(600);
  if (op == "start" || op == "restart") return seconds(150);
  return seconds(60);
}

Result<> check_login(const ProvisionTarget& target, std::string_view op) {
  if (op == "probe") return {};
  if (!target.uid) return refuse("Verify the service owner first");
  if (target.target.login == "root" && op != "bootstrap")
    return refuse("Reconnect as the unprivileged service owner");
  return {};
}

std::string_view program_for(std::string_view op) {
  if (op == "bootstrap") return bootstrap_program();
  if (op == "persistence") return persistence_program();
  return admin_program();
}

std::unexpected<base::Error> invalid_receipt() {
  return refuse("Invalid Headless receipt; inspect the server before retrying");
}

/// The version that a request is about to install.
std::optional<std::string> release_of(const json::Value& request) {
  const json::Value* bundle = request.find("bundle");
  const json::Value* meta = bundle ? bundle->find("meta") : nullptr;
  const std::string* version = meta ? meta->find_string("version") : nullptr;
  return version ? std::optional(*version) : std::nullopt;
}

/// Gives the result. Where the server may have acted, a broken connection says so.
Result<json::Value> run_op(const RunOnServer& run, const ProvisionTarget& target,
                           const json::Value& request, std::span<const std::string_view> body,
                           const std::stop_token& stop) {
  const std::string* op = request.find_string("op");
  if (!op) return refuse("Missing operation");
  if (stop.stop_requested()) return refuse("Cancelled before contacting the server");
  TRY(check_login(target, *op));
  const std::string line = json::write(request) + "\n";
  auto answer =
      run({target.target, target.key, program_for(*op), line, patience_for(*op), stop, body});
  if (!answer && *op != "probe") {
    answer.error().text +=
        "\nРезультат не подтверждён. Проверьте состояние сервера перед повтором.";
  }
  std::optional<Receipt> receipt = read_receipt(TRY(std::move(answer)), *op);
  if (!receipt) return invalid_receipt();
  if (receipt->error)
    return refuse(explain_helper_refusal(*receipt->error, *op, release_of(request)));
  return std::move(receipt->result);
}

bool is_consistent(const Probe& probe, const ProvisionTarget& target) {
  if (target.uid && probe.uid != *target.uid) return false;
  if (probe.arch != "x86_64" && probe.arch != "aarch64") return false;
  if (base::has_control(probe.summary) || base::has_control(probe.gateway)) return false;
  if (probe.gateway.empty()) return !probe.installed && !probe.managed && !probe.running;
  return probe.gateway.starts_with('/') && probe.installed && probe.uid != 0;
}

}  // namespace

ProvisionTarget provision_target(const headless::profile::Address& route) {
  return {route.target, route.key, route.instance, route.port, route.uid};
}

Result<Probe> run_probe_op(const RunOnServer& run, const ProvisionTarget& target,
                           const std::stop_token& stop) {
  json::Value result = TRY(run_op(run, target, build_provision_request(target, "probe"), {}, stop));
  auto probe = json::from_value<Probe>(result);
  if (!probe) return invalid_receipt();
  if (!is_consistent(*probe, target)) return refuse("Inconsistent Headless diagnostic response");
  return probe;
}

json::Object build_provision_request(const ProvisionTarget& target, std::string_view op) {
  return {{"version", 1},
          {"op", op},
          {"instance", target.instance},
          {"port", target.port},
          {"login", target.target.login},
          {"uid", target.uid ? json::Value(*target.uid) : json::Value()}};
}

Result<> run_helper_op(const RunOnServer& run, const ProvisionTarget& target,
                       const json::Object& request, std::span<const std::string_view> body,
                       const std::stop_token& stop) {
  json::Value result = TRY(run_op(run, target, request, body, stop));
  if (!result.boolean()) return invalid_receipt();
  if (!*result.boolean()) return refuse("No positive receipt; inspect the server before retrying");
  return {};
}

std::string explain_helper_refusal(std::string_view refusal, std::string_view op,
                                   const std::optional<std::string>& release) {
  struct Known {
    std::string_view refusal;
    std::string_view hint;
  };
  constexpr Known known[] = {
      {"Missing Linux loader for Gateway", "не найден загрузчик Linux для Gateway."},
      {"Incompatible gateway, Linux loader or libc",
       "Gateway не прошёл проверку --corvel-capabilities. Причина не установлена."},
      {"Required glibc version not found for Gateway",
       "загрузчик Linux не нашёл требуемую версию glibc для Gateway."},
      {"Headless lacks Corvel owner and update capabilities",
       "Gateway не поддерживает управление из Corvel."},
  };
  constexpr std::string_view missing_library = "Missing library for Gateway: ";
  std::string hint;
  if (refusal.starts_with(missing_library)) {
    hint = fmt::format("на сервере нет библиотеки {}. Установите там её пакет.",
                       refusal.substr(missing_library.size()));
  } else {
    const auto* found = std::ranges::find(known, refusal, &Known::refusal);
    if (found == std::end(known)) return std::string(refusal);
    hint = found->hint;
  }
  if (op == "stage") return "Проверка текущей или новой сборки Headless: " + hint;
  if (op == "install" && release) return fmt::format("Headless {}: {}", *release, hint);
  return "Установленный Headless: " + hint;
}

}  // namespace corvel
