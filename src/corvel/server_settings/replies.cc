// What the server answered, and the page to which that leads.
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <iterator>
#include <utility>

#include "base/decimal.h"
#include "base/hex.h"
#include "corvel/server_pages/machine_text.h"
#include "corvel/server_settings/sections.h"

namespace corvel {

namespace {

// Builds the question about a key that the server has found. `replace` is the id of the machine
// whose connection this one takes over, and it travels inside the `Trust` request, so one
// confirmation covers both.
ConfirmPage trust_question(const ManagementEditor& editor, const owner::MachineKey& found,
                           const std::optional<std::string>& replace) {
  ConfirmPage question{
      .title = "Доверять ключу SSH",
      .lines = {"Сверьте отпечаток с владельцем машины по независимому каналу. Новая машина будет "
                "выключена.",
                machine_ssh_target_text(found.target), "Отпечаток SSH: " + found.key.fingerprint,
                machine_identity_line(found.target)},
      .action = owner::Trust{found.target, found.key, replace}};
  if (!replace) return question;
  // Only a replacement gets these lines. The owner must see which connection goes, and that the
  // new id starts without the old AI settings.
  question.lines.push_back("Заменяется подключение: " +
                           machine_display_name(editor.snapshot.machines, *replace));
  question.lines.push_back("Старые туннели закроются. Новый ID не унаследует AI-настройки.");
  return question;
}

/// The plan must be for this machine as it is, and for one that has no brain yet.
bool is_sound(const owner::InstallPlan& plan, const owner::Machine& machine) {
  // The route has the revision of the machine as well as its id, so a plan made before a change of
  // that machine is refused. The 64 hex digits are the 256 bits of the checksum. The uid must be a
  // number that fits 32 bits: "1000" passes, "root" doesn't.
  const owner::Inspection& seen = plan.inspection;
  return plan.route == headless::Route{machine.id, machine.revision} && !seen.version &&
         base::is_hex(plan.sha256, 64) && seen.path.starts_with('/') &&
         (seen.arch == "x86_64" || seen.arch == "aarch64") && base::decimal<uint32_t>(seen.uid);
}

// The request holds the whole plan, the same one from which the lines are made, so what the owner
// reads is what goes back to the server. `is_sound` must have passed it before.
ConfirmPage install_question(const owner::InstallPlan& plan, const owner::Machine& machine) {
  ConfirmPage question{
      .title = "Установить mux",
      .lines = {machine_ssh_target_text(machine.target),
                fmt::format("Установить mux {} · SHA-256 архива {}", plan.version, plan.sha256),
                "Headless повторно проверит план и подпись пакета. Установка только на указанную "
                "машину."},
      .action = owner::Install{plan}};
  std::ranges::move(inspection_lines(plan.inspection), std::back_inserter(question.lines));
  return question;
}

/// An operation for each request: whether the result is one that it can have. Then the page that
/// follows is on top.
struct ReplyTaker {
  // The references live only as long as the `std::visit` in `take_reply`. By then the editor
  // already holds the new snapshot, so the operations below look up machines as they are now.
  ManagementEditor& editor;
  const ManagementEditor::Pending& pending;
  const owner::OutcomeV3& result;
  /// What was found belongs to the state that it was asked for.
  bool is_unchanged = false;

  // The notice is set before the result is looked at. If that isn't `Done`, false goes up to
  // `apply_reply`, which marks the result as unconfirmed.
  bool operator()(const owner::ReadSnapshot&) const {
    tell("Состояние обновлено.", PageTone::Accent);
    return is_done();
  }
  bool operator()(const owner::SetServerPrefs&) const {
    tell("Настройки сервера сохранены.", PageTone::Good);
    return is_done();
  }

  bool operator()(const owner::Access& access) const {
    namespace op = owner::access;
    // Only these two operations answer with an invitation. All others on access count as plain
    // changes and must answer with `Done`.
    const bool invites = std::holds_alternative<op::Public>(access.op) ||
                         std::holds_alternative<op::ChangeLock>(access.op);
    if (!invites) return changed(AccessPage());
    auto* invitation = std::get_if<owner::Invitation>(&result);
    // An invitation that is empty or has already run out isn't worth showing. The time left is
    // worked out from the editor, whose snapshot and time of receipt `take_reply` has set before
    // this.
    if (!invitation || invitation->payload.empty() || invitation_seconds_left(editor) == 0)
      return false;
    // The list goes under the invitation, so that going back leads to the devices.
    push_page(editor, AccessPage());
    push_page(editor, InvitationPage{invitation->payload});
    return true;
  }
  bool operator()(const owner::UpdateDevice&) const { return changed(AccessPage()); }

