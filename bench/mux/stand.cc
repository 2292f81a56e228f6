/*
 * Forks a process that runs the brain, connects a client to it from the calling process, and opens
 * panes whose output can be waited for. The order matters: the home folder is furnished first,
 * then the brain is forked, and the client connects only once the brain has reported that it is
 * up. Typed bytes travel over a pane's link to the brain, where a Flood answers each with one pass
 * of a shared string. A wake signal handed to the pane's mirror bumps a counter, and await_output
 * sleeps on that counter.
 */
#include "bench/mux/stand.h"

#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <thread>

#include "base/fatal.h"
#include "bench/measuring.h"
#include "headless/mux/local_mux.h"
#include "headless/session/create.h"
#include "peers/brain/brain.h"
#include "peers/brain/shell.h"
#include "platform/os/disk.h"
#include "platform/os/wait.h"
#include "testing/furnish_home.h"

namespace bench {
namespace {

class Flood : public brain::Program {
 public:
  explicit Flood(std::shared_ptr<const std::string> stream)
      : stream_(std::move(stream)), ready_(must(platform::Wake::create())) {}

  const platform::Descriptor& terminal() const override { return ready_.descriptor(); }
  const platform::Descriptor& end() const override { return never_; }

  base::Result<size_t> read(std::span<char> buffer) override {
    // The wake is taken only when nothing is owed, so the descriptor stays readable between the
    // chunks of a stream.
    if (wanted_ == 0) {
      ready_.take();
      return std::unexpected(base::system_error(EAGAIN));
    }
    // The copy stops at the end of the stream, so no read spans two passes. A stream of 10 bytes
    // read with a buffer of 4 gives 4, 4 and 2; then the place goes back to 0 and one pass is
    // struck off.
    size_t count = stream_->copy(buffer.data(), buffer.size(), place_);
    place_ += count;
    if (place_ == stream_->size()) {
      place_ = 0;
      --wanted_;
    }
    return count;
  }
  base::Result<size_t> write(std::string_view bytes) override {
    wanted_ += bytes.size();
    ready_.set();
    return bytes.size();
  }

 private:
  std::shared_ptr<const std::string> stream_;
  platform::Wake ready_;
  platform::Descriptor never_;
  size_t place_ = 0;
  size_t wanted_ = 0;
};

}  // namespace

brain::StartProgram start_floods(std::string stream) {
  auto shared = std::make_shared<const std::string>(std::move(stream));
  return [shared](const std::string&, platform::TerminalSize,
                  const brain::Login&) -> base::Result<std::unique_ptr<brain::Program>> {
    return std::make_unique<Flood>(shared);
  };
}

// ---- Processes ----

pid_t start_peer(const std::function<void(const std::function<void()>& ready)>& body) {
  // Made before the fork, so that both processes hold the same wake: the child sets it and the
  // parent waits for it.
  platform::Wake ready = must(platform::Wake::create());
  pid_t peer = fork();
  if (peer == 0) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);  // a measurement may be broken off
    body([&] { ready.set(); });
    // Leaves without the exit handlers and static destructors that the child inherited from the
    // parent.
    std::_Exit(0);
  }
  auto patience = base::Instant::clock::now() + std::chrono::seconds(10);
  auto waited = wait_for(ready.descriptor(), platform::Want::Read, patience);
  if (!waited || *waited != platform::Waited::Ready) base::fatal("the other process did not start");
  return peer;
}

void stop_peer(pid_t peer) {
  kill(peer, SIGKILL);
  waitpid(peer, nullptr, 0);
}

// ---- The stand ----

Stand::Stand(brain::StartProgram programs) {
  char home[] = "/tmp/mux-bench-XXXXXX";
  if (!mkdtemp(home)) base::fatal("there is no room for a folder in /tmp");
  home_ = home;
  // Comes before the fork, so that what it changes in this process holds for the brain too.
  testing::furnish_home(home_);
  if (!programs) programs = brain::start_shells(testing::shell_environment());
  // The child works on its own copy of this memory, so moving `programs` there leaves the parent's
  // alone. Readiness is reported after the start has succeeded, and the connect below relies on
  // that.
  brain_ = start_peer([&](const std::function<void()>& ready) {
    auto brain = must(brain::Brain::start(instance, std::move(programs)));
    ready();
    brain->run();
  });

  auto socket = must(headless::connect_local_mux(instance)).socket;
  host_ = connect(headless::socket_transport(std::move(socket)));
}

headless::PaneHost Stand::connect(std::shared_ptr<headless::MuxTransport> transport) {
  auto connection = headless::MuxConnection::connect(std::move(transport),
                                                     mux_proto::ClientHello::create(instance), {});
  if (!connection) base::fatal("{}", headless::hello_failure_text(connection.error()));
  return {*connection, std::make_shared<headless::PaneRegistry>(),
          std::make_shared<headless::ResendStore>()};
}

Stand::~Stand() {
  // The client lets go of its connection first, then the brain dies, and the folder goes last,
  // when that process can no longer write to it.
  host_ = {};
  stop_peer(brain_);
  (void)platform::remove_tree(home_);
}

Stand::Pane Stand::open_pane(const headless::PaneHost& host) {
  auto created = headless::create_space(*host.connection, {});
  if (!created) base::fatal("no pane: {}", created.error().text());
  return open_pane(host, created->pane_id);
}

Stand::Pane Stand::open_pane(const headless::PaneHost& host, const std::string& id) {
  Pane pane;
  pane.wakes = std::make_shared<std::atomic<unsigned>>(0);
  // The callback holds the counter itself and not the Pane, which is moved or copied to the caller
  // while the signal lives on.
  pane.wake = std::make_shared<headless::WakeSignal>([wakes = pane.wakes] {
    ++*wakes;
    wakes->notify_all();
    return true;
  });
  pane.mirror = std::make_shared<headless::GlassPane>(headless::PaneIdentity{.pane_id = id}, 80, 24,
                                                      pane.wake);
  pane.mirror->start_publishing();
  pane.link =
      must(headless::open_pane(host, pane.mirror, id, {}, 1, headless::OpenSize::Claim)).link;
  while (!pane.mirror->attached_stream()) std::this_thread::yield();
  return pane;
}

void Stand::Pane::type(std::string_view bytes) const {
  if (auto typed = link->send_input(bytes); !typed) base::fatal("{}", typed.error().text);
}

void Stand::Pane::await_output(uint64_t offset) const {
  while (true) {
    // Read before the output is checked. If a wake raises the counter from 4 to 5 after the check,
    // waiting on 4 returns at once; read later, that wake would be lost and the wait might never
    // end.
    unsigned seen = *wakes;
    mirror->note_seen();
    if (output() >= offset) return;
    wake->fire(headless::WakeSignal::Side::View);
    wakes->wait(seen);
  }
}

}  // namespace bench
