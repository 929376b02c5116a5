#pragma once

namespace kq {

// Sets the name of the calling thread (at most 15 bytes) and asks the system for a higher priority, because
// late sound is lost. If the system refuses, the thread runs with the normal priority.
void begin_sound_thread(const char* name);

}  // namespace kq
