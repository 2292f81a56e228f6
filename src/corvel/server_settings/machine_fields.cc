/*
 * Checks the text typed for one field of an SSH machine, stores it in the target, and gives the
 * stored values back as text. set_machine_field() chooses the check by field and assigns after it
 * has passed, so a refused text leaves the target unchanged. The checks for name and host can also
 * be called alone. Errors are texts for the user.
 */
#include "corvel/server_settings/machine_fields.h"

#include <algorithm>
#include <ranges>

#include "base/ascii.h"
#include "base/decimal.h"
#include "corvel/server_pages/typed_text.h"
#include "corvel/ssh/target.h"
#include "headless/mux/local_mux.h"

namespace corvel {

using base::Result;

namespace {

std::unexpected<base::Error> refuse_text(std::string text) {
  return base::fail(base::ErrorKind::InvalidData, std::move(text));
}

bool is_name_character(char c) {
  return base::is_ascii_letter_or_digit(static_cast<unsigned char>(c)) || c == '_' || c == '-';
}

// Each label between dots needs 1 to 63 characters and no hyphen at either end, so "a..b" and
// "host." are refused. Underscores are allowed.
bool is_host_name(std::string_view name) {
  return name.size() <= 253 && std::ranges::all_of(name | std::views::split('.'), [](auto part) {
           const std::string_view label(part);
           return !label.empty() && label.size() <= 63 && label.front() != '-' &&
                  label.back() != '-' && std::ranges::all_of(label, is_name_character);
         });
}

// The name must not be empty, since front() is read. A leading hyphen is refused because a command
// line could take it for an option.
bool is_user_name(std::string_view name) {
  return name.size() <= 128 && name.front() != '-' &&
         std::ranges::all_of(name, [](char c) { return c == '.' || is_name_character(c); });
}

/// Whether the path is absolute, and leads to the same file whoever reads it.
bool is_key_path(std::string_view path) {
  constexpr std::string_view separators = "/\\";
  const bool has_drive = path.size() > 2 && path[1] == ':' && separators.contains(path[2]) &&
                         base::is_ascii_letter(static_cast<unsigned char>(path[0]));
  const bool is_absolute = has_drive || (path.starts_with('/') && !path.starts_with("//"));
  // A separator at the end names a directory, not a file. The listed characters could be expanded
  // or end a quotation, depending on who reads the path.
  if (!is_absolute || separators.contains(path.back()) || path.find_first_of("$%\"'") != path.npos)
    return false;
  // Goes through the parts between separators and refuses "..": "/home/../id" fails,
  // "/home/a..b/id" passes. Without the min(), the last part would have no end, as no separator
  // follows it.
  for (size_t start = 0; start <= path.size();) {
    const size_t end = std::min(path.find_first_of(separators, start), path.size());
    if (path.substr(start, end - start) == "..") return false;
    start = end + 1;
  }
  return true;
}

}  // namespace

Result<std::string> validate_machine_name(std::string_view text) {
  std::string name = TRY(validate_text(text));
  // Bytes, not letters: in UTF-8, 128 Cyrillic letters fill the limit.
  if (name.size() > 256) return refuse_text("Имя машины длиннее 256 байт.");
  return name;
}

Result<std::string> validate_host(std::string_view text) {
  std::string host = TRY(validate_text(text));
  // An address is merely recognized here; it is returned without being normalized.
  if (is_host_name(host) || normalize_ip_address(host)) return host;
  return refuse_text("Укажите только имя узла или IP-адрес, без схемы и порта.");
}

std::string_view machine_field_label(MachineField field) {
  switch (field) {
    case MachineField::Name: return "Имя машины";
    case MachineField::Host: return "Адрес SSH";
    case MachineField::User: return "Пользователь SSH";
    case MachineField::Port: return "Порт SSH";
    case MachineField::Instance: return "Экземпляр mux";
    case MachineField::Identity: return "Путь к ключу на Headless";
  }
  // Each field returns above. A new one needs a case in all three switches, or reaching this is
  // undefined behavior.
  std::unreachable();
}

std::string machine_field_text(MachineField field, const owner::Target& target) {
  switch (field) {
    case MachineField::Name: return target.name;
    case MachineField::Host: return target.host;
    case MachineField::User: return target.user;
    case MachineField::Port: return std::to_string(target.port);
    case MachineField::Instance: return target.instance;
    case MachineField::Identity: return target.identity;
  }
  std::unreachable();
}

Result<> set_machine_field(MachineField field, owner::Target& target, std::string_view text) {
  // The one field that may be cleared. The raw text is tested, so blanks alone don't count as
  // empty.
  if (field == MachineField::Identity && text.empty()) {
    target.identity.clear();  // the server asks its agent
    return {};
  }
  std::string value = TRY(validate_text(text));
  switch (field) {
    case MachineField::Name: target.name = TRY(validate_machine_name(value)); return {};
    case MachineField::Host: target.host = TRY(validate_host(value)); return {};
    case MachineField::User:
      if (!is_user_name(value))
        return refuse_text("Введите логин SSH без адреса, пробелов и параметров.");
      target.user = std::move(value);
      return {};
    case MachineField::Port: {
      // The type sets the upper bound of 65535, so 0 alone needs a check of its own.
      auto port = base::decimal<uint16_t>(value);
      if (!port || *port == 0) return refuse_text("Порт SSH: от 1 до 65535.");
      target.port = *port;
      return {};
    }
    case MachineField::Instance:
      if (!headless::validate_instance_name(value))
        return refuse_text("Недопустимое имя экземпляра mux.");
      target.instance = std::move(value);
      return {};
    case MachineField::Identity:
      if (!is_key_path(value)) {
        return refuse_text(
            "Укажите абсолютный путь к файлу на Headless или оставьте поле пустым для агента.");
      }
      target.identity = std::move(value);
      return {};
  }
  std::unreachable();
}

}  // namespace corvel
