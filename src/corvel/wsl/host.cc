#include "corvel/wsl/host.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>

#include "base/ascii.h"
#include "corvel/backend/worker_event.h"
#include "corvel/wsl/carrier/wsl_link.h"
#include "corvel/wsl/output.h"
#include "headless/mux/local_mux.h"
#include "platform/os/disk.h"
#include "platform/os/environment.h"
#include "platform/os/path.h"

namespace corvel {

using base::ErrorKind;
using base::Instant;
using base::Result;
using platform::PipeReader;
using platform::Waited;
using platform::Want;

namespace {

constexpr size_t kept_output = 65'536;
constexpr size_t kept_errors = 2048;

std::unexpected<base::Error> explain_start(const base::Error& error) {
  if (error.kind == ErrorKind::NotFound) return base::fail(ErrorKind::Other, brain_not_running);
  return base::fail(ErrorKind::Other, first_diagnostic_line("wsl.exe: " + error.text));
}

Result<std::string> locate_wsl_exe() {
  std::string root = platform::environment_variable("SystemRoot").value_or("");
  auto info = platform::disk().info(root, platform::Links::Follow);
  if (!info || info->kind != platform::FileKind::Folder)
    return base::fail(ErrorKind::Other, "Cannot locate Windows system directory");
  return platform::join_path(root, "System32/wsl.exe");
}

bool has_any(std::string_view text, std::initializer_list<std::string_view> phrases) {
  return std::ranges::any_of(phrases, [&](auto phrase) { return text.contains(phrase); });
}

// ---- Listing ----

struct Listing {
  int code = 0;
  std::string output;
  std::string errors;
};

/// Waits for the program and all that it has written.
Result<Listing> run_listing(const std::string& program) {
  const Instant deadline = Instant::clock::now() + std::chrono::seconds(5);
  using enum platform::Stream;
  auto child = platform::start_child({.program = program,
                                      .arguments = {"-l", "--running", "--quiet"},
                                      .output = Pipe,
                                      .error = Pipe});
  if (!child) return explain_start(child.error());
  Listing listing;
  PipeReader output = TRY(PipeReader::start("corvel-wsl-pipe", *std::move(child->output),
                                            platform::keep_first(listing.output, kept_output)));
  PipeReader errors = TRY(PipeReader::start("corvel-wsl-pipe", *std::move(child->error),
                                            platform::keep_first(listing.errors, kept_errors)));
  const platform::Descriptor ended = TRY(child->end_signal());
  for (const auto* signal : {&output.end_signal(), &errors.end_signal(), &ended}) {
    if (TRY(platform::wait_for(*signal, Want::Read, deadline)) == Waited::TimedOut)
      return base::fail(ErrorKind::Other, "Таймаут опроса WSL (5 с)");
  }
  (void)output.finish();
  (void)errors.finish();
  listing.code = TRY(child->wait());
  return listing;
}

/// The shell's way from inside a distribution to the brain's socket. It writes a greeting first.
/// The last argument is the carrier, for distributions that have Python.
constexpr const char* relay_script = R"(inst="$1"
[ -n "$inst" ] && [ -n "$HOME" ] || exit 42
if [ -n "$3" ] && [ -x /usr/bin/python3 ]; then
  exec /usr/bin/python3 -I -S -B -c 'import base64,sys;exec(base64.b64decode(sys.argv.pop()))' "$inst" "$2" "$3"
fi
dir="$HOME/.local/state/ondrel/mux/$inst"
if [ "${#dir}" -gt 84 ]; then
  uid=$(id -u 2>/dev/null) || exit 42
  dir="/tmp/ondrel-$uid/$inst"
fi
sock="$dir/brain.sock"
if [ -L "$dir" ] || [ ! -d "$dir" ] || [ -L "$sock" ] || [ ! -S "$sock" ]; then
  exit 42
fi
uid=$(id -u 2>/dev/null) || exit 42
if command -v stat >/dev/null 2>&1; then
  meta=$(stat -c '%u:%a' "$dir" 2>/dev/null) || exit 42
  case "$meta" in
    "$uid:"[0-7]00) ;;
    *) exit 42 ;;
  esac
fi
if command -v socat >/dev/null 2>&1; then
  printf ODRAW001 || exit 42
  exec socat - "UNIX-CONNECT:$sock"
