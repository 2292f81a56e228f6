// Tells whether a program could run on a server, from its bytes as they pass:
//
//   ElfCheck check(machine, size);
//   check.add(bytes);                 // until the file ends
//   if (!check.is_program()) ...
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace headless {

enum class Machine : uint16_t { X86_64 = 62, Aarch64 = 183 };
/// "x86_64" and "aarch64".
std::optional<Machine> machine_of(std::string_view arch);

/// A whole 64-bit Linux program for the machine, whose start lies in code that gets loaded.
class ElfCheck {
 public:
  ElfCheck(Machine machine, uint64_t size) : machine_(machine), size_(size) {}

  void add(std::string_view bytes);
  bool is_program() const;

 private:
  /// Where the table of program headers lies, once the header was read and found good.
  struct Table {
    uint64_t start = 0;
    uint64_t size = 0;
    uint64_t entry_point = 0;
  };
  std::optional<Table> read_header() const;

  const Machine machine_;
  const uint64_t size_;
  uint64_t passed_ = 0;
  std::string header_;
  std::optional<Table> table_;
  std::string program_headers_;
};

}  // namespace headless
