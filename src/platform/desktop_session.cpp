#include "platform/desktop_session.h"

#include <systemd/sd-bus.h>

#include <chrono>
#include <memory>

namespace kq {

bool is_session_ending() {
    using Bus = std::unique_ptr<sd_bus, decltype([](sd_bus* bus) { sd_bus_flush_close_unref(bus); })>;
    using Message =
        std::unique_ptr<sd_bus_message, decltype([](sd_bus_message* m) { sd_bus_message_unref(m); })>;
    sd_bus* opened = nullptr;
    if (sd_bus_open_user(&opened) < 0) return false;
    Bus bus(opened);
    sd_bus_message *made = nullptr, *reply = nullptr;
    if (sd_bus_message_new_method_call(opened, &made, "org.kde.ksmserver", "/KSMServer",
                                       "org.kde.KSMServerInterface", "isShuttingDown") < 0)
        return false;
    Message question(made);
    sd_bus_message_set_auto_start(made, 0);  // other desktops have none
    const std::chrono::microseconds patience = std::chrono::seconds(1);
    if (sd_bus_call(opened, made, std::uint64_t(patience.count()), nullptr, &reply) < 0) return false;
    Message answer(reply);
    int is_ending = 0;
    return sd_bus_message_read(reply, "b", &is_ending) > 0 && is_ending;
}

}  // namespace kq
