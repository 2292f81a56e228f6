// Fonts by family: those that a program has brought along, or those of the system
// (system_fonts.h). Opens a face when it is first asked for and keeps it.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "platform/text/font_face.h"

namespace platform::text {

struct FaceStyle {
  float weight = 400;
  bool italic = false;
  friend auto operator<=>(FaceStyle, FaceStyle) = default;
};

class FontCatalog {
 public:
  /// A face that may be opened.
  struct Entry {
    /// The font's file, or else its content.
    std::string path;
    FontBytes bytes;
    uint32_t index = 0;
    FaceStyle style;
    /// In percent of the normal width.
    float width = 100;

    struct Opened {
      Imitation imitation;
      std::unique_ptr<FontFace> face;  // null where it can't be opened
    };
    std::vector<Opened> opened;
  };

  /// Every face of a font file; false where there is none.
  bool add(const FontBytes& bytes);
  Entry& add(const std::vector<std::string>& families, Entry entry);

  /// In the order in which they were added.
  const std::vector<std::string>& families() const { return families_; }
  /// The face of the family that is nearest to the style, which it may have to imitate.
  /// Null for an unknown family: it has no substitute.
  FontFace* find(std::string_view family, FaceStyle style);
  /// The face of one of the entries in a style that may not be its own.
  FontFace* open(Entry& entry, FaceStyle style);

 private:
  std::vector<std::string> families_;
  std::vector<std::unique_ptr<Entry>> entries_;
  std::unordered_map<std::string, std::vector<Entry*>> by_family_;  // names in lower case
  std::unordered_map<std::string, FontBytes> files_;  // by path; one can hold many faces
};

}  // namespace platform::text
