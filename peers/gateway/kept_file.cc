/*
 * Reads a JSON file and strips the members that a sample value lacks, at every depth the sample
 * describes.
 */
#include "peers/gateway/kept_file.h"

namespace gateway {

// All elements of an array are held against the same sample.
static void keep_known(json::Value& value, const json::Value& sample) {
  if (json::Array* elements = value.array()) {
    for (json::Value& element : *elements) keep_known(element, sample);
  } else if (json::Object* members = value.object(); members && sample.object()) {
    // Erasing first guarantees that find below is never null.
    std::erase_if(*members, [&](const json::Member& member) { return !sample.find(member.key); });
    for (json::Member& member : *members) keep_known(member.value, *sample.find(member.key));
  }
}

base::Result<json::Value> read_known(const std::string& path, const json::Value& sample) {
  json::Value content = TRY(json::parse(TRY(platform::read_file(path))));
  keep_known(content, sample);
  return content;
}

}  // namespace gateway
