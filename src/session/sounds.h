#pragma once

#include <string_view>

#include "session/session.h"

namespace kq {

// The sound-pack event that a notification stands for, "" when it makes no sound. The session is the one
// before the notification is applied. `suppressed`: the own client has just been moved, which makes others
// come and go.
std::string_view sound_event_key(const Session& session, const Command& notification, bool suppressed);

}  // namespace kq
