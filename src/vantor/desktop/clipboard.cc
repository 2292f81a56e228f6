/*
 * Translates between the framework's clipboard items and the formats of the Windows clipboard.
 * Writing empties the clipboard and stores the first entry of an item, a picture with pixels also
 * as PNG. Reading goes through the formats on offer and returns the first one it knows. Metadata
 * travels beside its text in a private format, tied to it by a hash. A separate path reads
 * pictures as raw bytes under limits of size and time. Reads and writes of contents hold an
 * `OpenedClipboard` throughout, as the helpers that get and put data rely on an open clipboard.
 */
#include "vantor/desktop/clipboard.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "base/log.h"
#include "base/utf16.h"
#include "platform/desktop/clipboard.h"
#include "platform/image/image.h"
#include "vantor/desktop/drop_handler.h"
#include "vantor/desktop/log_names.h"
#include "vantor/desktop/system_call.h"

namespace vantor {

using namespace platform;

namespace {

/// The number of a format that the program knows by name.
struct NamedFormat {
  const char* name;
  // Registering a name again returns the number it already has, so this can be called for each
  // use.
  UINT number() const { return RegisterClipboardFormatW(name); }
};
constexpr NamedFormat text_hash_format{"VANTOR internal text hash"};
constexpr NamedFormat metadata_format{"VANTOR internal metadata"};
// PNG has to stay first: `Writer` and `picture_formats` take it by its index.
constexpr std::pair<ImageFormat, NamedFormat> image_formats[] = {
    {ImageFormat::Png, {"PNG"}},
    {ImageFormat::Jpeg, {"JFIF"}},
    {ImageFormat::Gif, {"GIF"}},
    {ImageFormat::Svg, {"image/svg+xml"}}};

/// Open as long as the object lives.
class OpenedClipboard {
 public:
  OpenedClipboard() : open_(log_failure(OpenClipboard(nullptr), "Failed to open clipboard")) {}
  ~OpenedClipboard() {
    // Closed only if this object opened it.
    if (open_) log_failure(CloseClipboard(), "Failed to close clipboard");
  }
  OpenedClipboard(const OpenedClipboard&) = delete;
  OpenedClipboard& operator=(const OpenedClipboard&) = delete;
  explicit operator bool() const { return open_; }

 private:
  bool open_;
};

// ---- Memory ----

void put(UINT format, std::string_view bytes) {
  // `SetClipboardData` wants movable memory.
  HGLOBAL memory = GlobalAlloc(GMEM_MOVEABLE, bytes.size());
  std::memcpy(GlobalLock(memory), bytes.data(), bytes.size());
  GlobalUnlock(memory);
  // Once the call succeeds the system owns the memory, and freeing it here would pull it from
  // under the clipboard. After a failure it is still ours.
  if (!log_failure(SetClipboardData(format, memory) != nullptr)) GlobalFree(memory);
}

void put_text(UINT format, std::string_view text) {
  std::u16string units = base::to_utf16(text);
  // The terminating null is part of the data: "ab" takes (2 + 1) * 2 = 6 bytes.
  put(format, {reinterpret_cast<const char*>(units.c_str()), (units.size() + 1) * 2});
}

std::optional<std::string> copy_of(HGLOBAL memory) {
  void* bytes = memory ? GlobalLock(memory) : nullptr;
  if (!bytes) return std::nullopt;
  // Copied while locked, because the block belongs to the clipboard. It may be larger than what
  // was asked for when it was made.
  std::string copy(static_cast<const char*>(bytes), GlobalSize(memory));
  GlobalUnlock(memory);
  return copy;
}

std::optional<std::string> get(UINT format) {
  return copy_of(GetClipboardData(format));
}

std::optional<std::string> get_text(UINT format) {
  std::optional<std::string> bytes = get(format);
  if (!bytes) return std::nullopt;
  // An odd last byte is dropped by the division.
  std::u16string units(bytes->size() / 2, u'\0');
  std::memcpy(units.data(), bytes->data(), units.size() * 2);
  // Cuts off the terminator and whatever follows it. Text without a null is kept whole.
  return base::from_utf16(std::u16string_view(units).substr(0, units.find(u'\0')));
}

/// The number by which a remark knows its text again. It counts a mark behind the text, too.
uint64_t text_hash(const std::string& text) {
  return sea_hash(text + '\xFF');
}

// ---- Entries ----

/// None for drawings, which have no pixels.
std::optional<ImageCodec> codec_of(ImageFormat format) {
  // A new `ImageFormat` needs a case here, as falling out of the switch is undefined behaviour.
  switch (format) {
    case ImageFormat::Png: return ImageCodec::Png;
    case ImageFormat::Jpeg: return ImageCodec::Jpeg;
    case ImageFormat::Webp: return ImageCodec::Webp;
    case ImageFormat::Gif: return ImageCodec::Gif;
    case ImageFormat::Svg: return std::nullopt;
    case ImageFormat::Bmp: return ImageCodec::Bmp;
    case ImageFormat::Tiff: return ImageCodec::Tiff;
  }
  std::unreachable();
}

base::Result<std::vector<uint8_t>> png_of(const ClipboardImage& image, ImageCodec codec) {
  return encode_png(TRY(decode_image(image.bytes, codec)));
}

struct Writer {
  void operator()(const ClipboardText& entry) const {
    put_text(CF_UNICODETEXT, entry.text);
    if (!entry.metadata) return;
    // Lets `read_text` tell whether the metadata belongs to the text it finds.
    uint64_t hash = text_hash(entry.text);
    put(text_hash_format.number(), {reinterpret_cast<const char*>(&hash), sizeof hash});
    put_text(metadata_format.number(), *entry.metadata);
  }

