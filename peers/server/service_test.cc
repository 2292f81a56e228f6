// What the programs that clients run on a server do there, to a real service of a real account.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <functional>
#include <optional>
#include <thread>

#include "base/json/parse.h"
#include "base/json/write.h"
#include "base/sha256.h"
#include "corvel/provision/prepare_account.h"
#include "corvel/provision/run_on_server.h"
#include "corvel/provision/server_programs.h"
#include "corvel/provision/service_operations.h"
#include "peers/gateway/testing/typist.h"
#include "peers/server/testing/headless_host.h"
#include "peers/server/testing/test_release.h"
#include "platform/os/network.h"
#include "testing/temp_folder.h"

namespace server {
namespace {

using std::string_view;

// Relative to the account's home, where the commands of these tests begin. It ends in a slash, so
// names are simply appended.
const std::string root = ".local/share/ondrel-managed/main/";

/// Runs in the managed folder. What it writes is told in corvel/provision/server/recover.py.
constexpr char interrupted_update[] = R"python(
import hashlib, json, os, shutil, sys
def sha256(path):
    return hashlib.sha256(open(path, "rb").read()).hexdigest()
def write(path, text):
    with open(os.open(path, os.O_WRONLY | os.O_CREAT | os.O_TRUNC, 0o600), "w") as file:
        file.write(text)
new, old = os.listdir("inbox")[0], os.readlink("current")[9:]
os.mkdir("versions/" + new, 0o700)
shutil.copytree("inbox/" + new + "/bin", "versions/" + new + "/bin")
shutil.rmtree("inbox/" + new)
pair = lambda name: ["versions/%s/bin/%s" % (name, program) for program in ("ondrel-gateway", "ondrel-mux")]
write("pair-%s.sha256" % new, "".join("%s  %s\n" % (sha256(path), path) for path in pair(new)))
os.mkdir(".lock", 0o700)
write(".lock/managed.json", json.dumps({
    "source": sha256("source.json"), "nonce": "1" * 64, "boot": "2" * 64, "pin": "3" * 64,
    "unit": sha256(os.path.expanduser("~/.config/systemd/user/ondrel-headless-main.service")),
    "old": old, "old_version": "0.6.0", "old_hashes": [sha256(path) for path in pair(old)],
    "new": new, "new_version": "0.6.1", "new_hashes": [sha256(path) for path in pair(new)],
    "port": int(sys.argv[1])}))
write("update-state", "checking")
os.symlink("versions/" + new, ".lock/next")
os.rename(".lock/next", "current")
)python";

// The listener is a temporary and closes at the end of the statement, so the number is free again
// for the gateway on the server.
uint16_t free_port() {
  return platform::network().listen({.ip = {127, 0, 0, 1}}).value().address().value().port;
}

// Every test has a host of its own. `result_` holds the last reply, and the guard for the next
// change is read from it, so a test has to inspect() before it first changes something.
class ServiceTest : public testing::Test {
 protected:
  void SetUp() override {
    auto started = HeadlessHost::start();
    if (!started) GTEST_SKIP() << started.error().text;
    host_.emplace(*std::move(started));
  }

  // The order of the members counts: a test of refused installations reaches the port as the
  // fourth.
  json::Object request(string_view op) const {
    return {{"version", 1},  {"op", op},        {"instance", "main"},
            {"port", port_}, {"login", "deck"}, {"uid", 1000}};
  }
  /// The result is in `result_`. Gives the refusal; empty where there is none.
  std::string ask(string_view program, const json::Object& asked, string_view body = {},
                  const std::stop_token& stop = {}) {
    // The request goes first, then a line break, then the raw bytes of the body, whose sizes the
    // request has told.
    const std::string text = json::write(asked) + "\n" + std::string(body);
    auto answer =
        run_({host_->target(), host_->key(), program, text, std::chrono::minutes(2), stop});
    // A call that failed on the way gives its text like a refusal does, but leaves `result_` as it
    // was.
    if (!answer) return answer.error().text;
    json::Value reply = json::parse(*answer).value();
    // This happens on a refusal too, so a reply without a result would end the test program here.
    result_ = *reply.find("result");
    const std::string* refusal = reply.find_string("error");
    return refusal ? *refusal : "";
  }

  // ---- The service ----

  /// Changes it as it was when it was last seen, or when that guard was. Afterwards `result_` is
  /// how it is then, or still what it was before a refusal.
  std::string change(string_view op, std::string guard = "") {
    // An empty guard means the one in `result_`, the state that was seen last. A test passes an
    // older one to show that it no longer counts.
    json::Object asked = request(op);
    asked.push_back({"guard", guard.empty() ? this->guard() : guard});
    // ask() overwrites `result_` even when it is refused, so it is kept here and put back below.
    // Otherwise the next guard() would look into the reply of a refusal.
    json::Value before = result_;
    std::string refusal = ask(corvel::transaction_program(), asked);
    if (!refusal.empty()) result_ = std::move(before);
    return refusal;
  }
  // The dash stands in for a guard, because before the first reply there is none to read.
  void inspect() { ASSERT_EQ(change("inspect", "-"), ""); }

