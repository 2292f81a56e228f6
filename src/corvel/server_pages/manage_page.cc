/*
 * Adds actions to a page together with the requests that they start. Work for a profile is wrapped
 * into a step, and each step is stored as serialized text.
 */
#include "corvel/server_pages/manage_page.h"

namespace corvel {

std::unexpected<base::Error> invalid_headless_reply() {
  return base::fail(base::ErrorKind::InvalidData, "Недопустимый ответ службы Headless");
}

base::Result<> ManagePage::push_step_action(std::string label, const headless::admin::Step& step) {
  auto task = serialize_admin_task(step);
  // Returns before anything is pushed, so a step that can't be serialized leaves the page as it
  // was.
  if (!task) return invalid_headless_reply();
  actions.push_back({std::move(label), {AdminRequest::RunTask{*std::move(task), {}}}});
  return {};
}

base::Result<> ManagePage::push_task_action(std::string label, headless::profile::Entry profile,
                                            headless::admin::Job job) {
  return push_step_action(std::move(label),
                          headless::admin::Act{std::move(profile), std::move(job)});
}

void ManagePage::push_refresh_action(std::string profile, bool is_service) {
  // Copies the profile, because the next line may still need to move it into the other request.
  AdminRequest request{AdminRequest::Refresh{profile}};
  if (is_service) request.what = AdminRequest::ServicePage{std::move(profile)};
  actions.push_back({"Обновить состояние", std::move(request)});
}

}  // namespace corvel
