// What the user reads where a server was asked to change something and nobody knows what it did, or
// where it has moved on since the user looked.
#pragma once

namespace corvel {

inline constexpr char unconfirmed_change[] =
    "Результат не подтверждён. Обновите состояние сервера перед повтором.";
inline constexpr char changed_state[] =
    "Состояние Headless изменилось. Получите новое состояние и проверьте план.";

}  // namespace corvel
