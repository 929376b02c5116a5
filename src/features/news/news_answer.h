#pragma once

#include "base/json.h"

namespace kq {

// Turns the answer of the news service, {"ok": true, "items": [{"id": 7, "text": "...", "sort_order": 1,
// "url": "..."}]}, into the list for pages, in the order of "sort_order". One invalid item makes the whole
// answer invalid.
Result<Json> read_news(const Json& answer);

}  // namespace kq
