// Other programs that Corvel runs and talks to over pipes.
//
//   Child child = TRY(start_child({.program = "/usr/bin/ssh", .output = Stream::Pipe}));
//   char buffer[4096];
//   size_t count = TRY(child.output->read(buffer));
#pragma once
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "platform/os/pipe.h"
#include "platform/os/process.h"

namespace platform {

enum class Stream { Null, Pipe, Inherited };

struct Command {
  /// A path; `PATH` isn't searched.
  std::string program;
  std::vector<std::string> arguments;
  /// Set in the child, besides what it inherits.
  std::map<std::string, std::string> environment;
  bool inherits_environment = true;
  /// The working folder; this process's own where it is empty.
  std::string folder;
  Stream input = Stream::Null;
  Stream output = Stream::Null;
  Stream error = Stream::Null;
  /// A connection that becomes both input and output, in place of these two. It stays open here.
  const Descriptor* joined = nullptr;
};

/// A program with the ends of the pipes that were asked for. Whoever talks over
/// one moves it away.
struct Child : Process {
  std::optional<Pipe> input;
  std::optional<Pipe> output;
  std::optional<Pipe> error;
};

base::Result<Child> start_child(const Command& command);

/// Starts `program` as soon as this process has ended, however it ends.
base::Result<> start_after_exit(const std::string& program);

}  // namespace platform
