/*
 * Keeps what a list of machines shows: the last catalog, a notice, and at most one fetch and one
 * opening under way. Each begin call hands out a stop token, and the matching finish call takes
 * the result only if it belongs to the latest call, so that late answers change nothing. A stop
 * source without a state means that nothing is under way.
 */
#include "corvel/fleet/fleet.h"

#include <algorithm>
#include <utility>

namespace corvel {

using headless::gateway::Caption;

namespace {

constexpr char fetching[] = "Получаем каталог машин…";
constexpr char no_catalog[] =
    "Каталог машин недоступен. Проверьте права и версию Headless; старый шлюз поддерживает только "
    "локальные сессии.";

// finish_fetch() drops a catalog that counts as the same, so a field whose change should reach the
// view has to be compared here.
bool is_same(const Fleet::Catalog& a, const Fleet::Catalog& b) {
  auto same_place = [](const Fleet::Place& x, const Fleet::Place& y) {
    return x.route == y.route && x.name == y.name;
  };
  auto same_caption = [](const Caption& x, const Caption& y) {
    return x.key == y.key && x.text == y.text && x.updated == y.updated;
  };
  return a.tree == b.tree && a.status == b.status && a.scroll == b.scroll &&
         std::ranges::equal(a.places, b.places, same_place) &&
         std::ranges::equal(a.captions, b.captions, same_caption);
}

/// Ends what the source was for.
void stop(std::stop_source& source) {
  // The source is emptied before the stop is requested, so callbacks that run during the request
  // find it idle already. Without a state, the request does nothing.
  std::exchange(source, std::stop_source(std::nostopstate)).request_stop();
}

}  // namespace

std::string_view Fleet::notice() const {
  return opening_.stop_possible() ? "Подключение…" : std::string_view(notice_);
}

// ---- The list ----

std::optional<Fleet::Fetch> Fleet::begin_fetch(FetchFor whom) {
  if (is_left_ || fetch_.stop_possible()) return std::nullopt;
  fetch_ = std::stop_source();
  last_fetch_for_ = whom;
  // A fetch that the user didn't ask for leaves the notice alone.
  if (whom == FetchFor::User) notice_ = fetching;
  return Fetch{++last_fetch_, fetch_.get_token()};
}

Fleet::Fetched Fleet::finish_fetch(const Fetch& fetch, base::Result<Catalog> result,
                                   base::Instant now) {
  if (is_left_ || fetch.number != last_fetch_) return {};
  stop(fetch_);
  next_fetch_ = now + rest;
  if (!result) {
    // Has to be worked out before the catalog and the notice are overwritten. A background fetch
    // that fails again, with no catalog and the same notice, is no news.
    bool is_news = catalog_ || last_fetch_for_ == FetchFor::User || notice_ != no_catalog;
    catalog_.reset();
    notice_ = no_catalog;
    return {.changes_view = is_news};
  }
  // What concerns a machine is still to be read.
  bool is_news = notice_ == fetching || notice_ == no_catalog;
  if (is_news) notice_.clear();
  if (!catalog_ || !is_same(*catalog_, *result)) {
    // The old catalog is replaced, not changed, so whoever shares it can go on reading it.
    catalog_ = std::make_shared<const Catalog>(*std::move(result));
    is_news = true;
  }
  return {.changes_view = is_news, .is_followed = true};
}

// ---- Going to a machine ----

const Fleet::Place* Fleet::find(const headless::Route& route) const {
  if (!catalog_) return nullptr;
  auto place = std::ranges::find(catalog_->places, route, &Place::route);
  // Points into the catalog and is valid only until that is replaced.
  return place == catalog_->places.end() ? nullptr : &*place;
}

std::optional<Fleet::Opening> Fleet::begin_opening(const headless::Route& route) {
  const Place* place = find(route);
  if (is_left_ || !place) return std::nullopt;
  // Comes after the checks, so a route that isn't in the catalog doesn't end an opening under way.
  stop(opening_);
  opening_ = std::stop_source();
  notice_.clear();
  return Opening{*place, opening_.get_token()};
}

Fleet::Opened Fleet::finish_opening(const Opening& opening, bool succeeded, bool is_busy) {
  // Tokens without a state are equal to each other, so comparing them isn't enough when nothing is
  // being opened.
  if (!opening_.stop_possible() || opening.cancel != opening_.get_token()) return Opened::Ignored;
  stop(opening_);
  notice_.clear();
  // The catalog may have changed in the meantime, so the route is looked up again.
  if (is_busy || !find(opening.place.route)) return Opened::NotShown;
  if (succeeded) return Opened::Shown;
  notice_ = "Машина недоступна или её маршрут изменился. Текущая сессия сохранена.";
  return Opened::NotShown;
}

// ---- The view itself ----

void Fleet::step_aside() {
  stop(opening_);
}

void Fleet::leave() {
  is_left_ = true;
  // Makes the number of a fetch under way outdated, so its result is refused even after
  // come_back().
  ++last_fetch_;
  stop(fetch_);
  stop(opening_);
}

void Fleet::come_back(std::string notice) {
  is_left_ = false;
  notice_ = std::move(notice);
}

}  // namespace corvel
