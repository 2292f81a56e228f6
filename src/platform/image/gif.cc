#include <gif_lib.h>

#include <algorithm>
#include <memory>

#include "platform/image/codecs.h"

namespace platform {
namespace {

struct Close {
  void operator()(GifFileType* gif) const { DGifCloseFile(gif, nullptr); }
};

std::unexpected<base::Error> failure(int error) {
  const char* text = GifErrorString(error);
  return base::fail(base::ErrorKind::InvalidData,
                    std::string("GIF: ") + (text ? text : "there is no picture in the file"));
}

int read_bytes(GifFileType* gif, GifByteType* into, int wanted) {
  auto& rest = *static_cast<FileBytes*>(gif->UserData);
  FileBytes part = rest.first(std::min(rest.size(), static_cast<size_t>(wanted)));
  std::ranges::copy(part, into);
  rest = rest.subspan(part.size());
  return static_cast<int>(part.size());
}

/// Passes over an extension. The one about the next frame names its transparent color.
bool read_extension(GifFileType* gif, int& transparent) {
  int code = 0;
  GifByteType* block = nullptr;  // its length, then its bytes
  if (DGifGetExtension(gif, &code, &block) != GIF_OK) return false;
  while (block) {
    GraphicsControlBlock control;
    if (code == GRAPHICS_EXT_FUNC_CODE &&
        DGifExtensionToGCB(block[0], block + 1, &control) == GIF_OK) {
      transparent = control.TransparentColor;
    }
    if (DGifGetExtensionNext(gif, &block) != GIF_OK) return false;
  }
  return true;
}

/// Of `height` rows, the one that the file holds as number `index`.
int interlaced_row(int index, int height) {
  struct Pass {
    int first, step;
  };
  for (Pass pass : {Pass{0, 8}, Pass{4, 8}, Pass{2, 4}, Pass{1, 2}}) {
    int rows = (height - pass.first + pass.step - 1) / pass.step;
    if (index < rows) return pass.first + index * pass.step;
    index -= rows;
  }
  return height;
}

/// The frame may cover a part of the picture only, or reach beyond it.
base::Result<Pixels> read_frame(GifFileType* gif, int transparent, const ImageLimits& limits) {
  if (DGifGetImageDesc(gif) != GIF_OK) return failure(gif->Error);
  const GifImageDesc& frame = gif->Image;
  TRY(check_size(static_cast<uint64_t>(frame.Width), static_cast<uint64_t>(frame.Height), limits));
  Pixels pixels = TRY(blank_pixels(static_cast<uint64_t>(gif->SWidth),
                                   static_cast<uint64_t>(gif->SHeight), limits));
  const ColorMapObject* colors = frame.ColorMap ? frame.ColorMap : gif->SColorMap;
  if (!colors) return failure(D_GIF_ERR_NO_COLOR_MAP);

  std::vector<GifPixelType> row(static_cast<size_t>(frame.Width));
  int visible = std::min(frame.Width, gif->SWidth - frame.Left);
  for (int index = 0; index < frame.Height; ++index) {
    if (DGifGetLine(gif, row.data(), frame.Width) != GIF_OK) return failure(gif->Error);
    int y = frame.Top + (frame.Interlace ? interlaced_row(index, frame.Height) : index);
    if (y >= gif->SHeight) continue;
    for (int x = 0; x < visible; ++x) {
      int number = row[static_cast<size_t>(x)];
      if (number == transparent || number >= colors->ColorCount) continue;
      const GifColorType& color = colors->Colors[number];
      size_t at = static_cast<size_t>(y) * pixels.width + static_cast<size_t>(frame.Left + x);
      std::ranges::copy(std::initializer_list<uint8_t>{color.Red, color.Green, color.Blue, 255},
                        &pixels.rgba[at * 4]);
    }
  }
  return pixels;
}

}  // namespace

base::Result<Pixels> decode_gif(FileBytes file, const ImageLimits& limits) {
  int error = 0;
  std::unique_ptr<GifFileType, Close> gif(DGifOpen(&file, read_bytes, &error));
  if (!gif) return failure(error);
  int transparent = NO_TRANSPARENT_COLOR;
  GifRecordType record = UNDEFINED_RECORD_TYPE;
  while (DGifGetRecordType(gif.get(), &record) == GIF_OK && record != TERMINATE_RECORD_TYPE) {
    if (record == IMAGE_DESC_RECORD_TYPE) return read_frame(gif.get(), transparent, limits);
    if (!read_extension(gif.get(), transparent)) break;
  }
  return failure(gif->Error);
}

}  // namespace platform
