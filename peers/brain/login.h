// Where a client's user sits: the display and the SSH agent of that login, and its language. A
// brain outlives the login in which it was started.
#pragma once
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/os/socket.h"

namespace brain {

/// Is the entry, "NAME=value", one of these variables?
bool is_one_of(std::span<const std::string_view> names, std::string_view entry);

/// As "NAME=value". A client without any, such as a gateway, sits nowhere.
using Login = std::vector<std::string>;

/// The login of the program at the other end. None where that belongs to another user.
Login login_of(const platform::Socket& client);

/// Puts this login in the place of the one that the environment tells of.
void move_to_login(std::vector<std::string>& environment, const Login& login);

}  // namespace brain
