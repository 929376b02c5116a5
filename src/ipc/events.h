#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "base/json.h"

namespace kq {

// An event for the pages. Each of our pages receives it as {channel, args}.
struct IpcEvent {
    std::string channel;  // "connection:on-tree-changed"
    Json args = Json::array();
    std::string window;  // the label of the only window that gets the event; empty = all our pages
};

// Sends events to the pages, in the order in which they were emitted, even if different threads emit them.
// Events that are emitted before `connect` is called are kept until then. `emit` never waits and never fails.
class Events {
  public:
    // Sets the function that receives all events from now on. It runs on the thread that emits an event, and
    // handles only one event at a time.
    void connect(std::function<void(IpcEvent)> receiver);
    void emit(IpcEvent event);

  private:
    std::mutex mutex;
    std::function<void(IpcEvent)> deliver;
    std::vector<IpcEvent> early;
};

// Sends an event with one argument to all our pages, which is the usual case.
inline void emit_event(Events& events, std::string channel, Json argument) {
    events.emit({std::move(channel), Json::array({std::move(argument)}), ""});
}

}  // namespace kq
