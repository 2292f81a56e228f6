/*
 * Reads the user's SSH configuration in a narrow form and answers with one profile at a time.
 * SshConfigReader splits the text into sections and notes in hosts_ which sections belong to which
 * Host name; an Include is followed at once, so section numbers keep the order of reading. lookup
 * then gathers a name's sections and those of "*", and applies their options in that order. Host
 * names, Match and Include are judged while reading, but other options only in lookup, so a bad
 * option under one Host doesn't spoil the rest.
 */
#include "corvel/ssh/config.h"

#include <algorithm>
#include <ranges>
#include <set>

#include "base/ascii.h"
#include "base/byte_set.h"
#include "base/trim.h"
#include "base/utf8.h"
#include "corvel/ssh/local_file.h"
#include "corvel/ssh/target.h"
#include "platform/os/path.h"

namespace corvel {

using base::refuse;
using base::Result;

namespace {

// Gives the length where there is no blank, unlike find. That lets parse_profile_value tell a
// value that runs to the end from a quote that is never closed, which gives npos.
size_t blank_in(std::string_view text) {
  for (size_t at = 0; at < text.size();) {
    base::DecodedChar next = base::decode_char(text.substr(at));
    if (base::is_white_space(next.code)) return at;
    at += next.length;
  }
  return text.size();
}

/// The one value of an option, without its quotes.
Result<std::string> parse_profile_value(std::string_view argument) {
  // With "my key" # work the value is what stands between the quotes, and the rest is a comment.
  // Without the quotes, key would be a second value, and the line is refused. So is an empty
  // value.
  bool is_quoted = argument.starts_with('"') || argument.starts_with('\'');
  size_t end = is_quoted ? argument.find(argument.front(), 1) : blank_in(argument);
  std::string_view value = argument.substr(is_quoted, end - is_quoted);
  std::string_view rest = argument.substr(std::min(end, argument.size()));
  if (is_quoted && !rest.empty()) rest.remove_prefix(1);
  rest = base::trim(rest);
  if (end != argument.npos && !value.empty() && (rest.empty() || rest.starts_with('#')))
    return std::string(value);
  return refuse("SSH: ожидалось одно значение параметра профиля");
}

Result<bool> parse_yes_no(std::string_view value) {
  std::string word = base::to_ascii_lower(value);
  if (word != "yes" && word != "no") return refuse("Ожидалось IdentitiesOnly yes или no");
  return word == "yes";
}

/// The first value that the files give counts.
template <class T>
Result<> keep_first(std::optional<T>& kept, Result<T> value) {
  // Read before the check, so a later value must be valid although it doesn't count.
  T read = TRY(std::move(value));
  if (!kept) kept = std::move(read);
  return {};
}

Result<> set_user(SshProfile& profile, const std::string& value) {
  TRY(validate_ssh_user(value));
  return keep_first<std::string>(profile.user, value);
}
Result<> set_port(SshProfile& profile, const std::string& value) {
  return keep_first(profile.port, parse_ssh_port(value));
}
Result<> set_host_name(SshProfile& profile, const std::string& value) {
  return keep_first(profile.host_name, validate_ssh_host(value));
}
Result<> set_identity_file(SshProfile& profile, const std::string& value) {
  // ssh would try several key files in turn. Here a second one is refused, instead of being
  // dropped like other repeated options.
  if (profile.identity_file) return refuse("Для Corvel укажите один IdentityFile");
  return keep_first<std::string>(profile.identity_file, value);
}
Result<> set_identity_agent(SshProfile& profile, const std::string& value) {
  return keep_first<std::string>(profile.identity_agent, value);
}
Result<> set_identities_only(SshProfile& profile, const std::string& value) {
  return keep_first(profile.identities_only, parse_yes_no(value));
}

constexpr struct {
  std::string_view keyword;
  Result<> (*set)(SshProfile& profile, const std::string& value);
} known_options[] = {
    {"user", set_user},
    {"port", set_port},
    {"hostname", set_host_name},
    {"identityfile", set_identity_file},
    {"identityagent", set_identity_agent},
    {"identitiesonly", set_identities_only},
};

constexpr std::string_view detours[] = {"proxyjump", "proxycommand", "localcommand",
                                        "remotecommand"};

Result<> apply(SshProfile& profile, const std::string& keyword, std::string_view argument) {
  for (const auto& option : known_options) {
    if (option.keyword == keyword) return option.set(profile, TRY(parse_profile_value(argument)));
  }
  if (std::ranges::find(detours, keyword) != std::end(detours)) {
    return refuse(
        "Corvel требует прямой SSH-профиль без ProxyJump, ProxyCommand, LocalCommand или "
        "RemoteCommand");
  }
  return refuse(
      "Параметр профиля не поддерживается. Для Corvel задайте простой Host с HostName, User, Port, "
      "IdentityFile или IdentityAgent");
}

std::unexpected<base::Error> refuse_include() {
  return refuse(
      "SSH: до первого Host можно подключить локальный ssh_config в домашней папке или .conf в "
      "~/.ssh. Вложенные Include и шаблоны не поддерживаются.");
}

}  // namespace

/// Puts a configuration together from its files.
class SshConfigReader {
 public:
  explicit SshConfigReader(const std::string& home) : home_(home) {}

