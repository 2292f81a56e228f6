// A small store of typed values under paths, in place of the Windows registry.
// It is empty when the program starts: the keyboard layer enters the names of
// its layouts, and tests enter what they want to see read.
#pragma once
#include <string>
#include <string_view>

#include "platform/os/win32.h"

namespace platform {

struct RegistryKey;
using HKEY = RegistryKey*;
extern const HKEY HKEY_CURRENT_USER;
extern const HKEY HKEY_LOCAL_MACHINE;

inline constexpr DWORD REG_SZ = 1;
inline constexpr DWORD REG_EXPAND_SZ = 2;

inline constexpr DWORD KEY_QUERY_VALUE = 0x1;
inline constexpr DWORD KEY_ENUMERATE_SUB_KEYS = 0x8;
inline constexpr DWORD KEY_READ = 0x20019;

/// Enters a value as raw bytes, in a key that is made where it is missing. `path`
/// has "\" between its names.
void set_registry_value(HKEY root, std::string_view path, std::string_view name, DWORD type,
                        std::string_view bytes);
/// The same for a text, which is kept as the registry keeps texts: UTF-16 with a final NUL.
void set_registry_text(HKEY root, std::string_view path, std::string_view name,
                       std::string_view text);
/// Forgets everything. No key may be in use.
void clear_registry();

// These give their error, ERROR_SUCCESS when there is none, and leave GetLastError() alone.

DWORD RegOpenKeyExW(HKEY key, const char* path, DWORD options, DWORD access, HKEY* opened);
DWORD RegCloseKey(HKEY key);
/// `size` counts bytes: the buffer's with its final NUL going in, the name's without it coming out.
DWORD RegEnumKeyExW(HKEY key, DWORD index, char* name, DWORD* size, DWORD* reserved,
                    char* class_name, DWORD* class_size, FILETIME* last_write);
/// Without `data` it only tells the size.
DWORD RegQueryValueExW(HKEY key, const char* name, DWORD* reserved, DWORD* type, uint8_t* data,
                       DWORD* size);

}  // namespace platform
