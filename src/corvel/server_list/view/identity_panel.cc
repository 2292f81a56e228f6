/*
 * Lays out an address and a fingerprint in short lines of fixed length, so that two people can
 * compare them piece by piece. Both are cut by the same helper, the fingerprint twice: into lines,
 * then into groups.
 */
#include "corvel/server_list/view/identity_panel.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

namespace corvel {

using vantor::Div;
using vantor::div;

/// Both are ASCII by the time that they are shown.
static std::vector<std::string_view> pieces(std::string_view text, size_t length) {
  // The last piece may be shorter, and an empty text gives none: 70 characters at a length of 32
  // become 32, 32 and 6. The pieces point into the text and last only as long as it does.
  std::vector<std::string_view> pieces;
  for (size_t at = 0; at < text.size(); at += length) pieces.push_back(text.substr(at, length));
  return pieces;
}

Div& identity_panel(const SheetContext& sheet, std::string_view address,
                    std::string_view fingerprint, vantor::SharedText advice,
                    const vantor::ScrollHandle& scroll) {
  Div& card = div()
                  .column()
                  .flex_none()
                  .rounded(sheet.size(8, 12))
                  .bg(sheet.material.card())
                  .py(sheet.size(3, 16))
                  .px(sheet.size(8, 18))
                  .gap(sheet.size(0, 6));
  for (std::string_view line : pieces(address, sheet.is_narrow ? 32 : 56)) {
    card.child(div()
                   .font_family("Consolas")
                   .font_weight(vantor::FontWeight::semibold)
                   .text_size(sheet.size(14, 16))
                   .line_height(sheet.size(18, 22))
                   .child(std::string(line)));
  }
  card.child(hint_text(sheet, "Отпечаток SHA-256"));
  // A SHA-256 in hex has 64 digits: two lines, each with four groups of eight.
  for (std::string_view line : pieces(fingerprint, 32)) {
    std::string groups;
    for (std::string_view group : pieces(line, 8))
      groups.append(groups.empty() ? "" : " ").append(group);
    // The element takes the joined string over, so it doesn't depend on the caller's text.
    card.child(div()
                   .font_family("Consolas")
                   .text_size(sheet.is_narrow ? 13 : 16)
                   .line_height(sheet.size(16, 22))
                   .text_color(sheet.material.accent())
                   .child(std::move(groups)));
  }
  return scrolled_column("door-identity", scroll)
      .flex_1()
      .child(div()
                 .column()
                 .flex_none()
                 .my(vantor::Length())
                 .gap(sheet.size(2, 12))
                 .child(card)
                 .child(hint_text(sheet, std::move(advice))));
}

}  // namespace corvel
