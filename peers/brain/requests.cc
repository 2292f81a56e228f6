/*
 * Answers clients' requests about the session: the method's name is looked up in a table, and its
 * handler returns a JSON value or an error, which reply_frame() packs into a response. Closing
 * takes two requests. close_plan() lists what would end and hashes it; close_checked() makes the
 * plan again and goes on only if the client sent the same hash. Followers learn of changes later,
 * through the session's take_delta().
 */
#include "peers/brain/requests.h"

#include <fmt/format.h>

#include <array>

#include "base/sha256.h"
#include "base/trim.h"
#include "mux_proto/frame.h"

namespace brain {
namespace {

using headless::PaneInfo;
using headless::TabInfo;
using headless::WorkspaceInfo;

auto refuse_missing(std::string_view what, std::string_view id) {
  return refuse("not_found", fmt::format("there is no {} `{}`", what, id));
}

// ---- Opening and naming ----

Answer tell_created(Session& session, const base::Result<Session::Created>& created) {
  if (!created) return refuse("failed", fmt::format("no shell: {}", created.error().text));
  // The lookups need no null checks: the session has its new space, tab and pane in its lists
  // before it reports success.
  return json::Object{{"root_pane", json::to_value(session.find_pane(created->pane)->info())},
                      {"instead_of", json::to_value(created->instead_of)},
                      {"workspace", json::to_value(*session.find_space(created->space))},
                      {"tab", json::to_value(*session.find_tab(created->tab))}};
}

Answer create_space(Session& session, const json::Value& params) {
  return tell_created(session,
                      session.create_space({text_in(params, "cwd"), text_in(params, "label")}));
}

Answer create_tab(Session& session, const json::Value& params) {
  std::string id = text_in(params, "space");
  // This points into the session's list of spaces. create_tab() adds to tabs and panes but not to
  // spaces, so the pointer stays valid.
  WorkspaceInfo* space = session.find_space(id);
  if (!space) return refuse_missing("space", id);
  return tell_created(
      session, session.create_tab(*space, {text_in(params, "cwd"), text_in(params, "label")}));
}

// `what` is both the word in the error and the key under which the id was sent, so it must be the
// key that the caller looked up.
template <class Info>
Answer rename(Session& session, Info* named, std::string_view what, const json::Value& params) {
  if (!named) return refuse_missing(what, text_in(params, what));
  const std::string* label = params.find_string("label");
  if (!label || label->empty()) return refuse("bad_params", "the new name is empty");
  named->label = *label;
  // The label was written straight through the pointer. Untold, take_delta() would miss it until
  // something else changed.
  session.note_change();
  return json::Object{};
}

Answer rename_space(Session& session, const json::Value& params) {
  return rename(session, session.find_space(text_in(params, "space")), "space", params);
}

Answer rename_tab(Session& session, const json::Value& params) {
  return rename(session, session.find_tab(text_in(params, "tab")), "tab", params);
}

// ---- Closing, of exactly what the person saw ----

std::string_view status_of(const PaneInfo& pane) {
  // The order matters: dormant wins over whatever the program last reported, and a blocked program
  // is blocked even at a prompt.
  if (pane.dormant) return "dormant";
  if (pane.program_status && pane.program_status->state == headless::ProgramState::Blocked)
    return "blocked";
  return pane.at_prompt ? "idle" : "working";
}

json::Value plan_pane(const PaneInfo& pane, const TabInfo& tab) {
  const std::string_view title = pane.terminal_title ? base::trim(*pane.terminal_title) : "";
  return json::Object{{"id", pane.pane_id},
                      {"label", title.empty() ? tab.label : title},
                      {"status", status_of(pane)},
                      {"dormant", pane.dormant}};
}

/// What would end. The digest covers what a person agrees to, and not the titles, which
/// change all the time.
Answer close_plan(Session& session, const json::Value& target) {
  std::string space_id = text_in(target, "space");
  std::string tab_id = text_in(target, "tab");
  const WorkspaceInfo* space = session.find_space(space_id);
  // Ids such as `s1` come up in every session, so a target from another one is refused as if the
  // space were missing.
  if (text_in(target, "instance_uuid") != session.instance_uuid() || !space) {
    return refuse_missing("space", space_id);
  }
  json::Array tabs;
  std::string agreed = fmt::format("{}\n{}\n", space_id, space->label);
  for (const TabInfo& tab : session.tabs()) {
    if (tab.workspace_id != space_id || (!tab_id.empty() && tab.tab_id != tab_id)) continue;
    agreed += fmt::format("{} {}\n", tab.tab_id, tab.label);
    json::Array panes;
    for (const auto& pane : session.panes()) {
      if (pane->info().tab_id != tab.tab_id) continue;
      panes.push_back(plan_pane(pane->info(), tab));
      // The status counts too: a pane that goes from idle to working after the preview gives
      // another digest, and the closing is refused.
      agreed += fmt::format("{} {}\n", pane->info().pane_id, status_of(pane->info()));
    }
    tabs.push_back(
        json::Object{{"id", tab.tab_id}, {"label", tab.label}, {"panes", std::move(panes)}});
  }
  // A tab that exists but belongs to another space ends up here as well.
  if (tabs.empty()) return refuse_missing("tab", tab_id);
  // Braced lists are evaluated from left to right, so the tabs are counted before they are moved
  // away.
  return json::Object{
      {"target", json::Object{{"instance_uuid", session.instance_uuid()},
                              {"space", space_id},
                              {"tab", tab_id.empty() ? json::Value() : json::Value(tab_id)}}},
      {"space_label", space->label},
      {"removes_space", tabs.size() == space->tab_count},
      {"tabs", std::move(tabs)},
      {"digest", base::sha256_hex(agreed)}};
}

Answer close_checked(Session& session, const json::Value& params) {
  const json::Value* target = params.find("target");
  if (!target) return refuse("bad_params", "nothing to close is named");
  Answer plan = close_plan(session, *target);
  // A plan that can't be made any more counts as stale too. A missing digest reads as empty and
  // equals no hash.
  if (!plan || *plan->find_string("digest") != text_in(params, "digest")) {
    return refuse("stale_plan", "the session has changed since the plan was made");
  }
  json::Array closed;
  for (const json::Value& tab : *plan->find("tabs")->array()) {
    for (const json::Value& pane : *tab.find("panes")->array()) closed.push_back(*pane.find("id"));
    session.end_tab(*tab.find_string("id"), "the session was closed");
  }
  // end_tab() leaves the panes in their list; taking them out, with their tabs and perhaps the
  // space, is a step of its own.
  session.remove_ended();
  return json::Object{{"target", *plan->find("target")}, {"panes", std::move(closed)}};
}

struct Verb {
  std::string_view name;
  Answer (*answer)(Session& session, const json::Value& params);
};
constexpr std::array verbs = {
    Verb{"space.create", create_space},        Verb{"tab.create", create_tab},
    Verb{"space.rename", rename_space},        Verb{"tab.rename", rename_tab},
    Verb{"session.close_preview", close_plan}, Verb{"session.close_checked", close_checked}};

}  // namespace

std::string text_in(const json::Value& params, std::string_view key) {
  const std::string* text = params.find_string(key);
  return text ? *text : "";
}

// Sets either the result or the error, under the number that the request came with.
std::string reply_frame(uint64_t request, Answer answer) {
  mux_proto::Response response{.id = request};
  if (answer) {
    response.result = *std::move(answer);
  } else {
    response.error = std::move(answer.error());
  }
  return mux_proto::encode_frame(mux_proto::Control{mux_proto::encode_control(std::move(response))},
                                 mux_proto::control_stream);
}

Answer answer_request(Session& session, std::string_view method, const json::Value& params) {
  for (const Verb& verb : verbs) {
    if (verb.name == method) return verb.answer(session, params);
  }
  return refuse("unknown_verb", fmt::format("there is no request `{}`", method));
}

}  // namespace brain
