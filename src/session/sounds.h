#pragma once

#include <string_view>

#include "session/session.h"

namespace kq {

// Returns the sound pack's event for a notification, or "" if there is no sound. Call this before the
// notification changes the session. `suppressed`: the user was just moved, so that many people seem to join
// or leave.
std::string_view sound_event_key(const Session& session, const Command& notification, bool suppressed);

}  // namespace kq
