/*
 * Sends dropped files one after another over the pane's connection and then pastes their quoted
 * paths into its terminal. start_space_drop checks what can be checked at once and hands a DropJob
 * to a detached thread; from then on the caller and the job share just the keeps_going flag and
 * the news channel. A file goes through prepare, a loop of chunks and finish under one ticket, and
 * a failure after prepare cancels that ticket. The first failure ends the whole job, but files
 * already confirmed stay. The last news carries the result, good or bad.
 */
#include "corvel/file_drop/space_drop.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/ascii.h"
#include "base/base64.h"
#include "base/sha256.h"
#include "base/thread.h"
#include "corvel/backend/type_paste.h"
#include "headless/mux/local_mux.h"

namespace corvel {

using headless::RequestError;

namespace {

template <class T = void>
using Outcome = std::expected<T, std::string>;

// 393216 bytes, a multiple of 3, so base64 turns a full chunk into exactly 524288 characters
// without padding.
constexpr size_t chunk_size = 384 << 10;
constexpr std::chrono::seconds request_time{30};

std::unexpected<std::string> fail(std::string text) {
  return std::unexpected(std::move(text));
}

std::string text_of(const RequestError& error) {
  const auto* refused = std::get_if<RequestError::Remote>(&error.what);
  // Without a refusal from the brain the outcome is open: the request may have been carried out
  // and just its answer lost. So the text asks the user to look before trying again.
  if (!refused) return "Нет подтверждения. Проверьте каталог Space перед повтором";
  if (refused->error.message.contains("already exists"))
    return "Файл уже существует. Перезапись запрещена";
  return "Загрузка отклонена: " + refused->error.message;
}

/// Whether a code from the brain can do no harm in a command that the user is to run.
bool is_safe_code(std::string_view code) {
  // The length is exact and the alphabet has no space, quote, semicolon or dollar sign, so a code
  // stays one word of the command. "0123-5678_abcdef" passes.
  return code.size() == 16 && std::ranges::all_of(code, [](char c) {
           return base::is_ascii_letter_or_digit(c) || c == '-' || c == '_';
         });
}

class DropJob {
 public:
  DropJob(PaneInUse pane, DropDestination destination, std::vector<std::string> paths,
          std::shared_ptr<const std::atomic<bool>> keeps_going, base::Sender<DropNews> news)
      : pane_(std::move(pane)),
        destination_(std::move(destination)),
        paths_(std::move(paths)),
        keeps_going_(std::move(keeps_going)),
        news_(std::move(news)) {}

  // Sends the one news with is_last set, whichever way run() ends, so a reader that loops until
  // then comes to an end.
  void run_space_drop() {
    Outcome<std::string> outcome = run();
    const bool has_typed = outcome.has_value();
    news_.send({has_typed ? *std::move(outcome) : std::move(outcome.error()), true, has_typed});
  }

 private:
  /// An error where the paths weren't typed.
  Outcome<std::string> run();
  Outcome<> upload(DropSource& source);
  Outcome<std::string> prepare(const DropSource& source);
  // Returns the digest of the bytes that were sent, which finish() then has the brain confirm.
  Outcome<base::Sha256> send_content(const DropSource& source, const std::string& ticket);
  Outcome<> finish(const DropSource& source, const std::string& ticket, const base::Sha256& digest);
  Outcome<> type_paths(const std::string& line);

  Outcome<json::Value> space_drop_request(json::Value params);
  Outcome<> check_drop_target() const;
  void tell(const DropSource& source, uint64_t written);

