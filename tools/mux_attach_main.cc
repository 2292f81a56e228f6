// Shows a pane of the local brain in this terminal: mux_attach [--instance NAME] [PANE]
//
// Without a name it takes the newest pane, and opens one where there is none. Ctrl+\ leaves
// it, and the shell goes on.
#include <fmt/format.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <termios.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <optional>
#include <string>
#include <string_view>

#include "headless/mux/local_mux.h"
#include "headless/mux/open_pane.h"
#include "headless/session/create.h"
#include "headless/session/session_state.h"
#include "platform/os/process_setup.h"
#include "platform/os/wait.h"

namespace {

using base::Result;
using namespace headless;
constexpr char leave_key = '\x1c';

/// Takes out what programs ask of their terminal: the brain answers it, and an answer of
/// this terminal would be typed into the pane as well.
class QuestionFilter {
 public:
  // Output may be cut in the middle of a sequence, so an unfinished tail waits in held_ for the
  // next call. With "ab\033[" and then "6n", the first call gives "ab" and the second nothing, as
  // the whole "\033[6n" is a question.
  std::string pass(std::string_view output) {
    held_ += output;
    std::string passed;
    for (std::string_view rest = held_;;) {
      size_t text = std::min(rest.find('\033'), rest.size());
      passed += rest.substr(0, text);
      rest.remove_prefix(text);
      std::optional<size_t> length = sequence_length(rest);
      if (!length) {
        // The tail is cut free only here because rest looks into held_, and erasing earlier would
        // leave it pointing at moved text.
        held_.erase(0, held_.size() - rest.size());
        return passed;
      }
      if (!is_question(rest.substr(0, *length))) passed += rest.substr(0, *length);
      rest.remove_prefix(*length);
    }
  }

 private:
  /// None while its end is missing.
  static std::optional<size_t> sequence_length(std::string_view text) {
    // A lone escape doesn't tell yet which kind of sequence it starts.
    if (text.size() < 2) return {};
    size_t end = 1;
    if (text[1] == '[') {
      // Skips parameters and intermediate bytes to the final one. In "\033[14t" that is the t at
      // index 4, which makes a length of 5. If it hasn't come yet, npos falls under the check for
      // a missing end below.
      end = text.find_first_not_of("0123456789;:<=>? !\"#$%&'()*+,-./", 2);
    } else if (std::string_view("]P_^X").contains(text[1])) {
      // These strings end with a bell or with "\033\\", whichever comes first. The latter has two
      // bytes, so end moves on to its backslash.
      end = std::min(text.find('\a', 2), text.find("\033\\", 2));
      if (end < text.size() && text[end] == '\033') ++end;
    }
    if (end >= text.size()) return {};
    // Other sequences count as two bytes. A longer one such as "\033(B" still comes out whole,
    // since its B follows as plain text.
    return end + 1;
  }
  // Expects a complete sequence from sequence_length. One that starts with "\033[" therefore has a
  // final byte, and what.back() has something to read.
  static bool is_question(std::string_view sequence) {
    std::string_view what = sequence.substr(2);
    if (sequence[1] == ']') return what.contains(";?");
    if (sequence[1] == 'P') return what.starts_with("+q") || what.starts_with("$q");
    if (sequence[1] != '[') return false;
    // The size questions are compared whole because t also ends commands: "\033[18t" is dropped,
    // while "\033[22t" passes.
    return std::string_view("cnx").contains(what.back()) || what.ends_with("$p") || what == "?u" ||
           what.starts_with(">q") || what == "14t" || what == "18t";
  }

  // Between calls this is empty or starts with the escape of an unfinished sequence.
  std::string held_;
};

/// Prints the pane's output and returns credit for it.
class Printer : public PaneMirror {
 public:
  explicit Printer(platform::Wake ended) : ended_(std::move(ended)) {}

  void set_stream(std::weak_ptr<MuxConnection> connection, uint32_t id) override {
    connection_ = std::move(connection);
    stream_ = id;
  }
  void apply_output(const mux_proto::Message& message) override {
    if (const auto* screen = std::get_if<mux_proto::Snapshot>(&message)) print(screen->bytes);
    if (const auto* end = std::get_if<mux_proto::StreamEnd>(&message)) set_end(end->text);
    if (const auto* output = std::get_if<mux_proto::Output>(&message)) {
      print(filter_.pass(output->bytes));
      auto connection = connection_.lock();
      // Counts the bytes as they came, not as they were printed. Otherwise the credit for dropped
      // questions and held tails would never go back.
      auto credit = static_cast<uint32_t>(output->bytes.size());
      if (connection) connection->queue_credit(stream_, credit);
    }
  }
  void set_end(const std::string& reason) override {
    // The text has to be in place before the wake, since type() reads it as soon as the descriptor
    // is readable.
    end_text = reason;
    ended_.set();
  }
  void set_input_paused(bool paused) override {
    // A pause is taken as the end of the pane here, and type() returns with this text.
    if (paused) set_end("the brain was replaced");
  }

  const platform::Descriptor& ended() const { return ended_.descriptor(); }
  std::string end_text;  // once that is readable

