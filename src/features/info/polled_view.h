#pragma once

#include "base/json.h"
#include "runtime/shared_answers.h"

namespace kq {

// A view for which pages ask again and again. The server makes one answer for all who ask at the same time,
// and no other as long as that one is fresh.
class PolledView {
  public:
    Task<Json> get(Runtime& runtime, milliseconds fresh_for, std::function<Task<Json>()> ask);
    const Json& last() const { return view; }  // null as long as there was none

  private:
    Json view;
    std::optional<Time> taken;
    SharedAnswers<Json> answers;
};

}  // namespace kq
