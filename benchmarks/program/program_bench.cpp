// Measures the whole program, which tests/e2e/measure.mjs and measure-screen.mjs start and control.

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

// The last argument of each benchmark is the number of running plugins.
std::string with_plugins(benchmark::State& state, int argument = 0) {
    return "--plugins " + std::to_string(state.range(argument)) + " ";
}

void start_to_first_page(benchmark::State& state) {
    for (auto _ : state) state.SetIterationTime(measure(state, with_plugins(state) + "start"));
}
BENCHMARK(start_to_first_page)
    ->UseManualTime()
    ->ArgName("plugins")
    ->Arg(0)
    ->Arg(10)
    ->Iterations(5)
    ->Unit(benchmark::kMillisecond);

void first_page_to_plugins(benchmark::State& state) {
    for (auto _ : state) state.SetIterationTime(measure(state, with_plugins(state) + "plugins"));
}
BENCHMARK(first_page_to_plugins)
    ->UseManualTime()
    ->ArgName("plugins")
    ->Arg(10)
    ->Iterations(5)
    ->Unit(benchmark::kMillisecond);

void call_of_plugin(benchmark::State& state) {
    for (auto _ : state)
        state.SetIterationTime(measure(state, "--plugins 1 call " +
                                                  std::string(state.range(0) ? "blocking" : "free") + " " +
                                                  std::to_string(double(state.range(1)) / 100)));
}
BENCHMARK(call_of_plugin)
    ->UseManualTime()
    ->ArgNames({"blocking", "percent"})
    ->ArgsProduct({{0, 1}, {50, 95}})
    ->Iterations(1)
    ->Unit(benchmark::kMicrosecond);

void request_round_trip(benchmark::State& state) {
    double each =
        measure(state, "requests " + std::to_string(state.max_iterations)) / double(state.max_iterations);
    for (auto _ : state) state.SetIterationTime(each);
}
BENCHMARK(request_round_trip)->UseManualTime()->Iterations(2000)->Unit(benchmark::kMicrosecond);

void idle_memory(benchmark::State& state) {
    for (auto _ : state)
        state.counters["bytes"] = benchmark::Counter(measure(state, with_plugins(state) + "memory"), {},
                                                     benchmark::Counter::kIs1024);
}
BENCHMARK(idle_memory)->ArgName("plugins")->Arg(0)->Arg(10)->Iterations(1);

void processor_use(benchmark::State& state) {
    for (auto _ : state)
        state.counters["percent"] =
            measure(state, with_plugins(state, 1) + "processor " + std::to_string(state.range(0)));
}
BENCHMARK(processor_use)
    ->ArgNames({"talkers", "plugins"})
    ->Args({0, 0})
    ->Args({1, 0})
    ->Args({50, 0})
    ->Args({0, 10})
    ->Iterations(1);

void shared_screen(benchmark::State& state) {
    for (auto _ : state) {
        FILE* output = popen("node tests/e2e/measure-screen.mjs", "r");
        char name[50];
        double number;
        while (output && std::fscanf(output, "%49s %lf", name, &number) == 2) state.counters[name] = number;
        if (!output || pclose(output) != 0) state.SkipWithError("nobody saw the screen to the end");
    }
}
BENCHMARK(shared_screen)->Iterations(1);

}  // namespace