 private:
  static void print(std::string_view text) {
    while (!text.empty()) {
      // A write may take only a part, so the loop goes on with the rest.
      ssize_t count = write(STDOUT_FILENO, text.data(), text.size());
      if (count <= 0) return;
      text.remove_prefix(static_cast<size_t>(count));
    }
  }

  platform::Wake ended_;
  std::weak_ptr<MuxConnection> connection_;
  uint32_t stream_ = 0;
  QuestionFilter filter_;
};

// Gives the fallback when the size can't be read or has no columns. type() passes the last known
// size, so that such a failure doesn't look like a resize.
PaneSize own_size(PaneSize otherwise = {}) {
  winsize size{};
  if (ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) != 0 || size.ws_col == 0) return otherwise;
  return {.cols = size.ws_col, .rows = size.ws_row};
}

/// Passes keys on until the person leaves or the pane ends; gives the reason.
std::string type(PaneLink& link, const Printer& printer) {
  // The signal is ignored by default and wouldn't interrupt poll. With a handler, even an empty
  // one, poll fails and the loop gets to compare sizes.
  std::signal(SIGWINCH, [](int) {});  // ends the wait below
  std::array<pollfd, 2> waiting{{{STDIN_FILENO, POLLIN, 0}, {printer.ended().number(), POLLIN, 0}}};
  PaneSize size = own_size();
  while (true) {
    bool has_events = poll(waiting.data(), waiting.size(), -1) > 0;
    // Looks at the pane's end before the keys, so nothing more is sent to a pane that has ended.
    // After a failed poll, revents may be left from an earlier round, hence has_events.
    if (has_events && waiting[1].revents) return printer.end_text;
    if (PaneSize now = own_size(size); now != size) (void)link.send_resize(size = now);
    // No key is waiting after an interrupted poll, and read would block.
    if (!has_events) continue;
    std::array<char, 4096> buffer;
    ssize_t count = read(STDIN_FILENO, buffer.data(), buffer.size());
    std::string_view keys(buffer.data(), count > 0 ? count : 0);
    // No keys means that the input has ended or failed, which counts as leaving. The leave key
    // works anywhere in a block, and nothing of that block is sent.
    if (keys.empty() || keys.contains(leave_key)) return "left; the shell goes on";
    if (auto sent = link.send_input(keys); !sent) return sent.error().text;
  }
}

Result<std::string> choose_pane(MuxConnection& connection) {
  using base::ErrorKind::Other;
  constexpr std::chrono::seconds patience(10);
  auto reply = connection.request_text_error("session.subscribe", json::Object{}, patience);
  if (!reply) return base::fail(Other, reply.error());
  auto session = TRY(SessionState::from_value(*reply, "", base::Instant::clock::now()));
  auto panes = decode_session_states(session)->panes;
  // Relies on the list having the newest pane last.
  if (!panes.empty()) return panes.back()->pane_id;
  auto created = create_space(connection, {});
  if (!created) return base::fail(Other, created.error().text());
  return created->pane_id;
}

Result<std::string> attach(std::string_view instance, std::string pane) {
  auto mux = TRY(connect_local_mux(instance));
  auto connection = MuxConnection::connect(socket_transport(std::move(mux.socket)),
                                           mux_proto::ClientHello::create(mux.instance), {});
  if (!connection)
    return base::fail(base::ErrorKind::Other, hello_failure_text(connection.error()));
  if (pane.empty()) pane = TRY(choose_pane(**connection));
  auto printer = std::make_shared<Printer>(TRY(platform::Wake::create()));
  PaneHost host{*connection, std::make_shared<PaneRegistry>(), std::make_shared<ResendStore>()};

  // The steps that can return early stand above this line. From the change to raw mode until the
  // old one is restored there must be no return, or the person's shell would be left with a raw
  // terminal.
  termios before{};
  tcgetattr(STDIN_FILENO, &before);
  termios raw = before;
  cfmakeraw(&raw);
  tcsetattr(STDIN_FILENO, TCSANOW, &raw);
  auto opened = open_pane(host, printer, pane, own_size(), 1, OpenSize::Claim);
  // A failure to open becomes the reason instead of an early return, so that the terminal is still
  // restored.
  std::string reason = opened ? type(*opened->link, *printer) : opened.error().text;
  tcsetattr(STDIN_FILENO, TCSANOW, &before);
  fmt::print("\033c");  // whatever modes the pane's program has set
  return reason;
}

}  // namespace

int main(int argc, char** argv) {
  platform::set_up_process();
  std::span<char*> arguments(argv + 1, argv + argc);
  std::string_view instance;
  if (arguments.size() >= 2 && arguments[0] == std::string_view("--instance")) {
    instance = arguments[1];
    arguments = arguments.subspan(2);
  }
  // Keys are read one by one from a terminal whose mode is changed, so a pipe won't do.
  if (arguments.size() > 1 || !isatty(STDIN_FILENO)) {
    fmt::print(stderr, "usage, in a terminal: mux_attach [--instance NAME] [PANE]\n");
    return 2;
  }
  // An empty pane name makes attach() choose one.
  auto left = attach(instance, arguments.empty() ? "" : arguments[0]);
  fmt::print("[{}]\n", left ? *left : left.error().text);
  return left ? 0 : 1;
}
