// What only the whole program can tell. tests/e2e/measure.mjs starts and drives it.

#include <benchmark/benchmark.h>

#include <cstdio>

namespace {

double measure(benchmark::State& state, const std::string& what) {
    double number = 0;
    FILE* output = popen(("node tests/e2e/measure.mjs " + what).c_str(), "r");
    bool is_there = output && std::fscanf(output, "%lf", &number) == 1;
    if (!output || pclose(output) != 0 || !is_there) state.SkipWithError("the program did not show its page");
    return number;
}

void start_to_first_page(benchmark::State& state) {
    for (auto _ : state) state.SetIterationTime(measure(state, "start"));
}
BENCHMARK(start_to_first_page)->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);

void request_round_trip(benchmark::State& state) {
    double each =
        measure(state, "requests " + std::to_string(state.max_iterations)) / double(state.max_iterations);
    for (auto _ : state) state.SetIterationTime(each);
}
BENCHMARK(request_round_trip)->UseManualTime()->Iterations(2000)->Unit(benchmark::kMicrosecond);

void idle_memory(benchmark::State& state) {
    for (auto _ : state)
        state.counters["bytes"] =
            benchmark::Counter(measure(state, "memory"), {}, benchmark::Counter::kIs1024);
}
BENCHMARK(idle_memory)->Iterations(1);

void processor_use(benchmark::State& state) {
    for (auto _ : state)
        state.counters["percent"] = measure(state, "processor " + std::to_string(state.range(0)));
}
BENCHMARK(processor_use)->ArgName("talkers")->Arg(0)->Arg(1)->Arg(50)->Iterations(1);

}  // namespace
