// The keys by which SSH servers are known again. One that somebody chose to trust is pinned: no
// other is accepted, whatever the server's name leads to.
#pragma once
#include <string_view>

#include "base/result.h"
#include "headless/records/host_key.h"

namespace corvel {

using headless::HostKey;

/// From a key's type and its Base64 form, as files and scans have them.
base::Result<HostKey> normalize_host_key(std::string_view type, std::string_view base64);

/// Is it a key, written in the one canonical way, and does the fingerprint belong to it?
base::Result<> check_pinned_host_key(const HostKey& key);

}  // namespace corvel
