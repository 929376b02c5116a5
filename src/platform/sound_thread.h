#pragma once

namespace kq {

// Names the calling thread (at most 15 bytes) and asks the system to let it run before others: sound that
// comes late is lost. Where the user may not ask for that, it runs like all others.
void begin_sound_thread(const char* name);

}  // namespace kq
