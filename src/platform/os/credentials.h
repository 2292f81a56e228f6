// Passwords and keys that outlive the program, each under a name and with its
// user. They go to the desktop's own secret store where one runs, else into
// files that only this user can open (secrets.h). Calls may wait for the person
// to unlock the store.
#pragma once
#include "platform/os/win32.h"

namespace platform {

inline constexpr DWORD CRED_TYPE_GENERIC = 1;
inline constexpr DWORD CRED_PERSIST_LOCAL_MACHINE = 2;

/// Only the target's name, the user's name and the bytes are kept.
struct CREDENTIALW {
  DWORD Flags;
  DWORD Type;
  const char* TargetName;
  const char* Comment;
  FILETIME LastWritten;
  DWORD CredentialBlobSize;
  uint8_t* CredentialBlob;
  DWORD Persist;
  DWORD AttributeCount;
  const void* Attributes;
  const char* TargetAlias;
  const char* UserName;
};

/// All fail with ERROR_NOT_FOUND when there is no such entry, and with
/// ERROR_NO_SUCH_LOGON_SESSION when the store can't be used.
BOOL CredReadW(const char* target, DWORD type, DWORD flags, CREDENTIALW** credential);
/// Creates the entry or replaces it.
BOOL CredWriteW(const CREDENTIALW* credential, DWORD flags);
BOOL CredDeleteW(const char* target, DWORD type, DWORD flags);
/// Frees what CredReadW() gave.
void CredFree(CREDENTIALW* credential);

}  // namespace platform
