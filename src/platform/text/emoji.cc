#include "platform/text/emoji.h"

#include <unicode/uchar.h>

namespace platform::text {

bool is_emoji(char32_t character) {
  return character >= 0x231A &&  // the first of them
         u_hasBinaryProperty(static_cast<UChar32>(character), UCHAR_EMOJI_PRESENTATION);
}

}  // namespace platform::text
