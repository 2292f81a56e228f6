/*
 * Finds QR codes in a grey picture with ZXing and lists a corner of each, along with its bytes
 * where they could be read.
 */
#include "platform/image/qr.h"

#define ZX_USE_UTF8
#include <ZXing/ReadBarcode.h>

namespace platform {

std::vector<FoundQr> find_qr_codes(const GreyPixels& picture) {
  ZXing::DecodeHints hints;
  // Without returned errors, a code that is seen but can't be decoded would be left out of the
  // list.
  hints.setFormats(ZXing::BarcodeFormat::QRCode).setReturnErrors(true);
  ZXing::ImageView view(picture.light.data(), static_cast<int>(picture.width),
                        static_cast<int>(picture.height), ZXing::ImageFormat::Lum);
  std::vector<FoundQr> found;
  for (const ZXing::Result& code : ZXing::ReadBarcodes(view, hints)) {
    ZXing::PointI corner = code.position().topLeft();
    FoundQr& qr = found.emplace_back(corner.x, corner.y);
    if (code.isValid()) qr.payload.emplace(code.bytes().begin(), code.bytes().end());
  }
  return found;
}

}  // namespace platform
