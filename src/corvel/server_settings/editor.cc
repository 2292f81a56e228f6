/*
 * Keeps the stack of settings pages, builds the one on top, and turns a chosen action into a
 * request for the server. `current_page` and `run_action` both build the page anew from the
 * editor, so an action's number finds its handler only while both builds list the actions in the
 * same order. A handler changes the editor or returns an owner action, which `begin_request`
 * records as pending and wraps for sending. While something is pending, the page offers nothing
 * but a refresh.
 */
#include "corvel/server_settings/editor.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/utf8.h"
#include "corvel/provision/outcome_texts.h"
#include "corvel/server_pages/display_text.h"
#include "corvel/server_settings/device_access.h"
#include "corvel/server_settings/sections.h"

namespace corvel {

namespace {

/// Nobody reads more of a text, and laying out a million characters takes long.
constexpr size_t longest_text = 4000;

// ---- The page on top ----

EditorSheet::Made make_page(const ManagementEditor& editor) {
  EditorSheet sheet(editor);
  // The page on top isn't built while a request is open, so none of its actions can be run a
  // second time. A notice already appears as the sheet's status, so the general warning is added
  // only without one.
  if (editor.pending) {
    if (!editor.notice) {
      sheet.notice(
          "Нет подтверждения от сервера. Не повторяйте изменение, пока не проверите состояние.");
    }
    sheet.refresh();
  } else {
    // Picks the `fill` overload for the page's type; a new alternative of `EditorPage` needs one
    // too.
    std::visit([&](const auto& page) { fill(sheet, editor, page); }, editor.pages.back().page);
  }
  return std::move(sheet).made();
}

/// What was typed stands where it stood, unless the draft has changed under it.
void put_typed_back(const ManagementEditor& editor, std::vector<PageField>& fields) {
  const std::vector<ManagementEditor::TypedText>& typed = editor.pages.back().typed;
  for (size_t i = 0; i < std::min(typed.size(), fields.size()); ++i) {
    // With "22" in the draft and "2222" typed, "2222" comes back as long as the draft still says
    // "22". Once the draft holds another value, the draft is shown.
    if (!fields[i].keep_empty && fields[i].value == typed[i].before)
      fields[i].value = typed[i].text;
  }
}

void keep_typed(ManagementEditor& editor, const std::vector<PageField>& fields,
                const std::vector<std::string>& typed) {
  std::vector<ManagementEditor::TypedText>& kept = editor.pages.back().typed;
  kept.clear();
  for (size_t i = 0; i < std::min(typed.size(), fields.size()); ++i) {
    const PageField& field = fields[i];
    // The value before typing is kept as well, since `put_typed_back` compares it with the draft.
    // Text of a `keep_empty` field is never stored.
    kept.push_back({field.value, field.keep_empty ? std::string() : typed[i]});
  }
}

/// Makes a text fit to be shown, which may be whatever somebody gave the server.
void clean(std::string& text) {
  // Cut before sanitizing, so the work stays bounded. `start` points into `text`, which is why the
  // result is built apart and moved in last.
  const std::string_view start = base::cut_utf8(text, longest_text);
  std::string cleaned = sanitize_display_text(start);
  if (start.size() < text.size()) cleaned += "…";
  text = std::move(cleaned);
}

void clean(ManagePage& page) {
  PageExtras& extras = page.extras;
  clean(page.title);
  if (extras.caption) clean(*extras.caption);
  if (extras.status) clean(extras.status->text);
  for (PageLine& line : page.lines) clean(line.text);
  for (PageAction& action : page.actions) clean(action.label);
  for (PageBadge& badge : extras.badges) clean(badge.text);
  if (extras.featured)
    std::ranges::for_each(extras.featured->lines, [](auto& line) { clean(line); });
  for (PageField& field : extras.fields) {
    clean(field.value);
    clean(field.placeholder);
    clean(field.hint);
  }
}

}  // namespace

ManagePage current_page(const ManagementEditor& editor) {
  ManagePage page = make_page(editor).page;
  // Typed text goes in before `clean`, so it is sanitized like the rest. The invitation is set
  // after it, because cutting or altering it would change what it says.
  put_typed_back(editor, page.extras.fields);
  clean(page);
  if (const std::string* invitation = live_invitation(editor)) page.extras.invitation = *invitation;
  return page;
}

// ---- The stack of pages ----

void start_new_numbers(ManagementEditor& editor) {
  // Leaves room for 2^32 actions a page. If action 3 was shown with `first_action` 0, then after
  // this step 3 - 4294967296 wraps to a huge index, which `run_action` refuses.
  editor.first_action += uint64_t{1} << 32;
}

void push_page(ManagementEditor& editor, EditorPage page) {
  editor.pages.push_back({std::move(page)});
  ++editor.page_serial;
}

// The caller makes sure that a page remains below, as `go_back` does.
void pop_page(ManagementEditor& editor) {
  editor.pages.pop_back();
  ++editor.page_serial;
}

static DeviceDraft draft_of(const owner::DeviceInfo& info) {
  return {.device = info.device,
          .full = has_full_access(info.device),
          .files = reads_files(info.device),
          .letters = info.letters,
          .own = info.own};
}

void open_page(ManagementEditor& editor, EditorPage page) {
  editor.notice.reset();
  if (std::holds_alternative<ServerPrefsPage>(page)) editor.prefs = editor.snapshot.prefs;
  if (std::holds_alternative<CaptionsPage>(page))
    editor.captions = {.policy = editor.snapshot.policy};
  if (auto* device = std::get_if<DevicePage>(&page)) {
    const std::vector<owner::DeviceInfo>& all = editor.snapshot.devices;
    // Compares the whole device record, not just its id. If the snapshot has no equal one, no
    // draft is made here.
    auto info = std::ranges::find(all, device->device, &owner::DeviceInfo::device);
    if (info != all.end()) editor.device = draft_of(*info);
  }
  push_page(editor, std::move(page));
}

static void close_pages(ManagementEditor& editor) {
  // Needs the overview at the bottom, which stays along with its typed text. The notice, `prefs`
  // and the filter are left alone.
  editor.pages.erase(editor.pages.begin() + 1, editor.pages.end());
  ++editor.page_serial;
  editor.machine = {};
  editor.captions = {};
  editor.device.reset();
}

void forget_typed(ManagementEditor& editor, size_t field) {
  std::vector<ManagementEditor::TypedText>& typed = editor.pages.back().typed;
  if (field < typed.size()) typed[field].text = typed[field].before;
}

void open_section(ManagementEditor& editor, EditorPage page) {
  // Must come before `open_page`, which fills the new page's draft; the other way round it would
  // be wiped.
  close_pages(editor);
  editor.notice.reset();
  if (!std::holds_alternative<OverviewPage>(page)) open_page(editor, std::move(page));
}

bool go_back(ManagementEditor& editor) {
  if (editor.pages.size() == 1) return false;
  // Taken out before the pop destroys it, since its type decides which draft is dropped. Leaving a
  // confirmation drops none, so the edits below it survive.
  const EditorPage left = std::move(editor.pages.back().page);
  pop_page(editor);
  start_new_numbers(editor);
  if (std::holds_alternative<MachineFormPage>(left)) {
    editor.machine = {};
  } else if (std::holds_alternative<CaptionsPage>(left)) {
    editor.captions = {};
  } else if (std::holds_alternative<DevicePage>(left)) {
    editor.device.reset();
  } else if (std::holds_alternative<InvitationPage>(left)) {
    editor.notice = {invitation_seconds_left(editor) == 0
                         ? "Срок QR истёк по данным последнего снимка. Обновите состояние для "
                           "проверки."
                         : "QR скрыт. Приглашение не отозвано: закройте его на сервере или "
                           "дождитесь истечения срока.",
                     PageTone::Warning};
  } else {
    editor.notice.reset();
  }
  return true;
}

bool set_filter(ManagementEditor& editor, std::string_view text) {
  if (!std::holds_alternative<ParametersPage>(editor.pages.back().page) || editor.filter == text)
    return false;
  editor.filter = text;
  // Another filter can list other actions, and an old number must not hit whatever now stands in
  // its place.
  start_new_numbers(editor);
  return true;
}

// ---- What actions do ----

EditorHandler opens(EditorPage page) {
  // The page is copied at each call, so the handler can run more than once.
  return changes([page = std::move(page)](ManagementEditor& editor) { open_page(editor, page); });
}

EditorHandler opens_section(EditorPage page) {
  return changes(
      [page = std::move(page)](ManagementEditor& editor) { open_section(editor, page); });
}

EditorHandler asks(owner::OwnerAction action) {
  return [action = std::move(action)](ManagementEditor&, const auto&) -> EditorOutcome {
    return action;
  };
}

void fill(EditorSheet& sheet, const ManagementEditor&, const ConfirmPage& question) {
  static constexpr std::array<std::string_view, 7> marks = {"SHA256:", "SHA-256", "TLS SHA", "UID ",
                                                            "ID ",     "http://", "https://"};
  sheet.title(question.title + "?");
  for (const std::string& line : question.lines) {
    // Fingerprints, ids and addresses are set in fixed width so they can be compared by eye. A
    // mark counts anywhere in the line.
    bool is_to_compare =
        std::ranges::any_of(marks, [&](std::string_view mark) { return line.contains(mark); });
    is_to_compare ? sheet.fixed_width({line}) : sheet.line(line);
  }
  sheet.cancel();
  // Holds its own copy of the question, so it doesn't rely on the page staying in the stack.
  auto agree = [question](ManagementEditor& editor, const auto&) -> EditorOutcome {
    owner::OwnerAction action = question.action;
    // The key is nowhere but in the draft until now.
    if (auto* captions = std::get_if<owner::SetCaptions>(&action))
      captions->key = std::exchange(editor.captions.key, std::nullopt);
    // For captions the key has now left the draft and lives only in this action, which
    // `begin_request` passes on.
    return action;
  };
  sheet.action(question.title, agree,
               question.is_destructive ? ActionLook::Destructive : ActionLook::Primary);
}

// ---- Requests ----

/// Whether the pages stay while the server is asked: panes are chosen on top of the captions that
/// are being edited.
static bool keeps_pages(const owner::OwnerAction& action) {
  return std::holds_alternative<owner::ListPanes>(action);
}

static owner::OwnerRequest request_for(const ManagementEditor& editor, owner::OwnerAction action) {
  const owner::AdminSnapshot& server = editor.snapshot.server;
  owner::OwnerRequest request{.instance = server.instance, .action = std::move(action)};
  // Reading the state names just the instance. Other actions also carry the boot and revision of
  // the snapshot that the owner was looking at.
  if (std::holds_alternative<owner::ReadSnapshot>(request.action)) return request;
  request.boot = server.boot;
  request.revision = editor.snapshot.revision;
  return request;
}

owner::OwnerRequest begin_request(ManagementEditor& editor, owner::OwnerAction action) {
  ManagementEditor::Pending pending{action};
  // Replaced by an empty action so that the key ends up in the returned request alone.
  if (std::holds_alternative<owner::SetCaptions>(action)) pending.action = owner::SetCaptions();
  // This and `then_unlimited` must be saved before `close_pages`, which resets the machine draft
  // and destroys the question.
  if (std::holds_alternative<owner::Discover>(action)) pending.replace = editor.machine.replace;
  if (auto* question = std::get_if<ConfirmPage>(&editor.pages.back().page))
    pending.then_unlimited = question->then_unlimited;
  editor.pending = std::move(pending);
  editor.notice.reset();
  if (!keeps_pages(action)) close_pages(editor);
  return request_for(editor, std::move(action));
}

bool end_request(ManagementEditor& editor, PageBadge reason) {
  // Succeeds just for a pending `ListPanes`, whose pages and drafts were never closed.
  if (!editor.pending || !keeps_pages(editor.pending->action)) return false;
  editor.pending.reset();
  editor.notice = std::move(reason);
  return true;
}

base::Result<std::optional<owner::OwnerRequest>> run_action(ManagementEditor& editor,
                                                            uint64_t number,
                                                            const std::vector<std::string>& typed) {
  const EditorSheet::Made made = make_page(editor);
  // Unsigned on purpose: a number below `first_action` wraps round and fails the same check as one
  // that is too high.
  const uint64_t index = number - editor.first_action;
  if (index >= made.handlers.size())
    return refuse_input("Выбор устарел. Повторите на текущей странице.");
  // Done before the handler runs, so a refused input still stands in its field. On an error the
  // numbers stay too, and the same button can be pressed again.
  keep_typed(editor, made.page.extras.fields, typed);
  std::optional<owner::OwnerAction> action = TRY(made.handlers[index](editor, typed));
  start_new_numbers(editor);
  if (!action) return std::nullopt;
  return begin_request(editor, *std::move(action));
}

void mark_result_unconfirmed(ManagementEditor& editor) {
  // Passed to `end_request` as a copy, since it is needed again below if that returns false.
  PageBadge reason{std::string(unconfirmed_change), PageTone::Error};
  if (end_request(editor, reason)) return;
  close_pages(editor);
  // Nothing is sent here. The pending mark alone makes `make_page` offer the refresh, whose action
  // then asks for a new snapshot.
  editor.pending = {owner::ReadSnapshot()};
  editor.notice = std::move(reason);
}

}  // namespace corvel
