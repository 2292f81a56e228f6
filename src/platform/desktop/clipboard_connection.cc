/*
 * Runs an X connection on a thread of its own that serves what this program copied and fetches
 * what others offer. Callers queue a closure with run_there, which wakes poll(), and wait on
 * changed_ for their result or stop_. While it runs, that thread alone talks to the X server, so
 * atoms_, requests_ and transfers_ need no lock; lock_ guards what both sides see. The server's
 * notices of a new owner replace content_ and raise sequence_ together. Where the connection can't
 * be set up, content_ is kept within the process and fetches find nothing. Closing offers the
 * content to a clipboard manager before the thread stops.
 */
#include "platform/desktop/clipboard_connection.h"

#include <poll.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <sstream>
#include <utility>

#include "base/log.h"
#include "base/thread.h"
#include "platform/desktop/clipboard_formats.h"
#include "platform/desktop/incoming_data.h"
#include "platform/desktop/x11.h"
#include "platform/os/wait.h"

namespace platform {
namespace {

using namespace std::chrono_literals;
using base::Instant;

/// Larger data goes in pieces.
constexpr size_t piece_size = 256 << 10;

/// At least this long we wait for a program that has just given a sign of life.
constexpr std::chrono::milliseconds patience_with_living = 2s;
/// With one that goes on for ever.
constexpr auto longest_transfer = 60s;
// The same for data that nobody waits for any more.
constexpr auto patience_for_nobody = 60s;
constexpr auto longest_for_nobody = 10min;

Instant now() {
  return Instant::clock::now();
}

/// Data that another program shall send. It comes to a window of its own, so that several can be
/// under way. Most programs end where they find that window gone, and what was copied there goes
/// with them: so it stays until all has come, also when nobody waits for it any more.
struct Request {
  std::string type;
  IncomingData incoming;
  std::chrono::milliseconds patience;
  // 0 until ask() has run on the thread; from then on it is the key by which events find their
  // request.
  XWindow window = 0;
  // The fixed start of the limit on the whole transfer, while wait_on() moves the deadline with
  // the pieces.
  Instant asked = now();
  Instant deadline;
  // The caller has its error, but the request stays listed to take in what still comes.
  bool is_given_up = false;

  // What the one who waits sees.
  std::optional<base::Result<std::string>> data;
};

/// Data on its way to another program, piece by piece.
struct Transfer {
  XWindow to;
  Atom property;
  Atom type;
  std::string data;
  // Offset of the next piece. It never passes the size of the data, so substr() in send_next_piece
  // can't throw.
  size_t sent = 0;
  Instant deadline = now() + 30s;
};

std::unexpected<base::Error> missing() {
  return base::fail(base::ErrorKind::NotFound, "there is no such data on the clipboard");
}

class Connection {
 public:
  // Every early return leaves works_ false, and offer() and fetch() then do without the thread.
  Connection() : display_(), wake_(Wake::create()) {
    if (!display_ || !wake_) return;
    window_ = XCreateSimpleWindow(display_, DefaultRootWindow(+display_), 0, 0, 1, 1, 0, 0, 0);
    // server_time() waits for a property event on this window and would hang without this mask.
    XSelectInput(display_, window_, PropertyChangeMask);
    int error = 0;
    if (!XFixesQueryExtension(display_, &fixes_event_, &error)) return;
    XFixesSelectSelectionInput(display_, window_, atom("CLIPBOARD"),
                               XFixesSetSelectionOwnerNotifyMask);
    // The server must know of the subscription before anyone uses the connection, or a change of
    // owner right afterwards would go unnoticed.
    XSync(display_, false);
    auto thread = base::Thread::start("corvel-clipboard", [this] { run(); });
    if (!thread) return;
    thread_ = std::move(*thread);
    works_ = true;
  }

  ~Connection() { close(); }

  /// Leaves what we offer to a clipboard manager. Whoever still waits for data gets none.
  void close() {
    // Nothing to stop where the constructor gave up early.
    if (!thread_.joinable()) return;
    run_there([this] { hand_over(); });
    {
      std::unique_lock held(lock_);
      // The thread still runs and serves the manager's requests during this wait. After 2 seconds
      // the program ends without the manager's answer.
      changed_.wait_until(held, now() + 2s, [&] { return handed_over_; });
      stop_ = true;
    }
    changed_.notify_all();
    // poll() may be sleeping without a deadline, so stop_ alone wouldn't be seen.
    wake_->set();
    thread_.join();
  }

