// 100,000 updates of entities, each with somebody who listens, and what a steady
// stream of them costs in memory: `allocations` must be 0.
#include <benchmark/benchmark.h>

#include "testing/allocations.h"
#include "vantor/app/app.h"
#include "vantor/app/element_state.h"
#include "vantor/platform/fake/fake_platform.h"

namespace vantor {
namespace {

// How many updates one round makes; `measure` multiplies it by the iterations to know how many
// deliveries to expect.
constexpr int updates = 100'000;

struct Counter {
  int count = 0;
};

void add(Counter& self, EntityContext<Counter>& cx) {
  ++self.count;
  cx.notify();
}

struct Listening {
  // Members go in reverse order, so subscriptions and entities are dropped while the application
  // still exists.
  std::shared_ptr<App> app = App::create(std::make_shared<FakePlatform>());
  std::vector<Entity<Counter>> entities;
  std::vector<Subscription> subscriptions;
  int heard = 0;

  explicit Listening(int count) {
    for (int i = 0; i < count; ++i) {
      entities.push_back(app->create_entity<Counter>());
      // The callback counts through `this`, so a Listening must stay where it was built.
      subscriptions.push_back(
          app->observe_entity(entities.back(), [this](App&) { return ++heard, true; }));
    }
    // An empty update still drains the queue at its end, so nothing left by the setup falls into
    // the measurement.
    app->update([](App&) {});
  }
};

void measure(benchmark::State& state, Listening& all, auto&& round) {
  // One uncounted round lets buffers grow to their full size; its deliveries are then dropped from
  // `heard`.
  round();
  all.heard = 0;
  size_t before = testing::allocations();
  for (auto _ : state) round();
  state.counters["allocations"] = static_cast<double>(testing::allocations() - before);
  // Each update notifies once and has one listener, so 3 iterations must give 300,000.
  if (all.heard != static_cast<int>(state.iterations()) * updates)
    state.SkipWithError("somebody wasn't told");
}

void one_entity_many_times(benchmark::State& state) {
  Listening all(1);
  measure(state, all, [&] {
    // Each call is an outermost update and delivers its own notification before the next begins.
    for (int i = 0; i < updates; ++i) all.entities[0].update(*all.app, add);
  });
}
BENCHMARK(one_entity_many_times)->Unit(benchmark::kMillisecond);

void many_entities_once(benchmark::State& state) {
  Listening all(updates);
  measure(state, all, [&] {
    for (const auto& entity : all.entities) entity.update(*all.app, add);
  });
}
BENCHMARK(many_entities_once)->Unit(benchmark::kMillisecond);

void many_entities_in_one_update(benchmark::State& state) {
  Listening all(updates);
  measure(state, all, [&] {
    // The outer update holds the depth at 1 and the inner ones reach 2, so nothing is delivered
    // until all 100,000 have run.
    all.app->update([&](App& app) {
      for (const auto& entity : all.entities) entity.update(app, add);
    });
  });
}
BENCHMARK(many_entities_in_one_update)->Unit(benchmark::kMillisecond);

/// What this layer does for a frame of 1,500 elements: memory from the arena,
/// their states, their key listeners, and the entities that they read.
void steady_frame(benchmark::State& state) {
  struct Press {
    int count = 0;
  };
  Listening all(40);
  Arena elements;
  // Two frames take turns, so the listeners of one survive while the other is drawn.
  struct Frame {
    KeyDispatchTree tree;
    Arena listeners;
  } frames[2];
  ElementStates states;

  auto draw = [&](Frame& frame) {
    // The tree goes first, because its listeners were made in the arena that is cleared next.
    frame.tree.clear();
    frame.listeners.clear();
    all.app->begin_frame();
    frame.tree.push_node();
    for (int i = 0; i < 1500; ++i) {
      auto element = elements.alloc(Press{i});
      ElementPath path = ElementPath() / "window" / "list" / i;
      // The first draw finds no state and stores the element's; later draws get that one back and
      // keep it.
      states.access<Press>(
          path, [&](std::optional<Press> last) { return std::pair(0, last.value_or(*element)); });
      if (i % 10 != 0) continue;
      frame.tree.push_node();
      frame.tree.set_focus_id({static_cast<uint32_t>(i), 1});
      frame.tree.add_key_listener(KeyListener(
          frame.listeners, [weak = all.entities[0].downgrade(), i](auto&&...) { (void)i; }));
      frame.tree.pop_node();
    }
    for (const auto& entity : all.entities) benchmark::DoNotOptimize(entity.read(*all.app)->count);
    all.app->begin_frame();
    states.finish_frame();
    elements.clear();
  };
  // Two draws for each of the two frames, so both have grown before allocations are counted.
  for (int i = 0; i < 4; ++i) draw(frames[i % 2]);
  size_t before = testing::allocations();
  int frame = 0;
  for (auto _ : state) draw(frames[frame++ % 2]);
  state.counters["allocations"] = static_cast<double>(testing::allocations() - before);
}
BENCHMARK(steady_frame)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace vantor
