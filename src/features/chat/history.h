#pragma once

#include <deque>

#include "session/session.h"

namespace kq {

// Adds what the server has kept of a conversation, as it answers "conversationhistory", without the messages
// that are there already. All conversations of the tab stay in the order of time.
void merge_history(std::deque<Json>& messages, const std::string& conversation,
                   const std::vector<PropertyMap>& rows, const Session& session);

}  // namespace kq
