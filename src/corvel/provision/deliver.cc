#include "corvel/provision/deliver.h"

#include <vector>

#include "base/json/record.h"
#include "base/result.h"
#include "base/sha256.h"
#include "corvel/provision/server_programs.h"
#include "headless/release/archive.h"

namespace corvel {

using base::refuse;
using base::Result;
using headless::ManagedRelease;

namespace {

json::Value channel_of(const ManagedRelease& release) {
  using namespace headless::profile;
  return json::to_value(release.preview_key ? Channel(Preview{*release.preview_key})
                                            : Channel(Official{}));
}

}  // namespace

Result<> deliver_verified_pair(const RunOnServer& run, const ProvisionTarget& target,
                               DeliveryKind kind, const ManagedRelease& release,
                               const headless::OfficialReleases& official,
                               const std::stop_token& stop) {
  if (stop.stop_requested()) return refuse("Delivery cancelled");
  const headless::ReleasePair pair = TRY(headless::unpack_release_pair(release, official, stop));
  std::vector<std::string_view> parts = {pair.gateway, pair.mux};
  if (kind == DeliveryKind::Stage)
    parts.insert(parts.end(), {release.sums, release.signature, release.archive});

  json::Array files;
  for (std::string_view part : parts)
    files.push_back(json::Object{{"size", part.size()}, {"sha256", base::sha256_hex(part)}});
  const bool is_first = kind == DeliveryKind::Install;
  json::Object request = build_provision_request(target, is_first ? "install" : "stage");
  if (is_first) request.push_back({"recovery", recovery_program()});
  request.push_back(
      {"bundle", json::Object{{"meta", json::Object{{"version", release.version},
                                                    {"arch", release.arch},
                                                    {"channel", channel_of(release)}}},
                              {"digest", headless::archive_sha256(release)},
                              {"files", std::move(files)}}});
  return run_helper_op(run, target, request, parts, stop);
}

}  // namespace corvel
