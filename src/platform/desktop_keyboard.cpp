#include <poll.h>
#include <pthread.h>
#include <sys/eventfd.h>
#include <systemd/sd-bus.h>

#include <atomic>
#include <chrono>
#include <mutex>
#include <thread>

#include "base/build_info.h"
#include "base/log.h"
#include "platform/desktop_session.h"
#include "platform/keyboard.h"

namespace kq {
namespace {

constexpr const char *portal = "org.freedesktop.portal.Desktop", *object = "/org/freedesktop/portal/desktop",
                     *shortcuts_interface = "org.freedesktop.portal.GlobalShortcuts",
                     *session_interface = "org.freedesktop.portal.Session",
                     *screen_saver = "org.freedesktop.ScreenSaver";
// The D-Bus names of the portal's backends begin with this text.
constexpr std::string_view services = "org.freedesktop.impl.portal.desktop.";
constexpr std::uint64_t never = UINT64_MAX;          // a time in microseconds that never comes
constexpr const char* session_token = "talvori_kq";  // some desktops store the user's keys by this name

using Message = std::unique_ptr<sd_bus_message, decltype([](sd_bus_message* m) { sd_bus_message_unref(m); })>;

// Calls `use` for each member of a dictionary. `use` reads the value and returns true, or returns false to
// skip it.
template <class Use>
void read_members(sd_bus_message* message, Use use) {
    sd_bus_message_enter_container(message, 'a', "{sv}");
    while (sd_bus_message_enter_container(message, 'e', "sv") > 0) {
        const char *key = "", *type = "";
        sd_bus_message_read(message, "s", &key);
        sd_bus_message_peek_type(message, nullptr, &type);
        if (!use(std::string_view(key), std::string_view(type ? type : "")))
            sd_bus_message_skip(message, "v");
        sd_bus_message_exit_container(message);
    }
    sd_bus_message_exit_container(message);
}

std::string read_text(sd_bus_message* message, std::string_view type) {
    const char* text = "";
    sd_bus_message_read(message, "v", std::string(type).c_str(), &text);
    return text;
}

// Reads the desktop's list of shortcuts. Returns the keys by the shortcut's id, without shortcuts that have
// no keys. `known` receives the ids of all shortcuts.
std::map<std::string, std::string> read_shortcuts(sd_bus_message* message,
                                                  std::set<std::string>* known = nullptr) {
    std::map<std::string, std::string> keys;
    sd_bus_message_enter_container(message, 'a', "(sa{sv})");
    while (sd_bus_message_enter_container(message, 'r', "sa{sv}") > 0) {
        const char* id = "";
        sd_bus_message_read(message, "s", &id);
        if (known) known->insert(id);
        read_members(message, [&](std::string_view key, std::string_view type) {
            if (key != "trigger_description" || type != "s") return false;
            if (auto text = read_text(message, type); !text.empty()) keys[id] = text;
            return true;
        });
        sd_bus_message_exit_container(message);
    }
    sd_bus_message_exit_container(message);
    return keys;
}

void write_shortcuts(sd_bus_message* message, const std::vector<Shortcut>& shortcuts) {
    sd_bus_message_open_container(message, 'a', "(sa{sv})");
    for (const Shortcut& shortcut : shortcuts) {
        sd_bus_message_open_container(message, 'r', "sa{sv}");
        sd_bus_message_append(message, "s", shortcut.id.c_str());
        sd_bus_message_open_container(message, 'a', "{sv}");
        sd_bus_message_append(message, "{sv}", "description", "s", shortcut.description.c_str());
        if (!shortcut.wish.empty())
            sd_bus_message_append(message, "{sv}", "preferred_trigger", "s", shortcut.wish.c_str());
        sd_bus_message_close_container(message);
        sd_bus_message_close_container(message);
    }
    sd_bus_message_close_container(message);
}

// Lets the desktop watch the keys. The desktop's portal reports when a shortcut of this program is pressed or
// released. It answers requests with signals, and may ask the user first.
class DesktopKeyboard : public Keyboard {
  public:
    DesktopKeyboard() : thread([this] { run(); }) {}
    ~DesktopKeyboard() override {
        stopping = true;
        wake();
        thread.join();
        ::close(wake_up);
    }

    void watch(std::set<KeyCode>, std::function<void(PressedKeys)>) override {}
    bool sees_all_keys() const override { return false; }

