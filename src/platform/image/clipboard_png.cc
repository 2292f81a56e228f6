// PNG files of the clipboard. Only the chunks that make the picture reach the decoder.
#include <png.h>
#include <zlib.h>

#include <algorithm>
#include <csetjmp>
#include <cstring>
#include <memory>
#include <new>
#include <vector>

#include "platform/image/clean_png.h"
#include "platform/image/clipboard_image.h"

namespace platform {

using base::ErrorKind;
using Bytes = std::span<const uint8_t>;

namespace {

constexpr size_t signature_size = 8;
/// Length, type and checksum of a chunk.
constexpr size_t frame_size = 12;

std::unexpected<base::Error> refuse() {
  return base::fail(ErrorKind::InvalidData, "Invalid or incomplete PNG");
}

// ---- Chunks ----

struct PngChunk {
  // At least 12 bytes, as next_png_chunk sees to it, and type() and data() rely on that: 4 of
  // length, 4 of type, the data, 4 of checksum.
  Bytes whole;

  std::string_view type() const { return {reinterpret_cast<const char*>(&whole[4]), 4}; }
  Bytes data() const { return whole.subspan(8, whole.size() - frame_size); }
};

/// Takes the next chunk off `cursor`, which begins after `consumed` bytes of the input.
base::Result<PngChunk> next_png_chunk(Bytes& cursor, size_t consumed) {
  if (cursor.size() < 4) return refuse();
  const size_t length = png_get_uint_32(cursor.data());
  // Judged before the bytes are looked for, so a chunk that announces too much counts as too large
  // even when the input ends early.
  if (length > largest_clipboard_png || consumed + length + frame_size > largest_clipboard_png)
    return base::fail(ErrorKind::TooLarge, "PNG exceeds the attachment size limit");
  if (cursor.size() < length + frame_size) return refuse();
  const uint8_t* type = &cursor[4];
  if (crc32_z(0, type, length + 4) != png_get_uint_32(type + 4 + length)) return refuse();
  PngChunk chunk{cursor.first(length + frame_size)};
  cursor = cursor.subspan(chunk.whole.size());
  return chunk;
}

/// The signature and the chunks that make the picture: the input without the rest.
struct CleanPng {
  std::vector<Bytes> parts;

  void keep(Bytes part) {
    // Parts are views of the input, which must outlive them. Neighbours are joined: signature and
    // IHDR become one part, and a new one begins only where a chunk was left out.
    if (!parts.empty() && parts.back().data() + parts.back().size() == part.data()) {
      parts.back() = {parts.back().data(), parts.back().size() + part.size()};
    } else {
      parts.push_back(part);
    }
  }
};

/// Whether every decoder must understand chunks of this type.
bool is_critical(std::string_view type) {
  // PNG marks it by the case of the first letter. What isn't a letter counts as critical too, and
  // is refused.
  return type[0] < 'a' || type[0] > 'z';
}

base::Result<CleanPng> pick_chunks(Bytes file, bool allow_trailing) {
  if (file.size() < signature_size || png_sig_cmp(file.data(), 0, signature_size) != 0)
    return refuse();
  Bytes cursor = file.subspan(signature_size);
  // `cursor` moves on with each chunk, so what has been consumed follows from what is left.
  auto next = [&] { return next_png_chunk(cursor, file.size() - cursor.size()); };
  PngChunk header = TRY(next());
  if (header.data().size() != 13 || header.type() != "IHDR") return refuse();
  TRY(check_image_dimensions(png_get_uint_32(&header.data()[0]),
                             png_get_uint_32(&header.data()[4])));
  CleanPng clean;
  clean.keep(file.first(signature_size));
  clean.keep(header.whole);

  // IDAT chunks must be one unbroken run. Any other chunk moves Within to After, even one that is
  // dropped, and an IDAT after that is refused.
  enum { Before, Within, After } image_data = Before;
  while (true) {
    const PngChunk chunk = TRY(next());
    const std::string_view type = chunk.type();
    if (type == "IDAT") {
      if (image_data == After) return refuse();
      image_data = Within;
      clean.keep(chunk.whole);
      continue;
    }
    if (image_data == Within) image_data = After;
    if (type == "PLTE" || type == "tRNS") {
      if (image_data != Before) return refuse();
      clean.keep(chunk.whole);
    } else if (type == "acTL" || type == "fcTL" || type == "fdAT") {
      // These types have a small first letter and would otherwise be dropped as ancillary, leaving
      // a still picture.
      return base::fail(ErrorKind::InvalidData, "Animated PNG is not supported");
    } else if (type == "IEND") {
      const bool is_end = chunk.data().empty() && (allow_trailing || cursor.empty());
      if (image_data == Before || !is_end) return refuse();
      clean.keep(chunk.whole);
      return clean;
    } else if (is_critical(type)) {
      return refuse();
    }
  }
}

// ---- Pixels ----

/// Decodes row by row, into red, green, blue and alpha. libpng reports errors by a jump out of
/// its functions, so that each operation here is little more than one call.
class RowReader {
 public:
  // Keeps a reference to the parts, so `clean` must outlive the reader. If libpng can't create its
  // structures, `info_` is null and read_header() returns false; the other operations need it to
  // have succeeded.
  explicit RowReader(const CleanPng& clean)
      : parts_(clean.parts),
        png_(png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, fail, ignore)),
        info_(png_ ? png_create_info_struct(png_) : nullptr) {}
  ~RowReader() { png_destroy_read_struct(&png_, &info_, nullptr); }
  RowReader(const RowReader&) = delete;

