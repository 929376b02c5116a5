#include "platform/sound_thread.h"

#include <pthread.h>
#include <sys/resource.h>
#include <systemd/sd-bus.h>
#include <unistd.h>

#include <cstdint>
#include <thread>

namespace kq {
namespace {

constexpr int like_the_sound_server = -11;

}  // namespace

void begin_sound_thread(const char* name) {
    pthread_setname_np(pthread_self(), name);
    // on Linux this changes only the calling thread
    if (setpriority(PRIO_PROCESS, 0, like_the_sound_server) == 0) return;
    // Most users may not raise a priority themselves. The service that may do it can take long to answer, so
    // nothing waits for this thread.
    std::thread([thread = gettid()] {
        pthread_setname_np(pthread_self(), "kq-priority");
        ask_for_priority(thread);
    }).detach();
}

void ask_for_priority(pid_t thread) {
    constexpr const char* service = "org.freedesktop.RealtimeKit1";
    sd_bus* bus = nullptr;
    if (sd_bus_open_system(&bus) < 0) return;
    sd_bus_call_method(bus, service, "/org/freedesktop/RealtimeKit1", service, "MakeThreadHighPriority",
                       nullptr, nullptr, "ti", std::uint64_t(thread), like_the_sound_server);
    sd_bus_close_unref(bus);
}

}  // namespace kq
