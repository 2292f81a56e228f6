// Desktop notifications, and an agent's report of its context.
#pragma once
#include <optional>
#include <string_view>
#include <vector>

#include "ondrel_vt/shadow_output.h"

namespace ondrel_vt {

/// A title, or a title, ";" and a body.
std::optional<Notification> read_notification(std::string_view text);
/// One command of a notification that may take several (OSC 99). `open` holds
/// those that aren't complete.
std::optional<ShadowEvent> read_notification_chunk(std::vector<OpenNotification>& open,
                                                   std::string_view text);
/// `ctx=40;tok=81000`.
std::optional<ContextReport> read_context_report(std::string_view text);

}  // namespace ondrel_vt
