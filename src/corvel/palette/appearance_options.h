// What can be chosen on the page "Оформление", in the order in which it stands there and the keys
// go over it. Choices of one kind make a row.
#pragma once
#include <string_view>

#include "corvel/palette/control.h"
#include "vantor/values/shared_text.h"

namespace corvel {

struct AppearanceOption {
  vantor::SharedText id;
  std::string_view label;
  AppearanceChoice choice;
};

inline constexpr AppearanceOption appearance_options[] = {
    {"tone-system", "Системная", Tone::System},
    {"tone-white", "Светлая", Tone::White},
    {"tone-black", "Тёмная", Tone::Black},
    {"zoom-out", "−", ZoomStep::Out},
    {"zoom-in", "+", ZoomStep::In},
    {"zoom-reset", "Сбросить", ZoomStep::Reset},
    {"caret-smooth", "Плавно", Motion::Smooth},
    {"caret-instant", "Мгновенно", Motion::Instant},
    {"font-system", "Системный", Face::System},
    {"font-hack", "Hack", Face::Hack},
    {"font-fira-code", "Fira Code", Face::FiraCode},
    {"ligatures-off", "Выключены", Ligatures{false}},
    {"ligatures-on", "Включены", Ligatures{true}},
};

}  // namespace corvel
