/*
 * Turns the invitation readers' English error sentences into Russian texts for the user, comparing
 * whole sentences, so a sentence that is reworded in a reader must be reworded here too.
 */
#include "corvel/invitation/error_text.h"

#include <utility>

namespace corvel {

// The answer is either a literal, which lives as long as the program, or the caller's own
// otherwise, which must outlive its use.
std::string_view invitation_error_text(std::string_view error, std::string_view otherwise) {
  static constexpr std::pair<std::string_view, std::string_view> texts[] = {
      {"Invalid pairing host.", "Проверьте адрес и порт в приглашении."},
      {"Invalid pairing port.", "Проверьте адрес и порт в приглашении."},
      {"Could not read the QR image.", "Не удалось прочитать файл."},
      {"Pairing invitation has expired.", "Приглашение истекло. Попросите новое."},
      {"Expected a SHA-256 certificate fingerprint.", "Неверный отпечаток сертификата."},
      {"Unsupported pairing version. Expected version 2.", "Нужно приглашение версии 2."},
      {"Multiple QR codes found. Crop the image to one invitation.",
       "Оставьте на изображении один QR-код."},
      {"QR image exceeds 16 MiB, 8192 pixels per side or 16 megapixels.",
       "Изображение слишком большое. Обрежьте его."},
  };
  for (auto [sentence, text] : texts)
    if (sentence == error) return text;
  return otherwise;
}

}  // namespace corvel
