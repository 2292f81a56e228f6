// Sessions that no brain has, written as a text:
//
//   sample_session("Проект[Сборка: make vim! | Логи: tail~] Игры[: bash]")
#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "corvel/backend/active_pane_key.h"
#include "corvel/backend/projected_session.h"

namespace corvel {

/// Spaces with their tabs and panes. "!" behind a pane's name says that it waits for the user, "~"
/// that it sleeps. The ids are s1, s2 ..., t1 ... and p1 ..., in their order.
std::shared_ptr<ProjectedSession> sample_session(std::string_view text, uint64_t revision = 1);

/// A session of so many panes, in more spaces than a window shows.
std::shared_ptr<ProjectedSession> large_session(int panes);

/// A pane of such a session.
PaneKey sample_pane(std::string id);

}  // namespace corvel
