#pragma once

#include <systemd/sd-bus.h>

#include <thread>

#include "platform/own_bus.h"

namespace kq {

// A service on a D-Bus session bus of its own. It answers on a separate thread.
class OwnService {
  public:
    OwnService(const char* name, const char* object, const char* interface, const sd_bus_vtable* methods,
               void* data = nullptr) {
        EXPECT_GE(sd_bus_open_user(&connection), 0);
        EXPECT_GE(sd_bus_add_object_vtable(connection, nullptr, object, interface, methods, data), 0);
        EXPECT_GE(sd_bus_request_name(connection, name, 0), 0);
        thread = std::jthread([this](std::stop_token stop) {
            while (!stop.stop_requested())
                if (sd_bus_process(connection, nullptr) == 0) sd_bus_wait(connection, 10'000);
        });
    }
    ~OwnService() {
        thread = {};
        sd_bus_flush_close_unref(connection);
    }

    OwnBus bus;

  private:
    sd_bus* connection = nullptr;
    std::jthread thread;
};

}  // namespace kq
