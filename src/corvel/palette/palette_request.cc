/*
 * Holds the one request a palette waits on, together with the line of text that tells of it.
 * begin() replaces whatever was pending and shows progress. finish(), fail(), end_loss() and
 * leave_unconfirmed() then rewrite that line, and the last three can leave the request pending.
 * awaits() and is_opening() read the same pending value to tell what the user waits for.
 */
#include "corvel/palette/palette_request.h"

#include <utility>

namespace corvel {

using StatusKind = PaletteStatus::Kind;

bool PaletteRequest::awaits(const PaneKey& pane) const {
  if (const auto* open = pending<Open>()) return open->pane == pane;
  // The id of a new pane isn't known beforehand, so one that is missing from known_panes fits:
  // with p1 known, p9 is awaited and p1 is not. An empty instance_uuid fits whatever brain
  // answers.
  const auto* create = pending<Create>();
  return create && create->target == pane.target && !create->known_panes.contains(pane.pane_id) &&
         (create->instance_uuid.empty() || create->instance_uuid == pane.instance_uuid);
}

bool creates_terminal(const ManageRequest& request) {
  return std::holds_alternative<ManageRequest::CreateSpace>(request.what) ||
         std::holds_alternative<ManageRequest::CreateTab>(request.what);
}

bool PaletteRequest::is_opening() const {
  const auto* change = pending<Operation>();
  return pending<Open>() || pending<Create>() || (change && creates_terminal(change->request));
}

void PaletteRequest::begin(Pending pending, SlotId server, std::string_view progress) {
  pending_ = std::move(pending);
  server_ = server;
  status_ = {StatusKind::Progress, std::string(progress)};
  if (!is_reading()) has_lost_input_ = false;
}

void PaletteRequest::finish(PaletteStatus status) {
  pending_.reset();
  status_ = std::move(status);
}

void PaletteRequest::fail(std::string text, SlotId lost) {
  // These two outlive an error, so is_idle() stays false until their answer comes.
  if (!pending<Refresh>() && !pending<Detach>()) pending_.reset();
  status_ = {StatusKind::ListError, std::move(text), lost};
}

void PaletteRequest::end_loss(SlotId server) {
  if (status_.lost != server) return;
  // Whether it was done still has to be looked at.
  const bool is_open_question = status_.kind == StatusKind::Unconfirmed;
  status_ = {};
  if (is_open_question) leave_unconfirmed({});
}

void PaletteRequest::leave_unconfirmed(std::string_view detail, SlotId lost) {
  if (pending<Connecting>()) pending_ = Refresh{};
  std::string text = "Результат не подтверждён. Проверьте список сессий перед повтором.";
  if (!detail.empty()) text.append(" ").append(detail);
  status_ = {StatusKind::Unconfirmed, std::move(text), lost};
}

void PaletteRequest::notice(std::string text) {
  // Relies on the order of Kind: ListError and Unconfirmed come after Notice, so a notice can't
  // cover them.
  if (is_idle() && status_.kind <= StatusKind::Notice)
    status_ = {StatusKind::Notice, std::move(text)};
}

void PaletteRequest::acknowledge() {
  has_lost_input_ = false;
  if (status_.kind == StatusKind::Unconfirmed || status_.kind == StatusKind::Notice) status_ = {};
}

}  // namespace corvel
