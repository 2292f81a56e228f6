// The records that gateways and headless servers send.
#include <gtest/gtest.h>

#include "headless/records/gateway.h"
#include "headless/records/owner_state.h"
#include "headless/records/private_request.h"
#include "headless/records/testing/reread.h"

namespace headless {
namespace {

// Each row gives a text and what rereading it must yield: nullptr where it comes back unchanged,
// otherwise the rewritten text or the error. One bad caption fails the whole catalog; it is not
// skipped while the rest is kept.
TEST(Gateway, ACatalogIsReadWholeOrNotAtAll) {
  // Only the caption list varies, so a row can fail by its caption alone. An empty argument gives
  // an empty list.
  auto catalog = [](const std::string& captions) {
    return R"({"places":[{"route":{"id":"p","revision":3},"name":"n"}],"captions":[)" + captions +
           R"(],"tree":true,"status":false,"scroll":false})";
  };
  // The number is 2^64 - 1, the greatest u64. Held in a double it would become 2^64, so the row
  // comes back unchanged only if the integer stays exact.
  std::string caption =
      R"({"key":{"place":"p","uuid":"u","pane":"1"},"text":"t","updated":18446744073709551615})";
  // A record may also be an array that fills its fields by position, and it is written back as an
  // object. Both forms can be mixed: the row with -1 gives its key as an array and still fails
  // only at the number. Unknown fields are refused inside the nested key too.
  expect_reread<gateway::Catalog>({
      {catalog(""), nullptr},
      {catalog(caption), nullptr},
      {catalog(R"([["p","u","1"],"t",18446744073709551615])"), catalog(caption)},
      {catalog(R"([["p","u","1"],"t"])"),
       "invalid length 2, expected struct Caption with 3 elements"},
      {catalog(R"({"key":["p","u","1"],"text":"t","updated":-1})"),
       "invalid value: integer `-1`, expected u64"},
      {catalog(R"({"key":["p","u","1"],"text":"t","updated":1,"title":""})"),
       "unknown field `title`, expected one of `key`, `text`, `updated`"},
      {catalog(R"({"key":{"place":"p","uuid":"u","pane":"1","x":1},"text":"t","updated":1})"),
       "unknown field `x`, expected one of `place`, `uuid`, `pane`"},
  });
}

// Ids must be unique and not blank, and a caption must name a listed place. The exception is
// "local", which may have captions without being listed. The comparison is exact, so "Local" gets
// no such exception.
TEST(Gateway, ACatalogsPlacesAndCaptionsBelongTogether) {
  // Revision, name, uuid, pane and text stay zero or empty, and the valid cases pass with them.
  // The outcome thus depends on the ids alone.
  auto is_valid = [](std::vector<std::string> ids, std::vector<std::string> captioned) {
    gateway::Catalog catalog;
    for (std::string& id : ids) catalog.places.push_back({{std::move(id), 0}, ""});
    for (std::string& place : captioned)
      catalog.captions.push_back({{std::move(place), "", ""}, "", 0});
    return validate_catalog(catalog);
  };
  EXPECT_TRUE(is_valid({}, {"local"}));
  EXPECT_TRUE(is_valid({"local", "a"}, {"a", "local"}));
  EXPECT_FALSE(is_valid({"a", "a"}, {}));
  // The id is a single no-break space. A check for empty text or ASCII blanks alone would let it
  // through.
  EXPECT_FALSE(is_valid({"\u00A0"}, {}));
  EXPECT_FALSE(is_valid({"a"}, {"b"}));
  EXPECT_FALSE(is_valid({"a"}, {"Local"}));
}

// Left-out fields come back as null, and left-out places as an empty list. By position only the
// last field may be missing: six elements are read and places become [], while five fail because
// instance_uuid has no element. Places may be absent but not null.
TEST(PrivateRequest, OnlyTheServerMustBeNamed) {
  const std::string server = R"("id":"i","dial":"d","fingerprint":"f")";
  // It starts with a comma and ends right after the colon of "places", so a row must add the list
  // and the closing brace.
  const std::string rest = R"(,"invitation":null,"instance":null,"instance_uuid":null,"places":)";
  const std::string place = R"({"route":{"id":"p","revision":1},"instance":"main","uuid":"u"})";
  expect_reread<private_local::Request>({
      {"{" + server + "}", "{" + server + rest + "[]}"},
      {"{" + server + R"(,"places":[)" + place + "]}", "{" + server + rest + "[" + place + "]}"},
      {R"(["i","d","f",null,null,null])", "{" + server + rest + "[]}"},
      {R"(["i","d","f",null,null])", "invalid length 5, expected struct Request with 7 elements"},
      {"{" + server + R"(,"places":null})", "invalid type: null, expected a sequence"},
      {"{" + server + R"(,"places":[[["p",-1],"main","u"]]})",
       "invalid value: integer `-1`, expected u64"},
      {"{" + server + R"(,"token":"t"})",
       "unknown field `token`, expected one of `id`, `dial`, `fingerprint`, `invitation`, "
       "`instance`, `instance_uuid`, `places`"},
  });
}

// Whether an extra field is refused depends on the variant: "pending" refuses it, while "refused"
// and "deck" drop it. The tag may stand after other fields, as in the third row.
TEST(Gateway, RepliesDifferInWhatTheyIgnore) {
  // For an error's code, absent and null are not the same on reading: without the field the reply
  // is accepted and written with null, but a null that is sent is refused. A deck without a token
  // is likewise written with null.
  expect_reread<gateway::HelloReply>({
      {R"({"t":"pending"})", nullptr},
      {R"({"t":"pending","more":1})", "unknown field `more`, there are no fields"},
      {R"({"more":1,"t":"refused"})", R"({"t":"refused"})"},
      {R"({"t":"deck","rights":"full","files":"none","more":1})",
       R"({"t":"deck","rights":"full","files":"none","token":null})"},
      {R"({"t":"error"})", R"({"t":"error","code":null})"},
      {R"({"t":"error","code":"mux_unavailable"})", nullptr},
      {R"({"t":"error","code":null})", "invalid type: null, expected a string"},
      {R"({"t":"hello"})",
       "unknown variant `hello`, expected one of `pending`, `owner_pending`, `deck`, `mux_ready`, "
       "`error`, `refused`"},
      {"{}", "missing field `t`"},
  });
  // In array form the tag comes first and the variant's fields follow by position, so
  // ["catalog",7] gives bytes 7. A fraction is refused for a u64, not rounded.
  expect_reread<gateway::OpenReply>({
      {R"({"t":"mux_ready","route":{"id":"p","revision":1},"rights":"full","files":"read"})",
       nullptr},
      {R"({"t":"catalog","bytes":1.5})", "invalid type: floating point `1.5`, expected u64"},
      {R"({"t":"stale","more":1})", "unknown field `more`, there are no fields"},
      {R"(["catalog",7])", R"({"t":"catalog","bytes":7})"},
  });
  // The shape of pixels and size decides which is which. With "pixels":12 and "size":[3,4] the
  // pair becomes the pixels and the number the size, and the reply is written back in the usual
  // form. Each shape is still checked: a list of one element and the text "12" both fail.
  expect_reread<gateway::Receipt>({
      {R"({"t":"allowed","attempt":2})", nullptr},
      {R"({"t":"allowed"})", "missing field `attempt`"},
      {R"({"t":"ready","attempt":1,"id":"i","pixels":[3,4],"size":12})", nullptr},
      {R"({"t":"ready","attempt":1,"id":"i","pixels":12,"size":[3,4]})",
       R"({"t":"ready","attempt":1,"id":"i","pixels":[3,4],"size":12})"},
      {R"({"t":"ready","attempt":1,"id":"i","pixels":[3],"size":12})",
       "invalid length 1, expected an array of length 2"},
      {R"({"t":"ready","attempt":1,"id":"i","pixels":[3,4],"size":"12"})",
       R"(invalid type: string "12", expected u64)"},
  });
}

// ---- What a headless server answers its owner ----

constexpr const char* device =
    R"({"id":"d","name":"n","corvel":true,"rights":"full","files":"none","guard":"g"})";

// The update is pasted in as raw text and must bring its own trailing comma, so that an empty
// argument leaves the field out and the JSON stays well formed. The port is 65535, the greatest
// u16.
std::string status(const std::string& update) {
  return R"({"boot":"b","instance":"i","version":"1","address":"127.0.0.1","port":65535,)"
         R"("fingerprint":"f","clients":0,)" +
         update +
         R"("mux_ready":true,"mux_version":"2","asks":[{"key":7,"id":"a","name":"n",)"
         R"("corvel":false,"guard":"g"}],"devices":[)" +
         device + "]}";
}

// A snapshot without an update is written with an empty one, which makes it equal to the full
// text.
TEST(OwnerState, AGatewayMayLeaveOutOnlyItsUpdate) {
  std::string full = status(R"("update":"",)");
  // The array has seven elements, up to clients. The eighth field, update, may be missing and is
  // filled in, so reading stops at the ninth, mux_ready, and the error says length 8, not 7. In
  // the row with port -1 many fields are missing too, but the bad value is met first and is what
  // gets reported.
  expect_reread<owner::AdminSnapshot>({
      {full, nullptr},
      {status(""), full},
      {R"(["b","i","1","a",1,"f",0])",
       "invalid length 8, expected struct Snapshot with 12 elements"},
      {R"({"boot":"b","port":-1})", "invalid value: integer `-1`, expected u16"},
      {"5", "invalid type: integer `5`, expected struct Snapshot"},
  });
}

// The first row must come back unchanged, so a field dropped or renamed at any depth of the answer
// shows up here.
TEST(OwnerState, AnAnswerHoldsTheStateAndTheResult) {
  // The explicit std::string is needed because device is a plain pointer, and two pointers can't
  // be added.
  std::string info =
      std::string(R"({"device":)") + device +
      R"(,"platform":"linux","first":0,"last":5,"address":"a","count":1,)"
      R"("inviter":"me","expires":null,"connected":true,"letters":false,"own":true})";
  std::string machine =
      R"({"id":"m","revision":0,"target":{"name":"n","host":"h","user":"u","port":22,)"
      R"("instance":"main","identity":""},"key":{"line":"ssh-ed25519 AA","fingerprint":"SHA256:x"},)"
      R"("enabled":true})";
  std::string policy =
      R"({"enabled":true,"places":["local"],"muted":[{"place":"m","uuid":"u","pane":"1"}],)"
      R"("gemini":false,"endpoint":"e","model":"m","seconds":0,"no_think":false,"reuse":true,)"
      R"("tree":true,"status":true,"scroll":false})";
  std::string setting =
      R"({"id":"i","value":"v","source":"s","note":"n","section":"cli","kind":"once","route":null})";
  // The update is given here although it may be left out: it would be written back as an empty
  // text, and the answer would no longer equal its input.
  std::string state = R"({"server":)" + status(R"("update":"",)") + R"(,"revision":9,"devices":[)" +
                      info + R"(],"pairing":{"generation":"","seconds_left":0,"spent":false},)" +
                      R"("machines":[)" + machine + R"(],"policy":)" + policy +
                      R"(,"has_key":false,"model_health":"",)" +
                      R"("prefs":{"display_name":"x","invite_host":"","default_invite_ttl":600},)" +
                      R"("settings":[)" + setting + "]}";
  std::string plan =
      R"({"kind":"plan","plan":{"route":{"id":"m","revision":1},"inspection":{"uid":"0",)"
      R"("arch":"x86_64","path":"/","version":null},"version":"3","sha256":"00"}})";
  expect_reread<owner::ResponseV3>({
      {R"({"version":3,"snapshot":)" + state + R"(,"result":)" + plan + "}", nullptr},
      {"[3," + state + "]", "invalid length 2, expected struct ResponseV3 with 3 elements"},
  });
  // The older snapshot knows no prefs and refuses the newer state. As prefs stands before settings
  // in the text, the error names it and not the settings' additional codes.
  expect_reread<owner::Snapshot>({
      {state,
       "unknown field `prefs`, expected one of `server`, `revision`, `devices`, `pairing`, "
       "`machines`, `policy`, `has_key`, `model_health`, `settings`"},
  });
}

// The usual lifetime is 600, also when an array ends before it. Only an absent field takes the
// default; null is an error.
TEST(OwnerState, AServerThatTellsNoPreferencesHasTheUsualOnes) {
  expect_reread<owner::ServerPrefs>({
      {"{}", R"({"display_name":"","invite_host":"","default_invite_ttl":600})"},
      {R"(["a","b"])", R"({"display_name":"a","invite_host":"b","default_invite_ttl":600})"},
      {R"({"default_invite_ttl":null})", "invalid type: null, expected u64"},
  });
}

// An extra field is dropped from the object form of "done", but an extra element in its array form
// is refused. The length in that error leaves out the tag, so ["done",1] counts as 1. An empty
// array has no element for the tag and is reported as a missing kind.
TEST(OwnerState, ResultsAreNamedByTheirKind) {
  expect_reread<owner::OutcomeV3>({
      {R"({"kind":"done","more":[]})", R"({"kind":"done"})"},
      {R"({"message":"m","kind":"message"})", R"({"kind":"message","message":"m"})"},
      {R"(["message","m"])", R"({"kind":"message","message":"m"})"},
      {R"({"kind":"message","message":null})", "invalid type: null, expected a string"},
      {R"({"kind":"panes","place":"p","panes":[]})", nullptr},
      {R"(["done",1])", "invalid length 1, expected struct variant Outcome::Done with 0 elements"},
      {"[]", "missing field `kind`"},
  });
  // The older result has no "panes", so the same text that the newer one reads is an unknown
  // variant here.
  expect_reread<owner::Outcome>({
      {R"({"kind":"panes","place":"p","panes":[]})",
       "unknown variant `panes`, expected one of `done`, `invitation`, `key`, `inspected`, `plan`, "
       "`message`"},
      {"true", "invalid type: boolean `true`, expected internally tagged enum Outcome"},
  });
}

// The id belongs to some actions only: "snapshot" drops it as an extra field, "invite" keeps it.
// Action names are matched with their case, and the text "true" does not stand for a boolean.
TEST(OwnerAction, CarriesWhatItIsAboutUnchanged) {
  // The key is the greatest u64 and must come back digit for digit, since the decision refers to
  // this very request.
  std::string ask = R"({"key":18446744073709551615,"id":"a","name":"n","corvel":true,"guard":"g"})";
  expect_reread<owner::Action>({
      {R"({"id":"x","action":"snapshot"})", R"({"action":"snapshot"})"},
      {R"({"id":"x","action":"invite"})", R"({"action":"invite","id":"x"})"},
      {R"({"action":"decide","ask":)" + ask + R"(,"allow":false,"read":true})", nullptr},
      {std::string(R"({"action":"files","device":)") + device + R"(,"read":true})", nullptr},
      {R"({"action":"pair","id":"i","nonce":"n","read":"true"})",
       "invalid type: string \"true\", expected a boolean"},
      {R"({"action":"revoke","device":{"id":"d","name":"n","corvel":true,"rights":"r","guard":"g"}})",
       "missing field `files`"},
      {R"({"action":"Pair"})",
       "unknown variant `Pair`, expected one of `snapshot`, `invite`, `pair`, `decide`, `files`, "
       "`revoke`"},
  });
}

}  // namespace
}  // namespace headless