  // These readers take their members for granted. After send() or another ask() `result_` is the
  // reply of that program, so inspect() has to come before them.
  std::string guard() const { return *result_.find("details")->find_string("guard"); }
  std::string summary() const { return *result_.find("probe")->find_string("summary"); }
  bool runs() const { return *result_.find("probe")->find("running")->boolean(); }
  std::string managed(string_view name) const {
    return *result_.find("details")->find("managed")->find_string(name);
  }
  // Where nothing is installed, "live" is null and there is no boot to read.
  std::string boot() const { return *result_.find("details")->find("live")->find_string("boot"); }

  // ---- Releases ----

  struct Delivery {
    // The request lists size and digest of each part; the body is the parts themselves, with
    // nothing between them.
    json::Object request;
    std::string body;
  };
  Delivery deliver(string_view op, const TestRelease& release) const {
    const headless::ManagedRelease& files = release.signed_files;
    std::vector<string_view> parts = {release.gateway, release.mux};
    // An installation carries the two programs alone. A staged release brings its signed files as
    // well, since the update checks the signature later from what lies in the inbox.
    if (op == "stage") parts.insert(parts.end(), {files.sums, files.signature, files.archive});
    json::Array list;
    Delivery delivery{request(op), {}};
    for (string_view part : parts) {
      // List and body grow together, so their order is the same and the sizes alone tell where a
      // part ends.
      list.push_back(json::Object{{"size", part.size()}, {"sha256", base::sha256_hex(part)}});
      delivery.body += part;
    }
    json::Object channel{{"Preview", json::Object{{"key", *files.preview_key}}}};
    json::Object meta{{"version", files.version}, {"arch", files.arch}, {"channel", channel}};
    // This goes in before the bundle. Tests that spoil a delivery look for the bundle as the last
    // member and for the recovery program as the one before it.
    if (op == "install") delivery.request.push_back({"recovery", corvel::recovery_program()});
    delivery.request.push_back({"bundle", json::Object{{"meta", meta},
                                                       {"digest", base::sha256_hex(files.archive)},
                                                       {"files", list}}});
    return delivery;
  }
  std::string send(const Delivery& delivery) {
    return ask(corvel::admin_program(), delivery.request, delivery.body);
  }
  TestRelease release(const std::string& version, const std::string& change = "") const {
    return make_release(version, releases_.path(), change);
  }
  // The account has to be allowed to linger first; without that the installation is refused.
  void install() {
    ASSERT_EQ(ask(corvel::persistence_program(), request("persistence")), "");
    ASSERT_EQ(send(deliver("install", release("0.6.0"))), "");
  }

  /// Returns when half of it has arrived. The rest never comes.
  void start_upload(const Delivery& delivery, const std::string& where) {
    // The request is whole and only the body is cut, so the program gets as far as writing files.
    const std::string half =
        json::write(delivery.request) + "\n" + delivery.body.substr(0, delivery.body.size() / 2);
    const std::stop_token never;
    const std::chrono::minutes patience(1);
    ASSERT_TRUE(run_({host_->target(), host_->key(), "cat >/dev/shm/half", half, patience, never}));
    // The sleep holds the pipe open after the half, so the program waits for more and sees no end
    // of input. The loop returns once the gateway's file has some bytes, which shows that the
    // writing has begun.
    host_->run("({ cat /dev/shm/half; sleep 1000; } | { " + std::string(corvel::admin_program()) +
               "; }) >/dev/null 2>&1 & until [ -s " + where +
               "/tmp*/pair/bin/ondrel-gateway ]; do sleep 0.05; done");
  }
  /// After the server's start.
  void await_gateway() {
    // The host runs again before its services do, so the gateway's socket is what to wait for.
    host_->run(
        "until [ -S $XDG_RUNTIME_DIR/ondrel-gateway/main/control.sock ]; do sleep 0.1; done");
  }

  // ---- Updates ----

