/*
 * Passes events to one receiver, and stores them while there is none.
 */
#include "ipc/events.h"

#include <utility>

namespace kq {

void Events::connect(std::function<void(IpcEvent)> receiver) {
    std::lock_guard lock(mutex);
    deliver = std::move(receiver);
    if (!deliver) return;
    // The lock is still held here and in `emit`, so the receiver must not call `emit` itself.
    for (IpcEvent& event : std::exchange(early, {})) deliver(std::move(event));
}

void Events::emit(IpcEvent event) {
    std::lock_guard lock(mutex);
    if (deliver)
        deliver(std::move(event));
    else
        early.push_back(std::move(event));
}

}  // namespace kq