    void watch_shortcuts(std::vector<Shortcut> shortcuts,
                         std::function<void(std::optional<DesktopShortcuts>)> changed) override {
        {
            std::lock_guard guard(lock);
            next = Watch{std::move(shortcuts), std::move(changed)};
        }
        wake();
    }
    void open_shortcut_settings() override {
        wants_settings = true;
        wake();
    }
    void program_is_registered() override {
        is_registered = true;
        wake();
    }

  private:
    struct Watch {
        std::vector<Shortcut> shortcuts;
        std::function<void(std::optional<DesktopShortcuts>)> changed;
    };

    void wake() { ::eventfd_write(wake_up, 1); }
    static std::uint64_t now() {  // in microseconds, from the clock of sd-bus
        auto time = std::chrono::steady_clock::now().time_since_epoch();
        return std::uint64_t(std::chrono::duration_cast<std::chrono::microseconds>(time).count());
    }

    void run() {
        pthread_setname_np(pthread_self(), "kq-shortcuts");
        connect();
        while (!stopping) {
            take_wishes();
            int done = 1;
            while (bus && done > 0) done = sd_bus_process(bus, nullptr);
            if (done < 0) disconnect();
            if (now() >= list_due) bind();
            if (is_unknown && is_registered.exchange(false)) begins_anew = true;
            if (std::exchange(begins_anew, false) && bus) {
                disconnect();
                connect();
            }
            wait();
            if (!bus && had_bus) connect();  // the D-Bus may have restarted, so connect again
        }
        disconnect();  // after this the desktop forgets the program's session
    }

    void connect() {
        if (sd_bus_open_user(&bus) < 0) return void(bus = nullptr);
        had_bus = true;
        sd_bus_set_method_call_timeout(bus, std::chrono::microseconds(std::chrono::seconds(5)).count());
        auto hear = [&](const char* sender, const char* interface, const char* member,
                        sd_bus_message_handler_t handler, const char* path = nullptr) {
            sd_bus_match_signal_async(bus, nullptr, sender, path, interface, member, handler, nullptr, this);
        };
        hear(portal, "org.freedesktop.portal.Request", "Response", on<&DesktopKeyboard::answered>);
        hear(portal, shortcuts_interface, "Activated", on<&DesktopKeyboard::pressed>);
        hear(portal, shortcuts_interface, "Deactivated", on<&DesktopKeyboard::released>);
        hear(portal, shortcuts_interface, "ShortcutsChanged", on<&DesktopKeyboard::keys_changed>);
        hear(portal, session_interface, "Closed", on<&DesktopKeyboard::session_closed>);
        hear("org.freedesktop.DBus", "org.freedesktop.DBus", "NameOwnerChanged",
             on<&DesktopKeyboard::owner_changed>);
        hear(screen_saver, screen_saver, "ActiveChanged", on<&DesktopKeyboard::screen_locked>);
        hear(nullptr, "org.gnome.ScreenSaver", "ActiveChanged", on<&DesktopKeyboard::screen_locked>);
        hear(nullptr, "org.freedesktop.DBus.Properties", "PropertiesChanged",
             on<&DesktopKeyboard::shell_changed>, "/org/gnome/Shell");
        introduce();
        ask_version();
    }

    // Tells the portal which program is connecting. Newer portals need that, and older ones do not have the
    // method `Register`. If the program is not installed, the portal refuses it until `register_program` has
    // registered it with the desktop.
    void introduce() {
        sd_bus_call_method_async(bus, nullptr, portal, object, "org.freedesktop.host.portal.Registry",
                                 "Register", on<&DesktopKeyboard::introduced>, this, "sa{sv}",
                                 program_identifier, 0);
    }
    void introduced(sd_bus_message* reply) {
        auto error = sd_bus_message_get_error(reply);
        is_unknown = error && !std::string_view(error->name).starts_with("org.freedesktop.DBus.Error.");
    }

    void disconnect() {
        sd_bus_flush_close_unref(std::exchange(bus, nullptr));
        version = 0;
        forget_session();
        report();
    }

    void wait() {
        std::uint64_t until = never;
        pollfd ready[] = {{wake_up, POLLIN, 0}, {-1, 0, 0}};
        if (bus) {
            ready[1] = {sd_bus_get_fd(bus), short(sd_bus_get_events(bus)), 0};
            sd_bus_get_timeout(bus, &until);
            until = std::min(until, list_due);
        }
        // How long `poll` waits for an event, in milliseconds; -1 = without a limit. If the connection to the
        // D-Bus is lost, `poll` waits for at most two seconds, and then the program tries to connect again.
        int patience = !bus && had_bus ? 2000 : -1;
        if (until != never) {
            auto time = now();
            patience = until > time ? int((until - time + 999) / 1000) : 0;
        }
        ::poll(ready, 2, patience);
        eventfd_t count;
        if (ready[0].revents) ::eventfd_read(wake_up, &count);
    }

