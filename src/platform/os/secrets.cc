/*
 * Seals a secret with AES-256-GCM under a random key that lasts between calls in user.key.
 * protect() fetches that key, making it on first use, and passes the entropy and then the secret
 * through a Cipher. unprotect() cuts the sealed text at fixed offsets and goes the same way back,
 * but never makes a key. A Cipher needs its steps in order: entropy, text, the expected tag when
 * opening, then finish().
 */
#include "platform/os/secrets.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <unistd.h>

#include <limits>
#include <memory>

#include "platform/os/disk.h"
#include "platform/os/environment.h"
#include "platform/os/random.h"
#include "platform/os/temporary.h"

namespace platform {

using base::ErrorKind;
using base::Result;

namespace {

// A sealed text: the version, the nonce, as many bytes as the secret has, the tag.
constexpr char version = 1;
// GCM's default length in OpenSSL, so the Cipher never has to set one.
constexpr size_t nonce_size = 12;
constexpr size_t tag_size = 16;
constexpr size_t key_size = 32;

std::unexpected<base::Error> damaged() {
  return base::fail(ErrorKind::InvalidData, "The data is invalid.");
}

Result<std::string> read_key(const std::string& path) {
  File file = TRY(disk().open(path, Open::Read));
  FileInfo info = TRY(disk().info(file));
  // The open file is examined, not the path, so the checks hold for the very file that is read.
  // Mode 0640 & 077 leaves 040 and is refused; 0600 leaves 0.
  if (info.kind != FileKind::File || info.owner != geteuid() || (info.mode & 077) != 0) {
    return base::fail(ErrorKind::AccessDenied, path + " is not a private file of this user");
  }
  // One byte more than a key has, so that a longer file isn't mistaken for a key of 32 bytes.
  std::string key = TRY(read_all(file, key_size + 1));
  if (key.size() != key_size) return base::fail(ErrorKind::InvalidData, path + " holds no key");
  return key;
}

/// Writes a new key unless another process is first, whose key then counts.
Result<> create_key(const std::string& path) {
  TRY(create_folders(secrets_folder()));
  NamedFile scratch = TRY(create_temporary_file(secrets_folder(), ".key"));
  std::string key = TRY(random_bytes(key_size));
  Result<> done = write_all(scratch.file, key);
  // Before the result is looked at, so the key is wiped after a failed write too.
  wipe(key);
  if (done) done = disk().sync(scratch.file);
  // The key gets its real name only when it is complete and synced, so no reader finds half of
  // one. Refuse keeps a key that another process put there first.
  if (done) done = disk().rename(scratch.path, path, IfExists::Refuse);
  if (!done) (void)disk().remove(scratch.path);
  if (!done && done.error().kind == ErrorKind::Exists) return {};
  return done;
}

std::string key_path() {
  return join_path(secrets_folder(), "user.key");
}

// Only a missing file leads to a new key. Any other failure is passed on, since replacing a key
// would make all that was sealed with it unreadable. The second read picks up whichever process's
// key won.
Result<std::string> key_for_sealing() {
  if (home_folder().empty()) return base::fail(ErrorKind::NotFound, "this user has no home folder");
  Result<std::string> key = read_key(key_path());
  if (key || key.error().kind != ErrorKind::NotFound) return key;
  TRY(create_key(key_path()));
  return read_key(key_path());
}

unsigned char* bytes_of(std::string& text) {
  return reinterpret_cast<unsigned char*>(text.data());
}

const unsigned char* bytes_of(std::string_view text) {
  return reinterpret_cast<const unsigned char*>(text.data());
}

/// AES-256 in GCM, in either direction. The key is wiped.
class Cipher {
 public:
  enum class Direction { Open, Seal };

  Cipher(std::string key, std::string_view nonce, Direction direction)
      : context_(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free) {
    works_ =
        context_ && EVP_CipherInit_ex(context_.get(), EVP_aes_256_gcm(), nullptr, bytes_of(key),
                                      bytes_of(nonce), direction == Direction::Seal) == 1;
    wipe(key);
  }

