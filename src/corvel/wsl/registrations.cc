#include "corvel/wsl/registrations.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <memory>
#include <optional>
#include <string_view>

#include "base/ascii.h"
#include "base/result.h"
#include "base/utf16.h"
#include "base/utf8.h"
#include "platform/os/registry.h"

namespace corvel {

using base::ErrorKind;
using base::Result;
using platform::DWORD;
using platform::HKEY;

namespace {

constexpr const char* root_path = R"(Software\Microsoft\Windows\CurrentVersion\Lxss)";

struct CloseKey {
  void operator()(HKEY key) const { platform::RegCloseKey(key); }
};
using OpenedKey = std::unique_ptr<platform::RegistryKey, CloseKey>;

Result<OpenedKey> open_key(HKEY parent, const char* path, DWORD access) {
  HKEY key = nullptr;
  DWORD error = platform::RegOpenKeyExW(parent, path, 0, access, &key);
  if (error != platform::ERROR_SUCCESS) return std::unexpected(platform::windows_error(error));
  return OpenedKey(key);
}

/// A value's bytes, which may grow between the question for their size and the reading.
Result<std::string> read_value(HKEY key, const char* name) {
  while (true) {
    DWORD type = 0, size = 0;
    DWORD error = platform::RegQueryValueExW(key, name, nullptr, &type, nullptr, &size);
    std::string bytes(size, '\0');
    if (error == platform::ERROR_SUCCESS) {
      error = platform::RegQueryValueExW(key, name, nullptr, &type,
                                         reinterpret_cast<uint8_t*>(bytes.data()), &size);
    }
    if (error == platform::ERROR_MORE_DATA) continue;
    if (error != platform::ERROR_SUCCESS) return std::unexpected(platform::windows_error(error));
    if (type != platform::REG_SZ) return base::fail(ErrorKind::InvalidData, "expected REG_SZ");
    bytes.resize(size);
    return bytes;
  }
}

Result<std::string> read_reg_sz(HKEY key, const char* name) {
  auto refuse = [](const char* text) { return base::fail(ErrorKind::InvalidData, text); };
  std::string bytes = TRY(read_value(key, name));
  if (bytes.size() % 2 != 0) return refuse("odd byte count in UTF-16 REG_SZ");
  std::u16string units = base::utf16_from_bytes(bytes);
  if (units.ends_with(u'\0')) units.pop_back();
  if (units.contains(u'\0')) return refuse("embedded NUL in REG_SZ");
  std::string text = base::from_utf16(units);
  // Half a pair doesn't come back as it was.
  if (base::to_utf16(text) != units) return refuse("invalid UTF-16 in REG_SZ");
  return text;
}

/// "{01234567-89AB-CDEF-0123-456789ABCDEF}"
bool is_registration(std::string_view name) {
  constexpr std::string_view form = "{00000000-0000-0000-0000-000000000000}";
  return std::ranges::equal(name, form, [](char c, char expected) {
    return expected == '0' ? base::hex_value(c).has_value() : c == expected;
  });
}

class Reader {
 public:
  explicit Reader(HKEY root) : root_(root) {}

  WslCatalog read() {
    default_ = find_default();
    read_registrations();
    if (default_ && !has_default_ && is_complete_)
      report("Lxss: DefaultDistribution refers to missing registration {}", *default_);
    std::ranges::stable_sort(catalog_.registrations, {}, &WslRegistration::name);
    return std::move(catalog_);
  }

 private:
  template <class... Args>
  void report(fmt::format_string<Args...> format, Args&&... args) {
    catalog_.problems.push_back(fmt::format(format, std::forward<Args>(args)...));
  }

  std::optional<std::string> find_default() {
    Result<OpenedKey> key = open_key(root_, "", platform::KEY_QUERY_VALUE);
    auto name = key ? read_reg_sz(key->get(), "DefaultDistribution") : std::unexpected(key.error());
    if (name && is_registration(*name)) return *std::move(name);
    if (name) {
      report("Lxss: DefaultDistribution is not a registration GUID");
    } else if (name.error().kind != ErrorKind::NotFound) {
      report("Lxss: cannot read DefaultDistribution: {}", name.error().text);
    }
    return std::nullopt;
  }

  void read_registrations() {
    for (DWORD index = 0;; ++index) {
      std::array<char, 256> name;
      DWORD size = name.size();
      DWORD error = platform::RegEnumKeyExW(root_, index, name.data(), &size, nullptr, nullptr,
                                            nullptr, nullptr);
      if (error == platform::ERROR_NO_MORE_ITEMS) return;
      if (error != platform::ERROR_SUCCESS) {
        is_complete_ = false;
        return report("Lxss: incomplete registration list: {}",
                      platform::windows_error(error).text);
      }
      if (is_registration({name.data(), size})) read_registration({name.data(), size});
    }
  }

  void read_registration(const std::string& id) {
    bool is_default = id == default_;
    has_default_ |= is_default;
    Result<OpenedKey> key = open_key(root_, id.c_str(), platform::KEY_QUERY_VALUE);
    auto name = key ? read_reg_sz(key->get(), "DistributionName") : std::unexpected(key.error());
    if (!name) return report(R"(Lxss\{}\DistributionName: {})", id, name.error().text);
    if (name->empty()) return report(R"(Lxss\{}\DistributionName is empty)", id);
    catalog_.registrations.push_back({*std::move(name), is_default});
  }

  HKEY root_;
  WslCatalog catalog_;
  std::optional<std::string> default_;
  bool has_default_ = false;
  bool is_complete_ = true;
};

}  // namespace

WslCatalog read_wsl_registrations() {
  auto root = open_key(platform::HKEY_CURRENT_USER, root_path, platform::KEY_ENUMERATE_SUB_KEYS);
  if (!root)
    return {.problems = {fmt::format(R"(Cannot open HKCU\{}: {})", root_path, root.error().text)}};
  return Reader(root->get()).read();
}

std::vector<std::string> list_wsl_distributions() {
  std::vector<std::string> names;
  for (WslRegistration& registration : read_wsl_registrations().registrations)
    names.push_back(std::move(registration.name));
  return names;
}

}  // namespace corvel
