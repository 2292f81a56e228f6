/*
 * Checks the JSON form of administration steps, and two rules of the saved profiles that they
 * contain. Small helpers build the text from the inside out: a task goes into an operation, that
 * into a job, and the job into a step with a profile entry. The tables of cases pair an input with
 * what must come of it: null for the same text again, otherwise the text written back or the
 * message of the error.
 */
#include "headless/records/admin_step.h"

#include <gtest/gtest.h>

#include "headless/records/testing/reread.h"

namespace headless::admin {
namespace {

// Keys stand in the order in which they are written, and empty parts are spelled out as null,
// because cases compare the whole text.
constexpr const char* target =
    R"({"host":"192.0.2.10","port":22,"login":"owner","identity":null,"agent":null})";
constexpr const char* key = R"({"line":"ssh-ed25519 AA","fingerprint":"SHA256:x"})";

// A saved profile with an alias. The last test cuts the alias out by its exact text, so a change
// here must be made there too.
std::string entry() {
  return std::string(R"({"route":{"id":"id","uid":1000,"target":)") + target + R"(,"key":)" + key +
         R"(,"instance":"main","port":27027},"alias":"lab",)"
         R"("pair":{"id":"g","endpoint":"127.0.0.1:27027","fingerprint":"f"},"source":null})";
}

// The job is pasted in unchecked, which lets the tests below pass broken ones as well.
std::string act(const std::string& job) {
  return R"({"Act":{"entry":)" + entry() + R"(,"job":)" + job + "}}";
}

std::string operation(const std::string& task) {
  return act(R"({"Operation":{"page":"Operations","task":)" + task + "}}");
}

// Every task and every job occurs here. Of the steps, Trust is left to the next test.
TEST(AdminStep, EveryStepIsReadBackAsItWasWritten) {
  std::string source = R"({"channel":{"Preview":{"key":"k"}},"local":"/releases"})";
  expect_reread<Step>({
      {operation(R"({"Review":"Start"})"), nullptr},
      {operation(R"({"Apply":{"verb":"Linger","guard":"g"}})"), nullptr},
      {operation(R"("Preview")"), nullptr},
      {operation(R"("Key")"), nullptr},
      {operation(R"({"Plan":{"channel":"Official","local":null}})"), nullptr},
      {operation(R"({"Deliver":{"source":)" + source +
                 R"(,"version":"1","digest":"d","guard":"g","initial":true}})"),
       nullptr},
      {act(R"("Forget")"), nullptr},
      {act(R"({"Confirm":{"boot":"b","op":{"action":"snapshot"}}})"), nullptr},
      {act(R"({"Apply":{"boot":"b","op":{"action":"invite","id":"i"}}})"), nullptr},
      {act(R"({"Pair":{"boot":"b","pair":{"id":"g","endpoint":"[::1]:1","fingerprint":"f"},)"
           R"("read":false}})"),
       nullptr},
      {std::string(R"({"Bootstrap":{"target":)") + target + R"(,"key":)" + key +
           R"(,"instance":"i","port":0,"login":"l","pubkey":"p"}})",
       nullptr},
  });
}

TEST(AdminStep, OptionalPartsMayBeLeftOut) {
  // What follows the two optional parts, with the closing braces included. Port 65535 is the
  // largest that 16 bits hold.
  std::string rest = std::string(R"("target":)") + target + R"(,"key":)" + key +
                     R"(,"instance":"i","port":65535}})";
  std::string written = R"({"Trust":{"alias":null,"replace":null,)" + rest;
  // Blanks around the text vanish, missing parts come back as null, and an unknown key is skipped
  // with all that it holds. The array form works only with all six elements: five are refused,
  // although the first two are null.
  expect_reread<Step>({
      {" " + written + "\n", written},
      {R"({"Trust":{)" + rest, written},
      {R"({"Trust":{"unknown":[{}],)" + rest, written},
      {R"({"Trust":{"alias":"",)" + rest, R"({"Trust":{"alias":"","replace":null,)" + rest},
      {std::string(R"({"Trust":[null,null,)") + target + "," + key + R"(,"i",65535]})", written},
      {std::string(R"({"Trust":[null,null,)") + target + "," + key + R"(,"i"]})",
       "invalid length 5, expected struct variant Step::Trust with 6 elements"},
  });
}

TEST(AdminStep, WhatItDoesNotKnowIsRefused) {
  // Some cases have more than one flaw and fix which is reported. A null job is no job, yet the
  // "x" behind the text is named first. The pair with "localhost:1" also lacks its fingerprint,
  // but the bad endpoint is met before that.
  expect_reread<Step>({
      {R"("Act")", "invalid type: unit variant, expected struct variant"},
      {R"({"trust":{}})", "unknown variant `trust`, expected one of `Trust`, `Bootstrap`, `Act`"},
      {R"({"Trust":{},"Act":{}})", "invalid value: map, expected map with a single key"},
      {act("null") + "x", "trailing characters"},
      {act(R"({"Forget":{}})"), "invalid type: map, expected unit variant"},
      {act(R"("Pair")"), "invalid type: unit variant, expected struct variant"},
      {act(R"({"Pair":{"boot":"b","boot":"b"}})"), "duplicate field `boot`"},
      {act(R"({"Operation":["Management",{"Review":"Stop"},1]})"),
       "invalid length 3, expected struct Operation with 2 elements"},
      {act(R"({"Operation":{"page":"Operation","task":"Key"}})"),
       "unknown variant `Operation`, expected `Management` or `Operations`"},
      {operation(R"({"Review":"start"})"),
       "unknown variant `start`, expected one of `Start`, `Stop`, `Restart`, `Enable`, `Disable`, "
       "`Linger`"},
      {operation(R"("Review")"), "invalid type: unit variant, expected newtype variant"},
      {operation(R"({"Plan":{"channel":"Preview","local":null}})"),
       "invalid type: unit variant, expected struct variant"},
      {act(R"({"Pair":{"boot":"b","pair":{"id":"g","endpoint":"localhost:1"}}})"),
       "invalid value: string \"localhost:1\", expected socket address"},
  });
}

// Letters outside ASCII survive the round trip. The byte 0xFF occurs nowhere in UTF-8, so the last
// path has no text form.
TEST(AdminStep, APathThatIsNoTextCannotBeKept) {
  Step step = read_admin_task(act(R"("Forget")")).value();
  auto& identity = std::get<Act>(step).entry.route.target.identity;
  identity = "/home/ключ";
  EXPECT_EQ(read_admin_task(serialize_admin_task(step).value()), step);
  identity = "/home/\xff";
  EXPECT_EQ(serialize_admin_task(step).error().text, "path contains invalid UTF-8 characters");
}

TEST(SshProfile, PathsAreComparedByTheirSteps) {
  struct Case {
    const char* a;
    const char* b;
    bool same;
  };
  // Doubled slashes, a trailing slash and an inner "." do not count. A leading "." does, and ".."
  // is not resolved, so "/a/c/../b" differs from "/a/b".
  const Case cases[] = {
      {"/a/b", "/a//b/./", true}, {"/a/b", "a/b", false}, {"/a/b", "/a/c/../b", false},
      {"./a", "a", false},        {"/", "//", true},      {"/a", "/", false},
  };
  for (const Case& c : cases) {
    profile::Source a{.local = c.a}, b{.local = c.b};
    EXPECT_EQ(a == b, c.same) << c.a << " " << c.b;
  }
  EXPECT_NE(profile::Source{.local = ""}, profile::Source{});
}

TEST(SshProfile, ACatalogueWritesAnAliasOnlyWhereThereIsOne) {
  std::string without = entry();
  // Were the alias not found, erase would throw, so the case cannot pass unnoticed with the alias
  // still there.
  without.erase(without.find(R"("alias":"lab",)"), std::string_view(R"("alias":"lab",)").size());
  // The entry without an alias must come back without the key, whereas a Trust step writes null.
  // Version 256 is one more than 8 bits hold.
  expect_reread<profile::Catalogue>({
      {R"({"version":1,"entries":[)" + entry() + "," + without + "]}", nullptr},
      {R"({"version":256,"entries":[]})", "invalid value: integer `256`, expected u8"},
  });
}

}  // namespace
}  // namespace headless::admin