  Result<SshConfig> read() {
    Result<std::string> folder = check_ssh_dir(home_);
    auto text =
        folder ? read_ssh_file(platform::join_path(*folder, "config"), budget_) : std::move(folder);
    if (!text)
      return refuse("Не удалось прочитать локальный ~/.ssh/config. Укажите user@host:port");
    TRY(parse(*text, File::Main));
    return std::move(config_);
  }

 private:
  using Option = SshConfig::Option;
  enum class File { Main, Included };

  static auto lines(std::string_view text) {
    return std::views::split(text, '\n') | std::views::transform([](auto line) {
             return parse_ssh_config_line({line.begin(), line.end()});
           }) |
           std::views::filter([](const auto& line) { return line.has_value(); });
  }

  Result<> parse(std::string_view text, File file) {
    // The next file is read with what is left: after 48,576 bytes, 1,000,000 remain. The text must
    // fit the budget, as the unsigned count would wrap.
    budget_ -= text.size();
    // Done for the whole text first, as an IdentityFile may stand below the Include that names the
    // same file.
    collect_identity_files(text);
    // Options above the first Host belong to every profile. This also makes sure that "*" exists
    // for lookup, and that sections_ isn't empty when an option is added.
    TRY(add_host_section("*"));
    // Only the main file may include, so files can't include each other in a circle.
    bool may_include = file == File::Main;
    for (auto line : lines(text)) {
      std::string keyword = base::to_ascii_lower(line->first);
      std::string_view argument = line->second;
      if (keyword == "host") {
        TRY(add_host_section(argument));
        may_include = false;
      } else if (keyword == "match") {
        return refuse("Corvel не выполняет Match. Укажите user@host:port");
      } else if (keyword == "include") {
        if (!may_include) return refuse_include();
        TRY(include(argument));
      } else {
        config_.sections_.back().emplace_back(std::move(keyword), argument);
      }
    }
    return {};
  }

  Result<> add_host_section(std::string_view names) {
    constexpr base::ByteSet blanks(" \t\n\f\r");
    constexpr base::ByteSet patterns("!\"'*?\\");
    size_t section = config_.sections_.size();
    bool has_name = false;
    while (!names.empty()) {
      std::string_view name = names.substr(0, blanks.find_in(names));
      // Takes one blank along with the name. Two blanks in a row give an empty name, which is
      // skipped; "a  b # c" gives a and b.
      names.remove_prefix(std::min(name.size() + 1, names.size()));
      if (name.starts_with('#')) break;
      if (name.empty()) continue;
      if (name != "*" && patterns.is_in(name))
        return refuse("Corvel поддерживает только простые имена Host и Host *");
      config_.hosts_[base::to_ascii_lower(name)].push_back(section);
      has_name = true;
    }
    if (!has_name) return refuse("SSH: после Host нужно имя профиля");
    config_.sections_.emplace_back();
    return {};
  }

  // ---- Include ----

