// A brain in a process of its own, with programs that answer from memory, and a client that
// is connected to it: what the measurements of the road between them start from.
//
//   Stand stand(start_floods(stream));
//   auto pane = stand.open_pane();
//   pane->link->send_input("x");
#pragma once
#include <sys/types.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "headless/mux/open_pane.h"
#include "headless/terminal/glass_pane.h"
#include "peers/brain/program.h"

namespace bench {

/// Each byte that is typed makes the program write a whole stream.
brain::StartProgram start_floods(std::string stream);

/// Runs `body` in a process of its own and waits until that has called `ready`.
pid_t start_peer(const std::function<void(const std::function<void()>& ready)>& body);
void stop_peer(pid_t peer);

/// Make it before anything else that starts threads.
class Stand {
 public:
  /// The brain's name.
  static constexpr const char* instance = "bench";

  /// Without `programs` the panes run a shell as people have it.
  explicit Stand(brain::StartProgram programs = {});
  ~Stand();
  Stand(const Stand&) = delete;

  struct Pane {
    std::shared_ptr<headless::GlassPane> mirror;
    std::shared_ptr<headless::WakeSignal> wake;
    std::shared_ptr<std::atomic<unsigned>> wakes;
    std::shared_ptr<headless::PaneLink> link;

    void type(std::string_view bytes) const;
    /// Waits, as a view does, until so much of the pane's output is on the terminal.
    void await_output(uint64_t offset) const;
    uint64_t output() const { return mirror->progress().applied; }
  };
  /// A new pane, once its first screen is there.
  Pane open_pane() { return open_pane(host_); }
  /// The same over another connection to the brain.
  static Pane open_pane(const headless::PaneHost& host);
  /// One that is there already.
  static Pane open_pane(const headless::PaneHost& host, const std::string& id);
  static headless::PaneHost connect(std::shared_ptr<headless::MuxTransport> transport);

  pid_t brain() const { return brain_; }
  /// The folder that is home for brain and client.
  const std::string& home() const { return home_; }

 private:
  std::string home_;
  pid_t brain_ = 0;
  headless::PaneHost host_;
};

}  // namespace bench