  // Returns when the server has confirmed the new owner and content() gives the new data, or when
  // the connection closes.
  void offer(ClipboardContent content) {
    if (!works_) return owner_changed(std::move(content));
    // Shared, because after a stop the caller returns while the task, with its pointer, may still
    // be in the queue.
    auto done = std::make_shared<bool>(false);
    run_there([this, done, content = std::move(content)] {
      take_selection(content);
      std::lock_guard held(lock_);
      *done = true;
      changed_.notify_all();
    });
    std::unique_lock held(lock_);
    changed_.wait(held, [&] { return *done || stop_; });
  }

  ClipboardContent content() {
    std::lock_guard held(lock_);
    return content_;
  }

  DWORD sequence() {
    std::lock_guard held(lock_);
    return sequence_;
  }

  // The wait has no time limit of its own: drop_silent() on the thread answers the request when
  // its deadline passes. The request is shared, since it may outlive this call while the rest of
  // its data comes in.
  base::Result<std::string> fetch(const std::string& type, size_t most_bytes,
                                  std::chrono::milliseconds patience) {
    if (!works_) return missing();
    auto request = std::make_shared<Request>(type, IncomingData(most_bytes), patience);
    run_there([this, request] { ask(request); });
    std::unique_lock held(lock_);
    changed_.wait(held, [&] { return request->data || stop_; });
    // Moving out the value leaves the optional set, so answer() discards whatever comes for this
    // request later.
    return request->data ? *std::move(request->data) : missing();
  }

 private:
  // ---- The thread ----

  void run_there(std::function<void()> task) {
    {
      std::lock_guard held(lock_);
      tasks_.push_back(std::move(task));
    }
    if (wake_) wake_->set();
  }

  void run() {
    while (true) {
      while (std::function<void()> task = next_task()) task();
      // Xlib may already have read events into its own queue, where poll() on the socket doesn't
      // see them, so they are handled before sleeping.
      handle_events();
      drop_silent();
      {
        std::lock_guard held(lock_);
        // Tasks still queued are dropped here; their callers are released by stop_.
        if (stop_) return;
        if (!tasks_.empty()) continue;
      }
      pollfd entries[] = {{wake_->descriptor().number(), POLLIN, 0},
                          {ConnectionNumber(+display_), POLLIN, 0}};
      poll(entries, 2, ms_until_next_deadline());
      // Taken before the queue is looked at again. As run_there adds the task before it sets the
      // wake, a task whose signal is taken here is found in the next round.
      wake_->take();
    }
  }

  // An empty function ends the loop in run(). The task is taken out under the lock but runs
  // without it, since tasks lock for themselves.
  std::function<void()> next_task() {
    std::lock_guard held(lock_);
    if (tasks_.empty()) return nullptr;
    std::function<void()> task = std::move(tasks_.front());
    tasks_.pop_front();
    return task;
  }

  // Asks the server once for a name and then uses the stored number. No lock: after the
  // constructor this is called on the thread alone.
  Atom atom(const std::string& name) {
    auto [place, is_new] = atoms_.try_emplace(name, no_atom);
    if (is_new) place->second = XInternAtom(display_, name.c_str(), false);
    return place->second;
  }

  /// Empty for a number that names nothing: it comes from another program.
  std::string name_of(Atom atom) {
    char* name = atom == no_atom ? nullptr : XGetAtomName(display_, atom);
    if (!name) return {};
    std::string copy = name;
    XFree(name);
    return copy;
  }

  /// One a line.
  std::string names_of(std::string_view bytes) {
    // Xlib hands out 32-bit items as longs, so an atom takes 8 bytes where long has 64 bits: 24
    // bytes are then 3 atoms. An incomplete one at the end is left out.
    std::vector<Atom> all(bytes.size() / sizeof(Atom));
    if (all.empty()) return {};
    std::memcpy(all.data(), bytes.data(), all.size() * sizeof(Atom));
    std::vector<char*> names(all.size(), nullptr);
    // One request for all names instead of a round trip for each. Those that the server doesn't
    // know stay null and are skipped.
    XGetAtomNames(display_, all.data(), static_cast<int>(all.size()), names.data());
    std::string lines;
    for (char* name : names) {
      if (!name) continue;
      lines.append(name).append("\n");
      XFree(name);
    }
    return lines;
  }

