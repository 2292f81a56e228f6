// Data that a program of the test has for others, under one of their names for it.
#pragma once
#include <string>

namespace platform::robot {

struct Offer {
  std::string type;
  std::string data;
};

}  // namespace platform::robot
