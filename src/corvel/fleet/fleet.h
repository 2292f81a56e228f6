// What a terminal view knows of the machines behind its server, and what it does about them.
//
//   if (auto fetch = fleet.begin_fetch(FetchFor::User)) { ... list_fleet_machines() elsewhere ... }
//   ...
//   auto news = fleet.finish_fetch(*fetch, std::move(result), now);
//   if (news.changes_view) redraw();
//   if (news.is_followed) { ... at fleet.next_fetch(): begin again ... }
//
// Answers that come too late change nothing. Main thread only.
#pragma once
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/instant.h"
#include "base/result.h"
#include "headless/records/gateway.h"

namespace corvel {

class Fleet {
 public:
  using Catalog = headless::gateway::Catalog;
  using Place = headless::gateway::Place;

  /// A view of a machine begins with the list of the view that it was chosen in.
  explicit Fleet(std::shared_ptr<const Catalog> catalog = {}) : catalog_(std::move(catalog)) {}
  ~Fleet() { leave(); }
  Fleet(const Fleet&) = delete;
  Fleet& operator=(const Fleet&) = delete;

  // ---- What is shown ----

  /// Null where there is none. Another object after each change.
  const std::shared_ptr<const Catalog>& catalog() const { return catalog_; }
  /// A line for the user; often empty.
  std::string_view notice() const;
  /// Takes its place until something else happens.
  void say(std::string notice) { notice_ = std::move(notice); }

  // ---- The list ----

  /// Between the end of a fetch and the next one.
  static constexpr std::chrono::seconds rest{30};

  struct Fetch {
    uint64_t number = 0;
    std::stop_token cancel;
  };
  enum class FetchFor { User, Itself };
  /// None while another one is under way, and for a view that was left.
  std::optional<Fetch> begin_fetch(FetchFor whom);

  struct Fetched {
    bool changes_view = false;
    /// The list is to be fetched again after a rest.
    bool is_followed = false;
  };
  Fetched finish_fetch(const Fetch& fetch, base::Result<Catalog> result, base::Instant now);
  /// Sooner only the user asks: each fetch may be a login of its own, and servers lock out whoever
  /// logs in too often.
  base::Instant next_fetch() const { return next_fetch_; }

  // ---- Going to a machine ----

  struct Opening {
    Place place;
    std::stop_token cancel;
  };
  /// Takes the place of an earlier one. None where the list has no such machine any more.
  std::optional<Opening> begin_opening(const headless::Route& route);

  enum class Opened {
    Ignored,   // it was called off; nothing has changed
    NotShown,  // the view has something to say, or shows less
    Shown,     // the machine takes the view's place
  };
  /// `is_busy`: the user has begun something in the view that must not go away.
  Opened finish_opening(const Opening& opening, bool succeeded, bool is_busy);

  // ---- The view itself ----

  /// It shows another server's terminal. The list stays, for when this one is shown again.
  void step_aside();
  /// It shows its terminal no more. What is under way is called off.
  void leave();
  bool is_left() const { return is_left_; }
  /// It is shown again, perhaps with a word about why.
  void come_back(std::string notice);

 private:
  const Place* find(const headless::Route& route) const;

  std::shared_ptr<const Catalog> catalog_;
  std::string notice_;
  bool is_left_ = false;

  uint64_t last_fetch_ = 0;
  base::Instant next_fetch_;
  FetchFor last_fetch_for_ = FetchFor::Itself;
  // Without a state while nothing is under way.
  std::stop_source fetch_{std::nostopstate};
  std::stop_source opening_{std::nostopstate};
};

}  // namespace corvel