  void handle_events() {
    while (XPending(display_)) {
      XEvent event;
      XNextEvent(display_, &event);
      handle(event);
    }
  }

  void handle(XEvent& event) {
    // The server assigns the numbers of extension events at run time, so this can't be a case of
    // the switch below.
    if (event.type == fixes_event_ + XFixesSelectionNotify) {
      const auto& change = reinterpret_cast<const XFixesSelectionNotifyEvent&>(event);
      // A new owner hasn't shown yet that it answers, so ask() must not grant it the patience
      // earned by the last one.
      last_answer_ = {};
      return owner_changed(change.owner == window_ ? offered_ : nullptr);
    }
    switch (event.type) {
      case SelectionRequest: serve(event.xselectionrequest); break;
      case SelectionNotify: arrived(event.xselection); break;
      case PropertyNotify:
        // A deleted property means that a receiver has taken its piece and wants the next; a
        // changed one means that a sender has put a piece there for us.
        if (event.xproperty.state == PropertyDelete) {
          send_next_piece(event.xproperty.window, event.xproperty.atom);
        } else {
          next_piece_arrived(event.xproperty.window);
        }
        break;
    }
  }

  /// The X server's present time, which owning a selection asks for.
  Time server_time() {
    // Appending nothing leaves the property as it is but still brings a PropertyNotify, which
    // carries the server's time.
    XChangeProperty(display_, window_, atom("CORVEL_TIME"), XA_INTEGER, 32, PropModeAppend, nullptr,
                    0);
    // Only that event: others may be pieces of data.
    auto is_answer = [](::Display*, XEvent* event, XPointer wanted) -> int {
      return event->type == PropertyNotify &&
             event->xproperty.atom == *reinterpret_cast<Atom*>(wanted);
    };
    Atom stamp = atom("CORVEL_TIME");
    XEvent event;
    // Blocks until the notice comes. Other events stay in the queue in their order for
    // handle_events().
    XIfEvent(display_, &event, is_answer, reinterpret_cast<XPointer>(&stamp));
    return event.xproperty.time;
  }

  /// `own` is null when the clipboard is another program's.
  void owner_changed(ClipboardContent own) {
    std::lock_guard held(lock_);
    content_ = std::move(own);
    ++sequence_;
  }

  // ---- Giving ----

  /// The server decides who copied last: its notice puts the content in force, after those
  /// about owners before.
  void take_selection(ClipboardContent content) {
    // Set before the request for ownership, because owner_changed() gets it from here when the
    // notice comes. With null the selection is taken all the same, and give() then refuses, so
    // that others find an empty clipboard.
    offered_ = std::move(content);
    owned_since_ = server_time();
    XSetSelectionOwner(display_, atom("CLIPBOARD"), window_, owned_since_);
    // After this the server has handled the request, so its notice can be read at once and
    // content_ is in force before offer() returns.
    XSync(display_, false);
    handle_events();
    offered_ = nullptr;
  }

  void serve(const XSelectionRequestEvent& request) {
    XEvent answer{};
    // A notice without a property is a refusal, so the property is filled in below only on
    // success.
    answer.xselection = {.type = SelectionNotify,
                         .serial = 0,
                         .send_event = true,
                         .display = display_,
                         .requestor = request.requestor,
                         .selection = request.selection,
                         .target = request.target,
                         .property = no_atom,
                         .time = request.time};
    // Old programs name no property: it is then that of the target.
    Atom property = request.property ? request.property : request.target;
    bool given = request.target == atom("MULTIPLE")
                     ? give_several(request.requestor, property)
                     : give(request.requestor, property, request.target);
    if (given) answer.xselection.property = property;
    // Sent after the property has been written, since the receiver reads it as soon as the notice
    // comes.
    XSendEvent(display_, request.requestor, false, 0, &answer);
    XFlush(display_);
  }

