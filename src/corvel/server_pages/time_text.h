// Times as pages tell them. All are in whole seconds; points in time are Unix time, and 0 is none.
#pragma once
#include <cstdint>
#include <string>

namespace corvel {

/// "1 ч 5 мин": two units at most.
std::string duration_text(uint64_t seconds);
/// "2 янв 1970, 00:00 UTC", or "—".
std::string utc_time_text(uint64_t time);
/// "5 мин назад", within a day.
std::string relative_time_text(uint64_t time, uint64_t now);

}  // namespace corvel
