#include "ipc/events.h"

#include <mutex>
#include <vector>

namespace kq {

struct Events::State {
    std::mutex lock;
    std::function<void(IpcEvent)> deliver;
    std::vector<IpcEvent> early;
};

std::shared_ptr<Events::State> Events::make_state() { return std::make_shared<State>(); }

void Events::connect(std::function<void(IpcEvent)> deliver) {
    std::lock_guard lock(state->lock);
    state->deliver = std::move(deliver);
    if (!state->deliver) return;
    for (IpcEvent& event : std::exchange(state->early, {})) state->deliver(std::move(event));
}

void Events::emit(IpcEvent event) {
    std::lock_guard lock(state->lock);
    if (state->deliver)
        state->deliver(std::move(event));
    else
        state->early.push_back(std::move(event));
}

}  // namespace kq
