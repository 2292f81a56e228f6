// The machines that the server reaches over SSH by itself.
#include <fmt/format.h>

#include <algorithm>

#include "corvel/server_pages/display_text.h"
#include "corvel/server_pages/machine_text.h"
#include "corvel/server_settings/device_access.h"
#include "corvel/server_settings/machine_fields.h"
#include "corvel/server_settings/sections.h"

namespace corvel {

namespace {

/// Null once the server has dropped it.
const owner::Machine* find_machine(const ManagementEditor& editor, const std::string& id) {
  // The pointer leads into the editor's snapshot, so it's good only until the next reply replaces
  // that. Handlers that run later copy what they need or keep the id.
  const std::vector<owner::Machine>& machines = editor.snapshot.machines;
  auto machine = std::ranges::find(machines, id, &owner::Machine::id);
  return machine == machines.end() ? nullptr : &*machine;
}

// The lines of the machine come first, so that each question shows which machine it is about
// before it tells what will happen. `more` is taken by value to move its strings out.
std::vector<std::string> lines_and(const owner::Machine& machine, std::vector<std::string> more) {
  std::vector<std::string> lines = machine_lines(machine);
  std::ranges::move(more, std::back_inserter(lines));
  return lines;
}

void add_switch(EditorSheet& sheet, const ManagementEditor& editor, const owner::Machine& machine) {
  // The action asks for the opposite of the present state: for an enabled machine it carries
  // false. The last argument of `confirmed` is the present state, so there it is true.
  const owner::EnableMachine action{machine.id, !machine.enabled};
  if (machine.enabled) {
    return sheet.confirmed(
        "Отключить машину",
        lines_and(machine,
                  {"Доступ Corvel к машине закроется. Она будет исключена из AI-подписей."}),
        action, ActionLook::Switch, true);
  }
  // Turning a machine on is what gives access, so the question names how many hold full access now
  // and the account under which their commands would run.
  sheet.confirmed(
      "Включить машину",
      lines_and(machine, {fmt::format("Corvel с полным доступом: {}. Все они, а также будущие "
                                      "Corvel full смогут выполнять команды как {}.",
                                      count_full_corvels(editor), machine.target.user),
                          "Запрет файлового API не ограничивает команды в оболочке."}),
      action, ActionLook::Switch, false);
}

}  // namespace

void fill(EditorSheet& sheet, const ManagementEditor& editor, const MachinesPage&) {
  // Tabs and title come before the check of the protocol, so the other sections can still be
  // reached from a server with owner/1.
  sheet.tabs(EditorSection::Machines);
  sheet.title("SSH-машины");
  if (editor.protocol == OwnerProtocol::V1) {
    return sheet.outdated(
        "Сервер работает по owner/1. Обновите Headless во вкладке «Служба», чтобы управлять "
        "SSH-машинами.");
  }
  sheet.line(
      "Подключается Headless. Все включённые машины доступны каждой Corvel с полным "
      "доступом.");
  // The editor may still hold the target and the id of a machine whose connection was being
  // changed. Both are emptied first, or the form for a new machine would begin with them.
  sheet.action("Добавить машину", changes([](ManagementEditor& e) {
                 e.machine = {};
                 open_page(e, MachineFormPage());
               }),
               ActionLook::Primary);
  // The page gets the id and not a pointer or an index, since the snapshot may be another one by
  // the time it is drawn. `find_machine` then looks it up anew.
  for (const owner::Machine& machine : editor.snapshot.machines) {
    sheet.action(fmt::format("{} · {}", machine_ssh_target_text(machine.target),
                             on_off_text(machine.enabled)),
                 opens(MachinePage{machine.id}));
  }
  sheet.refresh();
}

void fill(EditorSheet& sheet, const ManagementEditor& editor, const MachinePage& page) {
  const owner::Machine* machine = find_machine(editor, page.id);
  // A newer snapshot may no longer have the machine. Then the list is drawn in its place; the
  // editor is const here, so its pages stay as they are. The two pages below do the same.
  if (!machine) return fill(sheet, editor, MachinesPage());
  sheet.title(short_name(machine->target.name));
  machine->enabled ? sheet.badge("Включена", PageTone::Good)
                   : sheet.badge("Выключена", PageTone::Neutral);
  sheet.fixed_width(machine_lines(*machine));
  add_switch(sheet, editor, *machine);
  sheet.action("Переименовать", opens(RenameMachinePage{machine->id}));
  sheet.action("Изменить подключение и сверить ключ",
               changes([target = machine->target, id = machine->id](ManagementEditor& e) {
                 // The same form serves new and known machines. The id that goes with the target
                 // sets this case apart, while the button for a new machine leaves it empty. Both
                 // are copies, because the snapshot may be replaced before the click.
                 e.machine = {target, id};
                 open_page(e, MachineFormPage());
               }),
               ActionLook::Secondary);
  // The answer comes back through `ReplyTaker`, which puts an `InspectionPage` on top of this one.
  sheet.action("Проверить mux по SSH", asks(owner::InspectMachine{machine->id}),
               ActionLook::Secondary);
  sheet.confirmed("Забыть машину",
                  lines_and(*machine, {"Связь с машиной и её AI-настройки будут удалены. Удалённые "
                                       "процессы и файлы mux останутся на месте."}),
                  owner::RemoveMachine{machine->id}, ActionLook::Destructive);
}

void fill(EditorSheet& sheet, const ManagementEditor& editor, const RenameMachinePage& page) {
  const owner::Machine* machine = find_machine(editor, page.id);
  if (!machine) return fill(sheet, editor, MachinesPage());
  sheet.title("Новое имя машины");
  sheet.fixed_width({machine_ssh_target_text(machine->target)});
  sheet.field({.label = "Новое имя машины", .value = machine->target.name, .is_fixed_width = true});
  // The whole machine is copied, as the question needs its lines when the button is pressed, and
  // `machine` may point to nothing by then.
  auto rename = [machine = *machine](ManagementEditor& e,
                                     const std::vector<std::string>& typed) -> EditorOutcome {
    // The name that the check returns goes into both the question and the request, so the owner
    // confirms exactly what is sent.
    const std::string name = TRY(validate_machine_name(typed.at(0)));
    // Nothing is sent yet. The request waits in the `ConfirmPage`, and a refused name returns
    // before that page opens.
    open_page(e, ConfirmPage{"Переименовать машину", lines_and(machine, {"Новое имя: " + name}),
                             owner::RenameMachine{machine.id, name}});
    return done();
  };
  sheet.action("Продолжить", rename, ActionLook::Primary);
  sheet.cancel();
}

void fill(EditorSheet& sheet, const ManagementEditor& editor, const InspectionPage& page) {
  const owner::Machine* machine = find_machine(editor, page.id);
  if (!machine) return fill(sheet, editor, MachinesPage());
  sheet.title("Результат проверки mux");
  sheet.fixed_width(lines_and(*machine, inspection_lines(page.inspection)));
  // A version means that a mux is there, so the page ends without an offer to install. `is_sound`
  // holds to the same rule and refuses a plan for such a machine.
  if (page.inspection.version) return sheet.line("Существующий mux не будет перезаписан.");
  sheet.line("Сначала получите план. Для установки потребуется отдельное подтверждение.");
  // This asks for a plan only. The installation itself waits for the question that
  // `install_question` builds from the reply.
  sheet.action("Получить план установки", asks(owner::PlanInstall{machine->id}),
               ActionLook::Primary);
}

}  // namespace corvel
