// What it costs to collect a frame.
#include <benchmark/benchmark.h>

#include "vantor/scene/scene.h"

namespace vantor {
namespace {

constexpr Bounds window{{0, 0}, {1920, 1080}};

/// 5,000 characters on a window with 500 coloured cells.
void paint_terminal(Scene& scene) {
  scene.insert_quad({.bounds = window, .content_mask = window});
  for (int i = 0; i < 500; ++i) {
    // 25 columns and 20 rows of cells that don't touch; the last one ends at 1896 by 1046, inside
    // the window.
    Point place{static_cast<float>(i % 25) * 76, static_cast<float>(i / 25) * 54};
    scene.insert_quad({.bounds = {place, {72, 20}}, .content_mask = window});
  }
  for (int i = 0; i < 5000; ++i) {
    // 125 columns and 40 rows. Characters 11 wide stand 15 apart, so none overlap, and the last
    // ends at 1873 by 1075.
    Point place{static_cast<float>(i % 125) * 15 + 2, static_cast<float>(i / 125) * 27 + 5};
    scene.insert_monochrome_sprite({.bounds = {place, {11, 17}}, .content_mask = window});
  }
}

void collect_terminal(benchmark::State& state) {
  Scene scene;
  for (auto _ : state) {
    scene.clear();
    paint_terminal(scene);
    scene.finish();
    benchmark::DoNotOptimize(scene.counts());
  }
}
BENCHMARK(collect_terminal);

/// The worst case: what is painted one after the other never lies side by side.
void collect_scattered(benchmark::State& state) {
  Scene scene;
  for (auto _ : state) {
    scene.clear();
    // The same seed in each round makes every round paint the same quads.
    uint32_t random = 1;
    for (int i = 0; i < 5000; ++i) {
      random = random * 1664525 + 1013904223;
      // The upper 24 bits make a fraction below 1 for x, and ten bits give y from 0 to 1023, so no
      // quad is clipped.
      Point place{static_cast<float>(random >> 8) / (1 << 24) * 1900,
                  static_cast<float>(random >> 16 & 0x3FF)};
      scene.insert_quad({.bounds = {place, {11, 17}}, .content_mask = window});
    }
    scene.finish();
    benchmark::DoNotOptimize(scene.counts());
  }
}
BENCHMARK(collect_scattered);

void replay_terminal(benchmark::State& state) {
  Scene painted;
  // Painted and finished once, outside the loop, so that it isn't timed.
  paint_terminal(painted);
  painted.finish();
  Scene scene;
  for (auto _ : state) {
    scene.clear();
    scene.replay_range(painted, 0, painted.paint_position());
    scene.finish();
    benchmark::DoNotOptimize(scene.counts());
  }
}
BENCHMARK(replay_terminal);

void walk_batches(benchmark::State& state) {
  Scene scene;
  paint_terminal(scene);
  scene.finish();
  for (auto _ : state) {
    // A walker can't be rewound, so each round takes a new one; the scene stays as it is.
    SceneBatches batches = scene.batches();
    while (auto batch = batches.next()) benchmark::DoNotOptimize(batch);
  }
}
BENCHMARK(walk_batches);

}  // namespace
}  // namespace vantor
