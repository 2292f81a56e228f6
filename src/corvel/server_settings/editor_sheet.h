// A page of the editor while it is made. Every action comes with what it does:
//
//   sheet.title("SSH-машины");
//   sheet.action("Добавить машину", opens(MachineFormPage()), ActionLook::Primary);
//   sheet.action("Проверить mux по SSH", asks(owner::InspectMachine{id}));
#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "corvel/server_settings/editor.h"

namespace corvel {

// ---- What actions do ----

/// What the server is to be asked, if anything. An error leaves the page as it is.
using EditorOutcome = base::Result<std::optional<owner::OwnerAction>>;
/// The second is what stands in the fields of the page.
using EditorHandler =
    std::function<EditorOutcome(ManagementEditor&, const std::vector<std::string>&)>;

/// The server isn't asked for anything.
inline EditorOutcome done() {
  return std::optional<owner::OwnerAction>();
}
inline std::unexpected<base::Error> refuse_input(std::string text) {
  return base::fail(base::ErrorKind::InvalidData, std::move(text));
}

/// `change(ManagementEditor&)` changes the editor alone.
template <class F>
EditorHandler changes(F change) {
  return [change = std::move(change)](ManagementEditor& editor, const auto&) {
    change(editor);
    return done();
  };
}
EditorHandler opens(EditorPage page);
EditorHandler opens_section(EditorPage page);
EditorHandler asks(owner::OwnerAction action);

// ---- The stack of pages ----

void push_page(ManagementEditor& editor, EditorPage page);
void pop_page(ManagementEditor& editor);
/// Opens a page on top of the others, with the draft that it edits, if it has one.
void open_page(ManagementEditor& editor, EditorPage page);
/// Opens a page in place of all others but the overview. Their drafts are gone.
void open_section(ManagementEditor& editor, EditorPage page);
/// The draft that a field shows was chosen anew: it counts, not what was typed into the field.
void forget_typed(ManagementEditor& editor, size_t field);
/// Numbers of actions that are on the screen by now do nothing any more.
void start_new_numbers(ManagementEditor& editor);

// ---- The server ----

/// Remembers what is asked, and closes the pages that it was asked from.
owner::OwnerRequest begin_request(ManagementEditor& editor, owner::OwnerAction action);
/// Nobody knows whether the server has done what was asked. Nothing can be done then but to ask how
/// things are, unless the request was to change nothing.
void mark_result_unconfirmed(ManagementEditor& editor);

// ---- The page ----

enum class EditorSection : uint8_t { Overview, Machines, Captions, Access, Parameters };

class EditorSheet {
 public:
  explicit EditorSheet(const ManagementEditor& editor);

  void title(std::string text) { page_.title = std::move(text); }
  void badge(std::string text, PageTone tone) {
    page_.extras.badges.push_back({std::move(text), tone});
  }
  void line(std::string text) { page_.lines.push_back({std::move(text), LineStyle::Plain}); }
  void notice(std::string text) { page_.lines.push_back({std::move(text), LineStyle::Notice}); }
  void fixed_width(std::vector<std::string> lines);

  void field(PageField field) { page_.extras.fields.push_back(std::move(field)); }
  void action(std::string label, EditorHandler handler, ActionLook look = ActionLook::Row,
              bool is_on = false);
  void option(std::string label, bool is_chosen, EditorHandler handler) {
    action(std::move(label), std::move(handler), ActionLook::Option, is_chosen);
  }
  /// Leads to a page that says what will happen and asks for consent.
  void confirmed(std::string label, std::vector<std::string> lines, owner::OwnerAction action,
                 ActionLook look, bool is_on = false);
  /// An action that leads out of the editor.
  void link(std::string label, AdminRequest request, ActionLook look) {
    page_.actions.push_back({std::move(label), std::move(request), look});
  }

  void tabs(EditorSection selected);
  void details(std::string label, std::vector<std::string> lines, bool is_open,
               EditorHandler handler);
  void searchable() { page_.extras.searchable = true; }

  void cancel();
  void refresh();
  void service_link();
  /// The server is too old for the page.
  void outdated(std::string text);

  struct Made {
    ManagePage page;
    std::vector<EditorHandler> handlers;
  };
  Made made() && { return {std::move(page_), std::move(handlers_)}; }

 private:
  AdminRequest number(EditorHandler handler);

  const ManagementEditor& editor_;
  ManagePage page_{"Headless"};
  std::vector<EditorHandler> handlers_;
};

}  // namespace corvel
