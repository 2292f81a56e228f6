/*
 * Turns an SSH target into lines of text and puts them on a page along with an action to change
 * the profile. The name is made harmless to the layout by replacing characters, while the path of
 * the key file has them spelled out, so that the user can see what is in it.
 */
#include "corvel/server_pages/ssh_profile_lines.h"

#include <fmt/format.h>

#include <iterator>
#include <string_view>

#include "base/utf8.h"
#include "corvel/server_pages/display_text.h"

namespace corvel {

/// Every path looks different, whatever characters it has.
static std::string shown_path(std::string_view path) {
  // Must stay a named local: the view in the loop points into it.
  const std::string text = base::repair_utf8(path);
  std::string shown;
  for (std::string_view rest = text; !rest.empty();) {
    base::DecodedChar next = base::decode_char(rest);
    if (base::is_control(next.code) || base::is_direction_control(next.code)) {
      fmt::format_to(std::back_inserter(shown), "\\u{{{:x}}}", static_cast<uint32_t>(next.code));
    } else {
      shown += rest.substr(0, next.length);
    }
    // The length is in bytes, so a character of several bytes is copied and skipped as a whole.
    rest.remove_prefix(next.length);
  }
  return shown;
}

std::vector<std::string> describe_ssh_target(const std::optional<std::string>& name,
                                             const headless::profile::SshTarget& target) {
  std::vector<std::string> lines;
  if (name) lines.push_back("Профиль SSH: " + sanitize_display_text(*name));
  // A key file takes precedence: with both a file and an agent this line gives the path, and the
  // agent is told of in the next one.
  lines.push_back("Файл ключа: " + (target.identity ? shown_path(*target.identity)
                                    : target.agent  ? "без файла · только агент"
                                                    : "не задан"));
  lines.push_back(target.agent ? "SSH-агент: локальный, без пересылки"
                               : "SSH-агент: не используется");
  return lines;
}

void ssh_profile_choice_label(ManagePage& page, const headless::profile::Entry& profile) {
  // A missing alias is replaced by a text, so here the name line is always present.
  for (std::string& line :
       describe_ssh_target(profile.alias.value_or("Без имени Host"), profile.route.target))
    page.lines.push_back(std::move(line));
  page.actions.push_back({profile.alias ? "Сменить профиль SSH" : "Выбрать профиль SSH",
                          {AdminRequest::ChangeProfile{{}, profile}}});
}

}  // namespace corvel
