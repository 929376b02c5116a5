#pragma once

#include "base/json.h"

namespace kq {

// What the news service answers, {"ok": true, "items": [{"id": 7, "text": "...", "sort_order": 1, "url":
// "..."}]}, as the list that pages get, in its order. One broken item is an error for all.
Result<Json> read_news(const Json& answer);

}  // namespace kq