  // The thread is detached and may outlive the caller's pane, so the job works on its own copy.
  const PaneInUse pane_;
  const DropDestination destination_;
  const std::vector<std::string> paths_;
  // The job just reads this flag; the holder of the RunningDrop clears it.
  const std::shared_ptr<const std::atomic<bool>> keeps_going_;
  const base::Sender<DropNews> news_;
  // Files that finish() has confirmed. The one under way is number saved_ + 1.
  size_t saved_ = 0;
  // The last progress text sent, so that tell() can skip a repetition.
  std::string told_;
  std::string buffer_ = std::string(chunk_size, '\0');
};

Outcome<std::string> DropJob::run() {
  std::vector<DropSource> sources = TRY(check_drop_sources(paths_, destination_.system));
  std::vector<std::string> remote_paths;
  for (const DropSource& source : sources)
    remote_paths.push_back(destination_.path_of(source.name));
  // Quoting comes before the uploads: a name that can't be quoted for this reader fails while
  // nothing has been copied yet.
  const std::string line = TRY(quote_paths(remote_paths, destination_.reader));
  // Tells the user what already lies in Space when a later file fails: if the third of five does,
  // the text begins with "Сохранено 2/5.".
  auto with_count = [&](const std::string& reason) {
    return saved_ == 0 ? reason : fmt::format("Сохранено {}/{}. {}", saved_, paths_.size(), reason);
  };
  for (DropSource& source : sources) {
    if (auto uploaded = upload(source); !uploaded) return fail(with_count(uploaded.error()));
    source.file = {};
    ++saved_;
  }
  // The last finish() may have waited up to 30 seconds for its answer. The user may have stopped
  // the drop or the pane may have changed meanwhile, so look again before typing.
  if (auto unchanged = check_drop_target(); !unchanged) return fail(with_count(unchanged.error()));
  const Outcome<> typed = type_paths(line);
  if (!typed) return fail(fmt::format("Загружено: {}. {}", saved_, typed.error()));
  return fmt::format("Загружено: {}. Пути вставлены", saved_);
}

Outcome<> DropJob::upload(DropSource& source) {
  const std::string ticket = TRY(prepare(source));
  // A lambda, so that a TRY in it returns here and not out of upload(): the cancel below must run
  // whichever step failed. If prepare() fails there is no ticket, and nothing to cancel.
  auto send = [&]() -> Outcome<> {
    const base::Sha256 digest = TRY(send_content(source, ticket));
    return finish(source, ticket, digest);
  };
  Outcome<> sent = send();
  if (!sent) {
    // Nobody waits for the answer: the brain forgets it with the connection, too.
    auto cancel = pane_.brain->connection->start_request(
        "space.drop", json::Object{{"action", "cancel"}, {"ticket", ticket}}, request_time);
    if (cancel) pane_.brain->connection->forget_request(cancel->id);
  }
  return sent;
}

/// Gives the ticket under which the brain takes the file.
Outcome<std::string> DropJob::prepare(const DropSource& source) {
  const json::Value reply = TRY(space_drop_request(json::Object{{"action", "prepare"},
                                                                {"target", destination_.target},
                                                                {"name", source.name},
                                                                {"size", source.info.size}}));
  const std::string& instance = pane_.brain->connection->server_hello().instance;
  // The brain may ask for an approval instead of giving a ticket. The code and the instance name
  // both come from the other side and both land in a command, so both are checked; if either
  // fails, the reply is judged by its ticket alone.
  if (const std::string* code = reply.find_string("approval");
      code && is_safe_code(*code) && headless::validate_instance_name(instance)) {
    return fail(fmt::format(
        "Вне панелей на машине назначения: ondrel-mux --instance {} space-drop allow {} "
        "<каталог Space>. Затем повторите перенос",
        instance, *code));
  }
  const std::string* ticket = reply.find_string("ticket");
  if (!ticket || ticket->size() != 32) return fail(drop_target_changed);
  return *ticket;
}

// Hashes the very bytes it sends, chunk by chunk: a file of 1000000 bytes goes as 393216, 393216
// and 213568. An empty file sends no chunk and gives the digest of no bytes.
Outcome<base::Sha256> DropJob::send_content(const DropSource& source, const std::string& ticket) {
  base::Sha256Stream digest;
  const auto changed = [&] { return fail("Source changed during transfer: " + source.path); };
  for (uint64_t offset = 0; offset < source.info.size;) {
    // Ends a stopped drop before the disk is read. space_drop_request() checks again after the
    // read.
    TRY(check_drop_target());
    const size_t wanted = std::min<uint64_t>(source.info.size - offset, chunk_size);
    auto read = read_fully(source.file, offset, std::span(buffer_).first(wanted));
    if (!read) return fail(fmt::format("Cannot check {}: {}", source.path, read.error().text));
    // The size was taken earlier, so a short read means that the file has shrunk since.
    if (*read < wanted) return changed();
    const std::string_view bytes = std::string_view(buffer_).substr(0, wanted);
    digest.add(bytes);
    const json::Value reply =
        TRY(space_drop_request(json::Object{{"action", "chunk"},
                                            {"ticket", ticket},
                                            {"offset", offset},
                                            {"data", base::encode_base64(bytes)}}));
    const json::Value* written = reply.find("written");
    // The brain must report the total after this chunk, not the chunk's own length. Any other
    // number means that the two sides disagree about the file, and the upload ends.
    offset += wanted;
    if (!written || written->u64() != offset) return fail(drop_target_changed);
    tell(source, offset);
  }
  // A rewrite that keeps the length gets past the short-read check, and the chunks may then mix
  // old and new content. So the source is looked at once more before finish() is asked for.
  const auto has_changed = source.has_changed();
  if (!has_changed)
    return fail(fmt::format("Cannot check {}: {}", source.path, has_changed.error().text));
  if (*has_changed) return changed();
  return digest.finish();
}

Outcome<> DropJob::finish(const DropSource& source, const std::string& ticket,
                          const base::Sha256& digest) {
  const std::string sha256 = base::to_hex(digest);
  const json::Value reply = TRY(space_drop_request(
      json::Object{{"action", "finish"}, {"ticket", ticket}, {"sha256", sha256}}));
  const std::string* path = reply.find_string("path");
  const json::Value* size = reply.find("size");
  const std::string* confirmed = reply.find_string("sha256");
  // The path must equal the one that run() has already quoted for typing, or the terminal would
  // get a path where the file isn't. A missing member counts as a wrong one.
  const bool is_right = path && *path == destination_.path_of(source.name) && size &&
                        size->u64() == source.info.size && confirmed && *confirmed == sha256;
  if (!is_right) return fail("Проверьте Space: получено неверное подтверждение");
  return {};
}

Outcome<> DropJob::type_paths(const std::string& line) {
  const auto refused = fail("Терминал отклонил вставку");
  const auto handle = pane_.brain->panes->find_live(pane_.key.pane.pane_id);
  // The pane may have closed during the upload; then there is no stream, and the paste counts as
  // refused.
  const auto stream = handle ? handle->pane() : nullptr;
  if (!stream) return refused;
  auto verdict = type_paste(*stream, *pane_.brain->connection,
                            mux_proto::Text::fenced | (destination_.has_agent ? 1 : 0), line,
                            [&] { return keeps_going_->load(); });
  if (!verdict) return refused;
  // Silence differs from a refusal: the paste may have arrived after all, so the text sends the
  // user to the pane instead of saying that it was declined.
  auto told = verdict->recv_until(std::chrono::steady_clock::now() + verdict_patience);
  if (!told) return fail("Вставка не подтверждена, проверьте панель");
  if (!told->typed) return refused;
  return {};
}

// ---- The brain ----

Outcome<json::Value> DropJob::space_drop_request(json::Value params) {
  // A stop takes effect here, between requests; one already sent is waited for, up to
  // request_time.
  TRY(check_drop_target());
  auto reply = pane_.brain->connection->request("space.drop", std::move(params), request_time);
  if (!reply) return fail(text_of(reply.error()));
  return *std::move(reply);
}

/// Is everything as it was when the files were dropped?
Outcome<> DropJob::check_drop_target() const {
  const headless::GlassPane& glass = *pane_.glass;
  // Bracketed paste is part of the check because the paths are to be typed as a paste at the end.
  // A stop by the user gives the same error as a lost connection.
  const bool is_usable = *keeps_going_ && !pane_.brain->connection->is_lost() &&
                         !glass.is_input_paused() && glass.terminal().bracketed_paste_mode();
  // Works out the target anew from the pane and compares it with the one from the start, so files
  // of one drop don't end up in two places.
  const auto now = drop_target(pane_);
  if (is_usable && now && now->target == destination_.target) return {};
  return fail(drop_target_changed);
}

// For the second of three files, 393216 of 1000000 bytes give "2/3 · 39% · name". Chunks of a big
// file that stay within one percent send nothing new. It divides by the size, so it may be called
// just for files that aren't empty.
void DropJob::tell(const DropSource& source, uint64_t written) {
  std::string text = fmt::format("{}/{} · {}% · {}", saved_ + 1, paths_.size(),
                                 written * 100 / source.info.size, source.name);
  if (text == told_) return;
  told_ = text;
  news_.send({std::move(text)});
}

}  // namespace

Outcome<RunningDrop> start_space_drop(const SpaceDropTarget& target,
                                      std::vector<std::string> paths) {
  const headless::MuxConnection& connection = *target.pane.brain->connection;
  if (!connection.server_hello().has_feature(mux_proto::features::space_drop))
    return fail("Обновите mux на машине назначения для загрузки в Space");
  if (connection.is_lost() || paths.empty()) return fail(drop_target_changed);
  // Checked before anything is copied: without both, the paths couldn't be typed after the upload.
  if (!connection.promises_paste_fence() || !target.pane.glass->terminal().bracketed_paste_mode())
    return fail("Включите защищённую вставку в терминале (bracketed paste)");
  DropDestination destination = TRY(drop_target(target.pane));

  auto [sender, news] = base::channel<DropNews>(base::unbounded);
  RunningDrop running{std::make_shared<std::atomic<bool>>(true), std::move(news)};
  auto job = std::make_unique<DropJob>(target.pane, std::move(destination), std::move(paths),
                                       running.keeps_going, std::move(sender));
  // The closure owns the job, so the job goes when the thread ends. Nobody joins the thread;
  // keeps_going is the way to stop it.
  auto thread =
      base::Thread::start("corvel-space-drop", [job = std::move(job)] { job->run_space_drop(); });
  if (!thread) return fail(thread.error().text);
  thread->detach();
  return running;
}

}  // namespace corvel
