// A multiplexer server: shells that live on when their clients go. One thread does all
// the work in turns, and never waits for a client, a program or a disk.
//
//   auto brain = TRY(Brain::start("main", start_shells(environment)));
//   brain->run();      // until another thread or a signal handler calls stop()
#pragma once
#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "mux_proto/hello.h"
#include "peers/brain/client.h"
#include "peers/brain/entrance.h"
#include "peers/brain/file_desk.h"
#include "peers/brain/program.h"
#include "peers/brain/session.h"
#include "platform/os/wait.h"

namespace brain {

class Brain : private Host {
 public:
  /// Clients can connect when this returns, and are served by run().
  static base::Result<std::unique_ptr<Brain>> start(const std::string& instance,
                                                    StartProgram start_program);

  void run();

  // Other threads and signal handlers may call these two.
  /// Ends all shells and then run().
  void stop() { order(Order::Stop); }
  /// Acts as if a newer brain took over: clients are sent away and come back to the same
  /// shells.
  void upgrade() { order(Order::Upgrade); }

  const std::string& socket() const { return entrance_->socket(); }

 private:
  enum class Order { None, Upgrade, Stop };

  Brain(platform::Wake wake, mux_proto::ServerHello hello, StartProgram start_program);
  void order(Order order) {
    order_ = order;
    wake_.set();
  }

  const mux_proto::ServerHello& hello() const override { return hello_; }
  std::shared_ptr<Pane> find_pane(std::string_view id) const override {
    return session_.find_pane(id);
  }
  void answer(Client& client, mux_proto::Request request) override;

  void take_turn();
  void greet_callers();
  void publish();
  void say_goodbye();

  platform::Wake wake_;
  std::atomic<Order> order_ = Order::None;
  const mux_proto::ServerHello hello_;
  Session session_;
  std::vector<std::unique_ptr<Client>> clients_;
  uint64_t last_client_ = 0;
  uint64_t last_event_ = 0;
  // Threads that set `wake_`
  std::optional<Entrance> entrance_;
  std::optional<FileDesk> files_;
};

}  // namespace brain