  bool give(XWindow to, Atom property, Atom target) {
    // Holds its own share of the content while it is converted.
    ClipboardContent content = this->content();
    if (!content) return false;
    // For format 32 Xlib expects an array of longs, also where long has 64 bits.
    auto put = [&](Atom type, std::span<const long> values) {
      XChangeProperty(display_, to, property, type, 32, PropModeReplace,
                      reinterpret_cast<const unsigned char*>(values.data()),
                      static_cast<int>(values.size()));
      return true;
    };
    if (target == atom("TARGETS")) return put(XA_ATOM, targets(*content));
    if (target == atom("TIMESTAMP"))
      return put(XA_INTEGER, std::array{static_cast<long>(owned_since_)});

    std::string type = name_of(target);
    auto found = std::ranges::find_if(*content, [&](const ClipboardEntry& entry) {
      return std::ranges::count(types_of_format(entry.format), type) > 0;
    });
    if (found == content->end()) return false;
    std::string data = to_exchanged(found->format, found->memory);
    // Up to 262144 bytes go at once. 3000000 bytes go as 11 full pieces, one of 116416 bytes and
    // an empty one.
    if (data.size() <= piece_size) {
      put_bytes(to, property, target, data);
      return true;
    }
    // Selected before INCR is announced; otherwise the receiver could delete the property before
    // we listen, and the transfer would never start.
    XSelectInput(display_, to, PropertyChangeMask);
    put(atom("INCR"), std::array{static_cast<long>(data.size())});
    // The transfer keeps its own copy of the data, so it goes on even if the clipboard changes
    // meanwhile.
    transfers_.push_back({to, property, target, std::move(data)});
    return true;
  }

  // The list holds pairs of target and property. Where a target can't be given, its property
  // becomes 0 and the list is written back, so the receiver sees which ones failed. This counts as
  // given even if all were refused; a single item left at the end is ignored.
  bool give_several(XWindow to, Atom property) {
    std::vector<long> pairs = read(to, property, atom("ATOM_PAIR"));
    for (size_t i = 0; i + 1 < pairs.size(); i += 2) {
      if (!give(to, static_cast<Atom>(pairs[i + 1]), static_cast<Atom>(pairs[i])))
        pairs[i + 1] = no_atom;
    }
    XChangeProperty(display_, to, property, atom("ATOM_PAIR"), 32, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(pairs.data()),
                    static_cast<int>(pairs.size()));
    return true;
  }

  std::vector<long> targets(const std::vector<ClipboardEntry>& content) {
    std::vector<long> all;
    auto add = [&](const std::string& type) { all.push_back(static_cast<long>(atom(type))); };
    for (const char* type : {"TARGETS", "TIMESTAMP", "MULTIPLE"}) add(type);
    for (const ClipboardEntry& entry : content)
      std::ranges::for_each(types_of_format(entry.format), add);
    return all;
  }

  void put_bytes(XWindow to, Atom property, Atom type, std::string_view bytes) {
    XChangeProperty(display_, to, property, type, 8, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(bytes.data()),
                    static_cast<int>(bytes.size()));
  }

  void send_next_piece(XWindow to, Atom property) {
    // With MULTIPLE several transfers can go to the same window, so the property has to match too.
    auto transfer = std::ranges::find_if(transfers_, [&](const Transfer& transfer) {
      return transfer.to == to && transfer.property == property;
    });
    // Deletions of properties that belong to no transfer arrive here as well.
    if (transfer == transfers_.end()) return;
    std::string_view piece =
        std::string_view(transfer->data).substr(transfer->sent).substr(0, piece_size);
    put_bytes(to, property, transfer->type, piece);
    XFlush(display_);
    transfer->sent += piece.size();
    transfer->deadline = now() + 30s;
    if (piece.empty()) transfers_.erase(transfer);  // which tells the end
  }

  // ---- Getting ----

  void ask(const std::shared_ptr<Request>& request) {
    request->window =
        XCreateSimpleWindow(display_, DefaultRootWindow(+display_), 0, 0, 1, 1, 0, 0, 0);
    XSelectInput(display_, request->window, PropertyChangeMask);
    // A program that answered within the last second is evidently alive, so a patience of 500 ms
    // becomes 2 s; a longer one stays.
    if (now() < last_answer_ + 1s)
      request->patience = std::max(request->patience, patience_with_living);
    request->deadline = now() + request->patience;
    requests_.push_back(request);
    XConvertSelection(display_, atom("CLIPBOARD"), atom(request->type), atom("CORVEL_CLIPBOARD"),
                      request->window, CurrentTime);
    XFlush(display_);
  }

