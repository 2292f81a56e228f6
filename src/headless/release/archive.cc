#include "headless/release/archive.h"

#include <algorithm>
#include <array>
#include <functional>
#include <string_view>

#include "headless/release/elf_check.h"
#include "headless/release/messages.h"
#include "headless/release/tar_gz.h"
#include "platform/os/disk.h"
#include "platform/os/temporary.h"

namespace headless {

using base::Result;
using platform::disk;
using platform::File;
using platform::Open;

namespace {

constexpr std::string_view damaged_archive = "Повреждён или небезопасен архив Headless";
constexpr std::string_view not_installed = "Не удалось подготовить новую пару gateway и mux";

/// What an archive may hold, once each.
struct Known {
  std::string_view name;
  TarMember::Kind kind;
  /// Of the program that it becomes.
  std::string_view program = {};
};
constexpr std::array known_members = {
    Known{"", TarMember::Folder},
    Known{"bin", TarMember::Folder},
    Known{"install.sh", TarMember::File},
    Known{"bin/ondrel-gateway", TarMember::File, "ondrel-gateway"},
    Known{"bin/ondrel-mux", TarMember::File, "ondrel-mux"},
};
constexpr size_t first_required = 2;
using Seen = std::array<bool, known_members.size()>;

/// "./", "." and "bin/" are other spellings of folders.
const Known* find_known(const TarMember& member) {
  std::string_view name = member.name;
  if (name.starts_with("./")) name.remove_prefix(2);
  if (member.kind == TarMember::Folder) {
    if (name == ".") name = {};
    if (name == "bin/") name.remove_suffix(1);
  }
  auto known = std::ranges::find(known_members, name, &Known::name);
  return known != known_members.end() && known->kind == member.kind ? &*known : nullptr;
}

bool has_fit_size_and_mode(const TarMember& member) {
  if (member.kind == TarMember::Folder) return member.size == 0;
  constexpr uint32_t owner_runs = 0100, special = 07000;
  return member.size > 0 && (member.mode & owner_runs) != 0 && (member.mode & special) == 0;
}

/// Reads a member's content. What becomes of a program is checked, and written where there is a
/// file.
Result<> read_content(TarGzReader& archive, const TarMember& member, bool is_program,
                      Machine machine, const File& target, const std::stop_token& stop) {
  ElfCheck check(machine, member.size);
  std::array<char, 32'768> buffer;
  while (true) {
    TRY(check_not_cancelled(stop));
    auto count = archive.read(buffer);
    if (!count) return release_error(damaged_archive);
    if (*count == 0) break;
    const std::string_view bytes(buffer.data(), *count);
    if (is_program) check.add(bytes);
    if (target && !platform::write_all(target, bytes)) return release_error(not_installed);
  }
  if (is_program && !check.is_program())
    return release_error("Ожидаются исполняемые ELF64 для архитектуры сервера (gateway и mux)");
  if (target && !disk().sync(target)) return release_error(not_installed);
  return {};
}

Result<> read_end(TarGzReader& archive, const std::stop_token& stop) {
  while (true) {
    TRY(check_not_cancelled(stop));
    auto has_more = archive.read_end();
    if (!has_more) return release_error(damaged_archive);
    if (!*has_more) return {};
  }
}

/// The folder is made here and now, or was one before.
Result<> ensure_folder(const std::string& folder) {
  auto made = disk().create_folder(folder);
  if (made) return {};
  if (made.error().kind != base::ErrorKind::Exists) return release_error(not_installed);
  auto info = disk().info(folder);
  if (!info || info->kind == platform::FileKind::Link) return release_error(unsafe_file);
  if (info->kind != platform::FileKind::Folder) return release_error(not_a_folder);
  return {};
}

}  // namespace

Result<> check_release_archive(const ManagedRelease& release,
                               const std::optional<std::string>& target,
                               const std::stop_token& stop) {
  const std::optional<Machine> machine = machine_of(release.arch);
  if (!machine) return release_error(unknown_machine);
  TarGzReader archive(release.archive);
  uint64_t budget = largest_archive;
  Seen seen{};
  while (true) {
    TRY(check_not_cancelled(stop));
    auto member = archive.next();
    if (!member) return release_error(damaged_archive);
    if (!*member) break;
    const Known* known = find_known(**member);
    if (!known || std::exchange(seen[known - known_members.data()], true) ||
        !has_fit_size_and_mode(**member) || (*member)->size > budget) {
      return release_error(damaged_archive);
    }
    budget -= (*member)->size;
    File file;
    if (target && !known->program.empty()) {
      auto made = disk().open(*target + "/" + std::string(known->program), Open::CreateNew);
      if (!made) return release_error(not_installed);
      file = *std::move(made);
    }
    TRY(read_content(archive, **member, !known->program.empty(), *machine, file, stop));
  }
  if (!std::all_of(seen.begin() + first_required, seen.end(), std::identity{}))
    return release_error("В архиве нужна полная пара gateway и mux и install.sh");
  return read_end(archive, stop);
}

Result<> install_release_pair(const ManagedRelease& release, const std::string& folder,
                              const OfficialReleases& official) {
  const std::string digest = TRY(verify_release(release, official));
  if (release.archive.empty() || release.archive.size() > largest_archive ||
      archive_sha256(release) != digest) {
    return release_error(wrong_archive);
  }
  TRY(ensure_folder(folder));
  const std::string bin = folder + "/bin";
  auto before = disk().info(bin);
  if (before || before.error().kind != base::ErrorKind::NotFound)
    return release_error(not_installed);

  auto scratch = platform::TemporaryFolder::create(folder, ".pair-");
  if (!scratch) return release_error(not_installed);
  TRY(check_release_archive(release, scratch->path(), {}));
  if (!disk().rename(scratch->path(), bin, platform::IfExists::Refuse))
    return release_error(not_installed);
  scratch->keep();
  return {};
}

}  // namespace headless
