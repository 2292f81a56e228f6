/*
 * Holds a turn's conversation with the speech service over a WebSocket inside TLS: it connects,
 * agrees on the setup, then alternates between sending recorded sound and listening briefly for
 * replies, all on one thread. TurnShared links it to the rest of the program: sound is taken from
 * there, and readiness, partial texts and the outcome are put there. The turn is asked again and
 * again whether it is still live, so that work for an ended turn stops between steps. Errors
 * travel upwards as texts for the user, and whichever comes first becomes the outcome.
 */
#include "corvel/speech/live_client.h"

#include <fmt/format.h>

#include <chrono>
#include <utility>

#include "corvel/speech/live_messages.h"
#include "platform/os/network.h"
#include "platform/web/https_get.h"
#include "platform/web/websocket.h"

namespace corvel {

using namespace std::chrono_literals;
using base::ErrorKind;
using platform::Patience;
using platform::Secret;
using platform::WebSocket;

namespace {

constexpr std::string_view not_connected = "Не удалось подключиться к Gemini Live";
constexpr std::string_view connection_lost = "Связь с Gemini прервалась до подтверждения фразы";

constexpr char service_path[] =
    "/ws/google.ai.generativelanguage.v1beta.GenerativeService.BidiGenerateContent";
/// How long each step of connecting may take, and each write.
constexpr auto step_limit = 6s;
/// How long a reply is awaited before the next sound is looked for.
constexpr auto reply_pause = 10ms;

// Counts from the moment of the call, so each step gets a limit of its own. Connecting, TLS and
// the upgrade could take 18 s together, but overdue() allows 6 s from the start of the recording
// until mark_ready().
Patience at_most(std::chrono::milliseconds duration) {
  return {.deadline = base::Instant::clock::now() + duration};
}

/// The value, or this text in place of its error.
template <class T>
SpeechResult<T> or_say(base::Result<T> result, std::string_view text) {
  if (!result) return std::unexpected(text);
  // A Result<void> holds nothing to move out, so success is an empty result.
  if constexpr (std::is_void_v<T>) {
    return {};
  } else {
    return *std::move(result);
  }
}

// ---- Connecting ----

SpeechResult<platform::Socket> reach(TurnShared& turn, const SpeechService& service) {
  TRY(turn.check_live());
  auto addresses =
      TRY(or_say(platform::network().resolve(service.host, service.port), not_connected));
  if (addresses.empty()) return std::unexpected(not_connected);
  // Resolving takes no deadline and may have blocked for a while. Asking again avoids a connection
  // for a turn that has ended meanwhile.
  TRY(turn.check_live());
  auto socket =
      TRY(or_say(platform::network().connect(addresses.front(), *at_most(step_limit).deadline),
                 not_connected));
  // The turn learns of the socket before the TLS handshake and the upgrade, the longer waits that
  // still follow.
  TRY(turn.register_socket(socket));
  return socket;
}

SpeechResult<WebSocket> open_service(platform::TlsStream stream, const SpeechService& service,
                                     Secret key) {
  // The port is named only where it isn't the default of HTTPS: port 8443 gives "host:8443", port
  // 443 just "host".
  std::string host = service.host;
  if (service.port != 443) host += fmt::format(":{}", service.port);
  platform::UpgradeRequest request{.host = std::move(host), .path = service_path, .fields = {}};
  request.fields.emplace_back("x-goog-api-key", key.text());
  auto opened = platform::open_websocket(std::move(stream), request, at_most(step_limit));
  // The header field is a plain copy of the key. It is wiped before the result is looked at, so
  // that this happens on success and on failure alike.
  platform::wipe(request.fields.front().second);
  if (opened) return std::move(opened->socket);
  // The service's own word, as an HTTP status.
  if (opened.error().kind == ErrorKind::InvalidData && opened.error().number != 0)
    return std::unexpected(refusal_text(static_cast<uint64_t>(opened.error().number)));
  // Without a status there is nothing to tell about the key or the quota, so this counts as a
  // failed connection.
  return std::unexpected(not_connected);
}

SpeechResult<WebSocket> connect(TurnShared& turn, const SpeechService& service, Secret key) {
  platform::Socket socket = TRY(reach(turn, service));
  // The system's authorities are read only if the service brings none of its own.
  std::string roots =
      service.roots ? *service.roots : TRY(or_say(platform::system_roots(), not_connected));
  auto stream =
      TRY(or_say(platform::TlsStream::connect(std::move(socket),
                                              platform::NamedServer{service.host, std::move(roots)},
                                              at_most(step_limit)),
                 not_connected));
  TRY(turn.check_live());
  return open_service(std::move(stream), service, std::move(key));
}

// ---- The exchange ----

SpeechResult<> send(TurnShared& turn, WebSocket& socket, std::string_view message) {
  // Asked before each message, so that no more sound leaves once the turn has ended.
  TRY(turn.check_live());
  return or_say(socket.send(WebSocket::Text, message, at_most(step_limit)), connection_lost);
}

/// None where the service says nothing for a moment.
SpeechResult<std::optional<json::Value>> read_reply(WebSocket& socket) {
  auto message = socket.receive(at_most(reply_pause));
  if (message) return TRY(parse_reply(message->bytes));
  // Silence is the usual case with so short a wait, and must not end the turn. A message that is
  // too large is the service's fault, not the connection's, and gets the other text.
  switch (message.error().kind) {
    case ErrorKind::TimedOut: return std::nullopt;
    case ErrorKind::TooLarge: return std::unexpected(invalid_reply);
    default: return std::unexpected(connection_lost);
  }
}

// The first reply has to be the confirmation; any other ends the turn. The wait has no limit of
// its own: it lasts until a reply, an error or the end of the turn, and the turn clock sees to the
// last.
SpeechResult<> set_up(TurnShared& turn, WebSocket& socket,
                      const std::optional<std::string>& language) {
  TRY(send(turn, socket, setup_message(language)));
  std::optional<json::Value> reply;
  while (!reply) {
    TRY(turn.check_live());
    reply = TRY(read_reply(socket));
  }
  if (!confirms_setup(*reply)) return std::unexpected(invalid_reply);
  return {};
}

/// Sends all sound that there is now. Tells whether that was the end.
SpeechResult<bool> send_audio(TurnShared& turn, WebSocket& socket) {
  while (true) {
    TurnShared::NextAudio next = turn.take_audio();
    if (next.is_end) {
      TRY(send(turn, socket, activity_end_message()));
      // Marked only after the message has gone out. The clock's 6 s for the final answer start
      // here, and Watch::look() refuses a phrase without this mark.
      turn.mark_activity_end();
      return true;
    }
    // Nothing more for the moment: back to the caller, which listens for replies before it asks
    // again.
    if (!next.chunk) return false;
    TRY(send(turn, socket, audio_message(next.chunk->text())));
  }
}

TurnOutcome run_live_exchange(TurnShared& turn, WebSocket socket,
                              const std::optional<std::string>& language) {
  TRY(set_up(turn, socket, language));
  TRY(send(turn, socket, activity_start_message()));
  // Stops the clock's limit for connecting. Recording began before this thread did, so sound from
  // that time goes out with the first send_audio().
  turn.mark_ready();

  TranscriptDraft draft;
  bool has_ended = false;
  while (true) {
    TRY(turn.check_live());
    // Once activityEnd is sent, the loop only listens.
    if (!has_ended) has_ended = TRY(send_audio(turn, socket));
    std::optional<json::Value> reply = TRY(read_reply(socket));
    if (!reply) continue;
    // The turn may have ended while the reply was awaited, and must then get no more partial text.
    TRY(turn.check_live());
    TranscriptDraft::Heard heard = TRY(draft.apply(*reply, has_ended));
    // Completion is looked at first, since the complete phrase becomes the outcome and not another
    // partial text.
    if (heard.is_complete) return draft.take_confirmed();
    if (heard.is_news) turn.set_partial(draft.text());
  }
}

}  // namespace

void run_live_connection(TurnShared& turn, const SpeechService& service, Secret key,
                         const std::optional<std::string>& language) {
  // Both ways lead to one set_outcome(): either the error of connecting, or whatever the exchange
  // returns, including an error that a TRY passed up.
  auto socket = connect(turn, service, std::move(key));
  turn.set_outcome(socket ? run_live_exchange(turn, *std::move(socket), language)
                          : std::unexpected(socket.error()));
}

}  // namespace corvel