fi
find_mux() {
  cand="$HOME/.local/share/ondrel/mux/current/ondrel-mux"
  if [ -x "$cand" ] && [ ! -d "$cand" ]; then
    printf '%s\n' "$cand"
    return 0
  fi
  best=""
  for cand in "$HOME"/.local/share/ondrel/mux/*/ondrel-mux; do
    [ -x "$cand" ] && [ ! -d "$cand" ] || continue
    case "$cand" in
      */current/ondrel-mux) continue ;;
    esac
    if [ -z "$best" ] || [ "$cand" -nt "$best" ]; then
      best="$cand"
    fi
  done
  if [ -n "$best" ]; then
    printf '%s\n' "$best"
    return 0
  fi
  for cand in "$HOME"/.local/share/ondrel/corvel/helpers/*/ondrel-mux; do
    [ -x "$cand" ] && [ ! -d "$cand" ] || continue
    if [ -z "$best" ] || [ "$cand" -nt "$best" ]; then
      best="$cand"
    fi
  done
  if [ -n "$best" ]; then
    printf '%s\n' "$best"
    return 0
  fi
  command -v ondrel-mux 2>/dev/null || return 1
}
bin=$(find_mux) || exit 42
[ -n "$bin" ] && [ -x "$bin" ] || exit 42
printf ODRAW001 || exit 42
exec "$bin" attach --instance "$inst" --stdio
)";

}  // namespace

Result<std::string> check_wsl_instance_name(std::string_view name) {
  if (name.empty()) return "main";
  if (headless::validate_instance_name(name)) return std::string(name);
  return base::fail(ErrorKind::Other, fmt::format("Некорректное имя инстанса WSL: {}", name));
}

Result<std::vector<std::string>> list_running_distributions() {
  Listing listing = TRY(run_listing(TRY(locate_wsl_exe())));
  if (listing.code == 0) return parse_wsl_list_output(wsl_output_text(listing.output));
  auto message = first_output_line(listing.errors);
  if (!message) message = first_output_line(listing.output);
  // `wsl` also fails where there is no distribution to list.
  bool is_none =
      !message || has_any(base::to_ascii_lower(*message),
                          {"no running", "no installed", "нет запущенных", "нет установленных"});
  if (is_none) return std::vector<std::string>();
  return base::fail(ErrorKind::Other, *std::move(message));
}

// ---- The stream ----

WslStream::WslStream(platform::Child child)
    : child_(std::move(child)),
      link_(open_wsl_link(*std::move(child_.output), *std::move(child_.input))) {}

Result<std::shared_ptr<WslStream>> WslStream::start(platform::Child child) {
  std::shared_ptr<WslStream> stream(new WslStream(std::move(child)));
  stream->error_reader_ =
      TRY(PipeReader::start("corvel-wsl-stderr", *std::move(stream->child_.error),
                            platform::keep_first(stream->errors_, kept_errors)));
  return stream;
}

std::optional<std::string> WslStream::exit_failure() {
  constexpr int no_brain = 42;
  const Instant deadline = Instant::clock::now() + std::chrono::milliseconds(250);
  auto ended = child_.end_signal();
  bool has_ended = ended && platform::wait_for(*ended, Want::Read, deadline) == Waited::Ready;
  auto code = has_ended ? child_.wait() : Result<int>(0);
  if (!code || *code == 0) return std::nullopt;
  if (*code == no_brain) return brain_not_running;
  (void)error_reader_->finish();
  auto line = first_output_line(errors_);
  if (!line) return fmt::format("WSL attach exit {}", *code);
  bool is_absent =
      has_any(base::to_ascii_lower(*line), {"connection refused", "no such file or directory"});
  return is_absent ? brain_not_running : line;
}

std::string WslStream::explain(std::string_view error) {
  return exit_failure().value_or(first_diagnostic_line(error));
}

Result<std::shared_ptr<WslStream>> open_wsl_stream(const std::string& distro,
                                                   const std::string& instance) {
  using enum platform::Stream;
  auto child = platform::start_child(
      {.program = TRY(locate_wsl_exe()),
       .arguments = {"--distribution", distro, "--exec", "/bin/sh", "-c", relay_script, "_",
                     instance, distro, carrier_script_base64()},
       .input = Pipe,
       .output = Pipe,
       .error = Pipe});
  if (!child) return explain_start(child.error());
  return WslStream::start(*std::move(child));
}

}  // namespace corvel