  void operator()(const ClipboardImage& entry) const {
    std::string_view bytes(reinterpret_cast<const char*>(entry.bytes.data()), entry.bytes.size());
    auto own =
        std::ranges::find(image_formats, entry.format, &std::pair<ImageFormat, NamedFormat>::first);
    // A JPEG is stored as JFIF and as PNG, a WebP as PNG alone, and an SVG only under its own
    // name, because it has no codec.
    if (own != std::end(image_formats)) {
      put(own->second.number(), bytes);
    } else {
      base::log(base::LogLevel::Warn, clipboard_log,
                "Clipboard unsupported image format: {}, convert to PNG instead.",
                image_format_name(entry.format));
    }
    std::optional<ImageCodec> codec = codec_of(entry.format);
    if (!codec) return;
    base::Result<std::vector<uint8_t>> png = png_of(entry, *codec);
    // A format of its own that was stored above stays on the clipboard even when the conversion
    // fails.
    if (!png) {
      base::log(base::LogLevel::Error, clipboard_log, "can't convert the copied picture to PNG: {}",
                png.error().text);
      return;
    }
    put(image_formats[0].second.number(),
        {reinterpret_cast<const char*>(png->data()), png->size()});
  }

  void operator()(const ExternalPaths&) const {}  // files are only ever taken in
};

std::optional<ClipboardEntry> read_text() {
  std::optional<std::string> text = get_text(CF_UNICODETEXT);
  if (!text) return std::nullopt;
  ClipboardText entry{*std::move(text), std::nullopt};
  uint64_t hash = text_hash(entry.text);
  // A missing hash compares unequal, too. The text is then returned without metadata.
  if (get(text_hash_format.number()) ==
      std::string_view(reinterpret_cast<const char*>(&hash), sizeof hash)) {
    entry.metadata = get_text(metadata_format.number());
  }
  return entry;
}

std::optional<ClipboardEntry> read_image(ImageFormat format, UINT number) {
  std::optional<std::string> bytes = get(number);
  if (!bytes) return std::nullopt;
  // The id comes from the bytes, so copying the same picture again gives the same id.
  return ClipboardImage{format, {bytes->begin(), bytes->end()}, sea_hash(*bytes)};
}

/// Whether the framework knows the format; `entry` is then what it holds.
bool read_entry(UINT format, std::optional<ClipboardEntry>& entry) {
  if (format == CF_UNICODETEXT) {
    entry = read_text();
    return true;
  }
  if (format == CF_HDROP) {
    auto files = reinterpret_cast<HDROP>(GetClipboardData(CF_HDROP));
    // Without a handle `entry` stays empty while the answer is still true: the format is known,
    // but its content couldn't be had.
    if (files) entry = ExternalPaths{file_names(files)};
    return true;
  }
  for (const auto& [image, named] : image_formats) {
    if (named.number() != format) continue;
    entry = read_image(image, format);
    return true;
  }
  return false;
}

}  // namespace

void write_to_clipboard(const ClipboardItem& item) {
  OpenedClipboard clipboard;
  // Emptying comes before the test for entries, so an item without any clears the clipboard.
  if (!clipboard || !EmptyClipboard() || item.entries.empty()) return;
  std::visit(Writer{}, item.entries.front());
}

std::optional<ClipboardItem> read_from_clipboard() {
  OpenedClipboard clipboard;
  if (!clipboard) return std::nullopt;
  std::optional<ClipboardEntry> entry;
  // Zero starts the enumeration and also ends it. Formats come in the order in which they were
  // placed, so a JPEG written by `Writer` is read back from JFIF and not from the PNG behind it.
  for (UINT format = 0; (format = EnumClipboardFormats(format)) != 0;) {
    if (!read_entry(format, entry)) continue;
    // A known format that can't be read ends the search; later formats aren't tried.
    if (!entry) return std::nullopt;
    return ClipboardItem{{*std::move(entry)}};
  }
  for (UINT format = 0; (format = EnumClipboardFormats(format)) != 0;) {
    // Predefined formats have no registered name, so the call leaves the text empty for them and
    // the number has to do.
    char name[65] = "";
    GetClipboardFormatNameW(format, name, sizeof name);
    base::log(base::LogLevel::Warn, clipboard_log,
              "Try to paste with unsupported clipboard format: {}, {}.", format, name);
  }
  return std::nullopt;
}

base::Result<std::optional<std::string>> read_text_from_clipboard() {
  OpenedClipboard clipboard;
  const bool has_text = clipboard && IsClipboardFormatAvailable(CF_UNICODETEXT);
  // A clipboard that merely holds no text is an ordinary answer. Failing to open it, to query it
  // or to read its text is an error.
  if (clipboard && !has_text && GetLastError() == ERROR_SUCCESS) return std::nullopt;
  std::optional<std::string> text = has_text ? get_text(CF_UNICODETEXT) : std::nullopt;
  if (!text) return base::fail(base::ErrorKind::Other, "Could not read the clipboard text");
  return text;
}

uint32_t clipboard_sequence() {
  return GetClipboardSequenceNumber();
}

static std::array<std::pair<UINT, CopiedPicture::Kind>, 3> picture_formats() {
  using Kind = CopiedPicture::Kind;
  // In order of preference, as `read_picture_from_clipboard` takes the first that is available.
  return {{{image_formats[0].second.number(), Kind::Png},
           {CF_DIBV5, Kind::Bitmap},
           {CF_DIB, Kind::Bitmap}}};
}

bool has_picture_on_clipboard() {
  OpenedClipboard clipboard;
  // Says yes in doubt: false needs an open clipboard and a clear no for all three formats.
  return !clipboard || std::ranges::any_of(picture_formats(), [](const auto& format) {
    return IsClipboardFormatAvailable(format.first) || GetLastError() != ERROR_SUCCESS;
  });
}

base::Result<std::optional<CopiedPicture>> read_picture_from_clipboard(PictureLimits limits) {
  auto unreadable = [] {
    return base::fail(base::ErrorKind::Other, "Could not read the clipboard image");
  };
  OpenedClipboard clipboard;
  if (!clipboard) return unreadable();
  SetClipboardPatience(static_cast<DWORD>(limits.patience.count()));
  for (auto [format, kind] : picture_formats()) {
    if (!IsClipboardFormatAvailable(format)) {
      if (GetLastError() != ERROR_SUCCESS) return unreadable();
      continue;
    }
    const bool is_png = kind == CopiedPicture::Kind::Png;
    // The error code has to be read right after this call, before another system call can replace
    // it.
    HGLOBAL memory = GetClipboardDataWithin(format, is_png ? limits.png : limits.bitmap);
    const bool is_too_large = !memory && GetLastError() == ERROR_FILE_TOO_LARGE;
    // Tested before copying. An empty block is reported as TooLarge as well, unlike one that can't
    // be locked, which is unreadable.
    if (is_too_large || (memory && GlobalSize(memory) == 0))
      return base::fail(base::ErrorKind::TooLarge, "Clipboard image is empty or too large");
    std::optional<std::string> bytes = copy_of(memory);
    if (!bytes) return unreadable();
    return CopiedPicture{kind, *std::move(bytes)};
  }
  return std::nullopt;
}

// ---- SeaHash ----

namespace {

uint64_t diffuse(uint64_t x) {
  x *= 0x6eed0e9da4d94a4f;
  // The top four bits choose a further shift of 0 to 15 for the upper half, so the amount depends
  // on the data. The products around it wrap modulo 2^64.
  x ^= (x >> 32) >> (x >> 60);
  return x * 0x6eed0e9da4d94a4f;
}

}  // namespace

uint64_t sea_hash(std::string_view bytes) {
  // Blocks of eight bytes go round four lanes.
  std::array<uint64_t, 4> lanes = {0x16f11fe89b0d677c, 0xb480a793d8e6c86c, 0x6fe2e5aaf078ebc9,
                                   0x14f994a4c5259381};
  for (size_t at = 0, lane = 0; at < bytes.size(); at += 8, lane = (lane + 1) % 4) {
    uint64_t block = 0;
    // A short last block is filled up with zeros: of ten bytes, the second block holds two and six
    // zeros.
    std::memcpy(&block, bytes.data() + at, std::min<size_t>(8, bytes.size() - at));
    lanes[lane] = diffuse(lanes[lane] ^ block);
  }
  // Mixing in the length tells inputs apart that differ only in zeros at the end, such as one byte
  // and the same byte followed by a null.
  return diffuse(lanes[0] ^ lanes[1] ^ lanes[2] ^ lanes[3] ^ bytes.size());
}

}  // namespace vantor
