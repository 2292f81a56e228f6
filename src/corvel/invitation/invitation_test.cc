#include <gtest/gtest.h>

#include <qrcodegen/qrcodegen.hpp>
#include <string>

#include "corvel/invitation/error_text.h"
#include "corvel/invitation/qr_invitation.h"
#include "platform/image/image.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

using platform::Pixels;

const std::string fingerprint(64, 'a');
std::string invitation(char token) {
  return R"({"v":2,"host":"example.org","port":7001,"token":")" + std::string(64, token) +
         R"(","fp":")" + fingerprint + R"("})";
}

struct Look {
  int module = 4;  // pixels
  int margin = 16;
  bool is_inverted = false;
  bool is_transparent = false;
  /// Light lines between the modules.
  bool has_gaps = false;
};
Pixels draw(const std::string& text, Look look = {}) {
  auto code = qrcodegen::QrCode::encodeText(text.c_str(), qrcodegen::QrCode::Ecc::MEDIUM);
  auto side = static_cast<uint32_t>(code.getSize() * look.module + 2 * look.margin);
  Pixels pixels{side, side, {}};
  for (int y = 0; y < static_cast<int>(side); ++y) {
    for (int x = 0; x < static_cast<int>(side); ++x) {
      int in_x = x - look.margin, in_y = y - look.margin;
      bool is_dark =
          in_x >= 0 && in_y >= 0 && code.getModule(in_x / look.module, in_y / look.module);
      if (look.has_gaps && (in_x % look.module == 0 || in_y % look.module == 0)) is_dark = false;
      uint8_t light = is_dark != look.is_inverted ? 0 : 255;
      uint8_t alpha = look.is_transparent && !is_dark ? 0 : 255;
      if (alpha == 0) light = 0;
      pixels.rgba.insert(pixels.rgba.end(), {light, light, light, alpha});
    }
  }
  return pixels;
}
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
    return read ? read->token.substr(0, 1) : std::string(read.error());
  }
  testing::TempFolder folder;
};

TEST_F(QrInvitation, IsReadFromScreenshotsAndPhotos) {
  struct Case {
    const char* name;
    Look look;
  };
  const Case cases[] = {{"plain", {}},
                        {"small and without a margin", {.module = 2, .margin = 0}},
                        {"light on dark", {.is_inverted = true}},
                        {"on a transparent ground", {.is_transparent = true}},
                        {"modules that don't touch", {.module = 5, .has_gaps = true}}};
  for (const Case& c : cases) EXPECT_EQ(read(draw(invitation('b'), c.look)), "b") << c.name;
}

TEST_F(QrInvitation, SaysWhatIsWrong) {
  const std::string no_picture =
      "Expected a single, valid PNG or JPEG image within the size limits.";
  const std::string too_large = "QR image exceeds 16 MiB, 8192 pixels per side or 16 megapixels.";
  Pixels one = draw(invitation('b'));
  EXPECT_EQ(read(beside(one, draw(invitation('c')))),
            "Multiple QR codes found. Crop the image to one invitation.");
  EXPECT_EQ(read(Pixels{50, 50, std::vector<uint8_t>(10'000, 255)}),
            "No readable QR code found. Try a closer crop with a little margin.");
  EXPECT_EQ(read(draw("https://example.org")),
            "Expected a pairing invitation or a successful pair --json response.");
  EXPECT_EQ(read(Pixels{8193, 1, std::vector<uint8_t>(4 * 8193)}), too_large);
  EXPECT_EQ(read(std::string((16 << 20) + 1, 'x')), too_large);
  EXPECT_EQ(read("GIF89a"), no_picture);
  std::vector<uint8_t> png = platform::encode_png(one).value();
  EXPECT_EQ(read(std::string(png.begin(), png.begin() + 200)), no_picture);
  EXPECT_EQ(read_qr_invitation(folder.path()).error(), "Could not read the QR image.");
  EXPECT_EQ(read_qr_invitation("/dev/zero").error(), "Could not read the QR image.");
}

TEST(InvitationErrorText, IsTheCallersWhereThereIsNone) {
  EXPECT_EQ(invitation_error_text("Pairing invitation has expired.", "?"),
            "Приглашение истекло. Попросите новое.");
  EXPECT_EQ(invitation_error_text("Pairing invitation is too large.", "?"), "?");
}

}  // namespace
}  // namespace corvel