  // Without an output buffer OpenSSL takes the input as additional data: the tag covers it, but it
  // isn't part of the result. It must come before the text.
  void add(std::string_view entropy) { update(nullptr, entropy); }

  // GCM gives as many bytes as it takes. When opening, the result proves nothing until finish()
  // has agreed.
  std::string turn(std::string_view text) {
    std::string turned(text.size(), '\0');
    update(bytes_of(turned), text);
    return turned;
  }

  /// Whether everything went well; opening, that the tag fits.
  bool finish() {
    unsigned char none[1];
    int size = 0;
    return works_ && EVP_CipherFinal_ex(context_.get(), none, &size) == 1;
  }

  /// After finish(); empty when something went wrong.
  std::string tag() {
    std::string tag(tag_size, '\0');
    int got = EVP_CIPHER_CTX_ctrl(context_.get(), EVP_CTRL_GCM_GET_TAG, tag_size, tag.data());
    return got == 1 ? tag : "";
  }

  void expect_tag(std::string tag) {
    works_ = works_ &&
             EVP_CIPHER_CTX_ctrl(context_.get(), EVP_CTRL_GCM_SET_TAG, tag_size, tag.data()) == 1;
  }

 private:
  // After one failure works_ stays false and later updates do nothing, so callers need to ask only
  // finish(). OpenSSL counts in int; a longer input fails instead of being cut.
  void update(unsigned char* output, std::string_view input) {
    int size = 0;
    works_ = works_ && input.size() <= std::numeric_limits<int>::max() &&
             EVP_CipherUpdate(context_.get(), output, &size, bytes_of(input),
                              static_cast<int>(input.size())) == 1;
  }

  std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)> context_;
  bool works_ = false;
};

}  // namespace

Result<std::string> protect(std::string_view secret, std::string_view entropy) {
  std::string nonce = TRY(random_bytes(nonce_size));
  Cipher cipher(TRY(key_for_sealing()), nonce, Cipher::Direction::Seal);
  cipher.add(entropy);
  std::string sealed = cipher.turn(secret);
  std::string tag = cipher.finish() ? cipher.tag() : "";
  if (tag.empty()) return base::fail(ErrorKind::Other, "the secret could not be sealed");
  return version + nonce + sealed + tag;
}

Result<std::string> unprotect(std::string_view sealed, std::string_view entropy) {
  // The shortest sealed text has 1 + 12 + 16 = 29 bytes, for an empty secret. Checking this first
  // keeps the subtractions below from wrapping around.
  if (sealed.size() < 1 + nonce_size + tag_size || sealed[0] != version) return damaged();
  std::string_view nonce = sealed.substr(1, nonce_size);
  std::string_view tag = sealed.substr(sealed.size() - tag_size);
  // A secret of 5 bytes is sealed in 34: here 5 bytes from offset 13 remain. The nonce and tag
  // were cut out before, while the offsets still counted from the start.
  sealed = sealed.substr(1 + nonce_size, sealed.size() - 1 - nonce_size - tag_size);

  Result<std::string> key = read_key(key_path());
  if (!key && key.error().kind == ErrorKind::NotFound) return damaged();  // another user's
  Cipher cipher(TRY(std::move(key)), nonce, Cipher::Direction::Open);
  cipher.add(entropy);
  std::string secret = cipher.turn(sealed);
  cipher.expect_tag(std::string(tag));
  if (cipher.finish()) return secret;
  wipe(secret);
  return damaged();
}

void wipe(std::string& secret) {
  // Growing to the capacity doesn't reallocate, and it brings leftovers of a longer, earlier text
  // within reach of the cleansing.
  secret.resize(secret.capacity());
  OPENSSL_cleanse(secret.data(), secret.size());
  secret.clear();
}

std::string secrets_folder() {
  auto data = environment_variable("XDG_DATA_HOME");
  bool is_set = data && is_absolute(*data) && names_local_file(*data);
  return join_path(is_set ? *data : join_path(home_folder(), ".local/share"), "ondrel-corvel");
}

}  // namespace platform