    template <void (DesktopKeyboard::*take)(sd_bus_message*)>
    static int on(sd_bus_message* message, void* self, sd_bus_error*) {
        (static_cast<DesktopKeyboard*>(self)->*take)(message);
        return 0;
    }

    void take_wishes() {
        std::optional<Watch> taken;
        {
            std::lock_guard guard(lock);
            taken.swap(next);
        }
        if (taken) {
            bool is_new = taken->shortcuts != current.shortcuts;
            current = std::move(*taken);
            if (is_new)
                begin_session();
            else
                report();
        }
        if (wants_settings.exchange(false) && !session.empty()) open_settings();
    }

    void ask_version() {
        is_asking = true;
        sd_bus_call_method_async(bus, nullptr, portal, object, "org.freedesktop.DBus.Properties", "Get",
                                 on<&DesktopKeyboard::version_arrived>, this, "ss", shortcuts_interface,
                                 "version");
    }
    void version_arrived(sd_bus_message* message) {
        is_asking = false;
        if (sd_bus_message_is_method_error(message, nullptr) ||
            sd_bus_message_read(message, "v", "u", &version) < 0)
            version = 0;
        log_info(version ? "[hotkeys] the desktop offers shortcuts"
                         : "[hotkeys] the desktop has no shortcuts");
        begin_session();
    }

    // The portal may have restarted. Then it no longer knows our session, so forget the session, too.
    void owner_changed(sd_bus_message* message) {
        const char *name = "", *before = "", *now = "";
        sd_bus_message_read(message, "sss", &name, &before, &now);
        if (std::string_view(name).starts_with(services)) return service_changed(name, *now);
        if (std::string_view(name) != portal || is_asking) return;
        version = 0;
        forget_session();
        report();
        // If the portal has restarted, its backend may still run and have our old session. It would then
        // refuse a new session, because both have the same name. So open a new D-Bus connection: its name is
        // a part of the session's name, so the new session has another name.
        *now ? void(begins_anew = true) : start_again(name);
    }

    // Restarts a backend that has crashed. Otherwise it could stay off for hours, until another program needs
    // it. If it crashes again within a minute, it is not restarted.
    void start_again(const std::string& name) {
        if (current.shortcuts.empty()) return;
        auto now = std::chrono::steady_clock::now();
        auto [last, is_first] = started_again.try_emplace(name, now);
        if (!is_first && now - std::exchange(last->second, now) < std::chrono::minutes(1)) return;
        sd_bus_call_method_async(bus, nullptr, "org.freedesktop.DBus", "/org/freedesktop/DBus",
                                 "org.freedesktop.DBus", "StartServiceByName",
                                 on<&DesktopKeyboard::log_refusal>, this, "su", name.c_str(), 0);
    }

    // Makes all pressed keys count as released. Call this when the desktop will not report their release. If
    // one of them is a whisper key, the user may still hold it and speak. The whole channel must not hear the
    // rest of the whisper, so the microphone must be muted. The program mutes it if all shortcuts lose their
    // keys during a whisper. So this function first reports that no shortcut has any keys, and then reports
    // the real keys again.
    void lose_pressed_keys() {
        if (state.pressed.empty()) return;
        auto keys = std::exchange(state, {}).keys;
        report();
        state.keys = std::move(keys);
        report();
    }

    // Plasma and GNOME do not report the release of a key while the screen is locked. So all keys count as
    // released when the user locks the screen.
    void screen_locked(sd_bus_message* message) {
        int is_locked = 0;
        if (sd_bus_message_read(message, "b", &is_locked) >= 0 && is_locked) lose_pressed_keys();
    }

    // GNOME does not report the release of a key while its overview is open. So all keys count as released
    // when the overview opens.
    void shell_changed(sd_bus_message* message) {
        const char* interface = "";
        sd_bus_message_read(message, "s", &interface);
        int is_open = 0;
        read_members(message, [&](std::string_view key, std::string_view type) {
            return key == "OverviewActive" && type == "b" &&
                   sd_bus_message_read(message, "v", "b", &is_open) >= 0;
        });
        if (is_open) lose_pressed_keys();
    }

