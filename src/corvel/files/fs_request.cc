/*
 * Sends file requests to a brain, waits for the replies and judges what a stat reply proves. ask
 * and ask_all go through start and await, which both consult problem(), so a cancel or a lost
 * right to read counts before sending and again before a reply is handed out. The lock guards the
 * cancelled flag and the list of waiting ids, and is never held during a wait.
 */
#include "corvel/files/fs_request.h"

#include "corvel/files/remote_path.h"
#include "corvel/servers/access_guard.h"

namespace corvel {

std::optional<std::string> file_access_problem(const headless::MuxConnection& connection) {
  // Whoever waits for an answer hears of the end before `is_lost()` says so.
  if (!connection.is_open()) return "Нет связи с исходным сервером.";
  if (!connection_has_access(connection)) return "На сервере не разрешено чтение файлов.";
  return std::nullopt;
}

// ---- Questions ----

std::optional<std::string> FileQuestions::problem() const {
  {
    // The lock isn't recursive, so problem() must not be called with it held; start() and await()
    // call it before they lock or without locking.
    std::lock_guard lock(lock_);
    if (is_cancelled_) return "Viewer closed.";
  }
  return file_access_problem(*connection_);
}

// Final: the flag is never cleared, so later questions fail too. An id may already have been
// forgotten by await(), as the list is emptied only when ask_all() ends.
void FileQuestions::cancel() {
  std::lock_guard lock(lock_);
  is_cancelled_ = true;
  for (uint64_t id : waiting_) connection_->forget_request(id);
}

std::expected<headless::PendingRequest, std::string> FileQuestions::start(std::string_view method,
                                                                          json::Value params) {
  if (auto problem = this->problem()) return std::unexpected(*std::move(problem));
  auto request = connection_->start_request(method, std::move(params), std::chrono::seconds(60));
  if (!request) return std::unexpected(request.error().text());
  std::lock_guard lock(lock_);
  // A cancel between the check above and this lock couldn't see the new id, so it is forgotten
  // here. Testing the flag and adding the id under one lock leaves no gap between them.
  if (is_cancelled_) connection_->forget_request(request->id);
  waiting_.push_back(request->id);
  return *std::move(request);
}

FsReply FileQuestions::await(const headless::PendingRequest& request) {
  using headless::RequestError;
  auto reply = request.reply.recv_until(request.deadline);
  // Forgotten whether it was answered or not, so that a late reply finds nobody waiting.
  connection_->forget_request(request.id);
  // What was read through a connection that may not any more is not for this client.
  if (auto problem = this->problem()) return std::unexpected(*std::move(problem));
  if (!reply) {
    RequestError error{RequestError::TimedOut{request.method, request.timeout}};
    // A closed channel means that no answer can come any more; otherwise the deadline has passed.
    // The user gets a different text for each.
    if (reply.error() == base::ChannelStatus::Closed)
      error = {RequestError::NotAnswered{request.method, connection_->failure_text()}};
    return std::unexpected(error.text());
  }
  auto outcome = mux_proto::response_outcome(*std::move(reply));
  if (!outcome) return std::unexpected(outcome.error().text());
  return *std::move(outcome);
}

std::vector<FsReply> FileQuestions::ask_all(std::string_view method,
                                            std::vector<json::Value> params) {
  std::vector<std::expected<headless::PendingRequest, std::string>> requests;
  // Everything is sent before the first wait, so the waits overlap. Replies keep the order of the
  // params, and a question that couldn't be sent holds its place with its error.
  for (json::Value& each : params) requests.push_back(start(method, std::move(each)));
  std::vector<FsReply> replies;
  for (const auto& request : requests)
    replies.push_back(request ? await(*request) : std::unexpected(request.error()));
  std::lock_guard lock(lock_);
  // Drops every id, also those of another call under way, which is why one thread at a time may
  // ask.
  waiting_.clear();
  return replies;
}

FsReply FileQuestions::ask(std::string_view method, json::Value params) {
  std::vector<json::Value> one;
  one.push_back(std::move(params));
  return std::move(ask_all(method, std::move(one)).front());
}

// ---- What lies at a path ----

StatOutcome parse_fs_stat_reply(std::string_view asked, const FsReply& reply) {
  if (!reply) return {};
  // Nothing for a missing member, so the tests below can tell "false" from "not said".
  auto flag = [&](std::string_view key) {
    const json::Value* member = reply->find(key);
    return member ? member->boolean() : std::nullopt;
  };
  const std::string* named = reply->find_string("path");
  std::optional<std::string> path = named ? normalize_remote_path(*named) : std::nullopt;
  // A path other than the one asked for proves nothing: "/a/c" in reply to "/a/b" is Unconfirmed.
  // "~" is exempt, as its reply names the real home folder.
  if (flag("safe_preview") != true || !path || (asked != "~" && asked != *path)) return {};
  std::optional<bool> exists = flag("exists");
  if (exists == false) return {StatOutcome::Kind::Missing, {}};
  const std::string* kind = reply->find_string("kind");
  // "cloud" must be there and false; a reply that leaves it out is Unconfirmed.
  if (!exists || flag("cloud") != false || !kind) return {};
  if (*kind == "file") return {StatOutcome::Kind::File, *named};
  if (*kind == "dir") return {StatOutcome::Kind::Directory, *std::move(path)};
  return {};
}

}  // namespace corvel