  bool operator()(const owner::Discover& discover) const {
    // The list is pushed before the result is known, so a message about why no key was found
    // appears there too.
    push_page(editor, MachinesPage());
    if (says_why_not()) return true;
    auto* found = std::get_if<owner::MachineKey>(&result);
    // A key is offered for trust only if it was found for the very target that was asked about,
    // and while nothing else has changed since.
    if (!found || !is_unchanged || found->target != discover.target) return false;
    push_page(editor, trust_question(editor, *found, pending.replace));
    return true;
  }
  bool operator()(const owner::Trust&) const { return changed(MachinesPage()); }
  bool operator()(const owner::RenameMachine&) const { return changed(MachinesPage()); }
  bool operator()(const owner::EnableMachine&) const { return changed(MachinesPage()); }
  bool operator()(const owner::RemoveMachine&) const { return changed(MachinesPage()); }
  bool operator()(const owner::Install&) const { return changed(MachinesPage()); }
  bool operator()(const owner::InspectMachine& inspect) const {
    auto* inspected = std::get_if<owner::Inspected>(&result);
    if (!inspected || !is_unchanged) return false;
    // Three pages in the order in which one would open them by hand: the list, the machine, the
    // result. Going back from the result then works as usual.
    push_page(editor, MachinesPage());
    push_page(editor, MachinePage{inspect.id});
    push_page(editor, InspectionPage{inspect.id, inspected->status});
    return true;
  }
  bool operator()(const owner::PlanInstall& plan) const {
    // Unlike in `Discover`, this comes before everything else: once the state has changed, even a
    // message about the plan isn't taken.
    if (!is_unchanged) return false;
    push_page(editor, MachinesPage());
    if (says_why_not()) return true;
    auto* planned = std::get_if<owner::Planned>(&result);
    // Looked up in the new snapshot. `is_sound` compares the plan with this machine, its revision
    // included.
    auto machine = std::ranges::find(editor.snapshot.machines, plan.id, &owner::Machine::id);
    if (!planned || machine == editor.snapshot.machines.end() || !is_sound(planned->plan, *machine))
      return false;
    push_page(editor, install_question(planned->plan, *machine));
    return true;
  }

  bool operator()(const owner::SetCaptions&) const {
    open_page(editor, CaptionsPage());
    if (says_why_not()) return true;
    tell("Изменения применены.", PageTone::Good);
    return is_done();
  }
  bool operator()(const owner::TestModel&) const {
    // Here a message is the expected result and not a refusal, so it isn't handed to
    // `says_why_not`, which would show it as a warning.
    auto* message = std::get_if<owner::Message>(&result);
    if (!message) return false;
    open_page(editor, CaptionsPage());
    return tell("Проверка модели: " + message->message, PageTone::Accent);
  }
  bool operator()(const owner::ListPanes& list) const {
    if (says_why_not()) return true;
    auto* panes = std::get_if<owner::Panes>(&result);
    // The panes must come from the place that was asked about, or the owner would choose among
    // those of another machine.
    if (!panes || !is_unchanged || panes->place != list.place) return false;
    // The list is kept in the editor, while the page holds only the place.
    editor.panes = *panes;
    push_page(editor, PaneChoicePage{list.place});
    return true;
  }

