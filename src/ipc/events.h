#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "base/json.h"

namespace kq {

// An event for the pages. Every page of ours receives it as the record {channel, args}.
struct IpcEvent {
    std::string channel;  // "connection:on-tree-changed"
    Json args = Json::array();
    std::string window;  // label of the only window that gets it; empty = all our pages
};

// The one stream of events to the pages. Events leave in the order in which they were emitted, whatever the
// thread; those emitted before the pages exist wait for them. Emitting never waits and never fails.
class Events {
  public:
    // Sets the function that receives all events from now on. It is called on the emitting thread, for one
    // event at a time.
    void connect(std::function<void(IpcEvent)> receiver);
    void emit(IpcEvent event);

  private:
    std::mutex mutex;
    std::function<void(IpcEvent)> deliver;
    std::vector<IpcEvent> early;
};

// Emits an event with one argument to all pages of ours, the usual case.
inline void emit_event(Events& events, std::string channel, Json argument) {
    events.emit({std::move(channel), Json::array({std::move(argument)}), ""});
}

}  // namespace kq
