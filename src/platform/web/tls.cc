/*
 * Runs TLS over a socket that never blocks. OpenSSL doesn't touch the socket itself: it reads
 * through Wire and writes into Wire's memory, from where only flush sends. connect and accept both
 * prepare a State with start, settle whom to trust or who they are, and then shake hands. After
 * that read, write and flush return at once, while receive and send repeat them and wait in
 * between.
 */
#include "platform/web/tls.h"

#include <fmt/format.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <optional>
#include <utility>

#include "base/ascii.h"
#include "platform/web/openssl.h"

namespace platform {

using base::ErrorKind;
using base::Result;

namespace {

/// What one system call may bring: many records of a fast sender.
constexpr size_t read_ahead = 128 << 10;
/// The memory of a longer write is given back.
constexpr size_t kept_for_writing = 1 << 20;

/// The encrypted bytes. Reading takes them from the socket; writing only collects them, so that the
/// library never has to wait and a batch leaves in one system call.
class Wire {
 public:
  explicit Wire(Socket socket) : socket_(std::move(socket)) {}

  const Socket& socket() const { return socket_; }
  size_t unsent() const { return unsent_.size() - sent_; }
  Result<> flush();
  /// Why no more can be read, if that is so.
  std::optional<base::Error> end() const;

  /// What the library reads from and writes to.
  openssl::Bio view();

 private:
  int read(BIO* bio, std::span<char> buffer);

  Socket socket_;
  std::string unsent_;
  // The bytes of unsent_ before this one are already out.
  size_t sent_ = 0;
  bool has_ended_ = false;
  // The library learns only that reading failed; the cause is kept here for end().
  std::optional<base::Error> read_error_;
};

Result<> Wire::flush() {
  while (unsent()) {
    auto count = socket_.write(std::string_view(unsent_).substr(sent_));
    // A full socket is no error: the rest stays, and unsent() tells the caller to wait and flush
    // again.
    if (!count && count.error().kind == ErrorKind::WouldBlock) break;
    sent_ += TRY(std::move(count));
  }
  // Moves what is left only when that is the smaller part.
  if (sent_ > unsent_.size() / 2) {
    // Of 100 bytes with 60 sent, the other 40 move to the front. With 40 sent nothing moves, and
    // the next write goes on from there.
    unsent_.erase(0, sent_);
    sent_ = 0;
  }
  if (unsent_.empty() && unsent_.capacity() > kept_for_writing) unsent_.shrink_to_fit();
  return {};
}

std::optional<base::Error> Wire::end() const {
  if (has_ended_)
    return base::Error{ErrorKind::UnexpectedEnd, 0, "the other side went without closing"};
  return read_error_;
}

int Wire::read(BIO* bio, std::span<char> buffer) {
  auto count = socket_.read(buffer);
  if (count) {
    has_ended_ = *count == 0;
    return static_cast<int>(*count);
  }
  if (count.error().kind == ErrorKind::WouldBlock) {
    // With this mark the library reports that it wants to read; without it, the same -1 counts as
    // a failure.
    BIO_set_retry_read(bio);
  } else {
    read_error_ = std::move(count.error());
  }
  return -1;
}

openssl::Bio Wire::view() {
  static BIO_METHOD* const method = [] {
    BIO_METHOD* made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "wire");
    BIO_meth_set_read(made, [](BIO* bio, char* buffer, int size) {
      // A mark left from an earlier read would make a real failure look like a wait.
      BIO_clear_retry_flags(bio);
      return static_cast<Wire*>(BIO_get_data(bio))->read(bio, {buffer, static_cast<size_t>(size)});
    });
    // Takes everything, whatever the size, so the library never asks to wait for writing. That is
    // why the callers look only for SSL_ERROR_WANT_READ.
    BIO_meth_set_write(made, [](BIO* bio, const char* bytes, int size) {
      static_cast<Wire*>(BIO_get_data(bio))->unsent_.append(bytes, static_cast<size_t>(size));
      return size;
    });
    // The library flushes during the handshake and gives up if that fails, so it gets a yes
    // although nothing is sent here.
    BIO_meth_set_ctrl(made, [](BIO* bio, int command, long, void*) -> long {
      if (command == BIO_CTRL_EOF) return static_cast<Wire*>(BIO_get_data(bio))->has_ended_;
      return command == BIO_CTRL_FLUSH;
    });
    return made;
  }();
  openssl::Bio bio(BIO_new(method));
  // A bare pointer: the Wire must stay where it is as long as the library uses this BIO. It does,
  // since a TlsStream that moves only passes on the pointer to its State.
  BIO_set_data(bio.get(), this);
  BIO_set_init(bio.get(), 1);
  return bio;
}

// ---- Who may answer ----

std::unexpected<base::Error> unusable(std::string_view what) {
  return base::fail(ErrorKind::InvalidData, fmt::format("{}: {}", what, openssl::last_reason()));
}

// Takes the place of the library's whole check: issuer, name and dates don't count, only whether
// the server's own certificate has this fingerprint.
int has_pinned_certificate(X509_STORE_CTX* shown, void* fingerprint) {
  bool is_pinned = openssl::fingerprint(X509_STORE_CTX_get0_cert(shown)) ==
                   *static_cast<const std::string*>(fingerprint);
  // Leaves a verdict that handshake_failure can put into its message.
  if (!is_pinned) X509_STORE_CTX_set_error(shown, X509_V_ERR_CERT_REJECTED);
  return is_pinned;
}

Result<> trust(SSL_CTX* context, std::string_view roots) {
  openssl::Bio pem = openssl::read_from(roots);
  X509_STORE* store = SSL_CTX_get_cert_store(context);
  int count = 0;
  while (openssl::Certificate root = openssl::next_certificate(pem.get())) {
    // The store keeps a reference of its own, so ours may go at the end of each turn.
    if (!X509_STORE_add_cert(store, root.get())) return unusable("tls roots");
    ++count;
  }
  ERR_clear_error();  // the end of the text
  if (count == 0) return base::fail(ErrorKind::InvalidData, "tls roots: there are none");
  return {};
}

Result<> expect_name(SSL* tls, const std::string& host) {
  X509_VERIFY_PARAM* rules = SSL_get0_param(tls);
  if (X509_VERIFY_PARAM_set1_ip_asc(rules, host.c_str())) return {};
  ERR_clear_error();
  // "*.example.org" may still stand for a host, "w*.example.org" may not.
  X509_VERIFY_PARAM_set_hostflags(rules, X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS);
  // An empty name would switch the library's name check off instead of failing, so it is refused
  // first. The last call tells the server which host is meant.
  if (host.empty() || !X509_VERIFY_PARAM_set1_host(rules, host.data(), host.size()) ||
      !SSL_set_tlsext_host_name(tls, host.c_str())) {
    return unusable("tls host");
  }
  return {};
}

}  // namespace