 private:
  bool is_done() const { return std::holds_alternative<owner::Done>(result); }
  // The result is true in every case, so that a call can end a `return` or follow `&&`, as in
  // `says_why_not`.
  bool tell(std::string text, PageTone tone) const {
    editor.notice = {std::move(text), tone};
    return true;
  }
  /// In place of what it was asked for.
  bool says_why_not() const {
    // A message is a valid answer: the server has handled the request but didn't give what was
    // asked for. Callers therefore return true, and the request counts as answered.
    auto* message = std::get_if<owner::Message>(&result);
    return message && tell(message->message, PageTone::Warning);
  }
  // For changes that answer with nothing but `Done`. The page is pushed even for another result,
  // but then the false makes `apply_reply` mark it as unconfirmed.
  bool changed(EditorPage page) const {
    push_page(editor, std::move(page));
    tell("Изменения применены.", PageTone::Good);
    return is_done();
  }
};

/// Whether the reply holds the state of a server at all.
bool is_complete(const owner::ResponseV3& reply) {
  return reply.version == 3 && !reply.snapshot.server.boot.empty() && reply.snapshot.revision != 0;
}

/// What was asked belongs to a run of the gateway. Whoever only wants to know how things are may
/// hear of another one, which counts anew.
bool is_answer(const owner::ResponseV3& reply, const owner::OwnerAction& asked,
               const owner::SnapshotV3& known) {
  // With run A at revision 7 known, A at 7 or 8 is an answer and A at 6 is too old. Run B at
  // revision 1 is taken only for `ReadSnapshot`, since revisions of two runs can't be compared.
  // The instance must be the same in each case.
  const owner::SnapshotV3& now = reply.snapshot;
  const bool follows = now.server.boot == known.server.boot && now.revision >= known.revision;
  return is_complete(reply) && now.server.instance == known.server.instance &&
         (follows || std::holds_alternative<owner::ReadSnapshot>(asked));
}

/// False where the reply isn't what was asked for.
bool take_reply(ManagementEditor& editor, const ManagementEditor::Pending& pending,
                owner::ResponseV3 reply) {
  // Checked before anything is stored, so a reply that doesn't fit leaves the known snapshot in
  // place.
  if (!is_answer(reply, pending.action, editor.snapshot)) return false;
  // Must be worked out before the move below, while the old snapshot is still there to compare
  // with.
  const bool is_unchanged = reply.snapshot.revision == editor.snapshot.revision &&
                            reply.snapshot.machines == editor.snapshot.machines;
  editor.snapshot = std::move(reply.snapshot);
  editor.received_at = editor.clock().now;
  // Only the snapshot was moved out of the reply. Its result is still whole, and `reply` outlives
  // the visit that refers to it.
  return std::visit(ReplyTaker{editor, pending, reply.result, is_unchanged}, pending.action);
}

/// The second half of a change of several settings: it needs the device as it is by now.
std::optional<owner::OwnerRequest> lift_key_limit(ManagementEditor& editor, const std::string& id) {
  // These are the devices of the reply just taken. The first change may have altered the device,
  // so the second request is built from this record and not from the one known before.
  const std::vector<owner::DeviceInfo>& devices = editor.snapshot.devices;
  auto is_meant = [&](const owner::DeviceInfo& info) { return info.device.id == id; };
  auto info = std::ranges::find_if(devices, is_meant);
  if (info != devices.end())
    return begin_request(editor, owner::Access{owner::access::Expiry{info->device, {}}});
  // Without the device there is nothing to send. The notice replaces the one about success, as
  // only the first half was done.
  editor.notice = {"Срок ключа не изменён: устройства больше нет в списке.", PageTone::Error};
  return {};
}

}  // namespace

ManagementEditor make_editor(std::string profile, OpenedOwner opened,
                             std::function<EditorTime()> clock) {
  // Must come before `editor` is built, because the snapshot is moved out of the reply there and
  // `is_complete` reads it.
  const bool is_confirmed =
      std::holds_alternative<owner::Done>(opened.reply.result) && is_complete(opened.reply);
  ManagementEditor editor{.profile = std::move(profile),
                          .clock = std::move(clock),
                          .snapshot = std::move(opened.reply.snapshot)};
  editor.pages.push_back({OverviewPage()});
  follow_session(editor, opened.session);
  editor.received_at = editor.clock().now;
  // A doubtful first reply still gives an editor with the overview open, just one marked as
  // unconfirmed.
  if (!is_confirmed) mark_result_unconfirmed(editor);
  return editor;
}

// Sets what depends on the session and not on the snapshot: the lines for the details, and the
// protocol by which pages decide what they offer. It replaces the old lines, so it can be called
// again for a new session.
void follow_session(ManagementEditor& editor, const OwnerSession& session) {
  const std::array<std::string, 4> lines = owner_session_lines(session);
  editor.ssh_lines = {lines.begin(), lines.end()};
  editor.protocol = session.protocol;
}

// Takes the reply to the pending request. What it returns is a further request to send, for a
// change that needs two; in all other cases it is empty.
std::optional<owner::OwnerRequest> apply_reply(ManagementEditor& editor, owner::ResponseV3 reply) {
  // A reply that nothing waits for is dropped and changes nothing.
  if (!editor.pending) return {};
  // A copy, since `take_reply` works on the editor and the original is reset before its last field
  // is read.
  const ManagementEditor::Pending pending = *editor.pending;
  start_new_numbers(editor);
  if (!take_reply(editor, pending, std::move(reply))) {
    mark_result_unconfirmed(editor);
    return {};
  }
  // The first request must be closed before `lift_key_limit`, which begins the next one on the
  // same editor.
  editor.pending.reset();
  if (!pending.then_unlimited) return {};
  return lift_key_limit(editor, *pending.then_unlimited);
}

}  // namespace corvel
