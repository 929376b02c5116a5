#include "features/info/polled_view.h"

namespace kq {

Task<Json> PolledView::get(Runtime& runtime, milliseconds fresh_for, std::function<Task<Json>()> ask) {
    if (taken && runtime.now() - *taken < fresh_for) co_return view;
    if (std::exchange(asking, true)) {
        auto [sender, receiver] = make_reply<Result<Json>>(runtime);
        waiting.push_back(std::move(sender));
        auto answer = co_await receiver.wait();
        co_return answer.value_or(fail("Verbindung geschlossen"));
    }
    auto answer = co_await ask();
    asking = false;
    if (answer) {
        view = *answer;
        taken = runtime.now();
    }
    for (auto& other : std::exchange(waiting, {})) other.send(answer);
    co_return answer;
}

}  // namespace kq
