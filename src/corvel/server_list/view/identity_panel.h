// By what a gateway is known: its address, and all of its certificate's fingerprint, so that
// people can compare it.
#pragma once
#include <string_view>

#include "corvel/server_pages/view/sheet.h"

namespace corvel {

/// `advice` is what to do about it.
vantor::Div& identity_panel(const SheetContext& sheet, std::string_view address,
                            std::string_view fingerprint, vantor::SharedText advice,
                            const vantor::ScrollHandle& scroll);

}  // namespace corvel
