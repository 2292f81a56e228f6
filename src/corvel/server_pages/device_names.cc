/*
 * Counts devices by the name that is shown and adds an id only where a name is shared, so all
 * devices have to be added before the first name is asked for.
 */
#include "corvel/server_pages/device_names.h"

#include <fmt/format.h>

#include "base/utf8.h"
#include "corvel/server_pages/display_text.h"

namespace corvel {

// Counts the shortened name, so two long names that differ only behind the cut are told apart,
// too.
void DeviceNames::add(const headless::owner::Device& device) {
  ++counts_[short_name(device.name)];
}

std::string DeviceNames::of(const headless::owner::Device& device) const {
  std::string name = short_name(device.name);
  auto count = counts_.find(name);
  const bool is_alone = count == counts_.end() || count->second < 2;
  if (is_alone || device.id.empty()) return name;
  return fmt::format("{} ({})", name, sanitize_display_text(base::cut_utf8(device.id, 8)));
}

}  // namespace corvel
