// What goes into a new invitation.
#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/result.h"

namespace corvel {

/// A name or an address by which other devices can reach a server: not one that every machine has
/// for itself. As it was typed, and addresses in their usual form. The error is a text for the
/// user.
base::Result<std::string> validate_invite_host(std::string_view text);

struct LifetimeChoice {
  std::string_view label;
  uint64_t seconds = 0;
};
inline constexpr std::array<LifetimeChoice, 3> invitation_lifetimes = {
    {{"10 мин", 600}, {"1 час", 3600}, {"24 часа", 86'400}}};

}  // namespace corvel
