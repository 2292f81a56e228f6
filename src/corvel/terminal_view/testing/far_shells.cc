/*
 * Plays a far brain and its shells against a FarSession, by the test's manual clock. What the
 * window writes is queued in to_brain with an arrival time, acted on by the shells, and answered
 * through to_window, so delay, silence and a cut connection need no real network. connect() and
 * restore() only prepare; each run() then attaches, works or retries when the time has come.
 * connections_ also keeps lost connections, whose last input may still arrive; while session_ is
 * set, the last entry is the one in use.
 */
#include "corvel/terminal_view/testing/far_shells.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <thread>
#include <utility>

#include "corvel/backend/testing/scripted_session.h"
#include "headless/attachments/attachment_store.h"
#include "headless/session/session_state.h"

namespace corvel {

using base::Instant;
using std::chrono::seconds;

// ---- A shell ----

std::string FarShell::type(std::string_view bytes, std::vector<std::string>& runs) {
  // Both marks are six bytes long, so removing the size of paste_begins below fits either of them.
  constexpr std::string_view paste_begins = "\x1b[200~", paste_ends = "\x1b[201~";
  std::string echo;
  // Empties the line, then returns to the first column, erases what is there and prints the prompt
  // again.
  auto renew = [&] {
    line.clear();
    echo += "\r\x1b[K" + prompt();
  };
  while (!bytes.empty()) {
    const char key = bytes[0];
    if (bytes.starts_with(paste_begins) || bytes.starts_with(paste_ends)) {
      // Kept in the shell, not in this call, so a paste may arrive in several pieces.
      is_pasting = bytes.starts_with(paste_begins);
      bytes.remove_prefix(paste_begins.size());
      continue;
    }
    bytes.remove_prefix(1);
    if (key == '\x03') {  // Ctrl+C
      is_pasting = false;
      renew();
    } else if (key == '\x15' && !is_pasting) {  // Ctrl+U
      renew();
    } else if (key == '\r' && !is_pasting) {
      // Outside a paste "ls\r" adds "ls" to runs, and an empty line only gives a new prompt.
      // Inside a paste the return falls through to the last branch and becomes part of the line.
      if (!line.empty()) runs.push_back(line);
      echo += "\r\n";
      renew();
    } else if (key != '\x1b') {
      line += key;
      echo += key;
    }
  }
  return echo;
}

// ---- A connection ----

struct FarShells::Connection {
  headless::ScriptedBrain brain;
  BrainHandle handle;
  // Plain pointers into shells_: an entry must go before its shell does.
  std::map<uint32_t, FarShell*> streams;
  /// The pane of each, also when its shell has gone.
  std::map<uint32_t, std::string> panes;
  std::deque<Frame> to_brain;
  std::deque<Frame> to_window;
  /// Since then the brain owes a sign of life.
  std::optional<Instant> unanswered;
  Instant last_life;
};

// Goes through the queue in one of two forms: with `upload`, waiting for the time `stored`, or
// with `typed` and `reply`, waiting for the brain's acknowledgement.
struct FarShells::Picture {
  Instant stored;
  std::optional<FarCommand::PasteImage::Upload> upload;
  /// The path is typed, and the brain's word isn't here yet.
  base::Receiver<std::optional<std::string>> typed;
  base::Sender<std::optional<std::string>> reply;
};

// uuid reads this->name because the parameter of that name has been moved from; the member must be
// initialized first.
FarShells::FarShells(std::string name, const std::vector<std::string>& shells,
                     const platform::ManualClock& clock)
    : name(std::move(name)), uuid("brain of " + this->name), clock_(clock) {
  for (const std::string& shell : shells) add(shell);
}

FarShells::~FarShells() {
  stop_working();
}

std::vector<std::string> FarShells::names() const {
  std::vector<std::string> names;
  for (const auto& shell : shells_) names.push_back(shell->name);
  return names;
}

// The pointer survives new shells, since the vector holds unique_ptrs, but not the end() of its
// shell or a kill().
FarShell* FarShells::find(std::string_view shell) {
  auto found = std::ranges::find(shells_, shell, [](const auto& known) { return known->name; });
  return found == shells_.end() ? nullptr : found->get();
}

// ---- What may happen to it ----

void FarShells::kill() {
  // The link is lost first and the worker stopped last: the Failed event needs events_, and takes
  // the unread commands along, both of which stop_working() clears.
  if (session_) {
    headless::MuxConnection& link = *connections_.back()->handle->connection;
    link.mark_lost("the brain was killed");
    EXPECT_TRUE(link.wait_lost(seconds(10)));
  }
  if (state_) tell({WorkerEvent::Failed{"Связь с локальным mux потеряна", std::move(commands_)}});
  stop_working();
  for (const auto& connection : connections_) {
    // The streams point into shells_, so they are emptied before the shells are destroyed. Input
    // on its way is dropped, as no shell is left to read it.
    connection->streams.clear();
    connection->to_brain.clear();
  }
  shells_.clear();
  is_killed_ = true;
}

void FarShells::start_anew() {
  // Does nothing unless the brain was killed. The added apostrophe makes it another brain to the
  // window: "brain of a" becomes "brain of a'".
  if (!std::exchange(is_killed_, false)) return;
  uuid += "'";
  add_shell();
}

void FarShells::open_elsewhere() {
  add_shell();
  send_news();
}

void FarShells::end_elsewhere(std::string_view shell) {
  if (FarShell* known = find(shell)) end(*known);
}

void FarShells::silence() {
  // Only sets the flag: the loss is found later by notice_silence(), whereas cut() loses the
  // connection at once.
  is_silent_ = true;
}

void FarShells::cut() {
  is_cut_ = true;
  if (session_) lose("the connection was cut");
}

void FarShells::mend() {
  is_cut_ = false;
  is_silent_ = false;
}

bool FarShells::is_well() const {
  return is_reachable() && session_ && !blocked_ && delay <= usual_delay;
}

// ---- The worker's loop ----

WorkerHandle FarShells::connect() {
  // Ends a worker that is still running, because the members below serve one at a time.
  stop_working();
  auto [sender, receiver] = base::channel<WorkerEvent>(base::unbounded);
  events_ = std::move(sender);
  state_ = std::make_shared<WorkerState>();
  carried_ = {};
  attempt_ = 0;
  // The first attempt waits four delays: with a delay of 25 ms, run() attaches after 100 ms.
  next_try_ = clock_.now() + 4 * delay;
  return {state_, std::move(receiver)};
}

WorkerHandle FarShells::restore(std::string shell, std::shared_ptr<headless::ResendStore> typed) {
  WorkerHandle worker = connect();
  // Both are set after connect(), which clears them.
  carried_.resend = std::move(typed);
  restored_ = std::move(shell);
  return worker;
}

void FarShells::fail_to_restore() {
  tell({WorkerEvent::Failed{"Не удалось восстановить прежний терминал. Выберите сервер."}});
  stop_working();
}

// May be called when nothing runs. With a session, the link is shut down and waited for before the
// session is destroyed; connections_ keeps its entry, so input that was sent can still reach the
// shells.
void FarShells::stop_working() {
  restored_.reset();
  blocked_.reset();
  pictures_.clear();
  if (session_) {
    headless::MuxConnection& connection = *connections_.back()->handle->connection;
    connection.shut_down();
    EXPECT_TRUE(connection.wait_lost(seconds(10)));
  }
  session_.reset();
  session_events_ = {};
  updates_ = {};
  commands_ = {};
  events_ = {};
  state_.reset();
}

void FarShells::attach() {
  constexpr std::chrono::milliseconds never = std::chrono::hours(10'000);
  auto connection = std::make_unique<Connection>();
  mux_proto::ServerHello hello = headless::ScriptedBrain::usual_hello();
  hello.instance_uuid = uuid;
  connection->brain.say_hello(hello);
  // How long a silence lasts is played, too: the connection's own watch goes by real time.
  auto link = connection->brain.connect(
      {.liveness = {.write_idle_ping = never, .read_idle_ping = never, .stall_limit = never},
       .clock = clock_});
  // Shared by all FarShells of the process, so no two of their connections have the same epoch;
  // the first gets 1001.
  static uint64_t last_epoch = 1000;
  // After a loss the old store is used again, so input that was typed but not acknowledged isn't
  // forgotten.
  auto resend = carried_.resend ? carried_.resend : std::make_shared<headless::ResendStore>();
  connection->handle = std::make_shared<ConnectedBrain>(
      ConnectedBrain{.target = {headless::TerminalTarget::Local{}},
                     .key = "local",
                     .epoch = ++last_epoch,
                     .connection = std::move(link),
                     .panes = std::make_shared<headless::PaneRegistry>(),
                     .resend = std::move(resend),
                     .session = std::make_shared<headless::SessionMirror>()});
  connection->last_life = clock_.now();
  // Refers into the Connection on the heap, so it stays valid when the unique_ptr is moved into
  // connections_.
  const BrainHandle& brain = connection->handle;
  state_->guard.attach_connection(brain->connection, FileAccess::Allowed);

  // Three channels: commands from the window to the session, events from the session to the
  // window, and news of the brain's state to the session.
  auto [commands, asked] = base::channel<FarCommand>(base::unbounded);
  auto [told, heard] = base::channel<SessionEvent>(base::unbounded);
  auto [updates, news] = base::channel<SessionUpdate>(base::unbounded);
  commands_ = std::move(asked);
  updates_ = std::move(updates);
  session_events_ = told;
  auto state = headless::SessionState::from_value(session(), "1", clock_.now());
  // The comma turns the failure message into a void expression that can be returned; nothing has
  // been attached at this point.
  if (!state) return ADD_FAILURE() << state.error().text, void();
  OpenedSession opened{std::make_unique<SessionView>(brain, *std::move(state), ""),
                       std::move(news)};
  // Must come before the session is made, because the code that serves a session takes
  // connections_.back() for its connection.
  connections_.push_back(std::move(connection));
  tell({WorkerEvent::Attached{"local", name, "wss:local:" + name, brain, std::move(commands),
                              std::move(heard)}});
  bell_ = std::make_shared<SessionBell>();
  session_ = std::make_unique<FarSession>(
      std::move(opened), std::move(told), [state = state_] { return state->is_cancelled(); },
      bell_);
  FarSession::Carried carried = std::exchange(carried_, {});
  // A remembered shell is opened by name; otherwise the session goes on with what the lost one
  // carried over, which is empty on a first connection.
  restored_ ? (void)session_->open_remembered(*restored_) : session_->resume(carried);
}

// Doubles from 500 ms: attempts 1 to 5 wait 500, 1000, 2000, 4000 and 8000 ms, and later ones stay
// at 8000. The attempt must be at least 1.
static FarShells::Milliseconds pause_before(int attempt) {
  return FarShells::Milliseconds(500 << std::min(attempt - 1, 4));
}

void FarShells::lose(std::string reason) {
  Connection& connection = *connections_.back();
  headless::MuxConnection& link = *connection.handle->connection;
  link.mark_lost(std::move(reason));
  EXPECT_TRUE(link.wait_lost(seconds(10)));
  // What is still on its way gets lost. A brain that only stands still has got it, and reads it
  // later.
  std::erase_if(connection.to_brain, [&](const Frame& frame) {
    // After a cut, a frame that has already arrived stays in the queue, and take_input() still
    // acts on it although the session is gone.
    return is_silent_ || (is_cut_ && frame.arrives > clock_.now());
  });
  connection.to_window.clear();
  // An upload that isn't stored yet is dropped. A typed path gets the verdict that the session
  // reaches now, and answer_pasted_path() removes it, so each round shortens the queue.
  while (!pictures_.empty()) {
    if (pictures_.front().typed)
      answer_pasted_path();
    else
      pictures_.pop_front();
  }
  restored_.reset();
  // A command that waited for the brain is carried out on the lost link, where carry_out() starts
  // no answering thread. It comes before carry(), so that its effect is carried over too.
  if (blocked_) carry_out(*std::exchange(blocked_, {}));
  carried_ = session_->carry();
  session_.reset();
  session_events_ = {};
  updates_ = {};
  attempt_ = 1;
  // The first retry comes 500 ms after the loss; the status hands the unread commands back to the
  // window.
  next_try_ = clock_.now() + pause_before(attempt_);
  tell({WorkerEvent::Status{fmt::format("{} · Связь потеряна. Повтор №{}", name, attempt_),
                            std::move(commands_)}});
}

// One step of the worker. It returns whether anything happened, so a caller can repeat it until it
// says false and then move the clock to next().
bool FarShells::run() {
  bool has_run = false;
  // Lost connections are read as well, also without a worker, since what they still hold has
  // reached the brain.
  for (const auto& connection : connections_) has_run |= take_input(*connection);
  if (!state_) return has_run;
  if (state_->is_cancelled()) {
    stop_working();
    return true;
  }
  if (session_) return work() || has_run;
  if (clock_.now() < next_try_) return has_run;
  if (is_killed_) {
    tell({WorkerEvent::Failed{"Не запущен"}});
    stop_working();
  } else if (is_reachable()) {
    attach();
  } else if (restored_) {
    // Restoring has a single attempt; only an ordinary connection is tried again.
    fail_to_restore();
  } else {
    ++attempt_;
    next_try_ = clock_.now() + pause_before(attempt_);
    tell({WorkerEvent::Status{fmt::format("{} · Связь потеряна. Повтор №{}", name, attempt_)}});
  }
  return true;
}

bool FarShells::work() {
  // The session may be gone after this, so nothing below may run.
  if (notice_silence()) return true;
  bool has_worked = take_answers();
  has_worked |= store_pictures();
  session_->look_after_panes();
  // Once a pane is shown the restore has succeeded and is forgotten. If none is shown and none is
  // being opened, it has failed.
  if (session_->shows_pane()) restored_.reset();
  if (restored_ && !session_->is_opening()) {
    fail_to_restore();
    return true;
  }
  // Collected before the commands, and again after them, so that each frame's delay counts from
  // this moment.
  take_frames();
  while (carry_out_next()) has_worked = true;
  while (!blocked_ && session_->apply_session_update()) has_worked = true;
  take_frames();
  // The window is woken by a clock of its own now and then, and shall see all of it now.
  if (has_worked) session_events_.send({SessionEvent::TerminalChanged{}});
  return has_worked;
}

// Commands that wait for the brain's response. They are held back while it can't be reached, and
// need a thread that answers while they run.
static bool asks_brain(const FarCommand& command) {
  return std::holds_alternative<FarCommand::Attach>(command.what) ||
         std::holds_alternative<FarCommand::Manage>(command.what) ||
         std::holds_alternative<FarCommand::ClearPending>(command.what);
}

// Carries out at most one command. One that needs an unreachable brain stays in blocked_ and holds
// up all behind it, which keeps their order.
bool FarShells::carry_out_next() {
  if (!blocked_) {
    auto command = commands_.try_recv();
    if (!command) return false;
    blocked_ = *std::move(command);
  }
  if (asks_brain(*blocked_) && !is_reachable()) return false;
  carry_out(*std::exchange(blocked_, {}));
  return true;
}

// Uploads are only queued here, a pasted path is watched until its verdict, and the rest goes to
// the session, with a second thread if the brain must answer.
void FarShells::carry_out(FarCommand command) {
  Connection& connection = *connections_.back();
  auto* paste = std::get_if<FarCommand::PasteImage>(&command.what);
  auto* upload = paste ? std::get_if<FarCommand::PasteImage::Upload>(&paste->step) : nullptr;
  if (upload) {
    pictures_.push_back({.stored = clock_.now() + picture_time, .upload = std::move(*upload)});
    return;
  }
  if (paste) {
    auto& insert = std::get<FarCommand::PasteImage::Insert>(paste->step);
    auto [sender, receiver] = base::channel<std::optional<std::string>>(1);
    // The session gets a reply channel of our own, and the window's is kept aside. That way the
    // verdict is passed on when the acknowledgement arrives by the test's clock, not as soon as
    // the session knows it.
    Picture typed{.typed = std::move(receiver), .reply = std::exchange(insert.reply, sender)};
    // Gives up the local copy, so the session alone holds a sender to this channel.
    sender = {};
    session_->carry_out(std::move(command));
    // A verdict that is there at once doesn't depend on the brain, so it is passed on without
    // waiting.
    if (auto refused = typed.typed.try_recv()) {
      typed.reply.try_send(*std::move(refused));
    } else {
      pictures_.push_back(std::move(typed));
    }
    return;
  }
  if (!asks_brain(command) || connection.handle->connection->is_lost())
    return session_->carry_out(std::move(command));
  // The session waits for the brain, which therefore speaks from another thread.
  std::atomic<bool> is_done = false;
  // This thread alone reads frames while the session waits; the join below keeps it from touching
  // the connection together with later code.
  std::thread brain([&] {
    while (!is_done) {
      take_frames();
      std::this_thread::yield();
    }
  });
  session_->carry_out(std::move(command));
  is_done = true;
  brain.join();
}

// ---- Pictures ----

namespace {

struct PictureShelf final : headless::AttachmentStore {
  explicit PictureShelf(bool refuses) : refuses(refuses) {}
  base::Result<std::string> store(uint32_t, std::string_view,
                                  const headless::StillWanted&) override {
    if (refuses) return base::fail(base::ErrorKind::Other, "the disk is full");
    // Every picture gets the same name of 32 letters, whatever its content.
    return std::string(32, 'a');
  }
  const bool refuses;
};

}  // namespace

bool FarShells::store_pictures() {
  if (pictures_.empty() || !is_reachable()) return false;
  Picture& picture = pictures_.front();
  // Only the front is looked at: a path that waits for its verdict holds up the uploads behind it.
  if (!picture.upload || clock_.now() < picture.stored) return false;
  // Taken out before pop_front(), which destroys what `picture` refers to.
  FarCommand::PasteImage::Upload upload = *std::exchange(picture.upload, {});
  pictures_.pop_front();
  upload.store(std::make_shared<PictureShelf>(refuses_pictures), std::move(upload.reply));
  return true;
}

void FarShells::answer_pasted_path() {
  auto typed = std::ranges::find_if(pictures_, [](const Picture& p) { return bool(p.typed); });
  if (typed == pictures_.end()) return;
  // The wait is limited by real time, because the manual clock doesn't move while this call
  // blocks.
  auto verdict = typed->typed.recv_until(std::chrono::steady_clock::now() + seconds(10));
  EXPECT_TRUE(verdict) << "nobody knows what became of a pasted path";
  if (verdict) typed->reply.try_send(*std::move(verdict));
  pictures_.erase(typed);
}

// ---- Silence ----

bool FarShells::notice_silence() {
  // Without input, a brain last alive at second 0 owes an answer from second 5 and is given up at
  // 15. If something was written at second 2, take_frames() starts the wait there and it ends at
  // 12.
  constexpr seconds patience{10}, idle{5};
  Connection& connection = *connections_.back();
  if (is_reachable()) {
    connection.unanswered.reset();
    connection.last_life = clock_.now();
    return false;
  }
  if (!connection.unanswered && clock_.now() >= connection.last_life + idle)
    connection.unanswered = clock_.now();
  if (!connection.unanswered || clock_.now() < *connection.unanswered + patience) return false;
  lose("no answer for 10 s");
  return true;
}

Instant FarShells::next() const {
  Instant next = clock_.now() + std::chrono::hours(1);
  auto earlier = [&](Instant when) {
    // Times that have passed are left out, so the result lies after now, and is an hour away if
    // nothing is due.
    if (when > clock_.now()) next = std::min(next, when);
  };
  for (const auto& connection : connections_) {
    if (!connection->to_brain.empty()) earlier(connection->to_brain.front().arrives);
    if (!connection->to_window.empty()) earlier(connection->to_window.front().arrives);
  }
  if (!state_) return next;
  if (!session_) earlier(next_try_);
  if (!pictures_.empty()) earlier(pictures_.front().stored);
  if (session_ && !is_reachable()) {
    const Connection& connection = *connections_.back();
    // The 5 and 10 seconds are those of notice_silence() and have to change with them.
    earlier(connection.last_life + seconds(5));
    if (connection.unanswered) earlier(*connection.unanswered + seconds(10));
  }
  return next;
}

// ---- The brain ----

json::Value FarShells::session() const {
  // Describes one tab for each shell: "far" with shells a and b reads "far[a-tab:a,b-tab:b,]".
  std::string text = name + "[";
  std::map<std::string, std::string> calls;
  for (const auto& shell : shells_) {
    text += fmt::format("{0}-tab:{0},", shell->name);
    if (shell->calls_user) calls[shell->name] = R"({"program_status":{"state":"blocked"}})";
  }
  json::Value state = session_state(revision_, text + "]", calls);
  state.set("instance_uuid", uuid);
  return state;
}

/// What the window's side has written since the last time.
void FarShells::take_frames() {
  Connection& connection = *connections_.back();
  while (auto received = connection.brain.next(Milliseconds(0))) {
    // Requests are answered right here without the delay, since the session blocks until it has
    // the response.
    if (const auto* control = std::get_if<mux_proto::Control>(&received->message)) {
      auto asked = mux_proto::decode_control(std::string(control->json));
      if (asked && std::holds_alternative<mux_proto::Request>(*asked))
        answer(std::get<mux_proto::Request>(*asked));
      continue;
    }
    if (received->stream < mux_proto::first_pane_stream) continue;
    if (std::holds_alternative<mux_proto::Credit>(received->message)) continue;
    // Nothing overtakes what was sent when the line was slow.
    base::Instant arrives = clock_.now() + delay;
    if (!connection.to_brain.empty())
      arrives = std::max(arrives, connection.to_brain.back().arrives);
    // Sent at 0 with a delay of 300, a frame arrives at 300; one sent at 100 with a delay of 10
    // would be due at 110, but is put off to 300 as well.
    connection.to_brain.push_back(
        {arrives, mux_proto::encode_frame(received->message, received->stream)});
    // Something was written that can't be answered, so the wait of notice_silence() begins now.
    if (!is_reachable() && !connection.unanswered) connection.unanswered = clock_.now();
  }
}

void FarShells::answer(const mux_proto::Request& asked) {
  // The current state answers every method except the two that create a shell, whose result
  // replaces it below.
  json::Value result = session();
  if (asked.method == "tab.create" || asked.method == "space.create") {
    const std::string shell = add_shell();
    const std::string tab = shell + "-tab";
    json::Value pane = json::Object{{"pane_id", shell}, {"workspace_id", name}, {"tab_id", tab}};
    std::string label = name;
    // The parameter is an unsigned char because toupper is undefined for negative values.
    std::ranges::transform(label, label.begin(), [](unsigned char c) { return std::toupper(c); });
    result = json::Object{{"root_pane", std::move(pane)},
                          {"workspace", json::Object{{"workspace_id", name}, {"label", label}}},
                          {"tab", json::Object{{"tab_id", tab}}}};
  }
  send_control(connections_.back()->brain,
               mux_proto::Response{.id = asked.id, .result = std::move(result)});
}

bool FarShells::take_input(Connection& connection) {
  // Silence holds only for the connection in use; older ones are still read, while is_stopped_
  // stops them all.
  const bool is_silent = is_silent_ && session_ && &connection == connections_.back().get();
  bool has_taken = false;
  while (!is_stopped_ && !is_silent && !connection.to_brain.empty() &&
         connection.to_brain.front().arrives <= clock_.now()) {
    // Moved out of the queue, because the decoding below works on views of its bytes.
    const Frame frame = std::move(connection.to_brain.front());
    connection.to_brain.pop_front();
    std::string_view rest = frame.bytes;
    const mux_proto::Frame taken = mux_proto::take_frame(rest).value();
    const mux_proto::Decoded message = mux_proto::decode_frame(taken.kind, taken.body);
    if (message && *message) handle(connection, taken.stream, **message);
    has_taken = true;
  }
  return has_taken;
}

void FarShells::handle(Connection& connection, uint32_t stream, const mux_proto::Message& message) {
  if (const auto* open = std::get_if<mux_proto::Open>(&message)) {
    FarShell* shell = find(json::from_text<mux_proto::OpenRecord>(open->json)->pane);
    if (!shell) return send(stream, mux_proto::StreamEnd{.text = "no such pane"});
    connection.streams[stream] = shell;
    connection.panes[stream] = shell->name;
    // Turns on bracketed paste and repeats the unfinished line, so a window that comes back sees
    // what was typed before. The offset matches the shell's count, where the next output goes on.
    const std::string screen = "\x1b[?2004h" + shell->prompt() + shell->line;
    return send(stream, mux_proto::Snapshot{
                            .offset = shell->written, .cols = 129, .rows = 27, .bytes = screen});
  }
  if (std::holds_alternative<mux_proto::Close>(message)) {
    connection.streams.erase(stream);
    return;
  }
  const auto* input = std::get_if<mux_proto::Input>(&message);
  const auto* text = std::get_if<mux_proto::Text>(&message);
  auto found = connection.streams.find(stream);
  if ((!input && !text) || found == connection.streams.end()) return;
  FarShell& shell = *found->second;
  // A Text message counts as a paste, so returns inside it run nothing.
  const std::string typed =
      input ? std::string(input->bytes) : fmt::format("\x1b[200~{}\x1b[201~", text->text);
  std::vector<std::string> runs;
  // Any input answers the shell's call to the user, and the window learns of the change.
  if (std::exchange(shell.calls_user, false)) send_news();
  const std::string echo = shell.type(typed, runs);
  // send() writes to the connection in use, so input from an older one takes effect but isn't
  // acknowledged there. The acknowledgement of a Text is marked as the verdict on a pasted path.
  if (&connection == connections_.back().get() && session_) {
    send(stream, mux_proto::InputAck{input ? input->input_seq : text->input_seq}, text != nullptr);
  }
  write(shell, echo);
  for (const std::string& line : runs) {
    ran(shell.name, line);
    // end() destroys the shell, so the loop has to stop; lines after "exit" don't run.
    if (line == "exit") return end(shell);
    if (line != "ask") continue;
    shell.calls_user = true;
    send_news();
  }
}

void FarShells::add(const std::string& shell) {
  shells_.push_back(std::make_unique<FarShell>(FarShell{.name = shell}));
  // Names stay in this list after their shells have ended.
  all_names_.push_back(shell);
}

std::string FarShells::add_shell() {
  // "far" gets "farnew1", then "farnew2"; the count goes on after a kill, so a name isn't given
  // twice.
  std::string shell = fmt::format("{}new{}", name, ++created_);
  add(shell);
  ++revision_;
  return shell;
}

void FarShells::end(FarShell& shell) {
  for (const auto& connection : connections_) {
    const bool is_told = session_ && connection == connections_.back();
    // The streams go before the shell that they point to. Only the connection in use is told, and
    // its `panes` entry remains, so that the StreamEnd still finds its pane.
    std::erase_if(connection->streams, [&](const auto& open) {
      if (open.second != &shell) return false;
      if (is_told) send(open.first, mux_proto::StreamEnd{.text = "exit"});
      return true;
    });
  }
  std::erase_if(shells_, [&](const auto& known) { return known.get() == &shell; });
  send_news();
}

void FarShells::send_news() {
  ++revision_;
  // The entry carries no state: take_answers() reads it on arrival, so changes made in the
  // meantime are included.
  if (session_)
    connections_.back()->to_window.push_back({.arrives = clock_.now() + delay, .is_news = true});
}

void FarShells::write(FarShell& shell, std::string_view bytes) {
  if (bytes.empty()) return;
  // The count moves on even when nobody is connected, so the next snapshot has the right offset.
  // With 10 bytes written, 3 more go out at offset 10 and leave 13.
  const uint64_t offset = std::exchange(shell.written, shell.written + bytes.size());
  if (!session_) return;
  for (const auto& [stream, shown] : connections_.back()->streams)
    if (shown == &shell) send(stream, mux_proto::Output{.offset = offset, .bytes = bytes});
}

void FarShells::send(uint32_t stream, const mux_proto::Message& message, bool is_verdict) {
  connections_.back()->to_window.push_back(
      {clock_.now() + delay, mux_proto::encode_frame(message, stream), is_verdict});
}

/// Hands what has arrived to the panes on the test's thread, so that it comes at its time by the
/// test's clock.
bool FarShells::take_answers() {
  Connection& connection = *connections_.back();
  bool has_taken = false;
  while (!is_silent_ && !connection.to_window.empty() &&
         connection.to_window.front().arrives <= clock_.now()) {
    const Frame frame = std::move(connection.to_window.front());
    connection.to_window.pop_front();
    has_taken = true;
    if (frame.is_news) {
      updates_.send({SessionUpdate::State{session()}});
      continue;
    }
    std::string_view rest = frame.bytes;
    const mux_proto::Frame taken = mux_proto::take_frame(rest).value();
    const mux_proto::Decoded message = mux_proto::decode_frame(taken.kind, taken.body);
    // The stream must match as well, so a late frame for an earlier stream of the same pane is
    // dropped.
    auto pane = connection.handle->panes->find_live(connection.panes[taken.stream]);
    if (pane && pane->stream() == taken.stream) pane->pane()->frame(**message);
    // Comes after the pane has taken the acknowledgement, which is what settles the verdict waited
    // for here.
    if (frame.is_verdict) answer_pasted_path();
  }
  return has_taken;
}

}  // namespace corvel
