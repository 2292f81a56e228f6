/*
 * Carries out what a user wants changed in a brain's session: creating a space or tab, renaming,
 * selecting a pane, and closing in two steps. SessionManager::manage() picks the handler, which
 * makes sure before sending anything that the view still belongs to the source the request was
 * made for. Changes pass through mutate_and_confirm(), which asks the brain and then subscribes
 * afresh, so that the reply can be compared with the session as it stands afterwards. A close
 * needs a preview first: its plan waits in plan_, and the next request takes it out, whatever that
 * request is.
 */
#include "corvel/backend/manage.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/result.h"
#include "base/trim.h"
#include "corvel/backend/session_text.h"

namespace corvel {

using base::refuse;
using base::Result;

// The quoted keys are what the JSON holds, whatever the members are called. Only the tab may be
// missing, which makes the target a whole space. The tables are static because the caller gets a
// reference to the record.
const json::Record& describe(json::For<CloseTarget>) {
  static constexpr json::Field fields[] = {
      json::required<&CloseTarget::instance_uuid>("instance_uuid"),
      json::required<&CloseTarget::space>("space"),
      json::optional<&CloseTarget::tab>("tab"),
  };
  static constexpr json::Record record{"struct Target", json::Unknown::Ignored, fields};
  return record;
}

const json::Record& describe(json::For<ClosePlan::Pane>) {
  using Pane = ClosePlan::Pane;
  static constexpr json::Field fields[] = {
      json::required<&Pane::id>("id"),
      json::required<&Pane::label>("label"),
      json::required<&Pane::status>("status"),
      json::required<&Pane::dormant>("dormant"),
  };
  static constexpr json::Record record{"struct Pane", json::Unknown::Ignored, fields};
  return record;
}

const json::Record& describe(json::For<ClosePlan::Tab>) {
  using Tab = ClosePlan::Tab;
  static constexpr json::Field fields[] = {
      json::required<&Tab::id>("id"),
      json::required<&Tab::label>("label"),
      json::required<&Tab::panes>("panes"),
  };
  static constexpr json::Record record{"struct Tab", json::Unknown::Ignored, fields};
  return record;
}

const json::Record& describe(json::For<ClosePlan>) {
  static constexpr json::Field fields[] = {
      json::required<&ClosePlan::target>("target"),
      json::required<&ClosePlan::space_label>("space_label"),
      json::required<&ClosePlan::removes_space>("removes_space"),
      json::required<&ClosePlan::tabs>("tabs"),
      json::required<&ClosePlan::digest>("digest"),
  };
  static constexpr json::Record record{"struct Preview", json::Unknown::Ignored, fields};
  return record;
}

// A wanted tab that is missing gives nothing at all, not the space with a null tab: that would
// mean the whole space, and a close or rename of a vanished tab would then hit its space. For the
// session "w" with the tab "t", {w} gives the space alone, {w, t} gives both, and {w, x} gives
// none. The pointers lead into the session, so it must outlive the result.
std::optional<SpaceTab> find_space_tab(const ProjectedSession& session, const RowTarget& target) {
  SpaceTab found{.space = find_by_id(session.spaces, target.space)};
  if (found.space && target.tab) found.tab = find_by_id(found.space->tabs, *target.tab);
  if (!found.space || (target.tab && !found.tab)) return std::nullopt;
  return found;
}

namespace {

constexpr char changed[] = "Сессия или её родитель изменились. Выберите заново.";
// For requests that were sent and may have been carried out, so the user is told to look at the
// list, not to try again.
constexpr char unconfirmed[] = "Результат не подтверждён. Проверьте список сессий.";
constexpr char needs_update[] = "Для безопасного закрытия нужно обновить mux на сервере.";

std::unexpected<base::Error> unconfirmed_because(const std::string& text) {
  return refuse(fmt::format("{} {}", unconfirmed, text));
}

// ---- Looking into the session ----

/// The session, if it is still the one that the request was made for.
Result<std::shared_ptr<const ProjectedSession>> current_session(const SessionView& view,
                                                                const Source& source) {
  // The tree is shared, so a caller can hold on to it while the view is refreshed. create() does
  // so to compare the session before the request with view.tree() after it.
  if (view.source() == source && view.tree() && view.brain()->connection->is_open())
    return view.tree();
  return refuse(changed);
}

Result<SpaceTab> find_target(const ProjectedSession& session, const RowTarget& target) {
  if (auto found = find_space_tab(session, target)) return *found;
  return refuse(changed);
}

// Looks through every tab of every space, because a pane that merely turned up elsewhere is
// neither new after a create nor gone after a close.
bool has_pane(const ProjectedSession& session, std::string_view pane_id) {
  return std::ranges::any_of(session.spaces, [&](const SpaceNode& space) {
    return std::ranges::any_of(
        space.tabs, [&](const TabNode& tab) { return find_by_id(tab.panes, pane_id) != nullptr; });
  });
}

// Both creating a space and renaming use this before they send anything, so a blank name costs no
// request. " New " becomes "New", and a rename later compares the session's label with this
// trimmed form.
Result<std::string> trimmed_label(std::string_view label) {
  std::string_view trimmed = base::trim(label);
  if (trimmed.empty()) return refuse("Введите непустое имя.");
  return std::string(trimmed);
}

// ---- Asking the brain ----

Result<json::Value> manage_call(SessionView& view, std::string_view method, json::Value params) {
  auto reply =
      view.brain()->connection->request(method, std::move(params), std::chrono::seconds(10));
  if (reply) return *std::move(reply);
  const headless::RequestError& error = reply.error();
  if (const auto* remote = std::get_if<headless::RequestError::Remote>(&error.what)) {
    // A brain that doesn't know the checked close makes the view forget that it could, so the next
    // preview is refused in preview_close() without asking. For other methods, unknown_verb goes
    // on to the plain error text below.
    if (remote->error.code == "unknown_verb" && method.starts_with("session.close_")) {
      view.forget_checked_close();
      return refuse(needs_update);
    }
    if (remote->error.code == "stale_plan")
      return refuse("Состав группы или состояние панелей изменились. Проверьте их заново.");
    return refuse(error.text());
  }
  if (std::holds_alternative<headless::RequestError::Unreadable>(error.what))
    return refuse(error.text());
  return unconfirmed_because(error.text());  // nobody knows whether the brain has done it
}

/// The reply, once the view shows what came of the request.
Result<json::Value> mutate_and_confirm(SessionView& view, const Source& source,
                                       std::string_view method, json::Value params) {
  // A failed reply isn't returned at once: the request may have been carried out even if its
  // answer was lost, so the view is refreshed in either case.
  Result<json::Value> reply = manage_call(view, method, std::move(params));
  Result<> refreshed = view.subscribe();
  // The request's own error comes before that of the refresh, since it says more about what the
  // user asked for.
  if (!reply) return reply;
  if (!refreshed) return unconfirmed_because(refreshed.error().text);
  // After the refresh the view must still belong to the same source, or its ids would prove
  // nothing about this request. Callers rely on this check when they read view.tree() right after
  // a success.
  if (auto session = current_session(view, source); !session)
    return unconfirmed_because(session.error().text);
  return reply;
}

// A missing record or key gives an empty text, so callers can look the id up in the session
// without handling a malformed reply separately.
std::string text_in(const json::Value& reply, std::string_view record, std::string_view key) {
  const json::Value* object = reply.find(record);
  const std::string* text = object ? object->find_string(key) : nullptr;
  return text ? *text : std::string();
}

// ---- The requests ----

/// Believes in a new pane only if the session shows it where it was wanted.
Result<ManageOutcome> create(SessionView& view, const Source& source, std::string_view method,
                             json::Value params, std::string_view wanted_space) {
  // Has to be taken before the request, because the refresh that follows is what brings the new
  // pane into the view.
  std::shared_ptr<const ProjectedSession> before = TRY(current_session(view, source));
  json::Value reply = TRY(mutate_and_confirm(view, source, method, std::move(params)));
  std::string pane_id = text_in(reply, "root_pane", "pane_id");
  if (pane_id.empty()) pane_id = text_in(reply, "pane", "pane_id");
  std::string space_id = text_in(reply, "workspace", "workspace_id");
  std::string tab_id = text_in(reply, "tab", "tab_id");

  // Looks for the tab inside the named space and for the pane inside that tab. Three ids that
  // exist, but not within each other, don't count as a created pane.
  const SpaceNode* space = find_by_id(view.tree()->spaces, space_id);
  const TabNode* tab = space ? find_by_id(space->tabs, tab_id) : nullptr;
  // The label is compared between the reply and the session, not with what was asked for: a brain
  // may name the space "W2" where "New" was wanted, as long as the session shows "W2" too.
  bool is_there = tab && find_by_id(tab->panes, pane_id) &&
                  text_in(reply, "workspace", "label") == space->label;
  // An empty wanted_space means that the space itself must be new; otherwise the tab must have
  // come up in the wanted one. If the session already had the pane "p" and the reply names "p",
  // nothing was created, though the pane is there.
  bool is_new =
      !has_pane(*before, pane_id) &&
      (wanted_space.empty() ? !find_by_id(before->spaces, space_id) : space_id == wanted_space);
  if (!is_there || !is_new) return refuse(unconfirmed);
  const std::string* folder = reply.find_string("instead_of");
  return ManageOutcome{
      ManageOutcome::Created{pane_id, folder ? std::optional(*folder) : std::nullopt}};
}

Result<ManageOutcome> carry_out(SessionView& view, const Source& source,
                                const ManageRequest::CreateSpace& request) {
  std::string label = TRY(trimmed_label(request.label));
  return create(view, source, "space.create", json::Object{{"label", label}}, {});
}

Result<ManageOutcome> carry_out(SessionView& view, const Source& source,
                                const ManageRequest::CreateTab& request) {
  auto session = TRY(current_session(view, source));
  if (!find_by_id(session->spaces, request.space)) return refuse(changed);
  return create(view, source, "tab.create", json::Object{{"space", request.space}}, request.space);
}

Result<ManageOutcome> carry_out(SessionView& view, const Source& source,
                                const ManageRequest::Rename& request) {
  auto session = TRY(current_session(view, source));
  std::string label = TRY(trimmed_label(request.label));
  // Only the check matters here: a target that is gone is refused before the brain is asked. The
  // pointers aren't kept, as they would lead into the session from before the rename.
  TRY(find_target(*session, request.target));
  const RowTarget& target = request.target;
  json::Value params = target.tab ? json::Object{{"tab", *target.tab}, {"label", label}}
                                  : json::Object{{"space", target.space}, {"label", label}};
  json::Value reply = TRY(mutate_and_confirm(
      view, source, target.tab ? "tab.rename" : "space.rename", std::move(params)));
  // Looked up again in the refreshed session, since the brain's reply alone doesn't prove that the
  // label has changed.
  SpaceTab renamed = TRY(find_target(*view.tree(), target));
  if (!reply.object() || renamed.label() != label) return refuse(unconfirmed);
  return ManageOutcome{ManageOutcome::Renamed{}};
}

Result<ManageOutcome> carry_out(SessionView& view, const Source& source,
                                const ManageRequest::SelectPane& request) {
  auto session = TRY(current_session(view, source));
  SpaceTab found = TRY(find_target(*session, request.target));
  // A target without a tab finds no pane and is refused. Nothing is sent to the brain: the present
  // session is enough to answer, and the outcome is the same Created as for a new pane, so the
  // caller opens both alike.
  const PaneNode* pane = found.tab ? find_by_id(found.tab->panes, request.pane) : nullptr;
  if (!pane || pane->hidden) return refuse(session_text::not_running);
  return ManageOutcome{ManageOutcome::Created{request.pane, {}}};
}

// ---- Closing ----

CloseTarget target_for_close(const ProjectedSession& session, const RowTarget& target) {
  // The UUID ties the close to one instance of the brain. The preview sends this target and
  // check_plan() expects the same one back, so both must be built here.
  return {session.source.instance_uuid, target.space, target.tab};
}

// The dormant flag has to agree both with the session's hidden pane and with the status text.
// "idle" with false passes; "dormant" with false is refused, because the user would read something
// else than the flag says.
bool lists_pane(const TabNode& tab, const ClosePlan::Pane& planned) {
  const PaneNode* pane = find_by_id(tab.panes, planned.id);
  return pane && pane->hidden == planned.dormant && !base::trim(planned.label).empty() &&
         !base::trim(planned.status).empty() && (planned.status == "dormant") == planned.dormant;
}

/// Does the plan close what the user sees, and all of it?
Result<> check_plan(const ProjectedSession& session, const RowTarget& target,
                    const ClosePlan& plan) {
  SpaceTab found = TRY(find_target(session, target));
  bool has_digest = plan.digest.size() == 64 &&
                    plan.digest.find_first_not_of("0123456789abcdefABCDEF") == std::string::npos;
  // A tab target closes one tab, a space target all that the space has.
  size_t closes = found.tab ? 1 : found.space->tabs.size();
  // The plan removes the space exactly when it closes as many tabs as there are. One tab out of
  // three needs removes_space to be false; the single tab of a space needs true, although only a
  // tab was chosen.
  bool fits = has_digest && plan.target == target_for_close(session, target) &&
              plan.space_label == found.space->label && !plan.tabs.empty() &&
              plan.tabs.size() == closes &&
              plan.removes_space == (closes == found.space->tabs.size());
  // The pointers can be compared because both were found in the same session: for a tab target,
  // the planned tab must be that very tab.
  bool lists_all = std::ranges::all_of(plan.tabs, [&](const ClosePlan::Tab& planned) {
    const TabNode* tab = find_by_id(found.space->tabs, planned.id);
    return tab && (!found.tab || tab == found.tab) && tab->label == planned.label &&
           tab->panes.size() == planned.panes.size() &&
           std::ranges::all_of(planned.panes,
                               [&](const auto& pane) { return lists_pane(*tab, pane); });
  });
  if (fits && lists_all) return {};
  return refuse(changed);
}

Result<ManageOutcome> close(SessionView& view, const Source& source, const ClosePlan& plan) {
  auto session = TRY(current_session(view, source));
  // Checked a second time, since the session may have changed while the user was reading the
  // preview.
  TRY(check_plan(*session, {plan.target.space, plan.target.tab}, plan));
  json::Value target = json::to_value(plan.target);
  json::Value reply =
      TRY(mutate_and_confirm(view, source, "session.close_checked",
                             json::Object{{"target", target}, {"digest", plan.digest}}));
  // A reply without a target or without panes counts as unconfirmed, like one that names another
  // target.
  auto closed_target = reply.find("target") ? json::from_value<CloseTarget>(*reply.find("target"))
                                            : Result<CloseTarget>(refuse(unconfirmed));
  auto panes = reply.find("panes")
                   ? json::from_value<std::vector<std::string>>(*reply.find("panes"))
                   : Result<std::vector<std::string>>(refuse(unconfirmed));
  bool is_gone = closed_target && *closed_target == plan.target && panes &&
                 std::ranges::none_of(*panes, [&](const std::string& pane_id) {
                   // This reads the refreshed tree. The older session above still has the panes
                   // and would make each close look failed.
                   return has_pane(*view.tree(), pane_id);
                 });
  if (!is_gone) return refuse(unconfirmed);
  return ManageOutcome{ManageOutcome::Closed{}};
}

}  // namespace

Result<ManageOutcome> SessionManager::preview_close(SessionView& view, const Source& source,
                                                    const RowTarget& target) {
  auto session = TRY(current_session(view, source));
  if (!session->safe_close) return refuse(needs_update);
  TRY(find_target(*session, target));
  // Goes straight to manage_call(), without a new subscription, because the preview is a question
  // and its plan is checked against the session at hand.
  json::Value reply = TRY(manage_call(view, "session.close_preview",
                                      json::to_value(target_for_close(*session, target))));
  ClosePlan plan = TRY(json::from_value<ClosePlan>(reply));
  TRY(check_plan(*session, target, plan));
  // Kept only after the check, so a plan that doesn't fit can't be confirmed later. The outcome
  // carries an equal plan, which the confirmation has to bring back unchanged.
  plan_ = plan;
  return ManageOutcome{ManageOutcome::Planned{std::move(plan)}};
}

ManageOutcome SessionManager::manage(SessionView& view, const ManageRequest& request) {
  const Source& source = request.source;
  // Empties plan_ before the request runs, so a plan serves once even if its close fails. Done
  // afterwards, this would wipe the plan that preview_close() has just stored.
  std::optional<ClosePlan> shown = std::exchange(plan_, {});
  auto outcome = std::visit(
      [&]<class Request>(const Request& what) -> Result<ManageOutcome> {
        if constexpr (std::is_same_v<Request, ManageRequest::PreviewClose>) {
          return preview_close(view, source, what.target);
        } else if constexpr (std::is_same_v<Request, ManageRequest::ConfirmClose>) {
          // An empty optional equals no plan, so a confirmation without a preview right before it
          // is refused here too.
          if (what.plan != shown) return refuse(changed);
          return close(view, source, what.plan);
        } else {
          return carry_out(view, source, what);
        }
      },
      request.what);
  if (outcome) return *std::move(outcome);
  return {ManageOutcome::Failed{std::move(outcome.error().text)}};
}

}  // namespace corvel