  /// For services that are started later.
  void install_updates_after(std::chrono::seconds quiet_time) {
    // The environment of the user's systemd reaches only units that start afterwards, so this
    // comes before install(), which then finds the account prepared.
    ASSERT_EQ(ask(corvel::persistence_program(), request("persistence")), "");
    host_->run("systemctl --user set-environment ONDREL_UPDATE_QUIET_TIME=" +
               std::to_string(quiet_time.count()));
  }
  /// The line of the log that tells what has become of it, once that is over.
  std::string outcome(const std::string& version) {
    // Lines about somebody typing are left out, because they only tell of a delay. The result
    // counts once the lock is gone too; until then the update is still at work.
    const std::string find =
        "grep -s ' " + version + " is ' " + root + "update.log | grep -v 'somebody types'";
    std::string line = host_->run("until " + find + " >/dev/null && [ ! -e " + root +
                                  ".lock ]; do sleep 0.1; done; " + find);
    // Cuts off what stands before the version. If it isn't found, the position is past the end and
    // min makes it the length, which gives an empty string.
    return line.substr(std::min(line.find(version), line.size()));
  }
  /// A client that the gateway lets in.
  gateway::TestDevice pair() {
    // Boot and fingerprint of the running gateway are needed below, so the state is read afresh.
    inspect();
    auto ask_owner = [this](json::Object action) {
      const json::Object asked{
          {"version", 1}, {"instance", "main"}, {"boot", boot()}, {"action", std::move(action)}};
      // The request stands in single quotes for the shell, so no value in it may contain one.
      return json::parse(host_->run("echo '" + json::write(asked) + "' | " + root +
                                    "current/bin/ondrel-gateway owner"))
          .value();
    };
    gateway::TestDevice device{.address = "127.0.0.1:" + std::to_string(port_)};
    const std::string id = device.access.device.id;
    device.access.pin = *result_.find("details")->find("live")->find_string("fingerprint");
    device.access.token = *ask_owner({{"action", "invite"}, {"id", id}}).find_string("invitation");
    headless::GatewayAdmission admission{
        .confirm_owner = [&](const std::string& nonce) -> base::Result<> {
          // This is called while the link is being opened: the nonce comes over the link, and the
          // owner confirms it on the server by another way.
          ask_owner({{"action", "pair"}, {"id", id}, {"nonce", nonce}, {"read", true}});
          return {};
        },
        .save_key = [&](const std::string& key) -> base::Result<> {
          // The key replaces the invitation, so the returned device can open further links by
          // itself.
          device.access.token = key;
          return {};
        }};
    auto link = open_gateway_link(device.address, device.access, admission, nullptr);
    EXPECT_TRUE(link) << link.error().text;
    return device;
  }

  /// All that the account has, with its size.
  static constexpr char list_files[] = "find . -printf '%p %s %l\\n' | sort";
  // Path, size and link target are compared, not the content. The listing is sorted, so two of
  // them can be compared as text.
  std::string files() { return host_->run(list_files); }

