// What a reader can do, by a button or a key.
#pragma once
#include <cstdint>

#include "corvel/reader/file_text.h"

namespace corvel {

struct ViewerCommand {
  enum class Kind : uint8_t {
    SetMode,
    Back,
    Forward,
    Reload,
    CopyPath,
    ToggleWrap,
    /// Folds or unfolds the next callout from the top row on, or from what was found.
    ToggleFold,
    OpenSearch,
    OpenLine,
    PreviousMatch,
    NextMatch,
    SmallerText,
    UsualText,
    LargerText,
    /// Shows the buttons that a narrow window has no room for.
    ExpandToolbar,
    ToggleCase,
    ToggleHexSearch,
    SubmitField,
    CloseField,
    CopySelection,
    SelectAll,
  };

  Kind kind;
  /// For `SetMode`.
  ViewMode mode = ViewMode::Code;

  constexpr ViewerCommand(Kind kind) : kind(kind) {}
  constexpr explicit ViewerCommand(ViewMode mode) : kind(Kind::SetMode), mode(mode) {}
};

}  // namespace corvel
