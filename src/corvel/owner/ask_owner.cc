/*
 * Sends one owner request through the relay program and decides what a failure may claim. The
 * route and the caller's wish are checked first, and their errors are returned as they are,
 * because nothing has been sent yet. Once run() is called, only a look may report the actual
 * error.
 */
#include "corvel/owner/ask_owner.h"

#include "base/result.h"
#include "corvel/provision/outcome_texts.h"
#include "corvel/provision/server_programs.h"
#include "corvel/servers/ssh_profiles.h"
#include "headless/records/path_text.h"

namespace corvel {

using base::refuse;
using base::Result;

std::unexpected<base::Error> unconfirmed_result(base::ErrorKind kind) {
  return base::fail(kind, unconfirmed_change);
}

Result<std::string> encode_owner_request(const headless::profile::Address& route,
                                         const json::Value& request) {
  const std::string& login = route.target.login;
  // Either sign is enough: an account with uid 0 is root under another login, too.
  if (route.uid == 0 || login == "root") return refuse("Expected a non-root service owner");
  auto identity = headless::text_with_paths(json::Object{{"login", login}, {"uid", route.uid}});
  auto text = headless::text_with_paths(request);
  if (!identity || !text) return refuse("Invalid owner request");
  // The first line is the identity and the rest is the request, so the identity has to stay on one
  // line.
  return *identity + "\n" + *text;
}

Result<std::string> ask_relay(const RunOnServer& run, const OwnerQuestion& question) {
  TRY(validate_owner_target(question.route));
  TRY(question.check_wanted());
  std::string input = TRY(encode_owner_request(question.route, question.request));
  auto reply = run({question.route.target, question.route.key, owner_relay(), input,
                    question.patience, question.stop});
  // A change may have been made before the connection failed, so the error must not sound as if it
  // wasn't.
  if (!reply && !question.is_look) return unconfirmed_result();
  return reply;
}

}  // namespace corvel
