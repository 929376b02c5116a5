#pragma once

#include <deque>

#include "session/session.h"

namespace kq {

// Adds the server's history of a conversation, its answer to "conversationhistory", to the tab's messages.
// Messages that are there already are not added again. The messages of all conversations stay ordered by
// time.
void merge_history(std::deque<Json>& messages, const std::string& conversation,
                   const std::vector<PropertyMap>& rows, const Session& session);

}  // namespace kq
