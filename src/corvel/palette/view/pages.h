// What the palette's view consists of, for palette_view.
#pragma once
#include "corvel/palette/view/frame.h"

namespace corvel {

/// The filter, the list, and what can be done with it.
vantor::AnyElement sessions_page(const FrameRef& frame, vantor::Window& window);
/// How windows and terminals look.
vantor::AnyElement appearance_page(const FrameRef& frame, vantor::App& app);
/// How a phrase is spoken into a terminal.
vantor::AnyElement dictation_page(const FrameRef& frame, vantor::App& app);

/// The open form, in the place of everything else.
vantor::AnyElement form_page(const FrameRef& frame);
/// The list in which a machine is chosen, in the place of everything else.
vantor::AnyElement machines_page(const FrameRef& frame);
/// The machine whose sessions are listed.
vantor::AnyElement machine_strip(const FrameRef& frame);

/// The field into which the filter and names are typed.
vantor::AnyElement filter_field(const FrameRef& frame);

}  // namespace corvel
