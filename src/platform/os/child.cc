#include "platform/os/child.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "platform/os/start_process.h"

namespace platform {

using base::Result;

namespace {

std::vector<std::string> environment_of(const Command& command) {
  std::vector<std::string> entries;
  for (char** entry = environ; command.inherits_environment && *entry; ++entry) {
    std::string text = *entry;
    if (!command.environment.contains(text.substr(0, text.find('='))))
      entries.push_back(std::move(text));
  }
  for (const auto& [name, value] : command.environment) entries.push_back(name + "=" + value);
  return entries;
}

struct PipeEnds {
  Descriptor read;
  Descriptor write;
};

Result<PipeEnds> new_pipe() {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return last_failure();
  return PipeEnds{Descriptor(ends[0]), Descriptor(ends[1])};
}

/// Makes the child's side of one standard stream and keeps ours, if there is one.
Result<Descriptor> open_stream(Stream stream, int number, std::optional<Pipe>& ours) {
  if (stream == Stream::Inherited) {
    Descriptor copy(fcntl(number, F_DUPFD_CLOEXEC, 3));
    if (copy || errno != EBADF) return copy ? Result<Descriptor>(std::move(copy)) : last_failure();
  }
  if (stream != Stream::Pipe) {
    Descriptor null(open("/dev/null", O_RDWR | O_CLOEXEC));
    if (!null) return last_failure();
    return null;
  }
  PipeEnds ends = TRY(new_pipe());
  bool child_reads = number == STDIN_FILENO;
  Descriptor& own_end = child_reads ? ends.write : ends.read;
  if (fcntl(own_end.number(), F_SETFL, O_NONBLOCK) != 0) return last_failure();
  ours = TRY(Pipe::create(std::move(own_end)));
  return std::move(child_reads ? ends.read : ends.write);
}

}  // namespace

Result<Child> start_child(const Command& command) {
  std::optional<Pipe> input, output, error;
  Descriptor child_input = TRY(command.joined ? command.joined->duplicate()
                                              : open_stream(command.input, STDIN_FILENO, input));
  Descriptor child_output =
      TRY(command.joined ? command.joined->duplicate()
                         : open_stream(command.output, STDOUT_FILENO, output));
  Descriptor child_error = TRY(open_stream(command.error, STDERR_FILENO, error));
  pid_t process = TRY(start_process({
      .program = command.program,
      .arguments = command.arguments,
      .environment = environment_of(command),
      .folder = command.folder,
      .streams = {child_input.number(), child_output.number(), child_error.number()},
  }));
  return Child{Process(process), std::move(input), std::move(output), std::move(error)};
}

Result<> start_after_exit(const std::string& program) {
  // The helper's input ends when the last holder of the other end is gone, and
  // that is this process: nobody needs to look for a process number, which
  // another program may have taken over by then.
  PipeEnds until_exit = TRY(new_pipe());
  Command inherited;
  TRY(start_process({
      .program = "/bin/sh",
      .arguments = {"-c", R"(read -r _; exec "$1" </dev/null)", "sh", program},
      .environment = environment_of(inherited),
      .streams = {until_exit.read.number(), STDOUT_FILENO, STDERR_FILENO},
      .session = ProcessStart::Session::Own,
  }));
  until_exit.write.release();
  return {};
}

}  // namespace platform