struct TlsStream::State {
  explicit State(Socket socket) : wire(std::move(socket)) {}

  Result<> start(const SSL_METHOD* side);
  Result<> shake_hands(const Patience& patience);
  std::unexpected<base::Error> handshake_failure() const;

  // Members go in reverse order: the session first, while the wire it reads from and the pin its
  // context points to still exist.
  Wire wire;
  std::string pin;
  openssl::Context context;
  openssl::Owned<SSL, SSL_free> tls;
};

Result<> TlsStream::State::start(const SSL_METHOD* side) {
  // Wire counts on WouldBlock: a socket that blocks would hold up the calls that promise not to
  // wait.
  TRY(wire.socket().set_blocking(false));
  (void)wire.socket().set_no_delay();  // only slower without it
  context.reset(SSL_CTX_new(side));
  if (!context) return unusable("tls");
  SSL_CTX_set_min_proto_version(context.get(), TLS1_2_VERSION);
  SSL_CTX_set_options(context.get(), SSL_OP_NO_RENEGOTIATION);
  // Lets the library ask for as much as its buffer holds, instead of fetching each record's header
  // and body separately.
  SSL_CTX_set_read_ahead(context.get(), 1);
  SSL_CTX_set_default_read_buffer_len(context.get(), read_ahead);
  SSL_CTX_set_num_tickets(context.get(), 0);  // every connection shakes hands in full
  return {};
}

Result<> TlsStream::State::shake_hands(const Patience& patience) {
  BIO* view = wire.view().release();
  SSL_set_bio(tls.get(), view, view);  // takes it, once
  while (true) {
    ERR_clear_error();
    int result = SSL_do_handshake(tls.get());
    int reason = SSL_get_error(tls.get(), result);
    // Sent even if the handshake has just failed, so that the other side may get the alert that
    // says why. The reason is asked for before, right behind the call it belongs to.
    Result<> flushed = wire.flush();
    // Our last message may still be here when the library is done; the other side would wait for
    // it.
    if (result == 1 && !wire.unsent()) return flushed;
    if (result != 1 && reason != SSL_ERROR_WANT_READ) return handshake_failure();
    TRY(std::move(flushed));
    TRY(await(wire.socket().descriptor(), wire.unsent() ? Want::Write : Want::Read, patience));
  }
}

/// The library's words tell whether the other side is somebody else.
std::unexpected<base::Error> TlsStream::State::handshake_failure() const {
  // A lost connection comes first, as the library has no good words for it.
  if (auto end = wire.end()) return std::unexpected(*std::move(end));
  std::string reason = openssl::last_reason();
  // "certificate verify failed" becomes "access denied", "wrong version number" becomes "invalid
  // data".
  bool is_stranger = reason.contains("certificate") || reason.contains("signature");
  long verdict = SSL_get_verify_result(tls.get());
  if (verdict != X509_V_OK) reason += fmt::format(" ({})", X509_verify_cert_error_string(verdict));
  return base::fail(is_stranger ? ErrorKind::AccessDenied : ErrorKind::InvalidData,
                    "tls handshake: " + reason);
}

