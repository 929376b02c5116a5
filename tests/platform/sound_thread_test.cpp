/*
 * Checks which thread number and priority ask_for_priority sends over D-Bus. PriorityService runs
 * on a private session bus and makes the system bus address point there too, so a request to the
 * system bus arrives at the fake. Its handler stores both numbers in atomics on the service's
 * thread, and the test reads them on its own.
 */
#include "platform/sound_thread.h"

#include <atomic>

#include "platform/own_service.h"

namespace kq {
namespace {

// Replaces the system's service that gives threads a higher priority.
struct PriorityService : OwnService {
    // Serves as the bus name and as the interface name.
    static constexpr auto name = "org.freedesktop.RealtimeKit1";
    PriorityService() : OwnService(name, "/org/freedesktop/RealtimeKit1", name, methods, this) {
        ::setenv("DBUS_SYSTEM_BUS_ADDRESS", std::getenv("DBUS_SESSION_BUS_ADDRESS"), 1);
    }
    ~PriorityService() { ::unsetenv("DBUS_SYSTEM_BUS_ADDRESS"); }

    std::atomic<std::uint64_t> thread = 0;
    std::atomic<int> priority = 0;

  private:
    static int take(sd_bus_message* request, void* data, sd_bus_error*) {
        auto* self = static_cast<PriorityService*>(data);
        std::uint64_t thread = 0;
        int priority = 0;
        // sd-bus writes through these pointers: "t" needs 64 unsigned bits and "i" an int. So the
        // values go through local variables into the atomics.
        sd_bus_message_read(request, "ti", &thread, &priority);
        self->thread = thread;
        self->priority = priority;
        // Replies after both values are stored. The test reads them at once, so it relies on
        // ask_for_priority waiting for this reply.
        return sd_bus_reply_method_return(request, "");
    }
    static constexpr sd_bus_vtable methods[] = {
        SD_BUS_VTABLE_START(0),
        SD_BUS_METHOD("MakeThreadHighPriority", "ti", "", take, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_VTABLE_END};
};

TEST(SoundThread, GetsItsPriorityFromTheServiceThatMayGiveIt) {
    PriorityService service;
    ask_for_priority(1234);
    EXPECT_EQ(service.thread, 1234u);
    EXPECT_EQ(service.priority, -11);
}

}  // namespace
}  // namespace kq
