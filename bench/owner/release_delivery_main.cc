// What sending a release to a server and looking at its service cost beside the same `ssh` run by
// hand, in one run: release_delivery [MEGABYTES]
//
// Needs root, for the container that the server lives in.
#include <fmt/format.h>

#include <chrono>
#include <cstdlib>
#include <functional>

#include "base/decimal.h"
#include "base/fatal.h"
#include "bench/measuring.h"
#include "corvel/provision/deliver.h"
#include "corvel/provision/prepare_account.h"
#include "corvel/provision/server_programs.h"
#include "corvel/provision/service_operations.h"
#include "peers/server/testing/headless_host.h"
#include "peers/server/testing/test_release.h"
#include "platform/os/disk.h"
#include "platform/os/temporary.h"

using namespace corvel;
using bench::must;

namespace {

using Milliseconds = std::chrono::duration<double, std::milli>;

// Keeps fractions of a millisecond, and dividing two such durations gives the plain ratio that is
// printed.
Milliseconds measure(const std::function<void()>& once) {
  auto begin = std::chrono::steady_clock::now();
  once();
  return std::chrono::steady_clock::now() - begin;
}

void run_shell(const std::string& command) {
  if (std::system(command.c_str()) != 0) base::fatal("this failed: {}", command);
}

/// The programs beside this one, each with so much more in it.
std::string pad_programs(const std::string& folder, const std::string& bin, size_t megabytes) {
  // Random bytes hardly compress, so the archive made from the padded programs grows by about as
  // much as they do. The added section leaves the code in them as it was.
  run_shell(
      fmt::format("cd {} && head -c {}M /dev/urandom >pad && mkdir padded && "
                  "for name in brain ondrel-gateway; do "
                  "objcopy --add-section pad=pad '{}'/$name padded/$name; done",
                  folder, megabytes, bin));
  return folder + "/padded";
}

}  // namespace

int main(int count, char** arguments) {
  // A missing argument and one that is no number both give 300.
  const size_t megabytes = count > 1 ? base::decimal<size_t>(arguments[1]).value_or(300) : 300;
  // The programs to be released are looked for in the folder of this executable, whatever the
  // current directory is.
  const std::string self = must(platform::real_path("/proc/self/exe"));
  const std::string bin = self.substr(0, self.rfind('/'));
  auto folder =
      must(platform::TemporaryFolder::create(platform::temporary_folder_path(), "delivery-"));
  auto host = must(server::HeadlessHost::start());
  // Lets the calling account's services run without an open login.
  host.run("loginctl enable-linger");
  headless::profile::Entry entry{.route = {.id = std::string(32, 'a'),
                                           .uid = 1000,
                                           .target = host.target(),
                                           .key = host.key(),
                                           .instance = "main",
                                           .port = 27027}};
  const ProvisionTarget target = provision_target(entry.route);
  const RunOnServer run = must(run_over_ssh());
  const std::string releases = folder.path() + "/releases";
  // Builds a release with the script, then reads the key from the folder that the script was given
  // and prepares the release with it. The script's path is relative, so the benchmark has to start
  // in the directory that holds `peers`.
  auto release = [&](const std::string& version, const std::string& programs) {
    run_shell(fmt::format("peers/gateway/make_release {} {} '{}'", version, releases, programs));
    const auto key = must(headless::read_preview_key(releases, {}));
    return must(headless::prepare_release("x86_64", headless::profile::Preview{key.text}, releases,
                                          {}, {}));
  };
  // The plain programs are installed first, so that the timed delivery meets a server that has a
  // release already.
  must(deliver_verified_pair(run, target, DeliveryKind::Install, release("0.6.0", bin), {}, {}));

  // Both programs are sent, and the archive with both of them.
  const std::string padded = pad_programs(folder.path(), bin, megabytes / 4);
  // With 300 MB asked for, each program carries 75 MB of padding. Both together make 150 and the
  // archive about 150 more, so the delivery sends about as much as the copy by hand. The peak is
  // read before the release is prepared, so the growth covers preparing it as well as sending it.
  const double before = bench::peak_megabytes();
  const auto large = release("0.6.1", padded);
  Milliseconds delivery{};
  // Passes each call on and times only that call, without the work around it. A later call
  // replaces the time of an earlier one, so the last one counts.
  const RunOnServer timed = [&](const RemoteCall& call) {
    base::Result<std::string> answer;
    delivery = measure([&] { answer = run(call); });
    return answer;
  };
  must(deliver_verified_pair(timed, target, DeliveryKind::Stage, large, {}, {}));
  const double grown = bench::peak_megabytes() - before;

  // The server's key is accepted without a question and not remembered. The space at the end lets
  // a remote command be appended.
  const std::string ssh = fmt::format(
      "ssh -q -F none -p {} -i {} -o StrictHostKeyChecking=no "
      "-o UserKnownHostsFile=/dev/null deck@127.0.0.1 ",
      entry.route.target.port, *entry.route.target.identity);
  run_shell(fmt::format("head -c {}M /dev/urandom >{}/bytes", megabytes, folder.path()));
  // The `sync` makes the command wait until the bytes are on the server's disk, so the time covers
  // more than filling its cache.
  const Milliseconds copy =
      measure([&] { run_shell(ssh + "'cat >bytes; sync bytes' <" + folder.path() + "/bytes"); });
  fmt::print("{} MB: delivered in {:.0f} ms, copied by hand in {:.0f} ms: {:.2f} times as long\n",
             megabytes, delivery.count(), copy.count(), delivery / copy);
  // The programs' share is their padding alone: two quarters of the size asked for, 150 of 300.
  fmt::print("memory: {:.0f} MB, of which the archive takes {} and both programs {}\n", grown,
             large.archive.size() >> 20, megabytes / 2);

  std::string request;
  // Notes the request that the operation sends, so that the same bytes can be replayed by hand.
  // This first run is not timed.
  const RunOnServer heard = [&](const RemoteCall& call) {
    request = call.request;
    return run(call);
  };
  must(run_service_op(heard, entry, {}, {}));
  auto write = [&](const char* name, std::string_view text) {
    auto file = must(platform::disk().open(folder.path() + name, platform::Open::CreateNew));
    must(platform::write_all(file, text));
  };
  write("/request", request);
  write("/program", transaction_program());
  Milliseconds ours{}, by_hand{};
  // The two ways take turns, so a slow spell of the machine falls on both. The sums of ten rounds
  // are divided for the averages; the ratio needs no division.
  for (int round = 0; round < 10; ++round) {
    ours += measure([&] { must(run_service_op(run, entry, {}, {})); });
    by_hand += measure([&] {
      run_shell(fmt::format("cd {} && {} \"$(cat program)\" <request >reply", folder.path(), ssh));
    });
  }
  fmt::print("inspection {:.0f} ms, by hand {:.0f} ms: {:.2f} times as long\n", ours.count() / 10,
             by_hand.count() / 10, ours / by_hand);
}
