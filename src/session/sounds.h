#pragma once

#include <string_view>

#include "session/session.h"

namespace kq {

// Returns which sound the program plays for a notification from the server: its name in the sound pack, such
// as "server.edited"; "" = none. Call this before the notification changes the session. Set `suppressed` if
// the user was just moved to another channel: many people then only seem to join or leave, and must not cause
// sounds.
std::string_view sound_event_key(const Session& session, const Command& notification, bool suppressed);

}  // namespace kq
