#include "corvel/provision/server_programs.h"

#include <string>

#include "programs.h"  // made by CMake

namespace corvel {

/// The shell's words around a program that has no apostrophe. The login shell reads them, which may
/// be fish: it knows no "then", and takes two backslashes between quotes for one.
static std::string start_python(std::string_view program) {
  std::string command = "test -x /usr/bin/python3 && exec /usr/bin/python3 -I -S -B -c '\n";
  command += program;
  command += "'; echo python3-required; exit 1";
  return command;
}

template <const char* program>
static std::string_view command() {
  static const std::string text = start_python(program);
  return text;
}

std::string_view owner_relay() {
  return command<relay_text>();
}
std::string_view admin_program() {
  return command<admin_text>();
}
std::string_view transaction_program() {
  return command<transaction_text>();
}
std::string_view persistence_program() {
  return command<persistence_text>();
}
std::string_view bootstrap_program() {
  return command<bootstrap_text>();
}
std::string_view recovery_program() {
  return recovery_text;
}

}  // namespace corvel
