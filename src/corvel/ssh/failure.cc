/*
 * Gathers the output of `ssh` into lines in lower case and searches them for known phrases. The
 * output may be cut anywhere between two calls, so the unfinished line is kept and searched again
 * when more of it comes. A later match replaces an earlier one until a final one is found; from
 * then on nothing more is read.
 */
#include "corvel/ssh/failure.h"

#include <algorithm>
#include <span>

#include "base/ascii.h"

namespace corvel {
namespace {

struct Complaint {
  /// One of these is in the line, in any case.
  std::initializer_list<std::string_view> words;
  bool is_final;
  const char* text;
};

/// The first that fits a line explains it.
const Complaint complaints[] = {
    {{"host key verification failed", "remote host identification has changed",
      "no matching host key type found"},
     true,
     "SSH: не удалось подтвердить ключ сервера. Сверьте отпечаток с владельцем."},
    {{"agent refused operation", "communication with agent failed"},
     true,
     "SSH: агент не подписал запрос. Проверьте, что он запущен и ключ разблокирован."},
    {{"too many authentication failures"},
     true,
     "SSH: слишком много попыток входа. Укажите один IdentityFile в профиле Host."},
    {{"permission denied", "authentication failed"},
     true,
     "Вход по ключу отклонён. Проверьте логин и ключ SSH. Если ключ задан в ~/.ssh/config, "
     "выберите "
     "«Найти профиль SSH»."},
    {{"administratively prohibited", "forwarding refused"},
     true,
     "SSH: сервер запретил пересылку TCP к шлюзу. Проверьте разрешение на перенаправление порта."},
    {{"bad configuration option"},
     true,
     "SSH: установленный клиент OpenSSH не поддерживает параметры подключения."},
    // The login has succeeded, and only the gateway behind it is missing.
    {{"open failed: connect failed"}, false, "could not reach the Corvel gateway"},
    {{"could not resolve hostname"},
     false,
     "SSH: не удалось определить адрес. Проверьте имя сервера и DNS."},
    {{"connection refused"},
     false,
     "SSH: сервер отклонил подключение. Проверьте порт и работу службы SSH."},
    {{"connection timed out", "connection timeout", "operation timed out"},
     false,
     "SSH: истекло время подключения. Проверьте адрес, порт и доступность сервера."},
    {{"network is unreachable", "no route to host"},
     false,
     "SSH: сеть сервера недоступна. Проверьте подключение к сети."},
};

// Phrases are compared as they stand, so the line must already be in lower case. The order of the
// table matters: "open failed: connect failed: connection refused" fits two entries, and the
// earlier one blames the gateway, not the port of the SSH server.
const Complaint* find_complaint(std::string_view line) {
  for (const Complaint& complaint : complaints) {
    if (std::ranges::any_of(complaint.words, [&](auto words) { return line.contains(words); }))
      return &complaint;
  }
  return nullptr;
}

}  // namespace

void SshDiagnosis::read(std::string_view bytes) {
  constexpr size_t longest_line = 4096;
  constexpr size_t longest_words = 64;
  for (size_t at = 0; at < bytes.size() && !is_final();) {
    size_t end = std::min(bytes.find('\n', at), bytes.size());
    std::ranges::transform(bytes.substr(at, end - at), std::back_inserter(line_),
                           base::ascii_lower);
    if (const Complaint* complaint = find_complaint(line_))
      failure_ = SshFailure{complaint->text, complaint->is_final};
    if (end < bytes.size()) line_.clear();
    // An endless line must not fill the memory. The tail that stays is longer than any phrase in
    // the table, the longest having 38 characters, so one that is cut here is still found once its
    // rest comes.
    if (line_.size() > longest_line) line_.erase(0, line_.size() - longest_words);
    at = end + 1;
  }
}

}  // namespace corvel
