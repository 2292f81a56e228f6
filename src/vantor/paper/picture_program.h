// The `main` of a program that shows a view in a picture, as it would look in a window:
//
//   some_picture out.png [--light] [--contrast] [--scale 1.5] [--size 500x400] [--keys "tab enter"]
//                        [TEXT]...
//
// The keys are pressed one after the other. Needs no display.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "vantor/paper/paper_view.h"

namespace vantor {

/// Makes the view. Gets what was named besides the picture.
using PictureView = std::function<AnyView(const std::vector<std::string>& texts, App& app)>;

/// Gives the exit code.
int picture_program(int count, char** arguments, PaperOptions paper, const PictureView& make);

}  // namespace vantor
