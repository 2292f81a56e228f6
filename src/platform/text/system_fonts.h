// The fonts that are installed on this machine.
//
// Reading their list takes a while, so it begins on a thread of its own when this is
// made; whoever asks first waits for the rest.
#pragma once
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/thread.h"
#include "platform/text/font_catalog.h"

namespace platform::text {

class SystemFonts {
 public:
  SystemFonts();
  ~SystemFonts();

  // As in a FontCatalog.
  const std::vector<std::string>& families();
  FontFace* find(std::string_view family, FaceStyle style);

  /// The user's language, such as "ru" or "zh-cn".
  const std::string& language();
  /// The families that the user has chosen for interfaces and for terminals.
  std::string default_family(bool fixed_pitch);

  /// A face that has the character, for text in a font that hasn't. Characters that are
  /// emoji get one with colours.
  FontFace* find_for_char(char32_t character, FaceStyle style, bool fixed_pitch, bool emoji);

  /// The first face for text in a fixed-pitch font in which the character is no wider than so many
  /// ems.
  FontFace* find_narrow(char32_t character, FaceStyle style, float most_ems);

  /// Reads the list again if fonts came or went; answers whether they did. Faces that were
  /// given out stay.
  bool refresh();

 private:
  struct List;
  List& loaded();

  std::unique_ptr<List> list_;
  std::vector<std::unique_ptr<List>> old_lists_;
  std::once_flag load_;
  base::Thread loader_;
};

}  // namespace platform::text
