// The short texts that a language model writes about panes: which model, how often, and where the
// client shows them. All of it is a draft until somebody saves it.
#include <fmt/format.h>

#include <array>
#include <utility>

#include "base/trim.h"
#include "corvel/server_pages/machine_text.h"
#include "corvel/server_pages/time_text.h"
#include "corvel/server_pages/typed_text.h"
#include "corvel/server_settings/model_server.h"
#include "corvel/server_settings/sections.h"

namespace corvel {

namespace {

using Typed = std::vector<std::string>;

// A key in the draft counts by its presence, not its text: an empty one is a request to delete and
// so is a change too.
bool is_changed(const ManagementEditor& editor) {
  return editor.captions.policy != editor.snapshot.policy || editor.captions.key;
}

// The draft key has three states: absent leaves the server's key alone, empty deletes it, and any
// other text replaces it. The draft is looked at first, because it overrides what the server has.
std::string_view key_status(const ManagementEditor& editor) {
  if (editor.captions.key)
    return editor.captions.key->empty() ? "будет удалён" : "будет записан новый ключ";
  if (!editor.snapshot.has_key) return "не задан";
  const owner::Policy& draft = editor.captions.policy;
  const owner::Policy& saved = editor.snapshot.policy;
  // The recipient is the endpoint together with the provider. A new model name at the same address
  // leaves the status as "saved".
  const bool is_same = draft.endpoint == saved.endpoint && draft.gemini == saved.gemini;
  return is_same ? "сохранён на Headless" : "будет удалён при смене получателя";
}

/// A key that was typed goes with its provider.
void set_provider(CaptionsDraft& draft, bool gemini, std::string endpoint) {
  // Without this return, applying the model form with an unchanged address would discard a key
  // typed earlier.
  if (draft.policy.gemini == gemini && draft.policy.endpoint == endpoint) return;
  draft.key.reset();
  draft.policy.gemini = gemini;
  draft.policy.endpoint = std::move(endpoint);
}

// Checks the draft and opens a confirmation page that carries the request; nothing is sent from
// here. The lines show the same draft that the request copies.
EditorOutcome save(ManagementEditor& editor, const Typed&) {
  const owner::Policy& policy = editor.captions.policy;
  // The endpoint is checked here as well, because the provider switch writes it to the draft
  // without validation.
  TRY(validate_model_address(policy.endpoint));
  // A policy that is switched off may be saved without machines.
  if (policy.enabled && policy.places.empty())
    return refuse_input("Выберите хотя бы одну машину для AI-подписей.");
  std::vector<std::string> lines = {
      model_server_line(policy),
      fmt::format("Модель {} · каждые {} · фон: {}", policy.model, duration_text(policy.seconds),
                  on_off_text(policy.enabled)),
      fmt::format("Ключ API: {} · исключено панелей: {}", key_status(editor), policy.muted.size())};
  for (const std::string& place : policy.places)
    lines.push_back("Машина: " + machine_display_name(editor.snapshot.machines, place));
  // Both warnings concern background work, so a disabled policy is confirmed without them.
  if (policy.enabled) {
    lines.push_back(
        "Headless продолжит работу без открытой Corvel и может держать SSH-соединения. Возможны "
        "расходы на запросы.");
    lines.push_back(
        "Модель получит до 30 непустых строк (4000 байт) из каждой выбранной агентской панели. В "
        "них могут быть секреты.");
  }
  // The key joins the request when somebody agrees.
  open_page(editor, ConfirmPage{"Сохранить AI-подписи", std::move(lines),
                                owner::SetCaptions{.policy = policy, .key = {}}});
  return done();
}

// Offers the switch to the other provider, and the address page only for the OpenAI-compatible
// one. Applying that page sets gemini to false, so from Gemini it would change the provider too.
void add_provider(EditorSheet& sheet, const owner::Policy& policy) {
  auto switch_to = [](bool gemini, std::string endpoint) {
    return changes([gemini, endpoint = std::move(endpoint)](ManagementEditor& e) {
      set_provider(e.captions, gemini, endpoint);
    });
  };
  // Switching back takes the endpoint of first_policy, not the address used before Gemini;
  // set_provider has overwritten that one.
  if (policy.gemini) {
    return sheet.action("Gemini → сменить на OpenAI-совместимый API",
                        switch_to(false, owner::first_policy().endpoint), ActionLook::Secondary);
  }
  sheet.action("OpenAI-совместимый API → сменить на Gemini",
               switch_to(true, std::string(gemini_endpoint)), ActionLook::Secondary);
  sheet.action("Адрес API, модель и ключ", opens(ModelServerPage()));
}

// The pointer to member lets one function serve all the boolean settings. The state shown is read
// while the page is filled, but the press flips whatever the draft holds at that moment.
void add_switch(EditorSheet& sheet, const owner::Policy& policy, std::string label,
                bool owner::Policy::*member) {
  sheet.action(std::move(label), changes([member](ManagementEditor& e) {
                 bool& value = e.captions.policy.*member;
                 value = !value;
               }),
               ActionLook::Switch, policy.*member);
}

}  // namespace

void fill(EditorSheet& sheet, const ManagementEditor& editor, const CaptionsPage&) {
  sheet.tabs(EditorSection::Captions);
  sheet.title("AI-подписи");
  // With owner/1 the page ends here, so none of the settings below can be edited.
  if (editor.protocol == OwnerProtocol::V1) {
    return sheet.outdated(
        "Сервер работает по owner/1. Обновите Headless во вкладке «Служба», чтобы настраивать "
        "AI-подписи.");
  }
  const owner::Policy& policy = editor.captions.policy;
  // Decides what the end of the page offers: saving while there are changes, testing the model
  // when there are none.
  const bool is_draft = is_changed(editor);
  policy.enabled ? sheet.badge("Включены", PageTone::Good)
                 : sheet.badge("Выключены", PageTone::Neutral);
  sheet.line(model_server_line(policy));
  sheet.line(fmt::format("Ключ API: {}", key_status(editor)));
  if (!editor.snapshot.model_health.empty())
    sheet.line("Состояние на сервере: " + editor.snapshot.model_health);
  if (is_draft) sheet.notice("Черновик. При выходе без сохранения изменения будут потеряны.");

  add_switch(sheet, policy, "Автоподписи в фоне", &owner::Policy::enabled);
  sheet.action(fmt::format("Машины · выбрано: {}", policy.places.size()),
               opens(CaptionMachinesPage()));
  sheet.action(fmt::format("Исключения · {}", policy.muted.size()), opens(ExclusionsPage()));
  add_provider(sheet, policy);
  sheet.action("Модель · " + policy.model, opens(ModelNamePage()));
  sheet.action("Ввести новый ключ API", opens(ModelKeyPage()));
  // A key that exists only in the draft can be deleted too. The action stores an empty string
  // rather than clearing the optional, because an absent key would mean "leave the server's key
  // alone".
  if (editor.captions.key || editor.snapshot.has_key) {
    sheet.action("Удалить ключ API", changes([](ManagementEditor& e) { e.captions.key = ""; }),
                 ActionLook::Destructive);
  }
  sheet.action("Интервал · " + duration_text(policy.seconds), opens(CaptionIntervalPage()));
  // The switch below stays usable with Gemini. set_provider doesn't touch its value, so the choice
  // is still there after changing back.
  if (policy.gemini) sheet.line("Gemini не использует /no_think.");
  add_switch(sheet, policy, "Без рассуждений (/no_think)", &owner::Policy::no_think);
  add_switch(sheet, policy, "Повторно использовать подписи", &owner::Policy::reuse);
  add_switch(sheet, policy, "В дереве сессий", &owner::Policy::tree);
  add_switch(sheet, policy, "В строке состояния", &owner::Policy::status);
  add_switch(sheet, policy, "Прокручивать длинные подписи", &owner::Policy::scroll);
  if (is_draft) {
    sheet.action("Проверить изменения и сохранить", save, ActionLook::Primary);
    return sheet.line("Тест модели доступен после сохранения.");
  }
  // The test request carries no policy, while the lines above it describe the draft. Offering it
  // only without changes makes the two agree.
  sheet.confirmed(
      "Проверить модель",
      {"Модель: " + policy.model, model_server_line(policy),
       "Headless отправит вымышленный пример, без вывода панелей. Запрос может быть платным."},
      owner::TestModel(), ActionLook::Secondary);
}

// ---- The model ----

void fill(EditorSheet& sheet, const ManagementEditor& editor, const ModelServerPage&) {
  const owner::Policy& policy = editor.captions.policy;
  sheet.title("Подключение к модели (API)");
  sheet.line(
      "Базовый адрес OpenAI-совместимого API, модель и опциональный новый ключ на стороне "
      "Headless. "
      "При смене адреса укажите ключ заново.");
  // The order of the fields matters: apply reads them by position, with the address at 0, the
  // model at 1 and the key at 2.
  sheet.field({.label = "Адрес API модели",
               .value = policy.endpoint,
               .placeholder = "http://127.0.0.1:8080/v1",
               .is_fixed_width = true});
  sheet.field({.label = "Название модели",
               .value = policy.model,
               .placeholder = "local-model",
               .is_fixed_width = true});
  // The field starts empty and its hint gives only the status of the key, not its text.
  sheet.field({.label = "Новый ключ API (необязательно)",
               .placeholder = "Оставьте пустым, чтобы не менять ключ",
               .hint = fmt::format("Текущий статус: {}", key_status(editor)),
               .keep_empty = true,
               .is_fixed_width = true});
  auto apply = [](ManagementEditor& e, const Typed& typed) -> EditorOutcome {
    const std::string endpoint = TRY(validate_text(typed.at(0)));
    TRY(validate_model_address(endpoint));
    // This must come before the key is stored. A new address makes set_provider drop the draft
    // key, which would otherwise erase the one just typed in this form.
    set_provider(e.captions, false, endpoint);
    // A blank model name keeps the present one.
    if (!base::is_blank(typed.at(1))) e.captions.policy.model = TRY(validate_text(typed[1]));
    // Empty means "no change" here, unlike an empty key in the draft, which means deletion. So an
    // empty field must not be copied over.
    if (const std::string& key = typed.at(2); !key.empty()) {
      TRY(validate_model_key(key));
      e.captions.key = key;
    }
    go_back(e);
    return done();
  };
  sheet.action("Применить к черновику", apply, ActionLook::Primary);
  sheet.cancel();
}

void fill(EditorSheet& sheet, const ManagementEditor& editor, const ModelNamePage&) {
  sheet.title("Название модели");
  sheet.field(
      {.label = "Название модели", .value = editor.captions.policy.model, .is_fixed_width = true});
  auto take = [](ManagementEditor& e, const Typed& typed) -> EditorOutcome {
    // Blank text isn't skipped as it is on the connection page; it goes to validate_text like any
    // other. On refusal the draft keeps its model and the page stays open.
    e.captions.policy.model = TRY(validate_text(typed.at(0)));
    go_back(e);
    return done();
  };
  sheet.action("Продолжить", take, ActionLook::Primary);
  sheet.cancel();
}

void fill(EditorSheet& sheet, const ManagementEditor& editor, const ModelKeyPage&) {
  sheet.title("Новый ключ API");
  sheet.line(model_server_line(editor.captions.policy));
  sheet.line("Прежний ключ нельзя прочитать. Введите новый ключ без пробелов.");
  sheet.field({.label = "Новый ключ API",
               .placeholder = "Введите ключ API",
               .keep_empty = true,
               .is_fixed_width = true});
  // A valid key only enters the draft, where it replaces an earlier typed one or a pending
  // deletion. It reaches the server after saving and consent.
  auto take = [](ManagementEditor& e, const Typed& typed) -> EditorOutcome {
    TRY(validate_model_key(typed.at(0)));
    e.captions.key = typed[0];
    go_back(e);
    return done();
  };
  sheet.action("Продолжить", take, ActionLook::Primary);
  sheet.cancel();
}

void fill(EditorSheet& sheet, const ManagementEditor& editor, const CaptionIntervalPage&) {
  sheet.title("Интервал AI-подписей");
  // The policy may hold an interval that isn't offered here. With 90 seconds, for example, no
  // option is marked, and the value stays until one is picked.
  for (uint64_t seconds : {30, 60, 120, 300, 600}) {
    sheet.option(duration_text(seconds), seconds == editor.captions.policy.seconds,
                 changes([seconds](ManagementEditor& e) {
                   // The choice takes effect in the draft at once and closes the page, so there is
                   // no separate button to continue.
                   e.captions.policy.seconds = seconds;
                   go_back(e);
                 }));
  }
}

}  // namespace corvel
