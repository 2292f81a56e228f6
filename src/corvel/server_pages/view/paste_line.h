// Pasting into a field, which has one line.
#pragma once
#include <string>

#include "vantor/app/app.h"
#include "vantor/elements/text_entry.h"

namespace corvel {

/// Gives what the user has to know when nothing could be pasted.
std::string paste_line(vantor::TextEntry& entry, vantor::App& app);

}  // namespace corvel
