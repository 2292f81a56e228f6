/*
 * Turns a GIF into RGBA pixels with giflib, drawing one frame after the other onto a canvas that
 * lives as long as the reader. giflib fetches its input through a callback that takes bytes off
 * the front of a span, so an empty span means that the file is used up. Asking for a frame walks
 * the records up to the next image, noting delay, transparency and repeats on the way; then the
 * last frame's leftovers are undone and the new one is drawn. open() has to succeed before
 * anything else is called, and pixels() has a picture only after the first next().
 */
#include <gif_lib.h>

#include <algorithm>
#include <memory>
#include <string_view>
#include <utility>

#include "platform/image/codecs.h"

namespace platform {
namespace {

struct CloseGif {
  void operator()(GifFileType* gif) const { DGifCloseFile(gif, nullptr); }
};

// GifErrorString() gives null for a code it doesn't know, such as the 0 that is left when the end
// mark comes before any image.
std::unexpected<base::Error> gif_failure(int error) {
  const char* text = GifErrorString(error);
  return base::fail(base::ErrorKind::InvalidData,
                    std::string("GIF: ") + (text ? text : "there is no picture in the file"));
}

// giflib's source of data. It hands out at most what is left and shortens `rest_` through
// UserData; a count below `wanted` tells giflib that the data has ended.
int read_bytes(GifFileType* gif, GifByteType* into, int wanted) {
  auto& rest = *static_cast<FileBytes*>(gif->UserData);
  FileBytes part = rest.first(std::min(rest.size(), static_cast<size_t>(wanted)));
  std::ranges::copy(part, into);
  rest = rest.subspan(part.size());
  return static_cast<int>(part.size());
}

/// The place from the top of the row that an interlaced file holds as number `index`.
int interlaced_row(int index, int height) {
  struct Pass {
    int first, step;
  };
  // Four passes, which together hold each row once. With a height of 10 they have 2, 1, 2 and 5
  // rows; index 4 skips the first two passes, is number 1 in the third and lands on row 2 + 1 * 4
  // = 6.
  for (Pass pass : {Pass{0, 8}, Pass{4, 8}, Pass{2, 4}, Pass{1, 2}}) {
    int rows = (height - pass.first + pass.step - 1) / pass.step;
    if (index < rows) return pass.first + index * pass.step;
    index -= rows;
  }
  return height;
}

/// The part of the picture that a frame covers.
struct Area {
  // `right` and `bottom` lie just outside, so the default area is empty and clearing it does
  // nothing.
  int left = 0, top = 0, right = 0, bottom = 0;
};

class GifFrames final : public FrameReader {
 public:
  GifFrames(FileBytes file, const ImageLimits& limits) : rest_(file), limits_(limits) {}

  base::Result<> open() {
    int error = 0;
    // giflib keeps the address of `rest_`, so this object must not move once it is open.
    gif_.reset(DGifOpen(&rest_, read_bytes, &error));
    if (!gif_) return gif_failure(error);
    return {};
  }

  base::Result<std::optional<std::chrono::milliseconds>> next() override {
    // A control block counts for one image only. Zero would be a valid colour number, so "none"
    // has to be said explicitly.
    control_ = {.TransparentColor = NO_TRANSPARENT_COLOR};
    GifRecordType record = UNDEFINED_RECORD_TYPE;
    while (DGifGetRecordType(gif_.get(), &record) == GIF_OK && record != TERMINATE_RECORD_TYPE) {
      if (record == IMAGE_DESC_RECORD_TYPE) return read_frame();
      if (!read_extension()) break;
    }
    // Many files lack the mark of their end.
    if (has_frames_ && (record == TERMINATE_RECORD_TYPE || rest_.empty())) return std::nullopt;
    // Reached when reading fails with bytes left over, or when the file ends before its first
    // image.
    return gif_failure(gif_->Error);
  }

  Pixels pixels() const override {
    Pixels picture{static_cast<uint32_t>(gif_->SWidth), static_cast<uint32_t>(gif_->SHeight), {}};
    const size_t row_size = size_t{4} * picture.width;
    picture.rgba.reserve(row_size * rows_.size());
    for (size_t y = 0; y < rows_.size(); ++y) {
      // A row that nothing was drawn on adds no bytes here; the resize then fills it with zeros,
      // which are transparent.
      picture.rgba.insert(picture.rgba.end(), rows_[y].begin(), rows_[y].end());
      picture.rgba.resize((y + 1) * row_size);
    }
    return picture;
  }
  std::optional<uint32_t> plays() const override { return plays_; }

 private:
  /// Passes over an extension, except for what it says of the next frame or of all of them.
  bool read_extension() {
    int code = 0;
    GifByteType* block = nullptr;  // its length, then its bytes
    if (DGifGetExtension(gif_.get(), &code, &block) != GIF_OK) return false;
    bool is_loop = false;
    while (block) {
      const std::string_view bytes(reinterpret_cast<const char*>(block + 1), block[0]);
      if (code == GRAPHICS_EXT_FUNC_CODE) {
        GraphicsControlBlock control;
        // Only a block of four bytes is accepted; after another length the defaults from next()
        // stay.
        if (DGifExtensionToGCB(block[0], block + 1, &control) == GIF_OK) control_ = control;
      } else if (code == APPLICATION_EXT_FUNC_CODE && is_loop && bytes.size() == 3 &&
                 block[1] == 1) {
        // The low byte comes first: 44 and 1 are 300 repeats, thus 301 showings. 0 repeats stands
        // for without end.
        const uint32_t repeats = block[2] + 256u * block[3];
        plays_ = repeats == 0 ? std::nullopt : std::optional(repeats + 1);
      }
      // Set after the test above, so that the name counts for the very next block only. It must
      // come before the next read, which reuses the buffer behind `bytes`.
      is_loop = bytes == "NETSCAPE2.0" || bytes == "ANIMEXTS1.0";
      if (DGifGetExtensionNext(gif_.get(), &block) != GIF_OK) return false;
    }
    return true;
  }

