/*
 * Answers questions about a request by its kind: what to show while it runs, whether it is a
 * search, and how typed text gets into it. The progress text is chosen by visiting the variant
 * with one overload for each kind, so a kind without an overload doesn't compile. The other two
 * functions test for kinds one by one, so a new kind that carries typed text has to be added there
 * by hand.
 */
#include "corvel/server_pages/admin_request.h"

namespace corvel {

namespace {

using Request = AdminRequest;

// Overloads for each kind, so that a new one can't be forgotten.

constexpr std::string_view key_step = "Проверяем ключ сервера…";
constexpr std::string_view search_step = "Ищем локальные профили SSH…";
constexpr std::string_view state_step = "Получаем состояние сервера…";
constexpr std::string_view entry_step = "Проверяем запись Corvel…";

std::string_view step_of(const Request::CheckEntry&) {
  return key_step;
}
std::string_view step_of(const Request::FindProfiles&) {
  return search_step;
}
std::string_view step_of(const Request::ChangeProfile&) {
  return search_step;
}
std::string_view step_of(const Request::CheckKey&) {
  return key_step;
}
std::string_view step_of(const Request::Refresh&) {
  return state_step;
}
std::string_view step_of(const Request::ServicePage&) {
  return state_step;
}
std::string_view step_of(const Request::Pairing&) {
  return state_step;
}
std::string_view step_of(const Request::ProfileDetails&) {
  return entry_step;
}
std::string_view step_of(const Request::ForgetServer&) {
  return entry_step;
}
std::string_view step_of(const Request::OpenSessions&) {
  return "Проверяем подключение…";
}
std::string_view step_of(const Request::RunTask&) {
  return "Выполняем запрос…";
}
std::string_view step_of(const Request::EditorSubmit&) {
  return {};
}
std::string_view step_of(const Request::OpenEditor&) {
  return {};
}
std::string_view step_of(const Request::OpenSshForm&) {
  return {};
}

}  // namespace

std::string_view first_step(const AdminRequest& request) {
  return std::visit([](const auto& what) { return step_of(what); }, request.what);
}

// The pointer leads into `request` and is valid only as long as that is. A search for nothing
// gives a pointer to an empty string, while null means that the request is no search.
const std::string* searched_text(const AdminRequest& request) {
  if (auto* search = std::get_if<Request::FindProfiles>(&request.what)) return &search->entry;
  if (auto* search = std::get_if<Request::ChangeProfile>(&request.what)) return &search->entry;
  return nullptr;
}

// Works on its own copy, so the request that a page keeps stays as it was. At most one branch
// applies, and other kinds come back unchanged.
AdminRequest with_typed_text(AdminRequest request, std::string_view text) {
  if (auto* what = std::get_if<Request::CheckEntry>(&request.what)) what->entry = text;
  if (auto* what = std::get_if<Request::FindProfiles>(&request.what)) what->entry = text;
  if (auto* what = std::get_if<Request::ChangeProfile>(&request.what)) what->entry = text;
  if (auto* what = std::get_if<Request::RunTask>(&request.what)) what->input = text;
  return request;
}

}  // namespace corvel
