/*
 * Decodes a JPEG file into RGBA pixels that stand the way the picture was seen. The header is read
 * first, so that the size passes the limits before memory is taken for the pixels. TurboJPEG then
 * writes straight into that memory, a CMYK picture is converted in place, and the orientation
 * noted in the file is applied last.
 */
#include <turbojpeg.h>

#include <memory>
#include <type_traits>
#include <utility>

#include "platform/image/codecs.h"
#include "platform/image/upright.h"

namespace platform {
namespace {

struct CloseJpeg {
  void operator()(void* decoder) const { tjDestroy(decoder); }
};
using Decoder = std::unique_ptr<std::remove_pointer_t<tjhandle>, CloseJpeg>;

/// Printers' colours, which JPEG files hold inverted: white is 255 of each.
void cmyk_to_rgba(std::span<uint8_t> pixels) {
  for (size_t at = 0; at < pixels.size(); at += 4) {
    int black = pixels[at + 3];
    // A channel of 200 with black at 128 becomes 200 * 128 / 255 = 100. Black is read before its
    // byte turns into alpha.
    for (size_t c = at; c < at + 3; ++c) pixels[c] = static_cast<uint8_t>(pixels[c] * black / 255);
    pixels[at + 3] = 255;
  }
}

}  // namespace

base::Result<Pixels> decode_jpeg(FileBytes file, const ImageLimits& limits) {
  Decoder decoder(tjInitDecompress());
  auto failure = [&] {
    return base::fail(base::ErrorKind::InvalidData,
                      std::string("JPEG: ") + tjGetErrorStr2(decoder.get()));
  };
  int width = 0, height = 0, subsampling = 0, colors = 0;
  if (!decoder || tjDecompressHeader3(decoder.get(), file.data(), file.size(), &width, &height,
                                      &subsampling, &colors) != 0) {
    return failure();
  }
  Pixels pixels =
      TRY(blank_pixels(static_cast<uint64_t>(width), static_cast<uint64_t>(height), limits));
  // TurboJPEG gives both kinds only as CMYK, not as RGB. That also takes four bytes a pixel, so
  // the same buffer holds either.
  bool is_cmyk = colors == TJCS_CMYK || colors == TJCS_YCCK;
  // A cut file is only a warning to the library. Endless scans would take hours.
  if (tjDecompress2(decoder.get(), file.data(), file.size(), pixels.rgba.data(), width, 0, height,
                    is_cmyk ? TJPF_CMYK : TJPF_RGBA, TJFLAG_STOPONWARNING | TJFLAG_LIMITSCANS)) {
    return failure();
  }
  if (is_cmyk) cmyk_to_rgba(pixels.rgba);
  return make_upright(std::move(pixels), held_orientation(file));
}

}  // namespace platform
