// How the server shall reach a machine. Its host key comes next, for the owner to compare.
#include <fmt/format.h>

#include <array>

#include "base/trim.h"
#include "corvel/server_settings/machine_fields.h"
#include "corvel/server_settings/sections.h"

namespace corvel {

namespace {

// The hint is empty unless given, so a row of `advice` can name just an example for the field.
struct FieldAdvice {
  std::string_view placeholder;
  std::string_view hint = "";
};
// The number of a `MachineField` is the index here, so the rows must keep the order of the enum,
// and a new field needs its own row. Without one, `fill` would read past the end.
constexpr std::array<FieldAdvice, 6> advice = {{
    {"Например, prod-eu"},
    {"10.0.0.5 или build.example.com"},
    {"ubuntu"},
    {"22"},
    {"main"},
    {"Пусто — использовать SSH-агент", "Только путь к файлу на сервере, не содержимое ключа"},
}};

// A refused text ends the handler with its error. Only when all six are taken does it return a
// request, and the reply to that leads to the question about the host key.
EditorOutcome discover(ManagementEditor& editor, const std::vector<std::string>& typed) {
  // The texts are read by the number of their field. With any other count than one for each field,
  // nothing is read, sent or changed.
  if (typed.size() != machine_fields.size()) return done();
  // These three get one shared message when blank. Whether port, instance and identity may be
  // empty is left to `set_machine_field`.
  for (MachineField field : {MachineField::Name, MachineField::Host, MachineField::User}) {
    if (base::is_blank(typed[static_cast<size_t>(field)]))
      return refuse_input("Заполните имя, адрес SSH и пользователя.");
  }
  // The fields are set one by one on a copy. If the port is refused after name and host were
  // taken, the editor still holds its old target and not a mix of both.
  owner::Target target = editor.machine.target;
  for (MachineField field : machine_fields)
    TRY(set_machine_field(field, target, typed[static_cast<size_t>(field)]));
  editor.machine.target = target;
  return owner::Discover{std::move(target)};
}

}  // namespace

void fill(EditorSheet& sheet, const ManagementEditor& editor, const MachineFormPage&) {
  const owner::Target& target = editor.machine.target;
  sheet.title("Подключение с Headless");
  sheet.line("Заполните параметры подключения SSH с Headless и получите отпечаток ключа.");
  // The rows go in the order of `machine_fields`, because `discover` finds each text again by the
  // number of its field.
  for (MachineField field : machine_fields) {
    const FieldAdvice& help = advice[static_cast<size_t>(field)];
    sheet.field({.label = std::string(machine_field_label(field)),
                 .value = machine_field_text(field, target),
                 .placeholder = std::string(help.placeholder),
                 .hint = std::string(help.hint),
                 .is_fixed_width = field != MachineField::Name});
  }
  sheet.action("Получить отпечаток SSH", discover, ActionLook::Primary);
  for (MachineField field : machine_fields) {
    sheet.action(
        fmt::format("{}: {}", machine_field_label(field), machine_field_text(field, target)),
        opens(MachineFieldPage{field}));
  }
}

void fill(EditorSheet& sheet, const ManagementEditor& editor, const MachineFieldPage& page) {
  const std::string label(machine_field_label(page.field));
  sheet.title(label);
  if (page.field == MachineField::Identity)
    sheet.line("Только путь, не содержимое ключа. Пустое поле — агент на Headless.");
  sheet.field({.label = label,
               .value = machine_field_text(page.field, editor.machine.target),
               .is_fixed_width = true});
  // The handler runs after this function has returned, so it copies the field and doesn't hold on
  // to `page`.
  auto take = [field = page.field](ManagementEditor& e,
                                   const std::vector<std::string>& typed) -> EditorOutcome {
    TRY(set_machine_field(field, e.machine.target, typed.at(0)));
    // Reached only when the text was taken. A refused one returns above and leaves this page open
    // with its error.
    go_back(e);
    // The number is that of the field's row in the form, not of the single row 0 here.
    forget_typed(e, static_cast<size_t>(field));
    return done();
  };
  sheet.action("Продолжить", take, ActionLook::Primary);
  sheet.cancel();
}

}  // namespace corvel