    // A backend of the portal has restarted and forgotten the shortcuts. The portal itself still runs and
    // does not report that, so start a new session.
    void service_changed(const std::string& name, bool is_there) {
        if (!is_there) {
            is_binding = false;  // if the portal now reports a refusal, it does not come from the user
            lose_pressed_keys();
            lost_services.insert(name);
            start_again(name);
        } else if (lost_services.erase(name)) {
            begin_session();
        }
    }

    Message call(const char* member) {
        sd_bus_message* message = nullptr;
        sd_bus_message_new_method_call(bus, &message, portal, object, shortcuts_interface, member);
        return Message(message);
    }
    void send(const Message& message) {
        sd_bus_call_async(bus, nullptr, message.get(), on<&DesktopKeyboard::log_refusal>, this, 0);
    }
    void log_refusal(sd_bus_message* reply) {
        auto error = sd_bus_message_get_error(reply);
        if (error) log_warning("[hotkeys] the desktop refuses shortcuts: " + std::string(error->message));
    }
    // Returns a new name for a request. The D-Bus path of the portal's answer will end with this name.
    std::string new_request() {
        list_due = never;
        is_binding = false;
        return request = "kq" + std::to_string(++requests);
    }

    // Plasma reserves a key for the first shortcut that had it, even if the user has given it to another
    // shortcut. So release the keys of shortcuts that the program no longer offers.
    void give_back_keys() {
        for (const Shortcut& before : std::exchange(offered, current.shortcuts)) {
            auto is_same = [&](const Shortcut& now) {
                return now.id == before.id && now.wish == before.wish;
            };
            if (std::ranges::any_of(current.shortcuts, is_same)) continue;
            for (const char* owner : {session_token, program_identifier}) {
                sd_bus_message* order = nullptr;
                sd_bus_message_new_method_call(bus, &order, "org.kde.kglobalaccel", "/kglobalaccel",
                                               "org.kde.KGlobalAccel", "unregister");
                sd_bus_message_append(order, "ss", owner, before.id.c_str());
                sd_bus_message_set_auto_start(order, false);
                sd_bus_message_set_expect_reply(order, false);
                sd_bus_send(bus, Message(order).get(), nullptr);
            }
        }
    }

    void begin_session() {
        if (!session.empty())
            sd_bus_call_method(bus, portal, session.c_str(), session_interface, "Close", nullptr, nullptr,
                               "");
        forget_session();
        report();
        if (!version || current.shortcuts.empty()) return;
        give_back_keys();
        auto message = call("CreateSession");
        sd_bus_message_open_container(message.get(), 'a', "{sv}");
        sd_bus_message_append(message.get(), "{sv}{sv}", "handle_token", "s", new_request().c_str(),
                              "session_handle_token", "s", session_token);
        // Plasma 5 reads the shortcuts from the request `CreateSession`. Other desktops ignore them in this
        // request, and read them from `BindShortcuts`.
        sd_bus_message_open_container(message.get(), 'e', "sv");
        sd_bus_message_append(message.get(), "s", "shortcuts");
        sd_bus_message_open_container(message.get(), 'v', "a(sa{sv})");
        write_shortcuts(message.get(), current.shortcuts);
        sd_bus_message_close_container(message.get());
        sd_bus_message_close_container(message.get());
        sd_bus_message_close_container(message.get());
        send(message);
    }

    // Asks the desktop which of our shortcuts it already knows. If the program registered these again with
    // `BindShortcuts`, Plasma would open its system settings, which take the focus.
    void ask_list() {
        auto message = call("ListShortcuts");
        sd_bus_message_append(message.get(), "oa{sv}", session.c_str(), 1, "handle_token", "s",
                              new_request().c_str());
        list_due = now() + 5'000'000;
        sd_bus_call_async(bus, nullptr, message.get(), on<&DesktopKeyboard::list_asked>, this, 0);
    }
    void list_asked(sd_bus_message* reply) {
        if (sd_bus_message_is_method_error(reply, nullptr) && list_due != never) bind();
    }

    void bind() {
        auto message = call("BindShortcuts");
        sd_bus_message_append(message.get(), "o", session.c_str());
        write_shortcuts(message.get(), current.shortcuts);
        sd_bus_message_append(message.get(), "sa{sv}", "", 1, "handle_token", "s", new_request().c_str());
        is_binding = true;
        send(message);
    }

    void open_settings() {
        // Older portals have no request that opens their settings. But they open them if a known shortcut is
        // registered again.
        if (version < 2) return bind();
        auto message = call("ConfigureShortcuts");
        sd_bus_message_append(message.get(), "osa{sv}", session.c_str(), "", 0);
        send(message);
    }

