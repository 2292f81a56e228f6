#include "platform/os/credentials.h"

#include <memory>
#include <string>

#include "base/sha256.h"
#include "platform/os/atomic_write.h"
#include "platform/os/secret_service.h"
#include "platform/os/secrets.h"

namespace platform {

using base::ErrorKind;
using base::Result;

namespace {

// Both stores keep one text for each target: the user's name, a NUL, the bytes.

std::string sealed_path(std::string_view target) {
  return join_path(join_path(secrets_folder(), "credentials"), base::sha256_hex(target));
}

Result<std::optional<std::string>> read_sealed(const std::string& target) {
  Result<std::string> sealed = read_file(sealed_path(target));
  if (!sealed && sealed.error().kind == ErrorKind::NotFound) return std::nullopt;
  return unprotect(TRY(std::move(sealed)), target);
}

Result<> write_sealed(const std::string& target, std::string_view entry) {
  return write_atomic(sealed_path(target), TRY(protect(entry, target)));
}

Result<bool> remove_sealed(const std::string& target) {
  Result<> removed = disk().remove(sealed_path(target));
  if (removed || removed.error().kind == ErrorKind::NotFound) return removed.has_value();
  return std::unexpected(std::move(removed).error());
}

bool is_running(const auto& result) {
  return result || result.error().kind != ErrorKind::NotConnected;
}

/// An entry may also have been sealed at a time when no store ran.
Result<std::optional<std::string>> read_entry(const std::string& target) {
  auto found = secret_service().read(target);
  if (is_running(found) && (!found || *found)) return found;
  return read_sealed(target);
}

Result<> write_entry(const std::string& target, const std::string& entry) {
  Result<> written = secret_service().write(target, entry);
  if (!is_running(written)) return write_sealed(target, entry);
  if (written) (void)remove_sealed(target);
  return written;
}

Result<bool> remove_entry(const std::string& target) {
  Result<bool> removed = secret_service().remove(target);
  if (is_running(removed) && !removed) return removed;
  bool was_sealed = TRY(remove_sealed(target));
  return was_sealed || removed.value_or(false);
}

/// What CredReadW() hands out, with the memory behind its pointers.
struct OwnedCredential : CREDENTIALW {
  OwnedCredential(std::string target_name, std::string entry_text)
      : CREDENTIALW{}, target(std::move(target_name)), entry(std::move(entry_text)) {
    size_t user_size = entry.find('\0');
    Type = CRED_TYPE_GENERIC;
    Persist = CRED_PERSIST_LOCAL_MACHINE;
    TargetName = target.c_str();
    UserName = entry.c_str();
    CredentialBlob = reinterpret_cast<uint8_t*>(entry.data() + user_size + 1);
    CredentialBlobSize = static_cast<DWORD>(entry.size() - user_size - 1);
  }
  ~OwnedCredential() { wipe(entry); }

  std::string target;
  std::string entry;
};

}  // namespace

BOOL CredReadW(const char* target, DWORD, DWORD, CREDENTIALW** credential) {
  auto entry = read_entry(target);
  if (!entry) return fail_with(ERROR_NO_SUCH_LOGON_SESSION);
  if (!*entry) return fail_with(ERROR_NOT_FOUND);
  if ((*entry)->find('\0') == std::string::npos) return fail_with(ERROR_INVALID_DATA);
  *credential = new OwnedCredential(target, std::move(**entry));
  return true;
}

BOOL CredWriteW(const CREDENTIALW* credential, DWORD) {
  std::string entry = credential->UserName ? credential->UserName : "";
  entry += '\0';
  entry.append(reinterpret_cast<const char*>(credential->CredentialBlob),
               credential->CredentialBlobSize);
  Result<> written = write_entry(credential->TargetName, entry);
  wipe(entry);
  return written ? true : fail_with(ERROR_NO_SUCH_LOGON_SESSION);
}

BOOL CredDeleteW(const char* target, DWORD, DWORD) {
  Result<bool> removed = remove_entry(target);
  if (!removed) return fail_with(ERROR_NO_SUCH_LOGON_SESSION);
  return *removed ? true : fail_with(ERROR_NOT_FOUND);
}

void CredFree(CREDENTIALW* credential) {
  delete static_cast<OwnedCredential*>(credential);
}

}  // namespace platform
