// How drawn colours join a picture. Both are multiplied by their alpha.
#pragma once
#include "platform/gpu/context.h"

namespace vantor::blends {

using platform::gpu::Blend;
using platform::gpu::BlendFactor;

/// Onto the window, where the alpha of what is drawn adds up.
inline constexpr Blend standard{BlendFactor::One, BlendFactor::InverseSourceAlpha, BlendFactor::One,
                                BlendFactor::One};
/// In pictures that are copied to the window later.
inline constexpr Blend premultiplied{BlendFactor::One, BlendFactor::InverseSourceAlpha,
                                     BlendFactor::One, BlendFactor::InverseSourceAlpha};

}  // namespace vantor::blends