  /// The frame may cover a part of the picture only, or reach beyond it.
  base::Result<std::optional<std::chrono::milliseconds>> read_frame() {
    if (DGifGetImageDesc(gif_.get()) != GIF_OK) return gif_failure(gif_->Error);
    const GifImageDesc& frame = gif_->Image;
    TRY(check_size(static_cast<uint64_t>(frame.Width), static_cast<uint64_t>(frame.Height),
                   limits_));
    // Only the first frame sets up the canvas, and only once its size is allowed. The rows are
    // still empty vectors, so a tall picture costs little until it is drawn on.
    if (!std::exchange(has_frames_, true)) {
      TRY(check_size(static_cast<uint64_t>(gif_->SWidth), static_cast<uint64_t>(gif_->SHeight),
                     limits_));
      rows_.resize(static_cast<size_t>(gif_->SHeight));
    }
    // Done this late so that pixels() still shows the last frame in between, and before rows are
    // saved below, which would otherwise keep what should vanish.
    undo_last_frame();
    // Cut to the canvas: on one 4 wide, a frame at 3 that is 5 wide covers 3 to 4, and one at 9
    // becomes empty.
    const Area area{std::min(frame.Left, gif_->SWidth), std::min(frame.Top, gif_->SHeight),
                    std::min(frame.Left + frame.Width, gif_->SWidth),
                    std::min(frame.Top + frame.Height, gif_->SHeight)};
    if (control_.DisposalMode == DISPOSE_PREVIOUS) {
      first_before_ = rows_.begin() + area.top;
      // Whole rows are kept, even for a narrow frame. Empty ones are saved as empty and cost no
      // pixels.
      before_.assign(first_before_, rows_.begin() + area.bottom);
    }
    TRY(draw(frame));
    if (control_.DisposalMode == DISPOSE_BACKGROUND) to_clear_ = area;
    return std::chrono::milliseconds(10 * control_.DelayTime);
  }

  void undo_last_frame() {
    std::ranges::move(before_, first_before_);
    before_.clear();
    // Taking the area resets it, so it is cleared once. Clearing makes it transparent; the file's
    // background colour isn't used.
    const Area area = std::exchange(to_clear_, {});
    for (int y = area.top; y < area.bottom; ++y)
      std::fill_n(pixel(area.left, y), (area.right - area.left) * 4, uint8_t{0});
  }

  uint8_t* pixel(int x, int y) {
    std::vector<uint8_t>& row = rows_[static_cast<size_t>(y)];
    if (row.empty()) row.resize(4 * static_cast<size_t>(gif_->SWidth));
    return row.data() + 4 * x;
  }

  base::Result<> draw(const GifImageDesc& frame) {
    const ColorMapObject* colors = frame.ColorMap ? frame.ColorMap : gif_->SColorMap;
    if (!colors) return gif_failure(D_GIF_ERR_NO_COLOR_MAP);
    std::vector<GifPixelType> row(static_cast<size_t>(frame.Width));
    // Negative for a frame that begins beyond the right edge; the loop over x then does nothing.
    const int visible = std::min(frame.Width, gif_->SWidth - frame.Left);
    for (int index = 0; index < frame.Height; ++index) {
      // Lines outside the canvas have to be read as well, since the compressed data is one stream
      // and the next record follows behind it.
      if (DGifGetLine(gif_.get(), row.data(), frame.Width) != GIF_OK)
        return gif_failure(gif_->Error);
      const int y = frame.Top + (frame.Interlace ? interlaced_row(index, frame.Height) : index);
      if (y >= gif_->SHeight) continue;
      for (int x = 0; x < visible; ++x) {
        const int number = row[static_cast<size_t>(x)];
        // Skipped pixels keep what earlier frames left there. A number beyond the palette is
        // treated like a transparent one.
        if (number == control_.TransparentColor || number >= colors->ColorCount) continue;
        const GifColorType& color = colors->Colors[number];
        std::ranges::copy(std::initializer_list<uint8_t>{color.Red, color.Green, color.Blue, 255},
                          pixel(frame.Left + x, y));
      }
    }
    return {};
  }

  FileBytes rest_;
  const ImageLimits limits_;
  std::unique_ptr<GifFileType, CloseGif> gif_;
  GraphicsControlBlock control_{};
  std::optional<uint32_t> plays_ = 1;
  bool has_frames_ = false;
  /// The picture. A row is empty until something is drawn there: the smallest file may tell of a
  /// huge picture.
  std::vector<std::vector<uint8_t>> rows_;
  // What makes way for the next frame: an area to clear, or rows to put back.
  Area to_clear_;
  std::vector<std::vector<uint8_t>> before_;
  // Stays valid because `rows_` never changes its number of rows after the first frame.
  std::vector<std::vector<uint8_t>>::iterator first_before_;
};

}  // namespace

base::Result<std::unique_ptr<FrameReader>> open_gif_frames(FileBytes file,
                                                           const ImageLimits& limits) {
  auto frames = std::make_unique<GifFrames>(file, limits);
  TRY(frames->open());
  return frames;
}

base::Result<Pixels> decode_gif(FileBytes file, const ImageLimits& limits) {
  auto frames = TRY(open_gif_frames(file, limits));
  // The first call can't give none: a file that ends without an image is an error there.
  TRY(frames->next());
  return frames->pixels();
}

}  // namespace platform
