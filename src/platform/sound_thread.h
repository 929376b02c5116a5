#pragma once

#include <sys/types.h>

namespace kq {

// Sets the name of the calling thread (at most 15 bytes) and asks the system for a higher priority, because
// late sound is lost. If the system refuses, the thread runs with the normal priority.
void begin_sound_thread(const char* name);

// Asks the system's service for priorities to raise the one of a thread of this process, and waits for the
// answer. `begin_sound_thread` calls this if the user may not raise it.
void ask_for_priority(pid_t thread);

}  // namespace kq
