// What an action of the administration pages will do, complete with its data.
// A page keeps the step as JSON text and reads it back when somebody chooses
// the action; the text never leaves the client.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "headless/records/owner_devices.h"
#include "headless/records/ssh_profile.h"

namespace headless::admin {

// ---- Work on a server's service and releases ----

enum class ServiceVerb { Start, Stop, Restart, Enable, Disable, Linger };

/// Shows what the verb will do and asks for consent.
struct ReviewVerb {
  ServiceVerb verb = ServiceVerb::Start;
  friend bool operator==(const ReviewVerb&, const ReviewVerb&) = default;
};
struct ApplyVerb {
  ServiceVerb verb = ServiceVerb::Start;
  /// The state that the review showed; the server refuses when it has moved on.
  std::string guard;
  friend bool operator==(const ApplyVerb&, const ApplyVerb&) = default;
};
/// Asks for the folder of a local Preview release, then checks its key.
struct ChoosePreview {
  friend bool operator==(const ChoosePreview&, const ChoosePreview&) = default;
};
struct CheckPreviewKey {
  friend bool operator==(const CheckPreviewKey&, const CheckPreviewKey&) = default;
};
/// Finds the release that would be installed.
struct PlanRelease {
  profile::Source source;
  friend bool operator==(const PlanRelease&, const PlanRelease&) = default;
};
/// Installs the release that a plan found.
struct Delivery {
  profile::Source source;
  std::string version;
  /// SHA-256 of the archive.
  std::string digest;
  std::string guard;
  /// The server has no release yet.
  bool initial = false;
  friend bool operator==(const Delivery&, const Delivery&) = default;
};
using Task =
    std::variant<ReviewVerb, ApplyVerb, ChoosePreview, CheckPreviewKey, PlanRelease, Delivery>;

/// The page that the operation was chosen on.
enum class AdminPage { Management, Operations };

// ---- One job on the server of a saved profile ----

struct Operation {
  AdminPage page = AdminPage::Management;
  Task task;
  friend bool operator==(const Operation&, const Operation&) = default;
};
struct Forget {
  friend bool operator==(const Forget&, const Forget&) = default;
};
/// Asks for consent to an owner action, then sends it. `boot` names the run of
/// the gateway that the page showed.
struct ConfirmAction {
  std::string boot;
  owner::Action op;
  friend bool operator==(const ConfirmAction&, const ConfirmAction&) = default;
};
struct ApplyAction {
  std::string boot;
  owner::Action op;
  friend bool operator==(const ApplyAction&, const ApplyAction&) = default;
};
struct PairClient {
  std::string boot;
  profile::Pair pair;
  /// This client may read files too.
  bool read = false;
  friend bool operator==(const PairClient&, const PairClient&) = default;
};
using Job = std::variant<Operation, Forget, ConfirmAction, ApplyAction, PairClient>;

// ---- Steps ----

/// Trusts a server's host key and checks the login.
struct Trust {
  std::optional<std::string> alias;
  /// The saved profile that the new one replaces.
  std::optional<profile::Entry> replace;
  profile::SshTarget target;
  HostKey key;
  std::string instance;
  uint16_t port = 0;
  friend bool operator==(const Trust&, const Trust&) = default;
};
/// Creates an owner's account through a root login.
struct Bootstrap {
  profile::SshTarget target;
  HostKey key;
  std::string instance;
  uint16_t port = 0;
  std::string login;
  std::string pubkey;
  friend bool operator==(const Bootstrap&, const Bootstrap&) = default;
};
struct Act {
  profile::Entry entry;
  Job job;
  friend bool operator==(const Act&, const Act&) = default;
};
using Step = std::variant<Trust, Bootstrap, Act>;

/// Fails only where a path is no text.
base::Result<std::string> serialize_admin_task(const Step& step);
base::Result<Step> read_admin_task(std::string_view text);

const json::Names& describe(json::For<ServiceVerb>);
const json::Names& describe(json::For<AdminPage>);
const json::Choices& describe(json::For<Task>);
const json::Choices& describe(json::For<Job>);
const json::Choices& describe(json::For<Step>);

}  // namespace headless::admin
