// For tests: compares what was drawn with a stored picture.
//
//   expect_picture("gradients", frame);
//
// The stored pictures lie in this folder as NAME.png. Where one differs, the test
// fails, and the expected picture, the actual one and one of their differences are
// written into the current folder. With CORVEL_STORE_PICTURES set, what was drawn
// is stored instead: look at it before you commit it.
#pragma once
#include <string>

#include "vantor/platform/window.h"

namespace vantor {

void expect_picture(const std::string& name, const CapturedFrame& frame);

/// The same for a picture of another kind: writes it as PNG.
void write_png(const std::string& path, const CapturedFrame& picture);

}  // namespace vantor
