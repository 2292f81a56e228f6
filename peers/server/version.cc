#include "peers/server/version.h"

namespace server {

/// Found in the program's file by how it begins. Volatile: else the compiler would know the text.
static volatile const char field[64] = "ondrel-version=0.6.0";

std::string version() {
  std::string text;
  for (volatile const char& c : field) {
    if (c != '\0') text += c;
  }
  return text.substr(text.find('=') + 1);
}

}  // namespace server
