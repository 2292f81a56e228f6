// Reads an invitation from a picture of its QR code: a screenshot or a photo.
#pragma once
#include <expected>
#include <span>
#include <string>
#include <string_view>

#include "headless/records/invitation.h"
#include "platform/image/qr.h"

namespace corvel {

using headless::PairingInvitation;

/// Takes a while: not for the main thread. The errors are fixed sentences, which
/// `invitation_error_text` knows.
std::expected<PairingInvitation, std::string_view> read_qr_invitation(const std::string& path);

// Its steps.

std::expected<platform::GreyPixels, std::string_view> decode_qr_image(
    std::span<const uint8_t> file);
/// There must be just one code.
std::expected<std::string, std::string_view> find_single_qr(platform::GreyPixels picture);

}  // namespace corvel
