#pragma once

#include "base/json.h"
#include "runtime/single_flight.h"

namespace kq {

// A view that pages request again and again. Requests at the same time share one request to the server, and a
// recent answer is used again.
class PolledView {
  public:
    Task<Json> get(Runtime& runtime, milliseconds fresh_for, std::function<Task<Json>()> ask);
    const Json& last() const { return view; }  // null before the first answer

  private:
    Json view;
    std::optional<Time> taken;
    SingleFlight<Json> answers;
};

}  // namespace kq
