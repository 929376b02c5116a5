#include "features/info/polled_view.h"

namespace kq {

Task<Json> PolledView::get(Runtime& runtime, milliseconds fresh_for, std::function<Task<Json>()> ask) {
    if (taken && runtime.now() - *taken < fresh_for) co_return view;
    co_return co_await answers.get(runtime, [&]() -> Task<Json> {
        view = CO_TRY(co_await ask());
        taken = runtime.now();
        co_return view;
    });
}

}  // namespace kq
