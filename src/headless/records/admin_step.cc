/*
 * Turns a step of the administration pages into JSON text and back. Two functions do the
 * conversion, and the tables below them give the JSON library the names and fields of the types.
 * The tables nest as the types do: a step may hold a job, a job may hold an operation, and an
 * operation holds a task. A name is tied to its enumerator or variant alternative by position
 * alone, so both lists must change together.
 */
#include "headless/records/admin_step.h"

#include "headless/records/path_text.h"

namespace headless::admin {

using json::optional;
using json::required;
using enum json::Unknown;

// The step first becomes a JSON value and then text. The second stage can fail, because a path may
// hold bytes that are not UTF-8, such as 0xFF.
base::Result<std::string> serialize_admin_task(const Step& step) {
  return text_with_paths(json::to_value(step));
}

// Text that does not fit the tables gives an error and no step, so a caller must look at the
// result before using it.
base::Result<Step> read_admin_task(std::string_view text) {
  return json::from_text<Step>(text);
}

// ---- Work on a server's service and releases ----

const json::Names& describe(json::For<ServiceVerb>) {
  // In the order of the enumerators: Start is 0 and Linger is 5. Case counts, so "start" is
  // refused.
  static constexpr std::string_view names[] = {"Start",  "Stop",    "Restart",
                                               "Enable", "Disable", "Linger"};
  static constexpr json::Names table{names};
  return table;
}

static const json::Record& describe(json::For<ReviewVerb>) {
  static constexpr json::Field fields[] = {required<&ReviewVerb::verb>("verb")};
  // Bare means that the value of the one field stands for the whole record: {"Review":"Start"},
  // without an inner "verb" key.
  static constexpr json::Record record{"Task::Review", Refused, fields, /*bare=*/true};
  return record;
}

static const json::Record& describe(json::For<ApplyVerb>) {
  static constexpr json::Field fields[] = {
      required<&ApplyVerb::verb>("verb"),
      required<&ApplyVerb::guard>("guard"),
  };
  // Two fields need an object: {"Apply":{"verb":"Linger","guard":"g"}}.
  static constexpr json::Record record{"struct variant Task::Apply", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<PlanRelease>) {
  static constexpr json::Field fields[] = {required<&PlanRelease::source>("source")};
  static constexpr json::Record record{"Task::Plan", Refused, fields, /*bare=*/true};
  return record;
}

static const json::Record& describe(json::For<Delivery>) {
  // All five must be in the text. The default of `initial` does not stand in for a missing key.
  static constexpr json::Field fields[] = {
      required<&Delivery::source>("source"),   required<&Delivery::version>("version"),
      required<&Delivery::digest>("digest"),   required<&Delivery::guard>("guard"),
      required<&Delivery::initial>("initial"),
  };
  static constexpr json::Record record{"struct Delivery", Refused, fields};
  return record;
}

const json::Choices& describe(json::For<Task>) {
  // In the order of the variant's alternatives. The two without data, at positions 2 and 3, are
  // written as the plain strings "Preview" and "Key".
  static constexpr std::string_view names[] = {"Review", "Apply", "Preview",
                                               "Key",    "Plan",  "Deliver"};
  static constexpr json::Choices table = json::choices<Task>("", names);
  return table;
}

const json::Names& describe(json::For<AdminPage>) {
  static constexpr std::string_view names[] = {"Management", "Operations"};
  static constexpr json::Names table{names};
  return table;
}

// ---- One job on the server of a saved profile ----

static const json::Record& describe(json::For<Operation>) {
  static constexpr json::Field fields[] = {
      required<&Operation::page>("page"),
      required<&Operation::task>("task"),
  };
  static constexpr json::Record record{"struct Operation", Refused, fields};
  return record;
}

static const json::Record& describe(json::For<ConfirmAction>) {
  static constexpr json::Field fields[] = {
      required<&ConfirmAction::boot>("boot"),
      required<&ConfirmAction::op>("op"),
  };
  // Unknown keys are skipped here, while the operation and its tasks refuse them. A key that
  // occurs twice is still an error.
  static constexpr json::Record record{"struct variant Job::Confirm", Ignored, fields};
  return record;
}

static const json::Record& describe(json::For<ApplyAction>) {
  static constexpr json::Field fields[] = {
      required<&ApplyAction::boot>("boot"),
      required<&ApplyAction::op>("op"),
  };
  static constexpr json::Record record{"struct variant Job::Apply", Ignored, fields};
  return record;
}

static const json::Record& describe(json::For<PairClient>) {
  static constexpr json::Field fields[] = {
      required<&PairClient::boot>("boot"),
      required<&PairClient::pair>("pair"),
      required<&PairClient::read>("read"),
  };
  static constexpr json::Record record{"struct variant Job::Pair", Ignored, fields};
  return record;
}

const json::Choices& describe(json::For<Job>) {
  // "Apply" is also the name of a task. The two cannot be confused, since a task stands one level
  // deeper, inside "Operation".
  static constexpr std::string_view names[] = {"Operation", "Forget", "Confirm", "Apply", "Pair"};
  static constexpr json::Choices table = json::choices<Job>("", names);
  return table;
}

// ---- Steps ----

static const json::Record& describe(json::For<Trust>) {
  // The order counts: a record may also come as an array, whose elements are taken in this order.
  // The array needs all six, with null for a missing alias or replacement.
  static constexpr json::Field fields[] = {
      optional<&Trust::alias>("alias"),       optional<&Trust::replace>("replace"),
      required<&Trust::target>("target"),     required<&Trust::key>("key"),
      required<&Trust::instance>("instance"), required<&Trust::port>("port"),
  };
  static constexpr json::Record record{"struct variant Step::Trust", Ignored, fields};
  return record;
}

static const json::Record& describe(json::For<Bootstrap>) {
  static constexpr json::Field fields[] = {
      required<&Bootstrap::target>("target"),     required<&Bootstrap::key>("key"),
      required<&Bootstrap::instance>("instance"), required<&Bootstrap::port>("port"),
      required<&Bootstrap::login>("login"),       required<&Bootstrap::pubkey>("pubkey"),
  };
  static constexpr json::Record record{"struct variant Step::Bootstrap", Ignored, fields};
  return record;
}

static const json::Record& describe(json::For<Act>) {
  static constexpr json::Field fields[] = {
      required<&Act::entry>("entry"),
      required<&Act::job>("job"),
  };
  static constexpr json::Record record{"struct variant Step::Act", Ignored, fields};
  return record;
}

const json::Choices& describe(json::For<Step>) {
  // The outermost name, and the sole key of the object: {"Act":{"entry":...,"job":...}}.
  static constexpr std::string_view names[] = {"Trust", "Bootstrap", "Act"};
  static constexpr json::Choices table = json::choices<Step>("", names);
  return table;
}

}  // namespace headless::admin