    void answered(sd_bus_message* message) {
        std::string_view path = sd_bus_message_get_path(message);
        if (request.empty() || !path.ends_with("/" + request)) return;
        request.clear();
        std::uint32_t refusal = 0;
        sd_bus_message_read(message, "u", &refusal);
        const bool is_list = std::exchange(list_due, never) != never;
        bool is_new = session.empty(), has_list = false;
        std::string opened;
        std::set<std::string> known;
        read_members(message, [&](std::string_view key, std::string_view type) {
            if (key == "session_handle" && (type == "s" || type == "o")) {
                opened = read_text(message, type);
            } else if (key == "shortcuts" && type == "a(sa{sv})") {
                sd_bus_message_enter_container(message, 'v', "a(sa{sv})");
                state.keys = read_shortcuts(message, &known);
                sd_bus_message_exit_container(message);
                has_list = true;
            } else {
                return false;
            }
            return true;
        });
        // GNOME 48 may answer with any number after the user has accepted the shortcuts. But only then it
        // sends their list.
        if (refusal && !has_list) return is_list ? bind() : refused();
        if (!opened.empty()) session = std::move(opened);
        if (is_new && !session.empty() && state.keys.empty()) ask_list();
        // Register the shortcuts only if one of them is missing in the desktop's list. If a shortcut is in
        // the list but has no keys, the user has removed its keys on purpose, and it must stay as it is.
        if (is_list && !std::ranges::all_of(current.shortcuts,
                                            [&](auto& shortcut) { return known.contains(shortcut.id); }))
            bind();
        report();
    }

    // On GNOME the user has said no. Other desktops refuse shortcuts only while they restart.
    void refused() {
        log_info("[hotkeys] no shortcuts: the user or the desktop said no");
        if (!is_binding || !is_gnome() || !state.keys.empty()) return;
        state.is_refused = true;
        report();
    }

    bool is_ours(sd_bus_message* message) {
        const char* of = "";
        sd_bus_message_read(message, "o", &of);
        return !session.empty() && session == of;
    }
    void pressed(sd_bus_message* message) {
        const char* id = "";
        if (!is_ours(message) || sd_bus_message_read(message, "s", &id) < 0) return;
        if (state.pressed.insert(id).second) report();
    }
    void released(sd_bus_message* message) {
        const char* id = "";
        if (!is_ours(message) || sd_bus_message_read(message, "s", &id) < 0) return;
        if (state.pressed.erase(id)) report();
    }
    void keys_changed(sd_bus_message* message) {
        if (!is_ours(message)) return;
        state.keys = read_shortcuts(message);
        report();
    }
    void session_closed(sd_bus_message* message) {
        if (session != sd_bus_message_get_path(message)) return;
        forget_session();
        report();
    }

    // Forgets the session with the portal, and the pressed keys, too: without a session, the portal does not
    // report their release.
    void forget_session() {
        session.clear();
        request.clear();
        list_due = never;
        state = {};
    }
    void report() {
        if (current.changed) current.changed(version ? std::optional(state) : std::nullopt);
    }

    // Only the keyboard's thread uses the following members.
    sd_bus* bus = nullptr;
    bool had_bus = false;
    Watch current;
    std::uint32_t version = 0;  // version of the portal; 0 = no portal
    bool is_asking = false;     // the program has asked for the portal's version and has no answer yet
    std::string session, request;
    // The program asks the desktop with `ListShortcuts` which shortcuts it already knows. If there is no
    // answer by this time, the program registers all shortcuts. `never` = the program is not waiting for this
    // answer.
    std::uint64_t list_due = never;
    bool is_binding = false;  // `request` is `BindShortcuts`, for which GNOME asks the user
    int requests = 0;
    std::vector<Shortcut> offered;  // the shortcuts that the program has last sent to the desktop
    std::set<std::string> lost_services;
    // For each backend of the portal: when the program last restarted it. The program does not restart a
    // backend twice within a minute.
    std::map<std::string, std::chrono::steady_clock::time_point> started_again;
    bool begins_anew = false;  // `run` must open a new D-Bus connection
    // the desktop's portal has refused this program, because it is not registered with the desktop
    bool is_unknown = false;
    DesktopShortcuts state;

    std::mutex lock;
    std::optional<Watch> next;
    std::atomic<bool> stopping = false, wants_settings = false, is_registered = false;
    const int wake_up = ::eventfd(0, EFD_CLOEXEC);
    std::thread thread;
};

}  // namespace

std::unique_ptr<Keyboard> make_desktop_keyboard() {
    return std::make_unique<DesktopKeyboard>();
}

}  // namespace kq
