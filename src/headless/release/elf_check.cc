/*
 * Judges an ELF file from chunks of any size while keeping only its header and its program header
 * table. Once add has gathered the header, read_header validates it and says where the table lies;
 * the rest of that chunk and later ones then fill the table. is_program can say yes only after
 * exactly the announced number of bytes has passed.
 */
#include "headless/release/elf_check.h"

#include <elf.h>

#include <algorithm>
#include <cstring>

namespace headless {

std::optional<Machine> machine_of(std::string_view arch) {
  if (arch == "x86_64") return Machine::X86_64;
  if (arch == "aarch64") return Machine::Aarch64;
  return std::nullopt;
}

/// Whether so many bytes from there on lie within the file.
static bool lies_within(uint64_t start, uint64_t length, uint64_t size) {
  // Subtracting avoids the overflow of start + length, which could wrap to a small number and
  // pass.
  return start <= size && length <= size - start;
}

void ElfCheck::add(std::string_view bytes) {
  const uint64_t start = passed_;
  passed_ += bytes.size();
  if (header_.size() < sizeof(Elf64_Ehdr)) {
    header_ += bytes.substr(0, sizeof(Elf64_Ehdr) - header_.size());
    if (header_.size() == sizeof(Elf64_Ehdr)) table_ = read_header();
  }
  if (!table_ || program_headers_.size() == table_->size) return;
  // Never before `start`: the table begins behind the header, and earlier calls took all of it
  // that had passed. With the table at 64 and 13 entries of 56 bytes, a first chunk of 32,768
  // bytes yields all 728 at once.
  const uint64_t wanted = table_->start + program_headers_.size();
  if (wanted >= passed_) return;
  program_headers_ += bytes.substr(wanted - start, table_->size - program_headers_.size());
}

std::optional<ElfCheck::Table> ElfCheck::read_header() const {
  // ELF reserves 65,535 in e_phnum to say that the real count is stored elsewhere.
  constexpr uint64_t most_program_headers = 65'534;
  Elf64_Ehdr header;
  // Copied out because the bytes of a string need not be aligned for the struct.
  std::memcpy(&header, header_.data(), sizeof header);
  const unsigned char* ident = header.e_ident;
  const bool is_right_kind =
      std::memcmp(ident, ELFMAG, SELFMAG) == 0 && ident[EI_CLASS] == ELFCLASS64 &&
      ident[EI_DATA] == ELFDATA2LSB && ident[EI_VERSION] == EV_CURRENT &&
      (ident[EI_OSABI] == ELFOSABI_SYSV || ident[EI_OSABI] == ELFOSABI_LINUX) &&
      (header.e_type == ET_EXEC || header.e_type == ET_DYN) &&
      header.e_machine == static_cast<uint16_t>(machine_) && header.e_version == EV_CURRENT;
  const uint64_t table_size = uint64_t{header.e_phnum} * sizeof(Elf64_Phdr);
  if (!is_right_kind || header.e_entry == 0 || header.e_phoff < sizeof header ||
      header.e_ehsize != sizeof header || header.e_phentsize != sizeof(Elf64_Phdr) ||
      header.e_phnum == 0 || header.e_phnum > most_program_headers ||
      !lies_within(header.e_phoff, table_size, size_)) {
    return std::nullopt;
  }
  return Table{header.e_phoff, table_size, header.e_entry};
}

bool ElfCheck::is_program() const {
  if (passed_ != size_ || !table_ || program_headers_.size() != table_->size) return false;
  bool starts_in_code = false;
  for (size_t at = 0; at < program_headers_.size(); at += sizeof(Elf64_Phdr)) {
    Elf64_Phdr segment;
    std::memcpy(&segment, program_headers_.data() + at, sizeof segment);
    if (segment.p_type != PT_LOAD) continue;
    if (segment.p_filesz > segment.p_memsz ||
        !lies_within(segment.p_offset, segment.p_filesz, size_)) {
      return false;
    }
    // The entry point must fall on bytes that come from the file, not on the zero-filled rest:
    // with p_vaddr 0x1000 and p_filesz 0x200, 0x11ff fits and 0x1200 does not.
    starts_in_code |= (segment.p_flags & PF_X) != 0 && table_->entry_point >= segment.p_vaddr &&
                      table_->entry_point - segment.p_vaddr < segment.p_filesz;
  }
  return starts_in_code;
}

}  // namespace headless
