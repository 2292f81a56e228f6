/*
 * Walks the gzipped tar of a release once and refuses whatever departs from a fixed list of
 * members. Both public functions share read_archive: without a pair it only checks, with one it
 * also keeps the two programs in memory. Each member has to be known, new, fit in size and mode
 * and within the budget before its content is read. check_release_archive compares no digest, so
 * prepare_release does that before calling it, while unpack_release_pair verifies signature and
 * digest itself.
 */
#include "headless/release/archive.h"

#include <algorithm>
#include <array>
#include <functional>
#include <string_view>

#include "headless/release/elf_check.h"
#include "headless/release/messages.h"
#include "headless/release/tar_gz.h"

namespace headless {

using base::Result;

namespace {

constexpr std::string_view damaged_archive = "Повреждён или небезопасен архив Headless";

/// What an archive may hold, once each.
struct Known {
  std::string_view name;
  TarMember::Kind kind;
  // Where the content goes when a pair is filled. Being set also marks the member as a program
  // that must pass the ELF check.
  std::string ReleasePair::*program = nullptr;
};
constexpr std::array known_members = {
    Known{"", TarMember::Folder},
    Known{"bin", TarMember::Folder},
    Known{"install.sh", TarMember::File},
    Known{"bin/ondrel-gateway", TarMember::File, &ReleasePair::gateway},
    Known{"bin/ondrel-mux", TarMember::File, &ReleasePair::mux},
};
// The folders before this index may be missing from an archive; everything from here on is
// required. The order of the table matters for that.
constexpr size_t first_required = 2;
using Seen = std::array<bool, known_members.size()>;

/// "./", "." and "bin/" are other spellings of folders.
const Known* find_known(const TarMember& member) {
  // For a folder, "./bin/" loses its front and becomes "bin/", then "bin"; "./" and "." both
  // become the empty name. A file called "bin/" keeps its slash and is not found.
  std::string_view name = member.name;
  if (name.starts_with("./")) name.remove_prefix(2);
  if (member.kind == TarMember::Folder) {
    if (name == ".") name = {};
    if (name == "bin/") name.remove_suffix(1);
  }
  auto known = std::ranges::find(known_members, name, &Known::name);
  return known != known_members.end() && known->kind == member.kind ? &*known : nullptr;
}

// Files, install.sh included, must not be empty and must be executable by their owner, without
// setuid, setgid or sticky bits: 0755 passes, 0644 and 04755 do not.
bool has_fit_size_and_mode(const TarMember& member) {
  if (member.kind == TarMember::Folder) return member.size == 0;
  constexpr uint32_t owner_runs = 0100, special = 07000;
  return member.size > 0 && (member.mode & owner_runs) != 0 && (member.mode & special) == 0;
}

/// Reads a member's content, and appends it to `kept` if there is that.
Result<> read_content(TarGzReader& archive, const TarMember& member, bool is_program,
                      Machine machine, std::string* kept, const std::stop_token& stop) {
  ElfCheck check(machine, member.size);
  std::array<char, 32'768> buffer;
  while (true) {
    TRY(check_not_cancelled(stop));
    auto count = archive.read(buffer);
    if (!count) return release_error(damaged_archive);
    if (*count == 0) break;
    const std::string_view bytes(buffer.data(), *count);
    if (is_program) check.add(bytes);
    if (kept) *kept += bytes;
  }
  if (is_program && !check.is_program())
    return release_error("Ожидаются исполняемые ELF64 для архитектуры сервера (gateway и mux)");
  return {};
}

// Reads on after the last member until the reader reports the end, so damage behind the members is
// still found.
Result<> read_end(TarGzReader& archive, const std::stop_token& stop) {
  while (true) {
    TRY(check_not_cancelled(stop));
    auto has_more = archive.read_end();
    if (!has_more) return release_error(damaged_archive);
    if (!*has_more) return {};
  }
}

/// Checks all of it, and fills the pair if there is one.
Result<> read_archive(const ManagedRelease& release, ReleasePair* pair,
                      const std::stop_token& stop) {
  const std::optional<Machine> machine = machine_of(release.arch);
  if (!machine) return release_error(unknown_machine);
  TarGzReader archive(release.archive);
  // Shared by all members, extension data included. After a member of 300 MiB, 212 MiB are left,
  // and one of 213 MiB is refused before its content is read. That check also keeps the
  // subtraction from wrapping.
  uint64_t budget = largest_archive;
  Seen seen{};
  while (true) {
    TRY(check_not_cancelled(stop));
    auto member = archive.next();
    if (!member) return release_error(damaged_archive);
    if (!*member) break;
    const Known* known = find_known(**member);
    const uint64_t size = (*member)->size + (*member)->extension_size;
    // The exchange marks the member as seen and tells whether it already was, so two spellings of
    // one folder count as a repeat.
    if (!known || std::exchange(seen[known - known_members.data()], true) ||
        !has_fit_size_and_mode(**member) || size > budget) {
      return release_error(damaged_archive);
    }
    budget -= size;
    std::string* program = pair && known->program ? &(pair->*known->program) : nullptr;
    if (program) program->reserve((*member)->size);
    TRY(read_content(archive, **member, known->program != nullptr, *machine, program, stop));
  }
  if (!std::all_of(seen.begin() + first_required, seen.end(), std::identity{}))
    return release_error("В архиве нужна полная пара gateway и mux и install.sh");
  return read_end(archive, stop);
}

}  // namespace

Result<> check_release_archive(const ManagedRelease& release, const std::stop_token& stop) {
  return read_archive(release, nullptr, stop);
}

Result<ReleasePair> unpack_release_pair(const ManagedRelease& release,
                                        const OfficialReleases& official,
                                        const std::stop_token& stop) {
  const std::string digest = TRY(verify_release(release, official));
  // The size is checked before hashing, and the digest before the archive is parsed.
  if (release.archive.empty() || release.archive.size() > largest_archive ||
      archive_sha256(release) != digest) {
    return release_error(wrong_archive);
  }
  ReleasePair pair;
  TRY(read_archive(release, &pair, stop));
  return pair;
}

}  // namespace headless
