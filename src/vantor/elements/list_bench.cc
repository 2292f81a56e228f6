// Scrolling through lists, a row with each frame. A long list must cost no more than a
// short one.
#include <benchmark/benchmark.h>

#include "vantor/elements/div.h"
#include "vantor/elements/fake/shown_view.h"
#include "vantor/elements/list.h"
#include "vantor/elements/uniform_list.h"

namespace vantor {
namespace {

void add_rows(const ListRows& rows) {
  for (size_t row : rows)
    rows.add(div().row().px(4).child(fmt::format("row {}", row)).child(div().size(12)));
}

struct Uniform {
  size_t count;
  AnyElement render(Window&, EntityContext<Uniform>&) {
    return uniform_list("rows", count, [](const ListRows& rows, Window&, App&) { add_rows(rows); })
        .size_full();
  }
};

struct Variable {
  ListState state;
  explicit Variable(size_t count) : state(count, ListAlignment::Top, 100) {}
  AnyElement render(Window&, EntityContext<Variable>&) {
    return list(state, [](const ListRows& rows, Window&, App&) { add_rows(rows); }).size_full();
  }
};

template <class V>
void scroll(benchmark::State& state) {
  ShownView<V> shown(static_cast<size_t>(state.range(0)));
  shown.system->resize({400, 800});
  WheelScroll wheel{.position = {50, 50}, .delta = {.amount = {0, -20}}};
  // Down and up again within the rows that a short list has.
  for (int frame = 0; auto _ : state) {
    if (frame++ % 40 == 0) wheel.delta.amount.y = -wheel.delta.amount.y;
    shown.input(wheel);
  }
}
BENCHMARK(scroll<Uniform>)->Arg(100)->Arg(1'000'000)->Unit(benchmark::kMicrosecond);
BENCHMARK(scroll<Variable>)->Arg(100)->Arg(1'000'000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace vantor
