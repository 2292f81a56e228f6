// The service whose language model writes captions, as the headless server reaches it.
#pragma once
#include <string>
#include <string_view>

#include "base/result.h"
#include "base/unicode/url.h"
#include "headless/records/owner_captions.h"

namespace corvel {

/// The one address of the provider that is chosen without an address.
inline constexpr std::string_view gemini_endpoint =
    "https://generativelanguage.googleapis.com/v1beta/openai/";

/// An address without anything secret in it. The error is a text for the user.
base::Result<base::Url> validate_model_address(std::string_view text);
/// Where the model is, and who can read what is sent there.
std::string model_server_line(const headless::owner::Policy& policy);
/// The error is a text for the user.
base::Result<> validate_model_key(std::string_view key);

}  // namespace corvel
