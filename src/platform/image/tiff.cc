/*
 * Decodes the first picture of a TIFF file in memory into RGBA pixels. libtiff knows nothing of
 * the memory: it reads and seeks through callbacks that get a Source as their handle, and its
 * first error message is kept there for the caller. The size is checked against the limits before
 * the picture is read, and the colours are divided by alpha at the end.
 */
#include <tiffio.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <memory>

#include "platform/image/codecs.h"

namespace platform {
namespace {

/// A file in memory, as the library reads it.
struct Source {
  FileBytes file;
  uint64_t position = 0;
  std::string error = {};  // the first one
};

tmsize_t read_bytes(thandle_t handle, void* into, tmsize_t wanted) {
  auto& source = *static_cast<Source*>(handle);
  // The position may lie past the end after a seek. It is clamped here, so such a read gives 0
  // bytes.
  FileBytes rest = source.file.subspan(std::min<uint64_t>(source.position, source.file.size()));
  FileBytes part = rest.first(std::min(rest.size(), static_cast<size_t>(wanted)));
  std::ranges::copy(part, static_cast<uint8_t*>(into));
  source.position += part.size();
  return static_cast<tmsize_t>(part.size());
}

tmsize_t refuse_to_write(thandle_t, void*, tmsize_t) {
  return -1;
}

toff_t seek(thandle_t handle, toff_t offset, int from) {
  auto& source = *static_cast<Source*>(handle);
  uint64_t start = from == SEEK_CUR ? source.position : from == SEEK_END ? source.file.size() : 0;
  // The offset is unsigned, so a step back arrives as a huge number and the sum wraps around to
  // the right place: from 100, a step of -20 leads to 80.
  return source.position = start + offset;
}

toff_t size(thandle_t handle) {
  return static_cast<Source*>(handle)->file.size();
}

// The bytes belong to the caller, so there is nothing to release.
int close(thandle_t) {
  return 0;
}

// Both return 1: nothing goes to the console.
__attribute__((format(printf, 4, 0))) int keep_error(TIFF*, void* handle, const char*,
                                                     const char* format, va_list values) {
  auto& source = *static_cast<Source*>(handle);
  char text[200] = "";
  std::vsnprintf(text, sizeof text, format, values);
  // Later errors are often only consequences of the first, which names the cause.
  if (source.error.empty()) source.error = text;
  return 1;
}

int drop_warning(TIFF*, void*, const char*, const char*, va_list) {
  return 1;
}

using File = std::unique_ptr<TIFF, decltype([](TIFF* file) { TIFFClose(file); })>;

// The source must outlive the returned file, which keeps its address both as the handle and for
// error messages. The options are needed only during the call that opens it.
File open(Source& source, const ImageLimits& limits) {
  std::unique_ptr<TIFFOpenOptions, decltype([](TIFFOpenOptions* o) { TIFFOpenOptionsFree(o); })>
      options(TIFFOpenOptionsAlloc());
  // The library's own tables take some, too.
  uint64_t most = std::min(limits.memory, uint64_t{1} << 40) * 2 + (1 << 20);
  // The cap at 2^40 keeps the doubling from overflowing. A memory limit of 100 MiB lets the
  // library take up to 201 MiB at once.
  TIFFOpenOptionsSetMaxSingleMemAlloc(options.get(), static_cast<tmsize_t>(most));
  TIFFOpenOptionsSetErrorHandlerExtR(options.get(), keep_error, &source);
  TIFFOpenOptionsSetWarningHandlerExtR(options.get(), drop_warning, nullptr);
  return File(TIFFClientOpenExt("picture", "r", &source, read_bytes, refuse_to_write, seek, close,
                                size, nullptr, nullptr, options.get()));
}

/// The library gives colors multiplied by their alpha.
void divide_by_alpha(std::span<uint8_t> rgba) {
  for (size_t at = 0; at < rgba.size(); at += 4) {
    int alpha = rgba[at + 3];
    if (alpha == 0 || alpha == 255) continue;
    // Half of alpha is added to round to the nearest: 50 under alpha 100 gives (12750 + 50) / 100
    // = 128. A colour above its alpha would pass 255, as 120 under 100 does with 306, and is held
    // there.
    for (size_t c = at; c < at + 3; ++c)
      rgba[c] = static_cast<uint8_t>(std::min(255, (rgba[c] * 255 + alpha / 2) / alpha));
  }
}

}  // namespace

base::Result<Pixels> decode_tiff(FileBytes bytes, const ImageLimits& limits) {
  Source source{bytes};
  File file = open(source, limits);
  auto failure = [&] { return base::fail(base::ErrorKind::InvalidData, "TIFF: " + source.error); };
  if (!file) return failure();
  // A size that the file doesn't give stays 0.
  uint32_t width = 0, height = 0;
  TIFFGetField(file.get(), TIFFTAG_IMAGEWIDTH, &width);
  TIFFGetField(file.get(), TIFFTAG_IMAGELENGTH, &height);
  Pixels pixels = TRY(blank_pixels(width, height, limits));
  // A pixel is a number with red in its lowest byte.
  if (!TIFFReadRGBAImageOriented(file.get(), width, height,
                                 reinterpret_cast<uint32_t*>(pixels.rgba.data()),
                                 ORIENTATION_TOPLEFT, /*stop at errors*/ 1)) {
    return failure();
  }
  divide_by_alpha(pixels.rgba);
  return pixels;
}

}  // namespace platform
