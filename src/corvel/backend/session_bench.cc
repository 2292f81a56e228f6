// The way of a key: from the window's command to the connection, through the worker.
#include <benchmark/benchmark.h>

#include <atomic>

#include "base/thread.h"
#include "corvel/backend/attach_session.h"
#include "corvel/backend/testing/scripted_session.h"
#include "testing/allocations.h"

namespace corvel {
namespace {

/// The brain's pipe, until it is cut: what is written then is only counted.
class Wire : public headless::MuxTransport {
 public:
  // The pipe is shared with the scripted brain, whose answers still come through read() after the
  // cut.
  explicit Wire(std::shared_ptr<headless::MuxTransport> pipe) : pipe_(std::move(pipe)) {}

  base::Result<size_t> read(std::span<char> buffer) override { return pipe_->read(buffer); }
  base::Result<> write_all(std::string_view bytes) override {
    if (!is_cut) return pipe_->write_all(bytes);
    // Counted before the wake-up, so that the waiting loop finds a new value.
    ++writes;
    writes.notify_one();
    return {};
  }
  void close() override { pipe_->close(); }

  std::atomic<bool> is_cut = false;
  std::atomic<int> writes = 0;

 private:
  const std::shared_ptr<headless::MuxTransport> pipe_;
};

void BM_KeyToConnection(benchmark::State& state) {
  headless::ScriptedBrain brain;
  brain.say_hello();
  auto wire = std::make_shared<Wire>(brain.transport());
  WorkerState worker;
  auto [sender, events] = base::channel<WorkerEvent>(base::unbounded);
  auto thread = base::Thread::start("worker", [&, sender = std::move(sender)] {
                  auto session = open_local_session(greet_brain(wire, "main").value(), {});
                  attach_local_session(worker, sender, {*std::move(session), "", ""});
                }).value();
  answer(brain, "session.subscribe", session_state(1, "w[t:p,]"));
  auto event = events.recv();
  auto window = std::get<WorkerEvent::Attached>(std::move(event->what));
  window.commands.send({FarCommand::SelectByName{"p"}});
  uint32_t stream = 0;
  brain.await<mux_proto::Open>(&stream);
  brain.send(stream, mux_proto::Snapshot{.cols = 80, .rows = 24});
  std::optional<ActivePaneKey> pane;
  // The key holds an epoch that is given out when the pane is shown, so it has to be taken from
  // the event. Events that come before it are skipped.
  while (!pane) {
    auto told = window.events.recv();
    if (auto* opened = std::get_if<SessionEvent::TerminalOpened>(&told->what)) pane = opened->key();
  }

  // Cut only now, because subscribing and opening the pane need a brain that answers.
  wire->is_cut = true;
  size_t allocations = testing::allocations();
  for (auto _ : state) {
    // Read before the key is sent: if the count goes from 5 to 6 before wait(5) is reached, that
    // returns at once. Read afterwards, it could wait on 6 with no write to come.
    int written = wire->writes;
    window.commands.send({FarCommand::Input{*pane, "x"}});
    wire->writes.wait(written);
  }
  state.counters["allocations"] =
      static_cast<double>(testing::allocations() - allocations) / state.iterations();
  // The thread uses locals of this function by reference, so it must have finished before they go.
  worker.guard.revoke();
  thread.join();
}
// The worker does its part while this thread waits, which this thread's processor time would leave
// out.
BENCHMARK(BM_KeyToConnection)->UseRealTime();

}  // namespace
}  // namespace corvel
