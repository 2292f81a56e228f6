// The files in which a gateway keeps what outlives it. When an update is taken back, the older
// gateway finds what the newer one has written: it reads what it knows and passes over the rest.
#pragma once
#include <fmt/format.h>

#include <cstdio>
#include <string>

#include "base/json/record.h"
#include "base/result.h"
#include "platform/os/disk.h"

namespace gateway {

/// A new T where there is no file. The error names the file.
template <class T>
base::Result<T> read_kept(const std::string& path) {
  auto read = [&] -> base::Result<T> {
    return json::from_value<T>(TRY(json::parse(TRY(platform::read_file(path)))),
                               json::Unknown::Ignored);
  };
  auto kept = read();
  if (kept) return kept;
  if (kept.error().kind == base::ErrorKind::NotFound) return T();
  return base::explain(path, kept.error());
}

/// For what a gateway can do without: nobody could come in if it didn't start. The file that can't
/// be read is kept beside the new one.
template <class T>
T read_or_begin_anew(const std::string& path) {
  auto kept = read_kept<T>(path);
  if (kept) return *std::move(kept);
  (void)platform::disk().rename(path, path + ".damaged", platform::IfExists::Replace);
  fmt::print(stderr, "ondrel-gateway: {}; it is begun anew\n", kept.error().text);
  return T();
}

}  // namespace gateway