  std::optional<HeadlessHost> host_;
  corvel::RunOnServer run_ = corvel::run_over_ssh().value();
  json::Value result_;
  /// The connection dies, or the user has pressed "Back".
  const std::string our_ssh_ = " -P " + std::to_string(getpid()) + " -x ssh";
  // A stop can't be taken back. The way that requests it therefore stands last below; before it,
  // the killed ssh has to be tried with a token that isn't stopped yet.
  std::stop_source gone_;
  const std::function<void()> ways_to_break_off_[2] = {
      [this] { EXPECT_EQ(std::system(("pkill -KILL" + our_ssh_).c_str()), 0); },
      [this] { gone_.request_stop(); },
  };
  const uint16_t port_ = free_port();  // the server shares this machine's network
  testing::TempFolder releases_;
};

TEST_F(ServiceTest, ObeysOnlyWhoHasSeenItAsItIs) {
  inspect();
  EXPECT_TRUE(summary().starts_with("Headless not installed; loopback port available"));
  EXPECT_TRUE(result_.find("details")->find("live")->is_null());
  install();
  inspect();
  // Kept for the end of the test, when the service is in the same condition again but has been
  // changed in between.
  const std::string first = guard(), first_boot = boot();
  EXPECT_EQ(summary(), "Preview, autostart on; gateway 0.6.0, mux 0.6.0 on disk");
  const std::string mux = host_->run("pidof ondrel-mux");

  struct Case {
    string_view op, refusal, autostart;
    bool runs;
  };
  constexpr string_view moved = "Service plan changed", unexpected = "Unexpected autostart state";
  // Each row starts from the state that the row before it left. The first start is refused because
  // the service runs, and the restart because it has just been stopped.
  const Case cases[] = {
      {"start", moved, "enabled", true},
      {"stop", "", "enabled", false},
      {"restart", moved, "enabled", false},
      {"disable", "", "disabled", false},
      {"disable", unexpected, "disabled", false},
      {"start", "", "disabled", true},
      {"enable", "", "enabled", true},
      {"restart", "", "enabled", true},
      {"dance", "Invalid service action", "enabled", true},
  };
  for (const Case& c : cases) {
    // After a refusal change() has put the old reply back. The checks below then read the state
    // that was seen last, and the next row goes on with its guard.
    EXPECT_EQ(change(c.op), c.refusal) << c.op;
    EXPECT_EQ(managed("autostart"), c.autostart) << c.op;
    EXPECT_EQ(runs(), c.runs) << c.op;
  }
  // The service is enabled and runs, just as when `first` was taken. The guard is refused all the
  // same, for the gateway has been started again since.
  EXPECT_EQ(change("stop", first), moved);
  EXPECT_NE(boot(), first_boot);
  EXPECT_EQ(host_->run("pidof ondrel-mux"), mux) << "the terminals went with the gateway";

  // Whoever asked has gone; the server goes on by itself.
  const std::string lock = root + ".lock";
  const headless::profile::Entry entry{.route = {.id = std::string(32, 'a'),
                                                 .uid = 1000,
                                                 .target = host_->target(),
                                                 .key = host_->key(),
                                                 .instance = "main",
                                                 .port = port_}};
  for (const auto& break_off : ways_to_break_off_) {
    const std::string boot_before = boot();
    // The call blocks until it is answered or cut off, so it has a thread of its own while this
    // one watches the server.
    std::jthread asking([&] {
      auto restarted = corvel::run_service_op(run_, entry, {corvel::ServiceVerb::Restart, guard()},
                                              gone_.get_token());
      ASSERT_FALSE(restarted);
      EXPECT_EQ(restarted.error().text,
                "Результат не подтверждён. Обновите состояние сервера перед повтором.");
    });
    // There is no sleep in this loop, because the lock may be there for a short time only and the
    // break has to fall into it.
    host_->run("until [ -e " + lock + " ]; do :; done");
    break_off();
    // The thread reads `result_` for its guard, so it has to be over before inspect() writes
    // there.
    asking.join();
    host_->run("while [ -e " + lock + " ]; do sleep 0.1; done");
    inspect();
    // A new boot shows that the restart was carried out, although the one who asked got no
    // confirmation.
    EXPECT_NE(boot(), boot_before);
  }
}

TEST_F(ServiceTest, ARefusedInstallationLeavesNothing) {
  const TestRelease good = release("0.6.0");
  // Works on the last member of the request, which is where deliver() puts the bundle.
  auto edit_meta = [](Delivery& delivery, string_view name, json::Value value) {
    delivery.request.back().value.find("meta")->set(name, std::move(value));
  };
  // The same delivery is accepted at the end of this test, so it is only the account that stands
  // in the way here.
  EXPECT_EQ(send(deliver("install", good)),
            "Persistent service unavailable: enable linger for this account first");
  ASSERT_EQ(ask(corvel::persistence_program(), request("persistence")), "");

  TestRelease no_loader = good;
  // Three characters replace three, so the length is unchanged. deliver() takes the digest from
  // the altered bytes; the refusal is therefore about the loader and not about the digest.
  no_loader.gateway.replace(no_loader.gateway.find("/ld-linux"), 3, "/xx");
  struct Case {
    const char* refusal;
    std::function<void(Delivery&)> edit;
    const TestRelease& release;
  };
  // The edits are made after deliver() has written sizes and digests, so a body with a byte more,
  // a byte less or a flipped bit no longer fits them. The last row asks for the port on which the
  // host itself is reached.
  const Case cases[] = {
      {"Unexpected trailing bytes in release", [](Delivery& d) { d.body += "."; }, good},
      {"Incomplete transfer; no package published", [](Delivery& d) { d.body.pop_back(); }, good},
      {"Failed on-server SHA-256 check", [](Delivery& d) { d.body[70'000] ^= 1; }, good},
      {"Wrong architecture or digest", [&](Delivery& d) { edit_meta(d, "arch", "riscv64"); }, good},
      {"Release version does not match signed version",
       [&](Delivery& d) { edit_meta(d, "version", "0.6.1"); }, good},
      {"Changed boot recovery program",
       [](Delivery& d) { *(d.request.end() - 2)->value.string() += "#"; }, good},
      {"Missing Linux loader for Gateway", [](Delivery&) {}, no_loader},
      {"Loopback port unavailable; choose a free port",
       [&](Delivery& d) { (d.request.begin() + 3)->value = host_->target().port; }, good},
  };
  // Taken after the account was allowed to linger, so that what this leaves isn't counted against
  // the refusals.
  const std::string before = files();
  for (const Case& c : cases) {
    Delivery delivery = deliver("install", c.release);
    c.edit(delivery);
    EXPECT_EQ(send(delivery), c.refusal);
    EXPECT_EQ(files(), before) << c.refusal;
  }

  host_->run("mkdir -m 700 .local");
  // Six megabytes are too few for the installation, so it fails while it is writing and not at a
  // check before.
  host_->run("mount -t tmpfs -o size=6m,mode=700,uid=1000 tmpfs /home/deck/.local", "root");
  EXPECT_EQ(send(deliver("install", good)),
            "Incomplete request or server state; inspect before retrying");
  // Only the mounted folder itself is left: the folders made on the way are gone as well.
  EXPECT_EQ(host_->run("find .local"), ".local\n");
  host_->run("umount /home/deck/.local", "root");

  // A gateway that was killed leaves its socket behind.
  host_->run(
      "umask 077; mkdir -p $XDG_RUNTIME_DIR/ondrel-gateway/main; python3 -c 'import os, socket\n"
      "socket.socket(socket.AF_UNIX).bind(os.environ[\"XDG_RUNTIME_DIR\"] + "
      "\"/ondrel-gateway/main/control.sock\")'");
  // The Python process has ended, but the name of its socket stays. This makes sure of it, or the
  // installation below would show nothing.
  EXPECT_EQ(host_->run("ls $XDG_RUNTIME_DIR/ondrel-gateway/main"), "control.sock\n");
  EXPECT_EQ(send(deliver("install", good)), "");
}

TEST_F(ServiceTest, ANewerReleaseWaitsInTheInboxOnce) {
  install();
  const TestRelease newer = release("0.6.1");
  // The signed files are the same; just the key that the release names is another than the one
  // pinned at the installation.
  TestRelease other_key = newer;
  *other_key.signed_files.preview_key += "other";
  const std::string unit = "~/.config/systemd/user/ondrel-headless-main.service";
  // `harm` is a shell command that spoils the installation, and `repair` has to undo it exactly,
  // to the byte.
  struct Case {
    std::string harm, repair, refusal;
  };
  // An echo appends an empty line, and the sed takes the last line off again. The backslash keeps
  // the shell from reading the dollar sign as a variable.
  const Case cases[] = {
      {"echo >>" + unit, "sed -i \\$d " + unit, "Not the expected managed unit, instance or port"},
      {"mkdir " + unit + ".d && printf '[Service]\nUMask=0\n' >" + unit +
           ".d/own.conf && systemctl --user daemon-reload",
       "rm -r " + unit + ".d && systemctl --user daemon-reload",
       "Unsafe effective user unit, environment, drop-in, ExecStart, KillMode or restart policy"},
      {"echo >>" + root + "recover.py", "sed -i \\$d " + root + "recover.py",
       "Changed boot recovery program"},
      {"mkdir " + root + ".lock", "rmdir " + root + ".lock",
       "Headless operation in progress or interrupted; inspect the update lock"},
      {"printf %064d 0 >" + root + "source.sha256",
       "printf %s $(sha256sum <" + root + "source.json | cut -c1-64) >" + root + "source.sha256",
       "Changed managed source pin"},
      {"chmod g+w " + root + "inbox", "chmod g-w " + root + "inbox",
       "Unsafe path, permissions, symlink or wrong file owner"},
  };
  const std::string before = files();
  for (const Case& c : cases) {
    host_->run(c.harm);
    EXPECT_EQ(send(deliver("stage", newer)), c.refusal);
    // Repair and listing go in one command. The listing is equal only if the refused upload has
    // left nothing behind and the harm is undone, so the rows don't depend on each other.
    EXPECT_EQ(host_->run(c.repair + "; " + list_files), before) << c.refusal;
  }
  EXPECT_EQ(send(deliver("stage", other_key)), "Update channel or pinned Preview key differs");
  // The installed version itself is refused, too: it has to be a newer one.
  EXPECT_EQ(send(deliver("stage", release("0.6.0"))), "Not newer than current generation");
  EXPECT_EQ(files(), before);

  EXPECT_EQ(send(deliver("stage", newer)), "");
  EXPECT_EQ(send(deliver("stage", newer)), "This release is already queued");
  // A pre-release comes before its release, so 0.6.1-dev.5 is older than the 0.6.1 that waits
  // already.
  EXPECT_EQ(send(deliver("stage", release("0.6.1-dev.5"))),
            "An equal or newer release is already queued");
  inspect();
  EXPECT_EQ(managed("queued"), "0.6.1");
  EXPECT_EQ(managed("queued_digest"), base::sha256_hex(newer.signed_files.archive));
  // The cd works only where the pattern matches a single folder, so this also shows that one
  // release is queued and no temporary folder is left.
  EXPECT_EQ(host_->run("cd " + root + "inbox/* && echo * bin/*"),
            "SHA256SUMS SHA256SUMS.minisig archive.tar.gz bin bundle.json bin/ondrel-gateway "
            "bin/ondrel-mux\n");
}

TEST_F(ServiceTest, InstallsANewerReleaseWhileNobodyTypesAndTheTerminalsLiveOn) {
  using base::Instant;
  constexpr std::chrono::seconds quiet_time{5};
  // This has to come before install(): the gateway reads its environment when it starts.
  install_updates_after(quiet_time);
  install();
  const gateway::TestDevice device = pair();
  gateway::Typist typist(device);
  typist.connect();
  // Without echo the numbers don't come back to the screen; they go into the file that is examined
  // at the end.
  typist.type("stty -echo; cat >typed\n");
  const std::string mux = host_->run("pidof ondrel-mux");
  const std::string first = host_->run("readlink " + root + "current");

  // The typing thread has this and the longest pause to itself until it is joined; they are read
  // only afterwards.
  int lines = 0;
  Instant::duration longest_pause{};
  std::jthread typing([&](const std::stop_token& stop) {
    for (Instant last = Instant::clock::now(); !stop.stop_requested();) {
      // Ten lines a round, about a millisecond apart. If the way is cut, connecting again is part
      // of the round and makes the pause longer.
      typist.type_up_to(lines += 10);
      const Instant now = Instant::clock::now();
      longest_pause = std::max(longest_pause, now - std::exchange(last, now));
    }
  });
  ASSERT_EQ(send(deliver("stage", release("0.6.1"))), "");
  // That is 15 seconds, long enough for an update that doesn't care about the typing to be
  // installed.
  std::this_thread::sleep_for(3 * quiet_time);
  // Read while the typing still goes on; after it has stopped, the update may come at any time.
  const bool is_old = host_->run("readlink " + root + "current") == first;
  typing.request_stop();
  typing.join();
  // On a slow machine the typist itself may have paused for 5 seconds. Then the update was allowed
  // to come, and the test doesn't hold it against it.
  EXPECT_TRUE(is_old || longest_pause >= quiet_time) << "somebody typed";

  EXPECT_EQ(outcome("0.6.1"),
            "0.6.1 is installed; the terminals stay with the mux that has them\n");
  inspect();
  EXPECT_EQ(summary(), "Preview, autostart on; gateway 0.6.1, mux 0.6.1 on disk");
  // The new mux lies on the disk, but the old one still runs because it has the terminal.
  EXPECT_EQ(managed("phase"), "mux-deferred");
  EXPECT_EQ(managed("queued"), "");
  EXPECT_EQ(host_->run("pidof ondrel-mux"), mux);
  // The update has started the gateway again, so the old connection is gone.
  typist.connect();
  typist.type_up_to(lines + 10);
  // The count goes on where the thread stopped. If `lines` is 300, the numbers 300 to 309 are
  // typed and 309 is the last to wait for.
  const std::string last = std::to_string(lines + 9);
  // The loop waits until the last number has arrived. Then uniq prints just the lines that occur
  // more than once, so an empty answer means that nothing was typed twice.
  EXPECT_EQ(
      host_->run("until grep -qx " + last + " typed; do sleep 0.1; done; sort typed | uniq -d"),
      "");

  // The new mux comes with the next start of the machine.
  host_->power_off();
  host_->power_on();
  // The state says "installed" only when the new mux has taken over, which needed the old one to
  // end with the machine.
  host_->run("until grep -q installed " + root + "update-state; do sleep 0.1; done");
}

TEST_F(ServiceTest, ABrainThatWasKilledIsThereForWhoeverComes) {
  install();
  const gateway::TestDevice device = pair();
  // Only the mux is killed. The gateway goes on and has to bring up another when the device comes.
  host_->run("pkill -KILL -x ondrel-mux");
  EXPECT_TRUE(device.link());
}

TEST_F(ServiceTest, KeepsItsVersionWhereANewerOneIsForgedOrDoesNotWork) {
  install_updates_after(std::chrono::seconds(1));
  install();
  // Neither a refused release nor one that is rolled back may touch the running mux, so its
  // process is compared after each case.
  const std::string mux = host_->run("pidof ondrel-mux");

  TestRelease damaged = release("0.6.1");
  // The bit is flipped after the signing, so the signature still holds but the archive doesn't fit
  // it. deliver() reckons its digests from the damaged bytes, so the upload is accepted and the
  // update has to find it out.
  damaged.signed_files.archive[1000] ^= 1;
  const testing::TempFolder elsewhere;
  // Made in another folder, it is signed with another key. It then names the pinned key as its
  // own, which gets it past the check of the upload.
  TestRelease foreign = make_release("0.6.1", elsewhere.path());
  foreign.signed_files.preview_key = damaged.signed_files.preview_key;
  // It tells its version, and does nothing else.
  const TestRelease broken =
      release("0.6.2", "sed -i s/--auto-start-mux/--auto-start-xxx/ ondrel-gateway");
  struct Case {
    const TestRelease& release;
    std::string outcome, phase, blocked;
  };
  // Only the version that was tried and failed gets blocked. The other two are refused before they
  // run, and 0.6.1 may be sent again, as the second row does.
  const Case cases[] = {
      {damaged, "its archive is not the one that was signed", "refused", ""},
      {foreign, "its signature is not that of the pinned key", "refused", ""},
      {broken,
       "it does not work here: Gateway readiness or compatible live mux not confirmed; inspect "
       "service state",
       "rolled-back", "0.6.2"},
  };
  for (const Case& c : cases) {
    const std::string& version = c.release.signed_files.version;
    // The first two cases have the same version, so outcome() would otherwise find the line of the
    // case before.
    host_->run("rm -f " + root + "update.log");
    if (&c.release == &broken) {  // killed while no gateway runs, it begins anew
      // Started before the release is sent, because the moment without a gateway is short. The
      // killed Python program is started again by systemd and has to reach the same outcome as if
      // it had never been interrupted.
      host_->run("(until grep -q checking " + root + "update-state && ! pidof ondrel-gateway; " +
                 "do :; done; pkill -KILL -x python3) >/dev/null 2>&1 &");
    }
    ASSERT_EQ(send(deliver("stage", c.release)), "");
    EXPECT_EQ(outcome(version), version + " is not installed: " + c.outcome + "\n");
    inspect();
    EXPECT_TRUE(runs());
    EXPECT_EQ(summary(), "Preview, autostart on; gateway 0.6.0, mux 0.6.0 on disk");
    EXPECT_EQ(managed("phase"), c.phase);
    EXPECT_EQ(managed("blocked"), c.blocked);
    EXPECT_EQ(managed("queued"), "");
    EXPECT_EQ(host_->run("pidof ondrel-mux"), mux);
  }

  // A blocked 0.6.2 doesn't stop a later version.
  ASSERT_EQ(send(deliver("stage", release("0.6.3"))), "");
  // No terminal was opened in this test, so the mux is replaced at once and nothing is put off
  // until the next start.
  EXPECT_EQ(outcome("0.6.3"), "0.6.3 is installed\n") << "with its mux: there are no terminals";
}

TEST_F(ServiceTest, AnUploadThatBreaksOffLeavesNothing) {
  install();
  const Delivery newer = deliver("stage", release("0.6.1"));
  const std::string before = files();
  const corvel::ProvisionTarget target{host_->target(), host_->key(), "main", port_, 1000};
  // This views the bytes of `newer`, which stays unchanged for the whole test.
  const string_view body[] = {newer.body};

  // The server reads half of it, and no more while the connection stands.
  const std::string half = "{ head -c " + std::to_string(newer.body.size() / 2) +
                           "; while kill -0 $PPID; do sleep 0.05; done; } 2>/dev/null | { " +
                           std::string(corvel::admin_program()) + "; }";
  // Only the program is exchanged; host, key, input and stop token go through as they came.
  const corvel::RunOnServer run_half = [&](corvel::RemoteCall call) {
    call.program = half;
    return run_(call);
  };

  // The killed connection comes first and the requested stop second, since gone_ can't be used
  // again after that.
  for (const auto& break_off : ways_to_break_off_) {
    std::jthread sending([&] {
      auto sent = corvel::run_helper_op(run_half, target, newer.request, body, gone_.get_token());
      ASSERT_FALSE(sent);
      // The first line of the text depends on how it broke off, so only the end is compared: the
      // caller is told that the result isn't confirmed.
      EXPECT_TRUE(sent.error().text.ends_with(
          "\nРезультат не подтверждён. Проверьте состояние сервера перед повтором."))
          << sent.error().text;
    });
    // Breaking off earlier would prove little; by now there is a temporary folder with part of a
    // program in it.
    host_->run("until [ -s " + root + "inbox/tmp*/pair/bin/ondrel-gateway ]; do sleep 0.05; done");
    break_off();
    sending.join();
    // pgrep fails when it finds nothing, so no ssh of this process may be left, whichever way was
    // taken.
    EXPECT_NE(std::system(("pgrep" + our_ssh_).c_str()), 0);
    // The server notices the break a little later and cleans up by itself. The files are compared
    // when its program has ended.
    host_->run("while pgrep -x python3; do sleep 0.05; done");
    EXPECT_EQ(files(), before);
  }
  // The same upload goes through afterwards, so nothing left over from the broken ones blocks it.
  EXPECT_EQ(send(newer), "");
}

TEST_F(ServiceTest, APowerCutLeavesTheOldStateOrTheNew) {
  // install() would put the whole release there; here the first upload is to be cut, so only the
  // account is prepared.
  ASSERT_EQ(ask(corvel::persistence_program(), request("persistence")), "");
  // The first installation has no managed folder yet, so its temporary folder lies in the home
  // itself.
  start_upload(deliver("install", release("0.6.0")), ".");
  host_->power_off();
  host_->power_on();
  inspect();
  EXPECT_EQ(summary(), "Headless not installed; loopback port available");

  install();
  const Delivery newer = deliver("stage", release("0.6.1"));
  start_upload(newer, root + "inbox");
  // Here the program is told to end and has time to clean up. The final ls prints nothing when the
  // inbox is empty.
  EXPECT_EQ(host_->run("pkill -TERM -x python3; cd " + root + "inbox; " +
                       "while [ -n \"$(ls)\" ]; do sleep 0.1; done; ls"),
            "")
      << "a login session that ends leaves nothing";
  // This time there is no signal to clean up on, so what is left has to be dealt with after the
  // start.
  start_upload(newer, root + "inbox");
  host_->power_off();
  host_->power_on();
  await_gateway();
  inspect();
  EXPECT_TRUE(runs());
  // Half a release must not count as one that waits, and the next line shows that it doesn't keep
  // the whole one out either.
  EXPECT_EQ(managed("queued"), "");
  EXPECT_EQ(send(newer), "");
}

TEST_F(ServiceTest, AnUpdateThatAPowerCutInterruptedIsTakenBack) {
  install();
  // As the supervisor of a gateway leaves it: the new pair is selected, nobody knows if it works.
  const TestRelease newer = release("0.6.1");
  ASSERT_EQ(send(deliver("stage", newer)), "");
  // The end mark isn't quoted, so the shell would expand dollar signs and backquotes in the
  // script. It has to do without them.
  host_->run("cat >/dev/shm/update.py <<END\n" + std::string(interrupted_update) + "END\n");
  // The script uses paths relative to the managed folder, hence the cd. A version's folder is
  // named after the digest of its archive, so the link shows that the new one is selected.
  EXPECT_EQ(host_->run("cd " + root + " && python3 /dev/shm/update.py " + std::to_string(port_) +
                       " && readlink current"),
            "versions/" + base::sha256_hex(newer.signed_files.archive) + "\n");
  host_->power_off();
  host_->power_on();
  await_gateway();
  inspect();
  // The gateway may run before the lock is gone, so the phase is read only after the wait below.
  EXPECT_TRUE(runs());
  EXPECT_EQ(summary(), "Preview, autostart on; gateway 0.6.0, mux 0.6.0 on disk");
  host_->run("while [ -e " + root + ".lock ]; do sleep 0.1; done");
  inspect();
  EXPECT_EQ(managed("phase"), "rolled-back");

  // What nobody can explain keeps the service down.
  host_->run("mkdir -m 700 " + root + ".lock; touch " + root + ".lock/other");
  // The lock now holds a file but no record of an update, so the start can't tell which version to
  // return to.
  host_->power_off();
  host_->power_on();
  // With -b the journal shows this start only, so the message can't come from an earlier one.
  const std::string log = "journalctl --user -b -u ondrel-headless-main";
  host_->run("until " + log + " | grep -q refused; do sleep 0.1; done");
  EXPECT_TRUE(host_->run(log).contains(
      "Boot recovery refused; inspect the managed transaction and user unit"));
  EXPECT_EQ(host_->run("pidof ondrel-gateway || echo none"), "none\n");
}

TEST_F(ServiceTest, RootMakesAnAccountForIt) {
  // Within this test `root` is the target and hides the path of the same name. Its uid is left
  // out, because the probe has to find it.
  corvel::ProvisionTarget root{host_->target(), host_->key(), "main", port_, {}};
  root.target.login = "root";
  auto probe = corvel::run_probe_op(run_, root, {});
  ASSERT_TRUE(probe) << probe.error().text;
  EXPECT_EQ(probe->summary, "Initial root access only");
  // The operations that follow work with the uid that the server has told, not with an assumed
  // one.
  root.uid = probe->uid;

  // The new account gets the keys of the account that is there already, so the same key opens
  // both.
  const std::string key = host_->run("cat .ssh/authorized_keys");
  // Gives the refusal, or an empty string where the account was made.
  auto prepare = [&](string_view login) {
    auto prepared = corvel::prepare_service_owner(run_, root, login, key, {});
    return prepared ? "" : prepared.error().text;
  };
  // Makes a group without an account and a home without an owner's account, so that each of them
  // is refused by itself and not just an existing login.
  host_->run("groupadd friends; mkdir /home/guest", "root");
  const std::string taken = "Account or group already exists; choose another login";
  EXPECT_EQ(prepare("deck"), taken);
  EXPECT_EQ(prepare("friends"), taken);
  EXPECT_EQ(prepare("guest"), "Home already exists; refusing to reuse it");
  EXPECT_EQ(prepare("svc_user-1"), "");
  // Run as the new account: only the owner may enter the folders or read the keys, and the account
  // lingers already without a further step.
  EXPECT_EQ(host_->run("id -un; stat -c %a . .ssh .ssh/authorized_keys; "
                       "loginctl show-user svc_user-1 -p Linger",
                       "svc_user-1"),
            "svc_user-1\n700\n700\n600\nLinger=yes\n");

  corvel::ProvisionTarget owner{host_->target(), host_->key(), "main", port_, {}};
  probe = corvel::run_probe_op(run_, owner, {});
  ASSERT_TRUE(probe) << probe.error().text;
  // An account that wasn't made by prepare_service_owner doesn't linger yet; the operation below
  // turns it on, and a new probe confirms it.
  EXPECT_FALSE(probe->linger);
  owner.uid = probe->uid;
  EXPECT_TRUE(corvel::run_persistence_op(run_, owner, probe->uid, {}));
  EXPECT_TRUE(corvel::run_probe_op(run_, owner, {})->linger);
}

}  // namespace
}  // namespace server
