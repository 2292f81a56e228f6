// The input method: a program that turns several keys into one character or
// word, as for Japanese. It shows its list of words by itself; the text so far
// is shown by the window, which hears of it by WM_IME_STARTCOMPOSITION,
// WM_IME_COMPOSITION and WM_IME_ENDCOMPOSITION. Keys that it takes are no messages.
#pragma once
#include "platform/desktop/types.h"

namespace platform {

using HIMC = struct InputContext*;

/// Null for a window without an input method.
HIMC ImmGetContext(HWND window);
BOOL ImmReleaseContext(HWND window, HIMC context);

// What WM_IME_COMPOSITION says has changed; nothing when the composition was called off.
inline constexpr LPARAM GCS_COMPSTR = 0x8;
inline constexpr LPARAM GCS_CURSORPOS = 0x80;
inline constexpr LPARAM GCS_RESULTSTR = 0x800;

/// Copies a text and returns its bytes; without a buffer it only tells them. For
/// GCS_CURSORPOS it returns the caret's place in UTF-16 units. Negative on failure.
LONG ImmGetCompositionStringW(HIMC context, DWORD what, void* buffer, DWORD size);

inline constexpr DWORD CFS_POINT = 0x2;
inline constexpr DWORD CFS_CANDIDATEPOS = 0x40;
struct COMPOSITIONFORM {
  DWORD dwStyle = 0;
  POINT ptCurrentPos{};
  RECT rcArea{};
};
struct CANDIDATEFORM {
  DWORD dwIndex = 0;
  DWORD dwStyle = 0;
  POINT ptCurrentPos{};
  RECT rcArea{};
};
/// Where in the window text is being typed: lists of words open there.
BOOL ImmSetCompositionWindow(HIMC context, const COMPOSITIONFORM* form);
BOOL ImmSetCandidateWindow(HIMC context, const CANDIDATEFORM* form);

/// The key behind a VK_PROCESSKEY. None occurs here, so it is that code itself.
UINT ImmGetVirtualKey(HWND window);

}  // namespace platform
