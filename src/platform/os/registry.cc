/*
 * Keeps two trees of keys in memory and offers them through functions shaped like those of the
 * Windows registry. A handle is the address of a key in a tree, so opening walks down from a given
 * key and closing does nothing. The setters make missing keys on the way, while opening only finds
 * them. One mutex guards both trees.
 */
#include "platform/os/registry.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <mutex>

#include "base/utf8.h"

namespace platform {

struct RegistryKey {
  struct Value {
    DWORD type;
    std::string bytes;
  };

  // A map's nodes stay where they are when others are added, so handles remain valid. Names are
  // told apart byte by byte, with upper and lower case distinct.
  std::map<std::string, RegistryKey, std::less<>> keys;
  std::map<std::string, Value, std::less<>> values;
};

namespace {

// Not recursive: a function that holds it must not call another that takes it.
std::mutex lock;
RegistryKey current_user;
RegistryKey local_machine;

/// Goes down from `key`, one name of `path` after the other; `next` finds or
/// makes the key below, or gives null.
template <class Next>
RegistryKey* descend(RegistryKey* key, std::string_view path, Next next) {
  // "Software\Lxss" takes two rounds, one for each name. An empty path gives the key itself.
  while (key && !path.empty()) {
    size_t end = std::min(path.find('\\'), path.size());
    key = next(*key, path.substr(0, end));
    // Skips the separator, too; the last name has none, hence the limit.
    path.remove_prefix(std::min(end + 1, path.size()));
  }
  return key;
}

RegistryKey* find_key(RegistryKey& key, std::string_view name) {
  auto found = key.keys.find(name);
  return found == key.keys.end() ? nullptr : &found->second;
}

RegistryKey* make_key(RegistryKey& key, std::string_view name) {
  return &key.keys[std::string(name)];
}

void append_unit(std::string& bytes, char32_t unit) {
  // Low byte first, as UTF-16 is kept on Windows.
  bytes += static_cast<char>(unit & 0xFF);
  bytes += static_cast<char>(unit >> 8);
}

}  // namespace

const HKEY HKEY_CURRENT_USER = &current_user;
const HKEY HKEY_LOCAL_MACHINE = &local_machine;

void set_registry_value(HKEY root, std::string_view path, std::string_view name, DWORD type,
                        std::string_view bytes) {
  std::lock_guard held(lock);
  // make_key() never gives null, so the result needs no check.
  descend(root, path, make_key)->values[std::string(name)] = {type, std::string(bytes)};
}

void set_registry_text(HKEY root, std::string_view path, std::string_view name,
                       std::string_view text) {
  std::string bytes;
  while (!text.empty()) {
    base::DecodedChar next = base::decode_char(text);
    text.remove_prefix(next.length);
    if (next.code > 0xFFFF) {
      // Beyond 16 bits a character takes two units. For U+1F600, 0xF600 >> 10 is 0x3D, which gives
      // 0xD83D; the low ten bits, 0x200, give 0xDE00.
      append_unit(bytes, 0xD800 + ((next.code - 0x10000) >> 10));
      append_unit(bytes, 0xDC00 + (next.code & 0x3FF));
    } else {
      append_unit(bytes, next.code);
    }
  }
  append_unit(bytes, 0);
  // Takes the lock itself, which is why it isn't held here.
  set_registry_value(root, path, name, REG_SZ, bytes);
}

void clear_registry() {
  std::lock_guard held(lock);
  // The roots are emptied in place, so the two constants stay valid, while handles to keys below
  // them do not.
  current_user = {};
  local_machine = {};
}

// Options and access rights are ignored. Where a name is missing, `opened` becomes null.
DWORD RegOpenKeyExW(HKEY key, const char* path, DWORD, DWORD, HKEY* opened) {
  std::lock_guard held(lock);
  *opened = descend(key, path ? path : "", find_key);
  return *opened ? ERROR_SUCCESS : ERROR_FILE_NOT_FOUND;
}

DWORD RegCloseKey(HKEY) {
  return ERROR_SUCCESS;
}

DWORD RegEnumKeyExW(HKEY key, DWORD index, char* name, DWORD* size, DWORD*, char*, DWORD*,
                    FILETIME*) {
  std::lock_guard held(lock);
  if (index >= key->keys.size()) return ERROR_NO_MORE_ITEMS;
  const std::string& found = std::next(key->keys.begin(), index)->first;
  // Equal is too small as well, since the NUL needs a byte: "{a}" takes a buffer of 4.
  if (found.size() >= *size) return ERROR_MORE_DATA;
  std::ranges::copy_n(found.c_str(), static_cast<std::ptrdiff_t>(found.size()) + 1, name);
  *size = static_cast<DWORD>(found.size());
  return ERROR_SUCCESS;
}

DWORD RegQueryValueExW(HKEY key, const char* name, DWORD*, DWORD* type, uint8_t* data,
                       DWORD* size) {
  std::lock_guard held(lock);
  auto found = key->values.find(std::string_view(name));
  if (found == key->values.end()) return ERROR_FILE_NOT_FOUND;
  const std::string& bytes = found->second.bytes;
  if (type) *type = found->second.type;
  // Read before the next line overwrites it with the value's size.
  DWORD room = data && size ? *size : 0;
  // Set even if the buffer turns out too small, so that the caller can try again with enough room.
  if (size) *size = static_cast<DWORD>(bytes.size());
  if (!data) return ERROR_SUCCESS;
  if (bytes.size() > room) return ERROR_MORE_DATA;
  std::ranges::copy(bytes, data);
  return ERROR_SUCCESS;
}

}  // namespace platform
