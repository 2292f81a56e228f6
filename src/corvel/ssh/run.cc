/*
 * Runs one child program with all three standard streams piped: one thread feeds its input and two
 * drain its output and error text, so that no full pipe can block the others. The calling thread
 * waits under one deadline, in a fixed order: output ended, error text ended, process ended, and
 * then it joins the writer. run_ssh_program reports the end without judging it. run_ssh_command
 * turns a nonzero status into the text of explain_exit and hands out the output when the status is
 * 0 and the request went out whole.
 */
#include "corvel/ssh/run.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/result.h"
#include "base/thread.h"
#include "platform/os/pipe_reader.h"

namespace corvel {

using base::ErrorKind;
using base::refuse;
using base::Result;
using platform::PipeReader;

namespace {

constexpr size_t longest_reply = 4 << 20;
constexpr size_t kept_errors = 4096;

/// Writes a request on a thread of its own: the program may begin to answer before it has read all.
class RequestWriter {
 public:
  RequestWriter(platform::Pipe pipe, std::string_view request,
                std::span<const std::string_view> body)
      : canceller_(pipe.canceller()),
        thread_(base::Thread::start(
            "corvel-ssh-io", [this, request, body, pipe = std::move(pipe)]() mutable {
              // Closes the pipe at its end: the request is complete.
              platform::Pipe input = std::move(pipe);
              auto write = [&](std::string_view part) { return input.write_all(part).has_value(); };
              // The first part that fails stops the rest: && skips the body, and all_of ends
              // early.
              is_sent_ = write(request) && std::ranges::all_of(body, write);
            })) {}
  ~RequestWriter() { (void)finish(); }

  bool has_started() const { return thread_.has_value(); }
  /// Whether the program took the whole request. To be called once it has ended and reads no more.
  bool finish() {
    // Wakes a write that is stuck on a full pipe; without it the join could wait for a program
    // that never reads. The destructor comes here again after an explicit call, so both steps must
    // bear repetition.
    canceller_.cancel();
    if (thread_) thread_->join();
    return is_sent_;
  }

 private:
  // Taken from the pipe before the thread's lambda moves that away, so it has to stay declared
  // ahead of thread_.
  platform::Canceller canceller_;
  bool is_sent_ = false;  // the thread's, until it is joined
  // Declared last because the thread starts in this initializer and writes is_sent_, which must
  // have its own initial value by then.
  Result<base::Thread> thread_;
};

Result<PipeReader> read_pipe(std::optional<platform::Pipe>& pipe, platform::ByteSink sink) {
  auto reader = PipeReader::start("corvel-ssh-io", *std::move(pipe), std::move(sink));
  if (!reader) return refuse("Не удалось запустить поток SSH");
  return reader;
}

}  // namespace

Result<SshExit> run_ssh_program(SshCommand command, std::string_view request,
                                const SshDeadline& deadline,
                                std::span<const std::string_view> body) {
  // Comes before the start, so a deadline that has passed or was called off starts no process.
  TRY(deadline.check());
  using enum platform::Stream;
  command.command.input = command.command.output = command.command.error = Pipe;
  auto child = platform::start_child(command.command);
  if (!child) return refuse("Не удалось запустить системный OpenSSH");

  // The readers' sinks write to these two, so they are declared first: locals die in reverse
  // order, and an early return drops the readers before their targets.
  SshExit exit;
  SshDiagnosis diagnosis;
  auto keep_errors = platform::keep_first(exit.errors, kept_errors + 1);
  PipeReader errors = TRY(read_pipe(child->error, [&](std::string_view bytes) {
    diagnosis.read(bytes);
    return keep_errors(bytes);
  }));
  PipeReader output = TRY(read_pipe(child->output, [&](std::string_view bytes) {
    exit.output += bytes;
    // Appends first and tests afterwards: 4,194,304 bytes still pass, and one more ends the
    // reading with a size that the check below recognizes.
    return exit.output.size() <= longest_reply;
  }));
  RequestWriter writer(*std::move(child->input), request, body);
  if (!writer.has_started()) return refuse("Не удалось запустить поток SSH");

  TRY(deadline.await(output.end_signal(), platform::Want::Read));
  // Until the reader has finished, exit.output belongs to its thread, so the size is looked at
  // after this.
  if (!output.finish()) return refuse("Ошибка чтения ответа SSH");
  if (exit.output.size() > longest_reply) return refuse("Ответ SSH превысил 4 МиБ");
  TRY(deadline.await(errors.end_signal(), platform::Want::Read));
  if (!errors.finish()) return refuse("Ошибка чтения stderr SSH");
  auto ended = child->end_signal();
  if (!ended) return refuse("Не удалось получить результат SSH");
  TRY(deadline.await(*ended, platform::Want::Read));
  auto code = child->wait();
  if (!code) return refuse("Не удалось получить результат SSH");

  exit.code = *code;
  exit.failure = diagnosis.failure();
  // Only now, with the process gone: finish() cancels, and any earlier it could cut off a request
  // that was still being read.
  exit.is_request_sent = writer.finish();
  return exit;
}

base::Error explain_exit(const SshExit& exit) {
  // The status `ssh` gives for errors of its own. A remote command that exits with 255 looks the
  // same.
  constexpr int failed_connection = 255;
  auto error = [](std::string text, int status = 0) {
    return base::Error{ErrorKind::Other, status, std::move(text)};
  };
  if (exit.code == failed_connection) {
    return error(exit.failure ? exit.failure->text
                              : "SSH: соединение завершилось без пояснения (код 255). Проверьте "
                                "адрес, порт и способ входа.");
  }
  // What our commands answer where they find no Python to run in.
  bool lacks_python = exit.output == "python3-required\n" || exit.output == "python3-required\r\n";
  if (exit.code == 1 && lacks_python) {
    return error(
        "Вход по SSH выполнен. На сервере недоступен /usr/bin/python3. Проверьте установку Python "
        "3 "
        "и права на запуск.");
  }
  // Status 3 gives a text ending in "(3)" and the number 3, while the errors above carry 0.
  return error(fmt::format("Ошибка команды SSH ({})", exit.code), exit.code);
}

Result<std::string> run_ssh_command(SshCommand command, std::string_view request,
                                    const SshDeadline& deadline,
                                    std::span<const std::string_view> body) {
  auto exit = run_ssh_program(std::move(command), request, deadline, body);
  if (!exit) {
    exit.error().number = 0;  // the system's: no command has ended
    return std::unexpected(std::move(exit).error());
  }
  // Goes before the check of the request: a program that fails early often leaves the request
  // unread, and its own reason says more.
  if (exit->code != 0) return std::unexpected(explain_exit(*exit));
  if (!exit->is_request_sent) return refuse("Не удалось полностью передать запрос SSH");
  return std::move(exit->output);
}

}  // namespace corvel
