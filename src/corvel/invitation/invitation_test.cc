/*
 * Tests reading an invitation from a picture, and the texts for its errors. Most cases draw a QR
 * code, encode it as PNG, write it to a temporary folder and read it back, so they pass through
 * the same steps as a user's file. Others write raw bytes or name a path that is no regular file.
 */
#include <gtest/gtest.h>

#include <string>

#include "corvel/invitation/error_text.h"
#include "corvel/invitation/qr_invitation.h"
#include "corvel/invitation/testing/qr_picture.h"
#include "platform/image/image.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

using platform::Pixels;

// As long as a SHA-256 hash in hexadecimal: 32 bytes, two digits each.
const std::string fingerprint(64, 'a');
// The token is one letter repeated 64 times, so its first letter is enough to tell invitations
// apart.
std::string invitation(char token) {
  return R"({"v":2,"host":"example.org","port":7001,"token":")" + std::string(64, token) +
         R"(","fp":")" + fingerprint + R"("})";
}

// Copies a row of a, then the same row of b, at 4 bytes a pixel. Both must have the same height,
// which two invitations of equal length give.
Pixels beside(const Pixels& a, const Pixels& b) {
  Pixels both{a.width + b.width, a.height, {}};
  for (uint32_t y = 0; y < a.height; ++y) {
    for (const Pixels* one : {&a, &b}) {
      auto row = one->rgba.begin() + static_cast<std::ptrdiff_t>(size_t{y} * one->width * 4);
      both.rgba.insert(both.rgba.end(), row, row + one->width * 4);
    }
  }
  return both;
}

struct QrInvitation : testing::Test {
  /// The token's letter, or the error.
  std::string read(const Pixels& pixels) {
    std::vector<uint8_t> png = platform::encode_png(pixels).value();
    return read({png.begin(), png.end()});
  }
  std::string read(const std::string& file) {
    testing::write_file(folder / "qr.png", file);
    auto read = read_qr_invitation(folder / "qr.png");
    // One letter on success and a whole sentence on failure, so a test can't mistake one for the
    // other.
    return read ? read->token.substr(0, 1) : std::string(read.error());
  }
  testing::TempFolder folder;
};

TEST_F(QrInvitation, IsReadFromScreenshotsAndPhotos) {
  struct Case {
    const char* name;
    QrLook look;
  };
  // The invitation has 187 bytes, which makes a code of 57 modules. At 2 pixels each and no margin
  // that is 114 pixels, small enough to be enlarged first; the plain one has 57 * 4 + 2 * 16 = 260
  // and is not.
  const Case cases[] = {{"plain", {}},
                        {"small and without a margin", {.module = 2, .margin = 0}},
                        {"light on dark", {.is_inverted = true}},
                        {"on a transparent ground", {.is_transparent = true}},
                        {"modules that don't touch", {.module = 5, .has_gaps = true}}};
  for (const Case& c : cases) EXPECT_EQ(read(draw_qr(invitation('b'), c.look)), "b") << c.name;
}

TEST_F(QrInvitation, SaysWhatIsWrong) {
  const std::string no_picture =
      "Expected a single, valid PNG or JPEG image within the size limits.";
  const std::string too_large = "QR image exceeds 16 MiB, 8192 pixels per side or 16 megapixels.";
  Pixels one = draw_qr(invitation('b'));
  EXPECT_EQ(read(beside(one, draw_qr(invitation('c')))),
            "Multiple QR codes found. Crop the image to one invitation.");
  EXPECT_EQ(read(Pixels{50, 50, std::vector<uint8_t>(10'000, 255)}),
            "No readable QR code found. Try a closer crop with a little margin.");
  EXPECT_EQ(read(draw_qr("https://example.org")),
            "Expected a pairing invitation or a successful pair --json response.");
  // One pixel over the side limit, with few pixels in all, so no other limit is reached.
  EXPECT_EQ(read(Pixels{8193, 1, std::vector<uint8_t>(4 * 8193)}), too_large);
  // One byte over the limit. The size is checked before the content, so this isn't reported as no
  // picture.
  EXPECT_EQ(read(std::string((16 << 20) + 1, 'x')), too_large);
  EXPECT_EQ(read("GIF89a"), no_picture);
  std::vector<uint8_t> png = platform::encode_png(one).value();
  // The start of a real PNG, signature included, but cut off, so it fails in decoding and not in
  // recognition.
  EXPECT_EQ(read(std::string(png.begin(), png.begin() + 200)), no_picture);
  EXPECT_EQ(read_qr_invitation(folder.path()).error(), "Could not read the QR image.");
  // A device that never ends: it has to be refused by its kind, before anything is read.
  EXPECT_EQ(read_qr_invitation("/dev/zero").error(), "Could not read the QR image.");
}

TEST(InvitationErrorText, IsTheCallersWhereThereIsNone) {
  EXPECT_EQ(invitation_error_text("Pairing invitation has expired.", "?"),
            "Приглашение истекло. Попросите новое.");
  EXPECT_EQ(invitation_error_text("Pairing invitation is too large.", "?"), "?");
}

}  // namespace
}  // namespace corvel
