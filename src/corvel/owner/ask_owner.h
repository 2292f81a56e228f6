// One request to the gateway of a server in its owner's name, whatever its version: what both kinds
// of questions, those of fetch_owner_state.h and of owner_session.h, have in common.
#pragma once
#include <chrono>
#include <functional>
#include <string>

#include "base/json/record.h"
#include "corvel/provision/run_on_server.h"
#include "headless/records/ssh_profile.h"

namespace corvel {

/// The kind of error where the server has answered nothing that can be believed. An older version
/// of the question may be understood.
inline constexpr base::ErrorKind unconfirmed = base::ErrorKind::InvalidData;

/// "Результат не подтверждён. Обновите состояние сервера перед повтором."
std::unexpected<base::Error> unconfirmed_result(base::ErrorKind kind = base::ErrorKind::Other);

/// All that the program on the server reads: who asks, and the request. Fails where it would be
/// root, or where a text is none.
base::Result<std::string> encode_owner_request(const headless::profile::Address& route,
                                               const json::Value& request);

struct OwnerQuestion {
  const headless::profile::Address& route;
  json::Value request;
  /// It changes nothing, so its failures say what happened. After a change, nobody knows.
  bool is_look = false;
  std::chrono::seconds patience;
  const std::stop_token& stop;
  /// Whether anybody still wants the answer. Asked before the request and when the answer has come,
  /// where the error is told for a look only.
  std::function<base::Result<>()> check_wanted;
  /// What a look says of an answer that can't be believed.
  std::string no_answer;
};

/// What the server wrote.
base::Result<std::string> ask_relay(const RunOnServer& run, const OwnerQuestion& question);

/// Gives an answer that `is_believable`.
template <class Reply>
base::Result<Reply> ask_owner(const RunOnServer& run, const OwnerQuestion& question,
                              const auto& is_believable) {
  std::string text = TRY(ask_relay(run, question));
  auto reply = json::from_text<Reply>(text);
  if (reply) {
    if (auto wanted = question.check_wanted(); !wanted) {
      if (!question.is_look) return unconfirmed_result();
      return std::unexpected(std::move(wanted).error());
    }
    if (is_believable(*reply)) return reply;
  }
  if (question.is_look) return base::fail(unconfirmed, question.no_answer);
  return unconfirmed_result(unconfirmed);
}

}  // namespace corvel