  std::shared_ptr<Request> request_of(XWindow window) {
    auto found = std::ranges::find(requests_, window, &Request::window);
    return found == requests_.end() ? nullptr : *found;
  }

  // A refusal counts as a sign of life too. Notices for requests already forgotten find no request
  // and are ignored.
  void arrived(const XSelectionEvent& event) {
    if (event.selection == atom("CLIPBOARD_MANAGER")) return finish_hand_over();
    std::shared_ptr<Request> request = request_of(event.requestor);
    if (!request) return;
    last_answer_ = now();
    if (event.property == no_atom) return finish(*request, missing());
    take_data(*request);
  }

  void next_piece_arrived(XWindow window) {
    std::shared_ptr<Request> request = request_of(window);
    // Before the SelectionNotify a changed property isn't taken, as it isn't known yet whether the
    // data comes whole or in pieces.
    if (request && request->incoming.comes_in_pieces()) take_data(*request);
  }

  void take_data(Request& request) {
    IncomingData& incoming = request.incoming;
    switch (incoming.take(display_, request.window, atom("CORVEL_CLIPBOARD"))) {
      case IncomingData::Progress::Waits: wait_on(request); break;
      case IncomingData::Progress::Complete:
        // A list of atoms, as TARGETS gives it, means nothing to callers, so they get the names.
        finish(request,
               incoming.type() == XA_ATOM ? names_of(incoming.bytes) : std::move(incoming.bytes));
        break;
      case IncomingData::Progress::TooLarge:
        give_up(request,
                base::fail(base::ErrorKind::TooLarge, "there is too much on the clipboard"));
        // Data that came whole has nothing left to wait for. In pieces, the window stays to take
        // the rest.
        if (!incoming.comes_in_pieces()) forget(request);
        break;
    }
  }

  // Each sign of life renews the deadline, but not beyond the limit counted from the request. With
  // a patience of 500 ms a piece after 10 s allows until 12 s, and one after 59 s until 60 s, not
  // 61.
  void wait_on(Request& request) {
    using Limits = std::pair<std::chrono::milliseconds, std::chrono::milliseconds>;
    auto [silence, whole] =
        request.is_given_up
            ? Limits{patience_for_nobody, longest_for_nobody}
            : Limits{std::max(request.patience, patience_with_living), longest_transfer};
    request.deadline = std::min(now() + silence, request.asked + whole);
  }

  void answer(Request& request, base::Result<std::string> data) {
    {
      std::lock_guard held(lock_);
      // The first answer counts: after give_up() has reported an error, finish() may still come
      // with the data.
      if (!request.data) request.data = std::move(data);
    }
    changed_.notify_all();
  }

  /// The request may be gone afterwards.
  void finish(Request& request, base::Result<std::string> data) {
    answer(request, std::move(data));
    forget(request);
  }

  /// The other program doesn't hear of it.
  void give_up(Request& request, base::Result<std::string> why) {
    answer(request, std::move(why));
    // Set before wait_on(), which then chooses the longer limits for data that nobody waits for.
    request.is_given_up = true;
    request.incoming.drop();
    wait_on(request);
  }

  /// The request may be gone afterwards.
  void forget(Request& request) {
    XDestroyWindow(display_, request.window);
    XFlush(display_);
    // Drops the thread's share; a caller in fetch() may still hold its own.
    std::erase_if(requests_, [&](const auto& one) { return one.get() == &request; });
  }

  // Reads at most 65536 items. Empty when the property is missing or has another type, for then
  // there are no items.
  std::vector<long> read(XWindow window, Atom property, Atom wanted) {
    Atom type = no_atom;
    int format = 0;
    unsigned long count = 0, left = 0;
    unsigned char* bytes = nullptr;
    XGetWindowProperty(display_, window, property, 0, 1 << 16, false, wanted, &type, &format,
                       &count, &left, &bytes);
    std::vector<long> values;
    auto* longs = reinterpret_cast<const long*>(bytes);
    if (format == 32) values.assign(longs, longs + count);
    if (bytes) XFree(bytes);
    return values;
  }