TlsStream::TlsStream(std::unique_ptr<State> state) : state_(std::move(state)) {}
TlsStream::TlsStream(TlsStream&&) noexcept = default;
TlsStream& TlsStream::operator=(TlsStream&&) noexcept = default;
TlsStream::~TlsStream() = default;

Result<TlsStream> TlsStream::connect(Socket socket, const ExpectedServer& server,
                                     const Patience& patience) {
  auto state = std::make_unique<State>(std::move(socket));
  TRY(state->start(TLS_client_method()));
  SSL_CTX* context = state->context.get();
  SSL_CTX_set_verify(context, SSL_VERIFY_PEER, nullptr);
  const auto* named = std::get_if<NamedServer>(&server);
  if (named) {
    TRY(trust(context, named->roots));
  } else {
    // Fingerprints are computed in lower case and compared letter by letter. The callback gets the
    // address of this string, so it lives in the State.
    state->pin = base::to_ascii_lower(std::get<PinnedServer>(server).fingerprint);
    SSL_CTX_set_cert_verify_callback(context, has_pinned_certificate, &state->pin);
  }
  // The session takes its settings from the context as they are now, so trust has to be settled
  // before; the expected name belongs to the session and comes after.
  state->tls.reset(SSL_new(context));
  if (!state->tls) return unusable("tls");
  if (named) TRY(expect_name(state->tls.get(), named->host));
  SSL_set_connect_state(state->tls.get());
  TRY(state->shake_hands(patience));
  return TlsStream(std::move(state));
}

Result<TlsStream> TlsStream::accept(Socket socket, const TlsIdentity& identity,
                                    const Patience& patience) {
  auto state = std::make_unique<State>(std::move(socket));
  TRY(state->start(TLS_server_method()));
  // Key and certificate are each read from the start of the text, so their order in it doesn't
  // matter.
  openssl::Key key(
      PEM_read_bio_PrivateKey(openssl::read_from(identity.pem).get(), nullptr, nullptr, nullptr));
  openssl::Certificate certificate =
      openssl::next_certificate(openssl::read_from(identity.pem).get());
  // The certificate goes in first; the library then refuses a key that doesn't belong to it.
  if (!key || !certificate ||
      SSL_CTX_use_certificate(state->context.get(), certificate.get()) != 1 ||
      SSL_CTX_use_PrivateKey(state->context.get(), key.get()) != 1) {
    return unusable("tls identity");
  }
  state->tls.reset(SSL_new(state->context.get()));
  if (!state->tls) return unusable("tls");
  SSL_set_accept_state(state->tls.get());
  TRY(state->shake_hands(patience));
  return TlsStream(std::move(state));
}

// ---- Without waiting ----

Result<size_t> TlsStream::read(std::span<char> buffer) {
  ERR_clear_error();
  size_t count = 0;
  if (SSL_read_ex(state_->tls.get(), buffer.data(), buffer.size(), &count) == 1) return count;
  switch (SSL_get_error(state_->tls.get(), 0)) {
    case SSL_ERROR_WANT_READ: return base::fail(ErrorKind::WouldBlock, "nothing is there yet");
    // The other side said goodbye, which is the regular end. One that just vanishes ends up below,
    // as "unexpected end".
    case SSL_ERROR_ZERO_RETURN: return 0;
    default:
      if (auto end = state_->wire.end()) return std::unexpected(*std::move(end));
      return unusable("tls");
  }
}

Result<> TlsStream::write(std::string_view bytes) {
  ERR_clear_error();
  size_t count = 0;
  // Success means that all bytes were taken, so the count needs no look. They are only encrypted
  // and collected: nothing leaves before a flush.
  if (bytes.empty() || SSL_write_ex(state_->tls.get(), bytes.data(), bytes.size(), &count) == 1)
    return {};
  return unusable("tls");
}

Result<> TlsStream::flush() {
  return state_->wire.flush();
}

size_t TlsStream::unsent() const {
  return state_->wire.unsent();
}

// ---- With waiting ----

Result<size_t> TlsStream::receive(std::span<char> buffer, const Patience& patience) {
  while (true) {
    auto count = read(buffer);
    if (count || count.error().kind != ErrorKind::WouldBlock) return count;
    // The other side may be waiting for bytes of ours before it answers.
    TRY(flush());
    TRY(await_change(patience));
  }
}

Result<> TlsStream::send(std::string_view bytes, const Patience& patience) {
  TRY(write(bytes));
  while (true) {
    TRY(flush());
    if (!unsent()) return {};
    TRY(await(socket().descriptor(), Want::Write, patience));
  }
}

Result<> TlsStream::await_change(const Patience& patience) const {
  // With bytes still to send, room in the socket is as good a reason to wake as new data.
  return await(socket().descriptor(), unsent() ? Want::Either : Want::Read, patience);
}

void TlsStream::close() {
  // Puts the goodbye among the unsent bytes. The flush tries once and doesn't wait, and the socket
  // stays open until the stream is gone.
  SSL_shutdown(state_->tls.get());
  ERR_clear_error();
  (void)flush();
}

const Socket& TlsStream::socket() const {
  return state_->wire.socket();
}

}  // namespace platform
