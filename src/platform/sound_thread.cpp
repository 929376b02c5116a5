#include "platform/sound_thread.h"

#include <pthread.h>
#include <sys/resource.h>

namespace kq {

void begin_sound_thread(const char* name) {
    constexpr int like_the_sound_server = -11;
    pthread_setname_np(pthread_self(), name);
    setpriority(PRIO_PROCESS, 0, like_the_sound_server);  // on Linux this changes only the calling thread
}

}  // namespace kq
