#pragma once

#include <systemd/sd-bus.h>

#include <thread>

#include "platform/own_bus.h"

namespace kq {

// Replaces the desktop's session manager, and reports that the user's session is ending.
class EndingSession {
  public:
    EndingSession() {
        EXPECT_GE(sd_bus_open_user(&session), 0);
        EXPECT_GE(sd_bus_add_object_vtable(session, nullptr, "/KSMServer", "org.kde.KSMServerInterface",
                                           methods, nullptr),
                  0);
        EXPECT_GE(sd_bus_request_name(session, "org.kde.ksmserver", 0), 0);
        thread = std::jthread([this](std::stop_token stop) {
            while (!stop.stop_requested())
                if (sd_bus_process(session, nullptr) == 0) sd_bus_wait(session, 10'000);
        });
    }
    ~EndingSession() {
        thread = {};
        sd_bus_flush_close_unref(session);
    }

    OwnBus bus;

  private:
    static int say_yes(sd_bus_message* question, void*, sd_bus_error*) {
        return sd_bus_reply_method_return(question, "b", 1);
    }
    static constexpr sd_bus_vtable methods[] = {
        SD_BUS_VTABLE_START(0), SD_BUS_METHOD("isShuttingDown", "", "b", say_yes, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_VTABLE_END};

    sd_bus* session = nullptr;
    std::jthread thread;
};

}  // namespace kq
