// Answers requests about files, and takes those that clients send, on a thread of its own: a slow
// disk must not hold up anybody's terminal.
#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "base/channel.h"
#include "base/thread.h"
#include "mux_proto/control.h"

namespace brain {

class FileDesk {
 public:
  /// `answered` is called on the desk's thread whenever there is a reply.
  static base::Result<FileDesk> open(std::function<void()> answered);

  void ask(uint64_t client, mux_proto::Request request) {
    questions_.send({client, std::move(request)});
  }
  /// What the client hasn't finished is forgotten.
  void client_left(uint64_t client) { questions_.send({client, std::nullopt}); }

  struct Reply {
    uint64_t client = 0;
    std::string frame;
  };
  /// The next reply, if there is one.
  std::optional<Reply> take_reply();

 private:
  struct Question {
    uint64_t client = 0;
    /// None: the client has left.
    std::optional<mux_proto::Request> request;
  };

  FileDesk() = default;

  base::Thread thread_;  // ends when the channel below is closed
  base::Sender<Question> questions_;
  base::Receiver<Reply> replies_;
};

}  // namespace brain
