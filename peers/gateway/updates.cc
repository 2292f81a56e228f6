/*
 * Watches for quiet times on a thread of the gateway and has systemd start this same program as a
 * separate unit, with the order to update. That process turns itself into a Python program, which
 * can outlive the gateway it replaces. Unpacking a release is an order of its own: it checks
 * signature and archive before it writes a program, and tells the outcome by its exit code.
 */
#include "peers/gateway/updates.h"

#include <fmt/format.h>
#include <sys/stat.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <iostream>
#include <iterator>
#include <vector>

#include "base/json/record.h"
#include "headless/release/archive.h"
#include "headless/release/source.h"
#include "platform/os/child.h"
#include "platform/os/disk.h"
#include "platform/os/program.h"
#include "programs.h"  // made by CMake

namespace gateway {

using base::Instant;
using base::Result;

// ---- When ----

/// As a unit of its own, which lives on while the gateway is started again. Killed or half-way, it
/// is started again, too: there may be no gateway then.
static Result<> start_update(const Updates::Options& options, bool may_install) {
  // A run that is killed or fails is started again after 5 seconds. Exit status 1 is the
  // exception: it ends the matter, and run_update gives it when Python can't be executed.
  platform::Command command{
      .program = "/usr/bin/systemd-run",
      .arguments = {"--user", "--quiet", "--collect", "--property=Restart=on-failure",
                    "--property=RestartSec=5", "--property=RestartPreventExitStatus=1",
                    "--description=Updates of ondrel Headless", TRY(platform::program_path()),
                    "update", options.instance, std::to_string(options.port)},
      .error = platform::Stream::Inherited};
  if (may_install) command.arguments.push_back(std::to_string(options.quiet_time.count()));
  platform::Child starting = TRY(platform::start_child(command));
  // This waits for systemd-run, which ends once the unit is started, and not for the update
  // itself.
  if (TRY(starting.wait()) == 0) return {};
  return base::fail(base::ErrorKind::Other, "systemd doesn't start it");
}

static void watch(const Updates::Options& options, const platform::Wake& stop) {
  auto update = [&](bool may_install) {
    if (auto started = start_update(options, may_install); !started)
      fmt::print(stderr, "ondrel-gateway: there are no updates: {}\n", started.error().text);
    return Instant::clock::now();
  };
  // One run comes at once, without the quiet time among its arguments. It also counts as the first
  // look, so the next is a whole quiet time away.
  Instant last_look = update(false);
  auto has_work = [&] {
    auto inbox = platform::disk().list(options.root + "/inbox");
    // A lock that is left over is work even when the inbox is empty: an update has begun and not
    // ended.
    const bool was_broken_off = platform::disk().info(options.root + "/.lock").has_value();
    return was_broken_off || (inbox && !inbox->empty());
  };
  while (true) {
    // Typing during the wait isn't signalled; it shows when the wait ends. With 600 seconds, a
    // look at 0 and a key at 300, the wait that ends at 600 finds 900 due and goes on.
    const Instant due = std::max(options.last_input(), last_look) + options.quiet_time;
    if (Instant::clock::now() >= due) {
      last_look = has_work() ? update(true) : Instant::clock::now();
    } else if (wait_for(stop.descriptor(), platform::Want::Read, due) !=
               platform::Waited::TimedOut) {
      return;
    }
  }
}

Result<Updates> Updates::start(Options options) {
  Updates updates(TRY(platform::Wake::create()));
  // The thread refers to the Wake itself, which lies on the heap behind stop_. It stays in place
  // when the Updates object is moved out to the caller.
  auto run = [options = std::move(options), &stop = *updates.stop_] { watch(options, stop); };
  updates.thread_ = TRY(base::Thread::start("gateway-updates", std::move(run)));
  return updates;
}

Updates::~Updates() {
  // An object that was moved from has no Wake and no thread to end.
  if (!stop_) return;
  stop_->set();
  thread_.join();
}

// ---- How ----

int run_update(std::span<char*> arguments) {
  // Python runs apart from the environment and the user's packages, and writes no bytecode. The
  // arguments follow the program's text and so become its sys.argv from 1 on.
  std::vector<const char*> command{"/usr/bin/python3", "-I", "-S", "-B", "-c", update_text};
  command.insert(command.end(), arguments.begin(), arguments.end());
  command.push_back(nullptr);
  execv(command[0], const_cast<char**>(command.data()));
  // execv comes back only when it has failed.
  return 1;
}

namespace {

struct Wanted {
  std::string version;
  headless::profile::Channel channel;
};
const json::Record& describe(json::For<Wanted>) {
  static constexpr json::Field fields[] = {
      json::required<&Wanted::version>("version"),
      json::required<&Wanted::channel>("channel"),
  };
  static constexpr json::Record record{"struct Wanted", json::Unknown::Refused, fields};
  return record;
}

// Gathers the release without judging it: just the sizes are bounded here, and unpack_release
// checks the rest.
Result<headless::ManagedRelease> read_release(const std::string& folder) {
  const std::string text(std::istreambuf_iterator<char>(std::cin), {});
  Wanted wanted = TRY(json::from_text<Wanted>(text));
  utsname machine{};
  uname(&machine);
  // The architecture is that of this machine and isn't taken from the input.
  headless::ManagedRelease release{.version = std::move(wanted.version), .arch = machine.machine};
  if (auto* preview = std::get_if<headless::profile::Preview>(&wanted.channel))
    release.preview_key = std::move(preview->key);
  struct File {
    const char* name;
    std::string& bytes;
    size_t limit;
  };
  for (const File& file :
       {File{"/SHA256SUMS", release.sums, headless::largest_small_file},
        File{"/SHA256SUMS.minisig", release.signature, headless::largest_small_file},
        File{"/archive.tar.gz", release.archive, headless::largest_archive}}) {
    file.bytes = TRY(headless::read_bounded_file(folder + file.name, file.limit, {}));
  }
  return release;
}

Result<> write_program(const std::string& path, std::string_view bytes) {
  const platform::File file = TRY(platform::disk().open(path, platform::Open::CreateNew));
  TRY(platform::write_all(file, bytes));
  // The mode is set before the sync, so that the sync covers it along with the bytes.
  if (fchmod(file.number(), 0700) != 0) return platform::last_failure();
  return platform::disk().sync(file);
}

}  // namespace

int unpack_release(const std::string& release_folder, const std::string& folder) {
  enum { Done, CannotWrite, Bad = 3 };
  auto fail = [](int code, std::string_view why) {
    fmt::print(stderr, "{}\n", why);
    return code;
  };
  auto release = read_release(release_folder);
  if (!release) return fail(Bad, "its files can't be read");
  const headless::OfficialReleases official = headless::official_releases();
  // The signature is checked before the archive is opened, and both programs are in memory before
  // the first is written. A bad release therefore leaves nothing in the folder.
  if (!headless::verify_release(*release, official))
    return fail(Bad, "its signature is not that of the pinned key");
  auto pair = headless::unpack_release_pair(*release, official, {});
  if (!pair) return fail(Bad, "its archive is not the one that was signed");
  for (auto [name, bytes] :
       {std::pair("/ondrel-gateway", &pair->gateway), std::pair("/ondrel-mux", &pair->mux)}) {
    if (auto written = write_program(folder + name, *bytes); !written)
      return fail(CannotWrite, written.error().text);
  }
  // The digest is all that goes to the standard output; reasons for a failure go to the error
  // stream.
  fmt::print("{}\n", headless::archive_sha256(*release));
  return Done;
}

}  // namespace gateway
