#pragma once

#include <string_view>

#include "session/session.h"

namespace kq {

// Returns the name of the sound that the program plays for a notification from the server, such as
// "server.edited"; "" = no sound. Call this before the notification changes the session. Set `suppressed` if
// the user was just moved to another channel. Many people then only seem to join or leave, and this must not
// cause sounds.
std::string_view sound_event_key(const Session& session, const Command& notification, bool suppressed);

}  // namespace kq
