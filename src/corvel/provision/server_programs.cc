#include "corvel/provision/server_programs.h"

#include <string>

#include "programs.h"  // made by CMake

namespace corvel {

/// The shell's words around a program that has no apostrophe.
static std::string start_python(std::string_view program) {
  std::string command = "if test -x /usr/bin/python3; then exec /usr/bin/python3 -I -S -B -c '\n";
  command += program;
  command += "'; else echo python3-required; exit 1; fi";
  return command;
}

std::string_view owner_relay() {
  static const std::string command = start_python(owner_program);
  return command;
}

std::string_view admin_program() {
  static const std::string command = start_python(admin_program_text);
  return command;
}

std::string_view transaction_program() {
  return "transaction";
}
std::string_view recovery_program() {
  return "recovery";
}

}  // namespace corvel
