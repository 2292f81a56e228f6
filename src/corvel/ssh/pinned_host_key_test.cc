/*
 * Checks which key bytes are accepted and that a pinned key must match its fingerprint and
 * canonical text exactly. key_text assembles the length-prefixed fields itself, so a case can
 * carry a wrong curve, a surplus field or a badly written number that a real key wouldn't have.
 */
#include "corvel/ssh/pinned_host_key.h"

#include <gtest/gtest.h>

#include "base/base64.h"
#include "corvel/ssh/wire.h"

namespace corvel {
namespace {

std::string key_text(std::initializer_list<std::string_view> fields) {
  std::string bytes;
  for (std::string_view field : fields) append_string(bytes, field);
  return base::encode_base64(bytes);
}

const std::string point(32, 'p');
const std::string key_line = key_text({"ssh-ed25519", point});

TEST(HostKey, IsReadInItsOneForm) {
  // 97 bytes with the marker, as nistp384 needs.
  const std::string curve_point = "\x04" + std::string(96, 'p');
  // The length is given because the first byte is zero and would end a C string. The 0x80 after it
  // makes that zero necessary.
  const std::string modulus("\0\x80\x01", 3);
  struct Case {
    const char* type;
    std::string text;
    bool good;
  };
  const Case cases[] = {
      {"ssh-ed25519", key_line, true},
      {"ssh-ed25519", key_line + " me@home", false},
      {"ssh-ed25519", key_text({"ssh-ed25519", point, ""}), false},
      {"ssh-ed25519", key_text({"ssh-rsa", point}), false},
      {"ecdsa-sha2-nistp384", key_text({"ecdsa-sha2-nistp384", "nistp384", curve_point}), true},
      {"ecdsa-sha2-nistp384", key_text({"ecdsa-sha2-nistp384", "nistp256", curve_point}), false},
      {"ecdsa-sha2-nistp384",
       key_text({"ecdsa-sha2-nistp384", "nistp384", "\x02" + curve_point.substr(1)}), false},
      {"ssh-rsa", key_text({"ssh-rsa", "\x03", modulus}), true},
      {"ssh-rsa", key_text({"ssh-rsa", "\x03", std::string("\0\x01", 2)}), false},
      {"ssh-rsa", key_text({"ssh-rsa", "\x03", "\x80"}), false},
      {"ssh-rsa", key_text({"ssh-rsa", "", modulus}), false},
      {"ssh-dss", key_text({"ssh-dss", "a"}), false},
      {"ssh-ed25519", std::string(16'385, 'A'), false},
      {"ssh-ed25519", "AAAA", false},
  };
  for (const Case& c : cases) {
    auto key = normalize_host_key(c.type, c.text);
    ASSERT_EQ(key.has_value(), c.good) << &c - cases;
    // Accepted cases are canonical already, so they must come back unchanged.
    if (key) EXPECT_EQ(key->line, std::string(c.type) + " " + c.text);
  }
}

TEST(HostKey, ThatIsPinnedMustFitItsFingerprint) {
  // What `ssh-keygen -l` says of the same key.
  HostKey key{"ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAIFAvxq2BwLnj6EGLzhcxOt8B3uOjlRkTVUCX0mnXwOju",
              "SHA256:KwoigZE0vDOJgG310kKELeClX/ZXQ3rX8BpYSonRU2c"};
  EXPECT_TRUE(check_pinned_host_key(key));
  HostKey other = key;
  // Flips the lowest bit, which turns the final 'c' into 'b'.
  other.fingerprint.back() ^= 1;
  EXPECT_FALSE(check_pinned_host_key(other));
  other = key;
  other.line += " comment";
  EXPECT_FALSE(check_pinned_host_key(other));
  EXPECT_FALSE(check_pinned_host_key({"ssh-ed25519", key.fingerprint}));
  // Without its padding it can be read, but is written in another way.
  HostKey rsa = normalize_host_key("ssh-rsa", key_text({"ssh-rsa", "\x03", "\x55\x55"})).value();
  // The key has 4 + 7 + 4 + 1 + 4 + 2 = 22 bytes, no multiple of three, so there is padding for
  // pop_back to take rather than a character of data.
  ASSERT_TRUE(rsa.line.ends_with('='));
  EXPECT_TRUE(check_pinned_host_key(rsa));
  rsa.line.pop_back();
  EXPECT_FALSE(check_pinned_host_key(rsa));
}

}  // namespace
}  // namespace corvel
