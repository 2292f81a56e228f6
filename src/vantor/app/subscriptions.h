// Lists of callbacks that may change while they are being called.
//
//   SubscriberSet<int> numbers;
//   Subscription subscription = numbers.insert([](int n) { ...; return true; });
//   subscription.activate();
//   numbers.notify(7);
//
// A callback that answers false is removed. Dropping the subscription removes it
// too. Whoever subscribes during a notification is first called by the next one;
// whoever leaves during it may still be called by it.
#pragma once
#include <algorithm>
#include <cstdint>
#include <functional>
#include <iterator>
#include <memory>
#include <utility>
#include <vector>

namespace vantor {

namespace detail {
class SubscriberList {
 public:
  virtual ~SubscriberList() = default;
  virtual void activate(uint64_t id) = 0;
  virtual void remove(uint64_t id) = 0;
};
}  // namespace detail

/// Keeps a callback subscribed. Nothing happens when the list is gone already.
class [[nodiscard]] Subscription {
 public:
  Subscription() = default;
  Subscription(std::weak_ptr<detail::SubscriberList> list, uint64_t id)
      : list_(std::move(list)), id_(id) {}
  Subscription(Subscription&& other) noexcept { swap(other); }
  Subscription& operator=(Subscription other) noexcept {
    swap(other);
    return *this;
  }
  ~Subscription() {
    if (auto list = list_.lock()) list->remove(id_);
  }

  /// The callback is called from now on.
  void activate() const { activation()(); }
  /// A function that does the same later. It doesn't keep the subscription.
  std::function<void()> activation() const {
    return [list = list_, id = id_] {
      if (auto living = list.lock()) living->activate(id);
    };
  }
  /// The callback stays as long as the list.
  void detach() { list_.reset(); }

 private:
  void swap(Subscription& other) noexcept {
    std::swap(list_, other.list_);
    std::swap(id_, other.id_);
  }

  std::weak_ptr<detail::SubscriberList> list_;
  uint64_t id_ = 0;
};

/// Callbacks are called in the order in which they subscribed. A notification of a
/// set that is being notified already does nothing. Main thread only.
template <class... Args>
class SubscriberSet {
 public:
  using Callback = std::move_only_function<bool(Args...)>;

  /// The callback is called from its activation on.
  Subscription insert(Callback callback) {
    if (!list_) list_ = std::make_shared<List>();
    auto& target = list_->running ? list_->newcomers : list_->subscribers;
    uint64_t id = list_->next_id++;
    target.push_back({id, false, false, std::move(callback)});
    return Subscription(list_, id);
  }

  /// Returns false where nobody can be called now.
  bool notify(Args... args) const {
    std::shared_ptr<List> list = list_;  // callbacks may destroy the set
    if (!list || list->running || list->subscribers.empty()) return false;
    list->running = true;
    for (Subscriber& subscriber : list->subscribers) {
      if (subscriber.active && !subscriber.callback(args...)) subscriber.removed = true;
    }
    list->running = false;
    list->settle();
    return true;
  }

  bool empty() const { return !list_ || (list_->subscribers.empty() && list_->newcomers.empty()); }

 private:
  struct Subscriber {
    uint64_t id;
    bool active;
    bool removed;
    Callback callback;
  };

  struct List final : detail::SubscriberList {
    std::vector<Subscriber> subscribers;  // by rising id
    std::vector<Subscriber> newcomers;    // of a running notification
    uint64_t next_id = 1;
    bool running = false;

    Subscriber* find(uint64_t id) {
      for (auto* part : {&subscribers, &newcomers}) {
        auto place = std::ranges::lower_bound(*part, id, {}, &Subscriber::id);
        if (place != part->end() && place->id == id) return &*place;
      }
      return nullptr;
    }
    void activate(uint64_t id) override {
      if (Subscriber* subscriber = find(id)) subscriber->active = true;
    }
    void remove(uint64_t id) override {
      Subscriber* subscriber = find(id);
      if (!subscriber) return;
      subscriber->removed = true;
      if (!running) settle();
    }
    /// Takes in the newcomers and lets the removed ones go.
    void settle() {
      std::ranges::move(newcomers, std::back_inserter(subscribers));
      newcomers.clear();
      // What a callback holds may subscribe or unsubscribe while it is destroyed.
      std::vector<Subscriber> gone;
      for (size_t i = 0; i < subscribers.size();) {
        if (!subscribers[i].removed) {
          ++i;
          continue;
        }
        gone.push_back(std::move(subscribers[i]));
        subscribers.erase(subscribers.begin() + static_cast<ptrdiff_t>(i));
      }
    }
  };

  std::shared_ptr<List> list_;
};

}  // namespace vantor
