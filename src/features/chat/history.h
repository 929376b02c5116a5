#pragma once

#include <deque>

#include "session/session.h"

namespace kq {

// Adds the server's history of a conversation to `messages`, the messages of the tab. `rows` is the server's
// answer to "conversationhistory". Messages that the tab already has are not added again. `messages` stays
// sorted by time, across all conversations.
void merge_history(std::deque<Json>& messages, const std::string& conversation,
                   const std::vector<PropertyMap>& rows, const Session& session);

}  // namespace kq
