/*
 * Turns the options into the list of places that clients choose from, and the route of a chosen
 * place back into the instance of its brain.
 */
#include "peers/gateway/catalog.h"

#include "peers/gateway/captions.h"

namespace gateway {

constexpr char own_place[] = "local";

headless::gateway::Catalog make_catalog(const Options& options) {
  headless::gateway::Catalog catalog{.places = {{{own_place, 0}, "Headless"}}};
  for (const Machine& machine : options.machines)
    catalog.places.push_back({{machine.instance, machine.revision}, machine.name});
  if (options.has_captions) add_captions(catalog, options);
  return catalog;
}

std::optional<std::string> find_instance(const Options& options, const headless::Route& place) {
  if (place == headless::Route{own_place, 0}) return options.instance;
  for (const Machine& machine : options.machines) {
    // The revision counts too: where the options hold "two" at 3, a route of {"two", 2} finds
    // nothing.
    if (place == headless::Route{machine.instance, machine.revision}) return machine.instance;
  }
  return std::nullopt;
}

}  // namespace gateway
