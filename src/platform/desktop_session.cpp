#include "platform/desktop_session.h"

#include <systemd/sd-bus.h>

#include <chrono>
#include <cstdlib>
#include <memory>
#include <string_view>

namespace kq {

// Asks the desktop whether the user's session is ending, but waits at most a second, even if the D-Bus hangs.
// So it uses `sd_bus_call_async`, because `sd_bus_call` would wait for a minute and a half. It also closes
// the connection without a flush, because a flush could wait as long.
bool is_session_ending() {
    using std::chrono::steady_clock, std::chrono::microseconds;
    using Bus = std::unique_ptr<sd_bus, decltype([](sd_bus* bus) { sd_bus_close_unref(bus); })>;
    using Message =
        std::unique_ptr<sd_bus_message, decltype([](sd_bus_message* m) { sd_bus_message_unref(m); })>;
    const auto end = steady_clock::now() + std::chrono::seconds(1);
    sd_bus* opened = nullptr;
    if (sd_bus_open_user(&opened) < 0) return false;
    Bus bus(opened);
    sd_bus_message* made = nullptr;
    if (sd_bus_message_new_method_call(opened, &made, "org.kde.ksmserver", "/KSMServer",
                                       "org.kde.KSMServerInterface", "isShuttingDown") < 0)
        return false;
    Message question(made);
    sd_bus_message_set_auto_start(made, 0);  // do not start the service, because only some desktops have it
    struct Answer {
        bool is_there = false;
        int is_ending = 0;
    } answer;
    auto take = [](sd_bus_message* reply, void* into, sd_bus_error*) {
        auto& answer = *static_cast<Answer*>(into);
        answer.is_there = true;
        sd_bus_message_read(reply, "b", &answer.is_ending);
        return 0;
    };
    if (sd_bus_call_async(opened, nullptr, made, take, &answer, 0) < 0) return false;
    while (!answer.is_there) {
        const int done = sd_bus_process(opened, nullptr);
        const auto left = std::chrono::duration_cast<microseconds>(end - steady_clock::now()).count();
        if (done < 0 || left <= 0) break;
        if (!done) sd_bus_wait(opened, std::uint64_t(left));
    }
    return answer.is_ending;
}

bool is_gnome() {
    const char* desktop = std::getenv("XDG_CURRENT_DESKTOP");
    return desktop && std::string_view(desktop) == "GNOME";
}

}  // namespace kq
