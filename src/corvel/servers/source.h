// What a connection's source means to the client: may it be used, what is it
// called, and by which text do other records name it?
#pragma once
#include <map>
#include <string>
#include <string_view>

#include "base/result.h"
#include "headless/records/pool.h"
#include "headless/records/source_kind.h"

namespace corvel {

using headless::SourceKind;

/// "Invalid Corvel server pool record."
base::Error invalid_pool_record();

/// A brain on this machine, or in a WSL distribution on it.
bool is_local(const SourceKind& source);

/// Do both lead to the same brain? This machine's usual one, which `ONDREL_MUX_INSTANCE` may
/// choose, stands in records with its name or without.
bool leads_to_same(const SourceKind& one, const SourceKind& other);

/// Every source is checked before it is stored or connected to. The error is a text
/// for the user.
base::Result<> validate_source(const SourceKind& source);

/// The name of a WSL distribution, and no path, option or command.
base::Result<> validate_wsl_distro(std::string_view name);

/// "Локально", "WSL Debian" or an id: shown until the user gives the connection a name.
std::string source_display_label(const SourceKind& source);
/// What lists of connections say: the name that the user gave to it, else `stored_label`, else the
/// display label. `names` are by "ssh:ROUTE" and "wss:SERVER".
std::string pool_entry_label(const SourceKind& source, std::string_view stored_label,
                             const std::map<std::string, std::string>& names);

/// "local", "far_ssh:ROUTE", "fleet:far_wss:SERVER/PLACE": names the source in the
/// pool of connections and in the paused tabs.
std::string source_key(const SourceKind& source);

/// The row that the pool always begins with.
headless::PoolEntry local_headless_source();

}  // namespace corvel
