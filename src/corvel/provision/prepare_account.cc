#include "corvel/provision/prepare_account.h"

#include <algorithm>

#include "base/ascii.h"
#include "base/result.h"
#include "base/trim.h"

namespace corvel {

using base::refuse;
using base::Result;

namespace {

bool is_new_login(std::string_view login) {
  constexpr size_t longest = 32;
  auto is_lower = [](char c) { return c >= 'a' && c <= 'z'; };
  auto is_good = [&](char c) { return is_lower(c) || base::is_digit(c) || c == '_' || c == '-'; };
  return !login.empty() && login.size() <= longest && login != "root" && is_lower(login.front()) &&
         std::ranges::all_of(login, is_good);
}

/// The key of a line as "id_ed25519.pub" has it, without its comment.
Result<std::string> read_public_key(std::string_view text) {
  const auto refused = refuse("Expected one OpenSSH public key without options");
  text = base::trim(text);
  if (text.find_first_of(std::string_view("\0\r\n", 3)) != text.npos) return refused;
  constexpr std::string_view blanks = " \t\v\f";
  const std::string_view type = text.substr(0, text.find_first_of(blanks));
  text = base::trim(text.substr(type.size()));
  const std::string_view base64 = text.substr(0, text.find_first_of(blanks));
  auto key = normalize_host_key(type, base64);
  if (!key || !key->line.ends_with(base64)) return refused;
  return std::move(key->line);
}

}  // namespace

Result<> prepare_service_owner(const RunOnServer& run, const ProvisionTarget& root,
                               std::string_view login, std::string_view public_key,
                               const std::stop_token& stop) {
  if (root.target.login != "root")
    return refuse("Account preparation requires an initial root connection");
  if (!is_new_login(login)) return refuse("Choose a new, non-root Linux login");
  std::string key = TRY(read_public_key(public_key));
  json::Object request = build_provision_request(root, "bootstrap");
  request.push_back({"new_login", login});
  request.push_back({"public_key", std::move(key)});
  return run_helper_op(run, root, request, {}, stop);
}

Result<> run_persistence_op(const RunOnServer& run, const ProvisionTarget& target, uint32_t uid,
                            const std::stop_token& stop) {
  if (uid == 0 || target.uid != uid) return refuse("Expected the verified non-root service owner");
  return run_helper_op(run, target, build_provision_request(target, "persistence"), {}, stop);
}

}  // namespace corvel