  /// The path of a file that may be included.
  Result<std::string> find_included(std::string_view argument) const {
    constexpr base::ByteSet patterns("*?[]");
    auto value = parse_profile_value(argument);
    if (!value || patterns.is_in(*value)) return refuse_include();
    std::string folder = platform::join_path(home_, ".ssh/");
    std::string path = expand_home(*value, home_);
    if (path.starts_with('~')) return refuse_include();
    if (!platform::is_absolute(path)) path = folder + path;
    TRY(check_ssh_option_path(path));
    // Two kinds pass: ssh_config anywhere below the home folder, and names ending in .conf below
    // ~/.ssh. A relative work.conf has become ~/.ssh/work.conf by now.
    bool is_config = path.starts_with(platform::join_path(home_, "")) &&
                     platform::file_name(path) == "ssh_config";
    bool is_part = path.starts_with(folder) && path.ends_with(".conf");
    if (!is_config && !is_part) return refuse_include();
    return path;
  }

  Result<> include(std::string_view argument) {
    std::string path = TRY(find_included(argument));
    // Compared in lower case on both sides, so a path that differs from a key's only in case is
    // refused as well.
    if (identity_files_.contains(base::to_ascii_lower(path)))
      return refuse("SSH: файл IdentityFile нельзя читать как Include");
    auto text = read_ssh_file(path, budget_);
    if (!text) return refuse("SSH: не удалось безопасно прочитать файл Include");
    TRY(parse(*text, File::Included));
    // The included file may end inside a Host. Without a new section for all, the main file's next
    // options would fall into that Host.
    return add_host_section("*");
  }

  /// Notes where keys lie, so that none is ever read as configuration, whose errors might show it.
  void collect_identity_files(std::string_view text) {
    for (auto line : lines(text)) {
      if (base::to_ascii_lower(line->first) != "identityfile") continue;
      // A value that doesn't parse is passed over here; lookup refuses it when it comes to that
      // section.
      if (auto value = parse_profile_value(line->second))
        identity_files_.insert(base::to_ascii_lower(expand_home(*value, home_)));
    }
  }

  const std::string home_;
  SshConfig config_;
  std::set<std::string> identity_files_;
  size_t budget_ = 1 << 20;  // for all files together
};

Result<SshConfig> SshConfig::read(const std::string& home) {
  return SshConfigReader(home).read();
}

Result<SshProfile> SshConfig::lookup(std::string_view alias) const {
  SshProfile profile{.name = base::to_ascii_lower(alias)};
  auto own = hosts_.find(profile.name);
  if (own == hosts_.end()) return refuse("Нет такого Host в ~/.ssh/config. Укажите user@host:port");
  // The set sorts the sections into the order of reading and drops doubles, as from "Host a a".
  // Order decides, not how exact the name is: a User in section 0 for "*" beats a User in section
  // 1 for the name itself.
  std::set<size_t> sections(own->second.begin(), own->second.end());
  const std::vector<size_t>& of_all = hosts_.at("*");
  sections.insert(of_all.begin(), of_all.end());
  for (size_t section : sections) {
    for (const auto& [keyword, argument] : sections_[section])
      TRY(apply(profile, keyword, argument));
  }
  return profile;
}

std::vector<std::string> SshConfig::host_names() const {
  std::vector<std::string> names;
  for (const auto& [name, sections] : hosts_) {
    if (name != "*") names.push_back(name);
  }
  return names;
}

std::optional<std::pair<std::string_view, std::string_view>> parse_ssh_config_line(
    std::string_view line) {
  constexpr std::string_view byte_order_mark = "\uFEFF";
  while (line.starts_with(byte_order_mark)) line.remove_prefix(byte_order_mark.size());
  line = base::trim(line);
  if (line.empty() || line.starts_with('#')) return std::nullopt;
  // "Port 22", "Port=22" and "Port = 22" all give Port and 22. The keyword ends at the first blank
  // or equals sign; one equals sign is then removed from the argument. A keyword alone gets an
  // empty argument.
  size_t end = std::min(blank_in(line), line.find('='));
  std::string_view argument = base::trim(line.substr(end));
  if (argument.starts_with('=')) argument = base::trim(argument.substr(1));
  return std::pair(line.substr(0, end), argument);
}

}  // namespace corvel