  bool read_header() {
    // Each operation sets its own jump target, since one whose function has returned is no longer
    // valid.
    if (!info_ || setjmp(png_jmpbuf(png_))) return false;
    png_set_read_fn(png_, this, give);
    png_set_user_limits(png_, most_clipboard_pixels, most_clipboard_pixels);
    png_set_chunk_malloc_max(png_, largest_clipboard_png);
    png_set_crc_action(png_, PNG_CRC_QUIET_USE, PNG_CRC_QUIET_USE);  // they were checked
    png_read_info(png_, info_);
    // Palettes, gray below 8 bits and tRNS become full samples, gray becomes three channels, and
    // pixels without alpha get an opaque one.
    png_set_expand(png_);
    png_set_gray_to_rgb(png_);
    png_set_add_alpha(png_, 0xFFFF, PNG_FILLER_AFTER);
    png_set_interlace_handling(png_);
    // From here on `info_` describes the converted rows: a depth of 8 or 16 bits, so that
    // sample_size() gives 1 or 2.
    png_read_update_info(png_, info_);
    return true;
  }
  bool read_row(uint8_t* row) {
    if (setjmp(png_jmpbuf(png_))) return false;
    png_read_row(png_, row, nullptr);
    return true;
  }
  bool read_image(uint8_t** rows) {
    if (setjmp(png_jmpbuf(png_))) return false;
    png_read_image(png_, rows);
    return true;
  }
  bool read_end() {
    if (setjmp(png_jmpbuf(png_))) return false;
    png_read_end(png_, nullptr);
    return true;
  }

  uint32_t width() const { return png_get_image_width(png_, info_); }
  uint32_t height() const { return png_get_image_height(png_, info_); }
  size_t sample_size() const { return png_get_bit_depth(png_, info_) / 8; }
  bool is_interlaced() const { return png_get_interlace_type(png_, info_) != PNG_INTERLACE_NONE; }

 private:
  // libpng requires that its error function doesn't return.
  [[noreturn]] static void fail(png_structp png, png_const_charp) { png_longjmp(png, 1); }
  static void ignore(png_structp, png_const_charp) {}

  // libpng needs exactly `size` bytes, which may span parts: with 3 left in one, a request for 8
  // takes these and 5 of the next. Running out ends in png_error, which jumps out of here; no
  // object that needs a destructor is alive then.
  static void give(png_structp png, png_bytep out, size_t size) {
    auto& self = *static_cast<RowReader*>(png_get_io_ptr(png));
    while (size > 0) {
      if (self.part_ == self.parts_.size()) png_error(png, "the file ends");
      Bytes left = self.parts_[self.part_].subspan(self.taken_);
      size_t count = std::min(size, left.size());
      std::memcpy(out, left.data(), count);
      out += count;
      size -= count;
      self.taken_ += count;
      if (count == left.size()) {
        ++self.part_;
        self.taken_ = 0;
      }
    }
  }

  const std::vector<Bytes>& parts_;
  size_t part_ = 0;
  size_t taken_ = 0;  // of that part
  png_structp png_;
  png_infop info_;
};

base::Result<> copy_rows(RowReader& reader, CleanPngWriter& writer) {
  std::vector<uint8_t> row(writer.row_size());
  for (uint32_t y = 0; y < reader.height(); ++y) {
    if (!reader.read_row(row.data())) return refuse();
    TRY(writer.add_row(row));
  }
  return {};
}

/// The first rows are complete only with the last bytes.
base::Result<> copy_interlaced(RowReader& reader, CleanPngWriter& writer) {
  const size_t size = writer.row_size();
  // Up to 8000 * 8000 * 8 = 512000000 bytes with 16-bit samples. Failing to get them becomes an
  // error instead of an exception.
  std::unique_ptr<uint8_t[]> pixels(new (std::nothrow) uint8_t[size * reader.height()]());
  if (!pixels) return base::fail(ErrorKind::Other, "Not enough memory for the clipboard image");
  std::vector<uint8_t*> rows(reader.height());
  for (size_t y = 0; y < rows.size(); ++y) rows[y] = &pixels[y * size];
  if (!reader.read_image(rows.data())) return refuse();
  for (const uint8_t* row : rows) TRY(writer.add_row({row, size}));
  return {};
}

}  // namespace

base::Result<ClipboardImage> reencode_png(Bytes file, bool allow_trailing) {
  const CleanPng clean = TRY(pick_chunks(file, allow_trailing));
  RowReader reader(clean);
  if (!reader.read_header()) return refuse();
  TRY(check_image_dimensions(reader.width(), reader.height()));
  // The sizes are those after conversion, so a row of the writer is as long as the one libpng
  // fills.
  CleanPngWriter writer(reader.width(), reader.height(), reader.sample_size());
  TRY(reader.is_interlaced() ? copy_interlaced(reader, writer) : copy_rows(reader, writer));
  // Rows alone aren't enough: what follows them up to IEND has to be readable before the file is
  // given out.
  if (!reader.read_end()) return refuse();
  return writer.finish();
}

base::Result<ClipboardImage> clipboard_image_from_png(Bytes bytes) {
  return reencode_png(bytes, true);
}

}  // namespace platform
