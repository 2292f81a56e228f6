// What a scene shows, in words, for tests.
#pragma once
#include <string>

#include "vantor/platform/fake/fake_window.h"
#include "vantor/scene/scene.h"

namespace vantor {

/// A line for each thing, in drawing order. Glyphs on one base line are a text:
///
///   quad 0,0 200x20 #ff0000
///   text 4,15 Save
std::string describe(const Scene& scene, const FakeAtlas& atlas);

}  // namespace vantor
