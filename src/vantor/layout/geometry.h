// Sizes and boxes as the layout reckons with them and gives them out.
#pragma once

namespace vantor::layout {

struct Size {
  float width = 0, height = 0;
};

struct Box {
  float x = 0, y = 0, width = 0, height = 0;
};

struct Edges {
  float top = 0, right = 0, bottom = 0, left = 0;

  float across() const { return left + right; }
  float down() const { return top + bottom; }
};

}  // namespace vantor::layout
