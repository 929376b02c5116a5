#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "base/json.h"

namespace kq {

// What happened, on its way to the pages: the record {channel, args} that every page of ours receives.
struct IpcEvent {
    std::string channel;  // "connection:on-tree-changed"
    Json args = Json::array();
    std::string window;  // label of the only window that gets it; empty = all of ours
};

// The one stream of events to the pages. Events leave in the order in which they were emitted, whatever the
// thread; those emitted before the pages exist wait for them. Emitting never waits and never fails.
class Events {
  public:
    // Where events go from now on; called on the emitting thread, one event at a time.
    void connect(std::function<void(IpcEvent)> receiver);
    void emit(IpcEvent event);

  private:
    std::mutex mutex;
    std::function<void(IpcEvent)> deliver;
    std::vector<IpcEvent> early;
};

// The usual event with one argument.
inline void emit_event(Events& events, std::string channel, Json argument) {
    events.emit({std::move(channel), Json::array({std::move(argument)}), ""});
}

}  // namespace kq