  void drop_silent() {
    // A receiver that hasn't taken a piece for 30 seconds is forgotten without notice.
    std::erase_if(transfers_, [](const Transfer& transfer) { return now() > transfer.deadline; });
    // Goes through a copy, since forget() removes from requests_; the copy also keeps the request
    // alive meanwhile.
    for (const std::shared_ptr<Request>& request : std::vector(requests_)) {
      if (now() < request->deadline) continue;
      // The first deadline gives the caller an error and starts the longer wait; the second ends
      // the request and its window.
      if (request->is_given_up) {
        forget(*request);
        continue;
      }
      constexpr char silent[] = "the program that has the clipboard doesn't answer";
      base::log(base::LogLevel::Warn, "platform::desktop", "{}", silent);
      give_up(*request, base::fail(base::ErrorKind::TimedOut, silent));
    }
  }

  /// As poll() takes it: -1 without a deadline.
  int ms_until_next_deadline() const {
    Instant next = Instant::max();
    for (const Transfer& transfer : transfers_) next = std::min(next, transfer.deadline);
    for (const auto& request : requests_) next = std::min(next, request->deadline);
    if (next == Instant::max()) return -1;
    // Rounded up: with 0.4 ms left, 0 would make the thread spin until the deadline. Deadlines
    // already past give 0.
    return std::max(
        0, static_cast<int>(std::chrono::ceil<std::chrono::milliseconds>(next - now()).count()));
  }

  // ---- The end ----

  void hand_over() {
    Atom manager = atom("CLIPBOARD_MANAGER");
    // With nothing to leave or no manager, close() is released at once instead of waiting its 2
    // seconds.
    if (!content() || !XGetSelectionOwner(display_, manager)) return finish_hand_over();
    // The manager fetches the data through ordinary selection requests and answers with a
    // SelectionNotify, which arrived() takes as the end, refusal or not.
    XConvertSelection(display_, manager, atom("SAVE_TARGETS"), atom("CORVEL_SAVED"), window_,
                      server_time());
    XFlush(display_);
  }

  void finish_hand_over() {
    std::lock_guard held(lock_);
    handed_over_ = true;
    changed_.notify_all();
  }

  bool works_ = false;
  OwnConnection display_;
  base::Result<Wake> wake_;
  XWindow window_ = 0;
  int fixes_event_ = 0;

  std::mutex lock_;  // for the members down to `content_`, and what others see of a request
  std::condition_variable changed_;
  std::deque<std::function<void()>> tasks_;
  bool stop_ = false;
  bool handed_over_ = false;
  DWORD sequence_ = 1;
  ClipboardContent content_;

  // The thread's own.
  std::map<std::string, Atom> atoms_;
  ClipboardContent offered_;  // until the server has told that it is ours
  Time owned_since_ = 0;
  std::vector<std::shared_ptr<Request>> requests_;
  Instant last_answer_{};
  std::vector<Transfer> transfers_;

  base::Thread thread_;  // last: it uses all above
};

std::mutex connection_lock;
std::shared_ptr<Connection> opened;

/// Connected when the clipboard is first used.
std::shared_ptr<Connection> connection() {
  // Held while connecting, so that two threads using the clipboard for the first time share one
  // connection.
  std::lock_guard held(connection_lock);
  if (!opened) opened = std::make_shared<Connection>();
  return opened;
}

}  // namespace

void offer_on_clipboard(ClipboardContent content) {
  connection()->offer(std::move(content));
}

ClipboardContent own_clipboard() {
  return connection()->content();
}

base::Result<std::vector<std::string>> offered_types(std::chrono::milliseconds patience) {
  auto names = connection()->fetch("TARGETS", IncomingData::usual_limit, patience);
  // Only silence is an error. A refusal, or a clipboard without an owner, gives an empty list.
  if (!names && names.error().kind == base::ErrorKind::TimedOut)
    return std::unexpected(std::move(names.error()));
  std::vector<std::string> types;
  std::istringstream lines(names.value_or(""));
  for (std::string type; std::getline(lines, type);) types.push_back(type);
  return types;
}

base::Result<std::string> fetch_from_clipboard(const std::string& type, size_t most_bytes,
                                               std::chrono::milliseconds patience) {
  return connection()->fetch(type, most_bytes, patience);
}

DWORD clipboard_sequence() {
  return connection()->sequence();
}

void close_clipboard_connection() {
  std::shared_ptr<Connection> closed;
  {
    // Only the swap is locked: close() can wait for seconds. Whoever still holds the connection
    // keeps it alive.
    std::lock_guard held(connection_lock);
    closed.swap(opened);
  }
  if (closed) closed->close();
}

}  // namespace platform
