// Reaches into the distributions with Windows' own `wsl.exe`. None is ever started: they must run
// already.
//
//   std::vector<std::string> running = TRY(list_running_distributions());
//   std::shared_ptr<WslStream> stream = TRY(open_wsl_stream("Debian", "main"));
//   auto brain = greet_brain(stream, "main");
//   if (!brain) failure = stream->explain(brain.error().text);
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "headless/mux/transport.h"
#include "platform/os/child.h"
#include "platform/os/pipe_reader.h"

namespace corvel {

/// The name to use: "main" for none. The error is a text for the user, here and below.
base::Result<std::string> check_wsl_instance_name(std::string_view name);

/// Takes 5 s at most.
base::Result<std::vector<std::string>> list_running_distributions();

/// The pipe to a brain inside a distribution, with the place for pasted pictures that belongs to
/// it. The program that carries it ends with the object.
class WslStream : public headless::MuxTransport {
 public:
  static base::Result<std::shared_ptr<WslStream>> start(platform::Child child);

  std::shared_ptr<headless::AttachmentStore> side_handle() override { return link_->side_handle(); }
  base::Result<size_t> read(std::span<char> buffer) override { return link_->read(buffer); }
  base::Result<> write_all(std::string_view bytes) override { return link_->write_all(bytes); }
  void close() override { link_->close(); }

  /// Why there is no brain, for the user: the program knows better than whoever lost it.
  std::string explain(std::string_view error);

 private:
  explicit WslStream(platform::Child child);
  std::optional<std::string> exit_failure();

  platform::Child child_;
  const std::shared_ptr<headless::MuxTransport> link_;
  std::string errors_;  // the reader's, until that has finished
  std::optional<platform::PipeReader> error_reader_;
};

/// The stream is there at once; whether a brain is behind it is told by the first read.
base::Result<std::shared_ptr<WslStream>> open_wsl_stream(const std::string& distro,
                                                         const std::string& instance);

}  // namespace corvel
