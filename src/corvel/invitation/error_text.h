// What the user reads when an invitation is no good.
#pragma once
#include <string_view>

namespace corvel {

/// `error` is a sentence of the readers (headless/records/invitation.h, qr_invitation.h). Where it
/// has no text of its own, the answer is `otherwise`.
std::string_view invitation_error_text(std::string_view error, std::string_view otherwise);

}  // namespace corvel
