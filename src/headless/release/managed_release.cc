/*
 * Obtains a release and proves it step by step before handing it on. prepare_release chooses the
 * source by channel, reads the version, fetches the sums and their signature, and downloads the
 * archive only after verify_release accepted those. The proof leads from a public key over the
 * signed sums to the digest of one archive name, and the archive must match that digest before its
 * members are looked at. verify_release works on memory alone, so unpack_release_pair can repeat
 * it later. `stop` is asked between the steps.
 */
#include "headless/release/managed_release.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <memory>
#include <vector>

#include "base/sha256.h"
#include "base/utf8.h"
#include "headless/records/sum_list.h"
#include "headless/release/archive.h"
#include "headless/release/elf_check.h"
#include "headless/release/messages.h"
#include "headless/release/minisign.h"
#include "headless/release/source.h"
#include "headless/release/version.h"

#ifndef CORVEL_RELEASE_ORIGIN
// The build may define the origin and the key; these defaults only fill in where it did not.
#define CORVEL_RELEASE_ORIGIN ""
#endif
#ifndef CORVEL_RELEASE_KEY
#define CORVEL_RELEASE_KEY ""
#endif

namespace headless {

using base::Result;

namespace {

constexpr std::string_view wrong_version = "Некорректная версия Headless";
constexpr std::string_view wrong_sums = "Некорректный или неоднозначный список SHA256SUMS";
constexpr std::string_view wrong_signature =
    "Не подтверждены подпись SHA256SUMS, канал или версия Headless";
constexpr std::string_view wrong_key =
    "Некорректный открытый ключ Preview или ключ официального канала";
constexpr std::string_view unreadable_metadata = "Не удалось прочитать сведения о выпуске Headless";

// Serves both as the last part of the download path and as the name looked up in the signed sums,
// so the two cannot drift apart. Version 0.5.57 for x86_64 gives
// "ondrel-headless-0.5.57-linux-x86_64.tar.gz".
std::string archive_name(const ManagedRelease& release) {
  return fmt::format("ondrel-headless-{}-linux-{}.tar.gz", release.version, release.arch);
}

/// The key of a Preview channel, which may not be the official one.
Result<MinisignKey> read_foreign_key(std::string_view text, const OfficialReleases& official) {
  auto key = read_minisign_key(text);
  if (!key) return release_error(wrong_key);
  auto own = decode_minisign_key(official.key);
  // Compares the decoded keys and not the texts, so the official key in a differently worded file
  // is still recognized.
  if (own && own->key == key->key) return release_error(wrong_key);
  return key;
}

/// All entries of the list, unless one is damaged or could mean two files.
Result<std::vector<FileSum>> read_sums(std::string_view text) {
  if (!base::is_valid_utf8(text)) return release_error(wrong_sums);
  // Counted before the loop below, which consumes `text`. parse_sum_line silently skips what is no
  // sum, and the count exposes that: two sums with a blank line between them make three lines but
  // two entries, and the list is refused.
  const auto line_feeds = static_cast<size_t>(std::ranges::count(text, '\n'));
  const size_t lines = line_feeds + (text.empty() || text.ends_with('\n') ? 0 : 1);
  std::vector<FileSum> sums;
  while (auto sum = parse_sum_line(text)) sums.push_back(*std::move(sum));
  if (sums.size() != lines || sum_list_has_bad_name(sums)) return release_error(wrong_sums);
  return sums;
}

/// "latest" holds the version and maybe a line end.
Result<std::string> read_latest(const ReleaseSource& source) {
  auto text = source.read_small("/latest");
  if (!text) return release_error(unreadable_metadata);
  // Takes off one "\n" or "\r\n" at most; whatever else surrounds the version is left for the
  // parser to judge.
  if (text->ends_with('\n')) {
    text->pop_back();
    if (text->ends_with('\r')) text->pop_back();
  }
  // The version becomes part of paths and of the archive's name, so it is parsed before anything
  // is built from it.
  if (!parse_headless_version(*text)) return release_error(wrong_version);
  return text;
}

struct CheckedRelease {
  ManagedRelease release;
  std::string archive_digest;
};
/// All but the archive.
Result<CheckedRelease> fetch_metadata(const ReleaseSource& source, std::string_view arch,
                                      std::optional<std::string> preview_key,
                                      const OfficialReleases& official,
                                      const std::stop_token& stop) {
  TRY(check_not_cancelled(stop));
  ManagedRelease release{.version = TRY(read_latest(source)),
                         .arch = std::string(arch),
                         .preview_key = std::move(preview_key)};
  const std::string sums_path = "/" + release.version + "/SHA256SUMS";
  // Each path is paired with the member that receives its bytes; the signature lies beside the
  // sums under the same name plus ".minisig".
  for (auto [path, file] : {std::pair(sums_path, &release.sums),
                            std::pair(sums_path + ".minisig", &release.signature)}) {
    TRY(check_not_cancelled(stop));
    auto bytes = source.read_small(path);
    if (!bytes) return release_error(unreadable_metadata);
    *file = *std::move(bytes);
  }
  // Done before the archive is requested, so a release that fails verification costs no large
  // download.
  std::string digest = TRY(verify_release(release, official));
  TRY(check_not_cancelled(stop));
  return CheckedRelease{std::move(release), std::move(digest)};
}

Result<std::string> download_archive(const ReleaseSource& source, const ManagedRelease& release,
                                     const std::stop_token& stop) {
  auto file = source.open("/" + release.version + "/" + archive_name(release));
  if (!file) return release_error("Не удалось открыть архив Headless");
  // An unknown length compares as less than any number and passes here; the loop below then
  // enforces the limit.
  if (file->length > largest_archive) return release_error(wrong_archive);

  std::string archive;
  archive.reserve(file->length.value_or(0));
  std::array<char, 32'768> buffer;
  while (true) {
    TRY(check_not_cancelled(stop));
    auto count = file->read(buffer);
    if (!count) {
      // A stop request can itself make the read fail, so it is asked about first. Otherwise a
      // cancelled download would be reported as a bad file.
      TRY(check_not_cancelled(stop));
      return release_error(unsafe_file);
    }
    if (*count == 0) break;
    archive.append(buffer.data(), *count);
    // Needed even with a known length, since the source may deliver more than it announced.
    if (archive.size() > largest_archive) return release_error(wrong_file_size);
  }
  // The HTTPS source reports a connection that ended early as a plain end, so a truncated archive
  // is noticed here.
  if (file->length && archive.size() != *file->length) return release_error(wrong_archive);
  return archive;
}

Result<std::unique_ptr<ReleaseSource>> source_of(const profile::Channel& channel,
                                                 const std::optional<std::string>& folder,
                                                 const OfficialReleases& official,
                                                 const std::stop_token& stop) {
  const auto* preview = std::get_if<profile::Preview>(&channel);
  // A folder must be given exactly when the channel is Preview: Official with a folder and Preview
  // without one are both refused.
  if ((preview != nullptr) != folder.has_value())
    return release_error("Источник не соответствует каналу Headless");
  if (!preview) return https_release_source(official.origin, official.roots, stop);
  // The key file in the folder is read anew and must equal the profile's key as text, so even a
  // changed comment in it counts as a change.
  if (TRY(read_preview_key(*folder, official)).text != preview->key)
    return release_error("Открытый ключ Preview изменился. Проверьте источник");
  return folder_release_source(*folder);
}

}  // namespace

OfficialReleases official_releases() {
  return {CORVEL_RELEASE_ORIGIN, CORVEL_RELEASE_KEY};
}

Result<ManagedRelease> prepare_release(std::string_view arch, const profile::Channel& channel,
                                       const std::optional<std::string>& folder,
                                       const OfficialReleases& official,
                                       const std::stop_token& stop) {
  TRY(check_not_cancelled(stop));
  if (!machine_of(arch)) return release_error(unknown_machine);
  const auto source = TRY(source_of(channel, folder, official, stop));
  const auto* preview = std::get_if<profile::Preview>(&channel);
  auto [release, digest] = TRY(fetch_metadata(
      *source, arch, preview ? std::optional(preview->key) : std::nullopt, official, stop));
  release.archive = TRY(download_archive(*source, release, stop));
  TRY(check_not_cancelled(stop));
  // The digest is compared before check_release_archive, so the tar reader gets only bytes that
  // the signed list names.
  if (release.archive.empty() || archive_sha256(release) != digest)
    return release_error(wrong_archive);
  TRY(check_release_archive(release, stop));
  TRY(check_not_cancelled(stop));
  return release;
}

Result<PreviewKey> read_preview_key(const std::string& folder, const OfficialReleases& official) {
  if (TRY(no_link_metadata(folder)).kind != platform::FileKind::Folder)
    return release_error(not_a_folder);
  std::string text = TRY(read_bounded_file(folder + "/local-key.pub", largest_small_file, {}));
  // Called only for its refusal of malformed keys and of the official one; the result is dropped
  // because the text is what gets returned.
  TRY(read_foreign_key(text, official));
  // Taken over the whole text of the file, not over the decoded key.
  std::string digest = base::sha256_hex(text);
  return PreviewKey{std::move(text), std::move(digest)};
}

Result<std::string> verify_release(const ManagedRelease& release,
                                   const OfficialReleases& official) {
  if (!machine_of(release.arch)) return release_error(unknown_machine);
  const auto version = parse_headless_version(release.version);
  // Only a release with a preview key may have a version whose `release` is not set.
  if (!version || (!release.preview_key && !version->release)) return release_error(wrong_version);
  // Repeats the limit of the sources, because a caller such as unpack_release_pair passes in a
  // release that was not fetched just now.
  if (std::max(release.sums.size(), release.signature.size()) > largest_small_file)
    return release_error(wrong_sums);

  Result<MinisignKey> key = release.preview_key ? read_foreign_key(*release.preview_key, official)
                                                : decode_minisign_key(official.key);
  if (!key) return release_error(wrong_key);
  auto comment = verify_minisign(release.sums, release.signature, *key);
  // The comment that comes with the signature has to name the channel and the version, as in
  // "ondrel 0.5.57" or "ondrel-local 0.5.57". A valid signature made for another version or
  // channel is thus refused.
  const std::string_view word = release.preview_key ? "ondrel-local " : "ondrel ";
  if (!comment || *comment != std::string(word) + release.version)
    return release_error(wrong_signature);

  std::vector<FileSum> sums = TRY(read_sums(release.sums));
  // read_sums refused repeated names, so the first match is the only one.
  auto sum = std::ranges::find(sums, archive_name(release), &FileSum::name);
  if (sum == sums.end())
    return release_error("В подписанном выпуске нет Headless для архитектуры сервера");
  return std::move(sum->digest);
}

// Hashes the archive as downloaded, still packed, in the lower-case form that the sum list is
// brought to, so callers can compare the two as strings.
std::string archive_sha256(const ManagedRelease& release) {
  return base::sha256_hex(release.archive);
}

}  // namespace headless
