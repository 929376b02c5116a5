#pragma once

namespace kq {

// Names the calling thread (at most 15 bytes) and asks the system to let it run before others, because sound
// that comes late is lost. If the system does not allow that, the thread runs like all others.
void begin_sound_thread(const char* name);

}  // namespace kq
