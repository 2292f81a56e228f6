/*
 * Reads text or a picture from the clipboard and gives it out only while the clipboard still has
 * the number it had at the paste. The number is compared after the read, since another program may
 * copy something while it goes on. Pictures then go through the PNG or the DIB decoder, by the
 * kind that the platform reports.
 */
#include "corvel/picture_paste/read_clipboard.h"

#include <chrono>
#include <utility>

namespace corvel {

using base::Result;
using platform::ClipboardImage;

namespace {

bool is_same(vantor::Platform& platform, uint32_t sequence) {
  // A `sequence` of 0 matches nothing, not even a clipboard that reports 0.
  return sequence != 0 && platform.clipboard_sequence() == sequence;
}

Result<ClipboardImage> clean(const vantor::CopiedPicture& copied) {
  const std::span bytes(reinterpret_cast<const uint8_t*>(copied.bytes.data()), copied.bytes.size());
  return copied.kind == vantor::CopiedPicture::Kind::Png
             ? platform::clipboard_image_from_png(bytes)
             : platform::clipboard_image_from_dib(bytes);
}

}  // namespace

std::expected<std::optional<std::string>, std::string> read_clipboard_text(
    vantor::Platform& platform, uint32_t sequence) {
  auto text = platform.read_text_from_clipboard();
  // Looked at before the result, so a read that failed while the clipboard changed is told as a
  // change.
  if (!is_same(platform, sequence))
    return std::unexpected("Буфер обмена изменился. Вставка отменена");
  if (!text) return std::unexpected("Не удалось прочитать текст из буфера обмена");
  if (*text && (*text)->empty()) return std::nullopt;
  return *std::move(text);
}

Result<std::optional<ClipboardImage>> read_clipboard_image(vantor::Platform& platform,
                                                           uint32_t sequence) {
  auto changed = [] {
    return base::fail(base::ErrorKind::Interrupted, "Clipboard changed; paste cancelled");
  };
  if (!is_same(platform, sequence)) return changed();
  auto copied =
      TRY(platform.read_picture_from_clipboard({.png = platform::largest_clipboard_png,
                                                .bitmap = platform::largest_clipboard_bitmap,
                                                .patience = std::chrono::seconds(30)}));
  if (!is_same(platform, sequence)) return changed();
  if (!copied) return std::nullopt;
  ClipboardImage image = TRY(clean(*copied));
  // Decoding takes time too, so a picture that was replaced meanwhile is dropped.
  if (!is_same(platform, sequence)) return changed();
  return image;
}

}  // namespace corvel
