#include <benchmark/benchmark.h>

#include "server/made_up_people.h"

namespace kq {
namespace {

// A channel has 100 talkers and one listener. Measures the work of the server and the listener for 20 ms of
// sound, which must take far less than 20 ms.
void hundred_talkers(benchmark::State& state) {
    Runtime runtime(Runtime::Timing::simulated);
    auto server = TestServer::start(runtime);
    add_talkers(runtime, server, 100);
    auto listener = HeadlessClient::join(
        runtime, [&](auto receiver) { return server->plug_in(std::move(receiver)); }, "Listener");
    std::int64_t heard = 0;
    listener->on_voice = [&](auto&) { ++heard; };
    runtime.run_for(seconds(1));
    heard = 0;
    for (auto _ : state) runtime.run_for(milliseconds(20));
    if (heard < 99 * std::int64_t(state.iterations())) state.SkipWithError("voice got lost");
}
BENCHMARK(hundred_talkers)->Unit(benchmark::kMillisecond);

// 500 clients join at the same time. Measures the time until a listener knows all of them.
void rush_of_500(benchmark::State& state) {
    for (auto _ : state) {
        Runtime runtime(Runtime::Timing::simulated);
        auto server = TestServer::start(runtime);
        auto listener = HeadlessClient::join(
            runtime, [&](auto receiver) { return server->plug_in(std::move(receiver)); }, "Listener");
        runtime.run_for(seconds(1));
        add_people(runtime, server, 500);
        runtime.run_for(seconds(1));
        if (listener->heard.size() < 500) return state.SkipWithError("clients got lost");
    }
}
BENCHMARK(rush_of_500)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace kq
