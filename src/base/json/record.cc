/*
 * Turns JSON values into C++ records, enum indexes and variants, and back, by walking tables that
 * hold a key and a pair of read and write functions for each field. Reading goes from the kind of
 * value (object, array or bare name) to the matching table row, whose function stores into an
 * untyped pointer and may come back here for nested records. A refusal puts its text and the
 * value's offset into the shared Problem and gives false, so callers can return it directly.
 * Writing takes the rows in table order and needs no Problem.
 */
#include "base/json/record.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>

#include "base/fatal.h"

namespace json {
namespace {

// Tries each kind in turn, so what is left at the end is a number. A string is passed through the
// JSON writer and so appears as it would in JSON text.
std::string describe_found(const Value& value) {
  if (value.is_null()) return "null";
  if (auto truth = value.boolean()) return fmt::format("boolean `{}`", *truth);
  if (const std::string* text = value.string()) return "string " + write(*text);
  if (value.array()) return "sequence";
  if (value.object()) return "map";
  // Both are asked because a whole number may fit only one of them: -1 has no u64, and a number
  // above the i64 range has no i64.
  bool whole = value.u64() || value.i64();
  return fmt::format("{} `{}`", whole ? "integer" : "floating point", write(value));
}

bool refuse(const Value& where, std::string text, Problem& problem) {
  problem = {std::move(text), where.offset()};
  return false;
}

std::string list_names(std::span<const std::string_view> names) {
  if (names.size() == 1) return fmt::format("`{}`", names[0]);
  if (names.size() == 2) return fmt::format("`{}` or `{}`", names[0], names[1]);
  std::string list = "one of ";
  for (size_t i = 0; i < names.size(); ++i)
    list += fmt::format("{}`{}`", i == 0 ? "" : ", ", names[i]);
  return list;
}

std::string expected_fields(const Record& record) {
  // Without this, list_names would be given no names and end in a bare "one of ".
  if (record.fields.empty()) return "there are no fields";
  std::vector<std::string_view> keys;
  for (const Field& field : record.fields) keys.push_back(field.key);
  return "expected " + list_names(keys);
}

/// The field that a key names. Members mostly come in the order of the fields,
/// so the search begins behind the field found last.
const Field* find_key(const Record& record, std::string_view key, const Field* last) {
  const Field* begin = record.fields.data();
  const Field* end = begin + record.fields.size();
  const Field* next = last ? last + 1 : begin;
  const Field* found =
      std::find_if(next, end, [&](const Field& field) { return field.key == key; });
  if (found != end) return found;
  // Wraps round to the fields before, up to and including the last one found. With fields a, b, c
  // and b found last, the key a is missed in c and then found here. A second b is found here too,
  // which lets read_members report it as a duplicate.
  found = std::find_if(begin, next, [&](const Field& field) { return field.key == key; });
  return found == next ? nullptr : found;
}

/// Beside a tag, a field may also be given by its position. Null, with the
/// problem, for a member that names no field at all.
const Field* find_position(const Record& record, const Member& member, bool by_position,
                           Problem& problem) {
  size_t position = 0;
  const char* end = member.key.data() + member.key.size();
  // The whole key has to be digits: "12a" stops before the end, and "-1" or a number too big for
  // size_t gives an error code, so all three are reported as unknown fields. An index that parses
  // but lies past the last field gets its own message.
  if (by_position && !member.key.empty() &&
      std::from_chars(member.key.data(), end, position) ==
          std::from_chars_result{end, std::errc()}) {
    if (position < record.fields.size()) return &record.fields[position];
    refuse(member.value,
           fmt::format("invalid value: integer `{}`, expected field index 0 <= i < {}", position,
                       record.fields.size()),
           problem);
  } else {
    refuse(member.value, fmt::format("unknown field `{}`, {}", member.key, expected_fields(record)),
           problem);
  }
  return nullptr;
}

// Members are stored as they are met, so after a refusal the record may be partly filled.
bool read_members(const Record& record, const Value& value, void* out, Problem& problem,
                  std::string_view tag) {
  uint64_t seen = 0;
  const Field* last = nullptr;
  for (const Member& member : *value.object()) {
    // The tag was already used by read_tagged to choose this record, and would otherwise be
    // refused as an unknown field.
    if (!tag.empty() && member.key == tag) continue;
    const Field* field = find_key(record, member.key, last);
    if (!field) {
      // This comes before the search by position, so where unknown members are ignored a key such
      // as "0" is skipped and never taken as an index.
      if (record.unknown == Unknown::Ignored || problem.unknown == Unknown::Ignored) continue;
      field = find_position(record, member, !tag.empty(), problem);
      if (!field) return false;
    }
    last = field;
    // Both searches return pointers into record.fields, so the difference is the field's index, at
    // most 63.
    uint64_t bit = uint64_t{1} << (field - record.fields.data());
    // Compares fields and not keys: beside a tag, a member "x" and a member "0" that both mean the
    // first field are a duplicate.
    if (seen & bit)
      return refuse(member.value, fmt::format("duplicate field `{}`", field->key), problem);
    seen |= bit;
    if (!field->read(member.value, out, problem)) return false;
  }
  for (const Field& field : record.fields) {
    // The shift binds tighter than the `&`, so this tests the one bit of the field.
    bool found = seen & uint64_t{1} << (&field - record.fields.data());
    if (!found && field.absent == Field::Absent::Refused) {
      return refuse(value, fmt::format("missing field `{}`", field.key), problem);
    }
  }
  return true;
}

/// The fields in their order; beside a tag, the tag is the first element.
bool read_elements(const Record& record, const Value& value, void* out, Problem& problem,
                   std::string_view tag) {
  std::span<const Value> elements = *value.array();
  // Safe to cut because read_tagged has found the tag in the first element, so the array isn't
  // empty here.
  if (!tag.empty()) elements = elements.subspan(1);
  size_t count = record.fields.size();
  size_t length = elements.size();
  // Where the array has ended, fields with a default are passed over.
  while (length < count && record.fields[length].absent == Field::Absent::KeepsDefault) ++length;
  // With three fields of which only the last has a default, two elements bring length to 3 and
  // pass; one element stays at 1 and is refused, as are four. The length reported leaves out the
  // tag but counts the defaults passed over.
  if (length != count) {
    return refuse_length(
        value, length,
        fmt::format("{} with {} element{}", record.name, count, count == 1 ? "" : "s"), problem);
  }
  // Runs over the elements and not the fields, so the defaults passed over above keep what the
  // record already holds.
  for (size_t i = 0; i < elements.size(); ++i) {
    if (!record.fields[i].read(elements[i], out, problem)) return false;
  }
  return true;
}

}  // namespace

double shortest_double(float number) {
  return std::strtod(fmt::format("{}", number).c_str(), nullptr);
}

bool refuse_type(const Value& found, std::string_view expected, Problem& problem) {
  return refuse(found,
                fmt::format("invalid type: {}, expected {}", describe_found(found), expected),
                problem);
}

bool refuse_value(const Value& found, std::string_view expected, Problem& problem) {
  return refuse(found,
                fmt::format("invalid value: {}, expected {}", describe_found(found), expected),
                problem);
}

bool refuse_length(const Value& found, size_t length, std::string_view expected, Problem& problem) {
  return refuse(found, fmt::format("invalid length {}, expected {}", length, expected), problem);
}

bool refuse_name(std::string_view found, std::span<const std::string_view> expected,
                 const Value& where, Problem& problem) {
  return refuse(where,
                fmt::format("unknown variant `{}`, expected {}", found, list_names(expected)),
                problem);
}

bool read_record(const Record& record, const Value& value, void* out, Problem& problem,
                 std::string_view tag) {
  // read_members keeps one bit for each field in a 64-bit mask, and a shift by 64 or more would be
  // undefined.
  if (record.fields.size() > 64) base::fatal("{} has more than 64 fields", record.name);
  // Comes before the kind is looked at: the field's own value may be an object or array, and must
  // reach the field whole.
  if (record.bare) return record.fields[0].read(value, out, problem);
  if (value.object()) return read_members(record, value, out, problem, tag);
  if (value.array()) return read_elements(record, value, out, problem, tag);
  return refuse_type(value, record.name, problem);
}

// Judges the value as written and not the C++ member, so it works for any member type; an empty
// std::optional counts as null.
static bool is_left_out(const Field& field, const Value& value) {
  switch (field.left_out) {
    case Field::LeftOut::Never: return false;
    case Field::LeftOut::WhenNull: return value.is_null();
    case Field::LeftOut::WhenEmptyText: return value.string() && value.string()->empty();
  }
  return false;
}

Value write_record(const Record& record, const void* from) {
  if (record.bare) return record.fields[0].write(from);
  Object members;
  members.reserve(record.fields.size());
  for (const Field& field : record.fields) {
    if (!field.write) continue;
    Value value = field.write(from);
    if (is_left_out(field, value)) continue;
    members.push_back({std::string(field.key), std::move(value)});
  }
  return members;
}

/// A bare name, or an object whose one member has it.
static bool read_tag(const Value& value, std::string_view& name, const Value*& content,
                     Problem& problem) {
  content = nullptr;
  if (const std::string* text = value.string()) {
    name = *text;
    return true;
  }
  const Object* members = value.object();
  if (!members) return refuse_type(value, "variant identifier", problem);
  if (members->size() != 1) return refuse_value(value, "map with a single key", problem);
  name = members->front().key;
  content = &members->front().value;
  return true;
}

static bool find_name(std::span<const std::string_view> names, std::string_view name,
                      const Value& where, size_t& index, Problem& problem) {
  // For an unknown name the index is left at names.size(), one past the last, which read_name
  // relies on where other names are allowed.
  index = std::ranges::find(names, name) - names.begin();
  return index < names.size() || refuse_name(name, names, where, problem);
}

bool read_name(const Names& names, const Value& value, size_t& index, Problem& problem) {
  std::string_view name;
  const Value* content;
  if (!read_tag(value, name, content, problem)) return false;
  if (!find_name(names.names, name, value, index, problem) && !names.others_allowed) return false;
  // An enum carries no data, so "Red" and {"Red": null} read alike, while {"Red": 1} is refused.
  return !content || content->is_null() || refuse_type(*content, "unit variant", problem);
}

/// The name stands beside the alternative's fields, or first in an array.
static bool read_tagged(const Choices& choices, const Value& value, void* variant,
                        Problem& problem) {
  const Value* tag = nullptr;
  if (const Object* members = value.object()) {
    // Looks through all members, since the tag may stand anywhere, and to catch a second tag here:
    // read_members skips every member with that key.
    for (const Member& member : *members) {
      if (member.key != choices.tag) continue;
      if (tag)
        return refuse(member.value, fmt::format("duplicate field `{}`", choices.tag), problem);
      tag = &member.value;
    }
  } else if (const Array* elements = value.array()) {
    if (!elements->empty()) tag = &elements->front();
  } else {
    return refuse_type(value, choices.expected, problem);
  }
  if (!tag) return refuse(value, fmt::format("missing field `{}`", choices.tag), problem);
  if (!tag->string()) return refuse_type(*tag, "variant identifier", problem);
  size_t index = 0;
  // The whole value is passed on, tag included, with the tag's key so that the record's reader can
  // step over it. For an alternative without fields, ["Name"] leaves no elements and passes.
  return find_name(choices.names, *tag->string(), *tag, index, problem) &&
         choices.alternatives[index].read(value, variant, problem, choices.tag);
}

bool read_choice(const Choices& choices, const Value& value, void* variant, Problem& problem) {
  if (!choices.tag.empty()) return read_tagged(choices, value, variant, problem);
  std::string_view name;
  const Value* content;
  size_t index = 0;
  if (!read_tag(value, name, content, problem) ||
      !find_name(choices.names, name, value, index, problem))
    return false;
  const Choices::Alternative& alternative = choices.alternatives[index];
  if (!alternative.record().fields.empty()) {
    // A bare name can't supply fields. A null content is not refused here but handed to the
    // alternative, whose field may accept it.
    if (!content) {
      return refuse(value,
                    fmt::format("invalid type: unit variant, expected {} variant",
                                alternative.record().bare ? "newtype" : "struct"),
                    problem);
    }
    return alternative.read(*content, variant, problem, {});
  }
  if (content && !content->is_null()) return refuse_type(*content, "unit variant", problem);
  // There is nothing to read, but the call is still needed: it makes this alternative the active
  // one in the variant.
  return alternative.read(Value(Object()), variant, problem, {});
}

Value write_choice(const Choices& choices, size_t index, const void* variant) {
  const Choices::Alternative& alternative = choices.alternatives[index];
  Value content = alternative.write(variant);
  if (choices.tag.empty()) {
    if (alternative.record().fields.empty()) return choices.names[index];
    return Object{{std::string(choices.names[index]), std::move(content)}};
  }
  // A tagged alternative must have been written as an object, since the tag is inserted among its
  // members, at the front. Without fields it becomes an object with the tag alone, not a bare
  // name.
  Object& members = *content.object();
  members.insert(members.begin(), {std::string(choices.tag), choices.names[index]});
  return content;
}

}  // namespace json
