#pragma once

#include <string_view>

#include "session/session.h"

namespace kq {

// The sound-pack event for a notification; "" when it makes no sound. `session` is the state before the
// notification is applied. `suppressed`: the user has just been moved, which makes others come and go.
std::string_view sound_event_key(const Session& session, const Command& notification, bool suppressed);

}  // namespace kq
