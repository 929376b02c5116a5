// A fake of a desktop's panel for tests of the whole program, with the newer protocol for tray icons
// (StatusNotifierItem). It reads commands from standard input, one a line, and answers each with a line:
//   tooltip         the icon's tooltip
//   activate        clicks the icon
//   choose LABEL    chooses an entry of its menu
//   click NUMBER    clicks a notification
//   quiet           turns on "Do not disturb", like Plasma
// It also prints a line for each notification that it is asked to show or to close. Called with "news" it
// only handles notifications, like a desktop without a panel.
#include <poll.h>
#include <systemd/sd-bus.h>
#include <unistd.h>

#include <chrono>
#include <iostream>
#include <string>

namespace {

constexpr const char *watcher = "org.kde.StatusNotifierWatcher", *watcher_object = "/StatusNotifierWatcher",
                     *item = "org.kde.StatusNotifierItem", *item_object = "/StatusNotifierItem",
                     *menu = "com.canonical.dbusmenu";

std::string icon;  // the D-Bus name of the program that shows the icon

int take_icon(sd_bus_message* message, void*, sd_bus_error*) {
    const char* name = "";
    sd_bus_message_read(message, "s", &name);
    icon = *name == '/' ? sd_bus_message_get_sender(message) : name;
    std::cout << "icon" << std::endl;
    return sd_bus_reply_method_return(message, "");
}
int yes(sd_bus*, const char*, const char*, const char*, sd_bus_message* reply, void*, sd_bus_error*) {
    return sd_bus_message_append(reply, "b", 1);
}
int version(sd_bus*, const char*, const char*, const char*, sd_bus_message* reply, void*, sd_bus_error*) {
    return sd_bus_message_append(reply, "i", 0);
}
const sd_bus_vtable methods[] = {
    SD_BUS_VTABLE_START(0),
    SD_BUS_METHOD("RegisterStatusNotifierItem", "s", "", take_icon, SD_BUS_VTABLE_UNPRIVILEGED),
    SD_BUS_PROPERTY("IsStatusNotifierHostRegistered", "b", yes, 0, SD_BUS_VTABLE_PROPERTY_CONST),
    SD_BUS_PROPERTY("ProtocolVersion", "i", version, 0, SD_BUS_VTABLE_PROPERTY_CONST),
    SD_BUS_SIGNAL("StatusNotifierHostRegistered", "", 0),
    SD_BUS_VTABLE_END};

constexpr const char *desktop = "org.freedesktop.Notifications",
                     *desktop_object = "/org/freedesktop/Notifications";
unsigned news_count = 0;

// Reads the actions and hints of a notification.
bool is_urgent(sd_bus_message* message) {
    unsigned char urgency = 1;
    sd_bus_message_skip(message, "as");
    sd_bus_message_enter_container(message, 'a', "{sv}");
    while (sd_bus_message_enter_container(message, 'e', "sv") > 0) {
        const char* key = "";
        sd_bus_message_read(message, "s", &key);
        if (key == std::string("urgency"))
            sd_bus_message_read(message, "v", "y", &urgency);
        else
            sd_bus_message_skip(message, "v");
        sd_bus_message_exit_container(message);
    }
    return urgency == 2;
}

int take_news(sd_bus_message* message, void*, sd_bus_error* error) {
    const char *program = "", *picture = "", *title = "", *text = "";
    unsigned replaced = 0;
    sd_bus_message_read(message, "susss", &program, &replaced, &picture, &title, &text);
    // Like Plasma, refuse the same text for a second.
    static std::string last;
    static std::chrono::steady_clock::time_point shown_at;
    const auto now = std::chrono::steady_clock::now();
    const std::string news = std::string(title) + ": " + text;
    if (news == last && now - shown_at < std::chrono::seconds(1))
        return sd_bus_error_set(error, "org.freedesktop.Notifications.Error.ExcessNotificationGeneration",
                                "");
    last = news;
    shown_at = now;
    int result = sd_bus_reply_method_return(message, "u", ++news_count);
    // Print this line last, because the test may end this program as soon as it has read the line.
    std::cout << (is_urgent(message) ? "urgent " : "") << news << std::endl;
    return result;
}
int end_news(sd_bus_message* message, void*, sd_bus_error*) {
    unsigned number = 0;
    sd_bus_message_read(message, "u", &number);
    std::cout << "no longer " << number << std::endl;
    sd_bus_emit_signal(sd_bus_message_get_bus(message), desktop_object, desktop, "NotificationClosed", "uu",
                       number, 3);
    return sd_bus_reply_method_return(message, "");
}
int is_quiet = 0;
const sd_bus_vtable news_methods[] = {
    SD_BUS_VTABLE_START(0),
    SD_BUS_PROPERTY("Inhibited", "b", nullptr, 0, 0),
    SD_BUS_METHOD("Notify", "susssasa{sv}i", "u", take_news, SD_BUS_VTABLE_UNPRIVILEGED),
    SD_BUS_METHOD("CloseNotification", "u", "", end_news, SD_BUS_VTABLE_UNPRIVILEGED),
    SD_BUS_SIGNAL("ActionInvoked", "us", 0),
    SD_BUS_SIGNAL("NotificationClosed", "uu", 0),
    SD_BUS_VTABLE_END};

// Finds the menu entry with this text and returns its id; 0 = not found.
int find_line(sd_bus_message* layout, const std::string& wanted) {
    int number = 0, found = 0;
    sd_bus_message_enter_container(layout, 'r', "ia{sv}av");
    sd_bus_message_read(layout, "i", &number);
    sd_bus_message_enter_container(layout, 'a', "{sv}");
    while (sd_bus_message_enter_container(layout, 'e', "sv") > 0) {
        const char *key = "", *text = "";
        sd_bus_message_read(layout, "s", &key);
        if (key != std::string("label"))
            sd_bus_message_skip(layout, "v");
        else if (sd_bus_message_read(layout, "v", "s", &text) >= 0 && text == wanted)
            found = number;
        sd_bus_message_exit_container(layout);
    }
    sd_bus_message_exit_container(layout);
    sd_bus_message_enter_container(layout, 'a', "v");
    while (sd_bus_message_enter_container(layout, 'v', "(ia{sv}av)") > 0) {
        if (int inner = find_line(layout, wanted)) found = inner;
        sd_bus_message_exit_container(layout);
    }
    sd_bus_message_exit_container(layout);
    sd_bus_message_exit_container(layout);
    return found;
}

std::string obey(sd_bus* bus, const std::string& order) {
    sd_bus_message* reply = nullptr;
    if (order == "activate")
        return sd_bus_call_method(bus, icon.c_str(), item_object, item, "Activate", nullptr, nullptr, "ii", 0,
                                  0) < 0
                   ? "refused"
                   : "done";
    if (order == "quiet") {
        is_quiet = 1;
        return "done";
    }
    if (order == "tooltip") {
        const char *title = "", *text = "";
        sd_bus_get_property(bus, icon.c_str(), item_object, item, "ToolTip", nullptr, &reply, "(sa(iiay)ss)");
        sd_bus_message_enter_container(reply, 'r', "sa(iiay)ss");
        sd_bus_message_skip(reply, "sa(iiay)");
        sd_bus_message_read(reply, "ss", &title, &text);
        std::string all = std::string(title) + " " + text;
        for (char& letter : all)
            if (letter == '\n') letter = ' ';
        return all;
    }
    if (order.starts_with("click ")) {
        auto number = unsigned(std::stoul(order.substr(6)));
        return sd_bus_emit_signal(bus, desktop_object, desktop, "ActionInvoked", "us", number, "default") < 0
                   ? "refused"
                   : "done";
    }
    const char* place = "";
    if (sd_bus_get_property(bus, icon.c_str(), item_object, item, "Menu", nullptr, &reply, "o") < 0)
        return "no menu";
    sd_bus_message_read(reply, "o", &place);
    sd_bus_message* layout = nullptr;
    if (sd_bus_call_method(bus, icon.c_str(), place, menu, "GetLayout", nullptr, &layout, "iias", 0, -1, 0) <
        0)
        return "no layout";
    sd_bus_message_skip(layout, "u");
    int line = find_line(layout, order.substr(order.find(' ') + 1));
    if (line == 0) return "no such line";
    return sd_bus_call_method(bus, icon.c_str(), place, menu, "Event", nullptr, nullptr, "isvu", line,
                              "clicked", "s", "", 0) < 0
               ? "refused"
               : "done";
}

}  // namespace

int main(int argc, char**) {
    const bool has_panel = argc == 1;
    sd_bus* bus = nullptr;
    auto serve = [&](const char* object, const char* name, const sd_bus_vtable* served,
                     void* state = nullptr) {
        return sd_bus_add_object_vtable(bus, nullptr, object, name, served, state) >= 0 &&
               sd_bus_request_name(bus, name, 0) >= 0;
    };
    if (sd_bus_open_user(&bus) < 0 || !serve(desktop_object, desktop, news_methods, &is_quiet) ||
        (has_panel && !serve(watcher_object, watcher, methods)))
        return 1;
    if (has_panel) sd_bus_emit_signal(bus, watcher_object, watcher, "StatusNotifierHostRegistered", "");
    std::cout << "ready" << std::endl;
    while (true) {
        while (sd_bus_process(bus, nullptr) > 0) {
        }
        sd_bus_flush(bus);
        pollfd ends[] = {{STDIN_FILENO, POLLIN, 0}, {sd_bus_get_fd(bus), POLLIN, 0}};
        ::poll(ends, 2, 1000);
        if (ends[0].revents == 0) continue;
        std::string order;
        if (!std::getline(std::cin, order)) return 0;
        std::cout << obey(bus, order) << std::endl;
    }
}
