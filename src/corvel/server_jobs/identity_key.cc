/*
 * Reads the public key that belongs to a target's IdentityFile. The target is validated first,
 * then the `.pub` file is read, and its first two words are normalised as a key.
 */
#include "corvel/server_jobs/identity_key.h"

#include <filesystem>

#include "base/result.h"
#include "corvel/server_jobs/words.h"
#include "corvel/ssh/local_file.h"

namespace corvel {

using base::refuse;
using base::Result;

/// A comment may follow the key.
static Result<HostKey> parse_public_key(std::string_view line) {
  if (line.ends_with('\n')) line.remove_suffix(1);
  const std::vector<std::string_view> words = split_words(line);
  // One final newline is gone by now, so a second line or a "\r" is refused.
  if (line.find_first_of("\r\n") != line.npos || words.size() < 2)
    return refuse("Повреждён или не поддерживается открытый ключ SSH");
  return normalize_host_key(words[0], words[1]);
}

Result<HostKey> read_identity_public_key(const SshTarget& target) {
  TRY(validate_ssh_target(target));
  if (!target.identity)
    return refuse("Для создания пользователя укажите IdentityFile с открытым ключом .pub");
  std::string path = *target.identity;
  // Appended, not put in place of another extension: "id.work" becomes "id.work.pub".
  if (std::filesystem::path(path).extension() != ".pub") path += ".pub";
  auto text = read_ssh_file(path, 32'768);
  if (!text) return refuse("Не удалось прочитать открытый ключ IdentityFile.pub");
  return parse_public_key(*text);
}

}  // namespace corvel
