/*
 * Tests the desktop keyboard, which gets global shortcuts through the desktop's portal, against a
 * fake portal on a D-Bus of the test's own. The keyboard reports its state through a callback; the
 * fixture stores the latest report and lets a test wait until it fulfils a condition. The fake
 * records the calls it receives and can send key signals, cover the screen, refuse or disappear.
 * An empty report means that no desktop answers, while a report without keys means that nothing is
 * bound.
 */
#include <gmock/gmock.h>
#include <systemd/sd-bus.h>

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "platform/keyboard.h"
#include "platform/own_bus.h"

namespace kq {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

constexpr const char *interface = "org.freedesktop.portal.GlobalShortcuts",
                     *object = "/org/freedesktop/portal/desktop";

// A fake of the desktop's portal for global shortcuts. It accepts the keys that the program proposes.
class FakePortal {
  public:
    // With binds_at_once, the shortcuts sent along with CreateSession are bound immediately and no
    // BindShortcuts is needed. All objects are added before the names are requested, so whoever
    // sees a name also finds its methods.
    explicit FakePortal(bool binds_at_once) : binds_at_once(binds_at_once) {
        EXPECT_GE(sd_bus_open_user(&bus), 0);
        EXPECT_GE(sd_bus_add_object_vtable(bus, nullptr, object, interface, methods, this), 0);
        EXPECT_GE(
            sd_bus_add_object_vtable(bus, nullptr, "/kglobalaccel", "org.kde.KGlobalAccel", keeper, this), 0);
        EXPECT_GE(sd_bus_add_object_vtable(bus, nullptr, object, "org.freedesktop.host.portal.Registry",
                                           registry, this),
                  0);
        for (auto name :
             {"org.kde.kglobalaccel", "org.freedesktop.ScreenSaver", "org.freedesktop.portal.Desktop"})
            EXPECT_GE(sd_bus_request_name(bus, name, 0), 0);
        thread = std::thread([this] {
            while (!stopping) {
                // The handlers run inside sd_bus_process and thus already hold the lock. They may
                // use the members directly, but must not call a public method that locks, because
                // the mutex is not recursive.
                std::unique_lock guard(lock);
                if (sd_bus_process(bus, nullptr) > 0) continue;
                guard.unlock();
                // Waits without the lock, so that the test's thread can send signals meanwhile,
                // and for at most 10 ms, so that stopping is noticed.
                sd_bus_wait(bus, 10'000);
            }
        });
    }
    ~FakePortal() {
        // The thread must have ended before the bus it uses is closed.
        stopping = true;
        thread.join();
        sd_bus_flush_close_unref(bus);
    }

    // Sends a key signal for the latest session. The flush sends it at once instead of leaving it
    // to the portal's thread.
    void tell(const char* signal, const char* id) {
        std::lock_guard guard(lock);
        sd_bus_emit_signal(bus, object, interface, signal, "osta{sv}", session.c_str(), id, std::uint64_t(0),
                           0);
        sd_bus_flush(bus);
    }
    // What can cover the screen: the lock screen of Plasma or GNOME, or GNOME's overview of all windows.
    // While the screen is covered, the desktop does not report when a key is released.
    enum class Cover { lock_of_plasma, lock_of_gnome, overview_of_gnome };
    void cover_screen(Cover cover, bool is_covered) {
        std::lock_guard guard(lock);
        // The overview is no lock screen: Mode stays "user" and only OverviewActive changes, so
        // the program has to look at that property.
        if (cover == Cover::overview_of_gnome)
            sd_bus_emit_signal(bus, "/org/gnome/Shell", "org.freedesktop.DBus.Properties",
                               "PropertiesChanged", "sa{sv}as", "org.gnome.Shell", 2, "Mode", "s", "user",
                               "OverviewActive", "b", int(is_covered), 0);
        else
            sd_bus_emit_signal(
                bus, "/ScreenSaver",
                cover == Cover::lock_of_gnome ? "org.gnome.ScreenSaver" : "org.freedesktop.ScreenSaver",
                "ActiveChanged", "b", int(is_covered));
        sd_bus_flush(bus);
    }
    // Starts or ends the portal's backend service, which has its own name on the D-Bus.
    void set_service(bool is_there) {
        std::lock_guard guard(lock);
        EXPECT_GE(is_there ? sd_bus_request_name(bus, service, 0) : sd_bus_release_name(bus, service), 0);
    }
    // Hands over the list and empties it, so each check sees only the calls since the one before.
    std::vector<std::string> calls() {
        std::lock_guard guard(lock);
        return std::exchange(called, {});
    }
    using Keys = std::vector<std::pair<std::string, std::string>>;
    void remember(Keys keys) {  // sets the shortcuts that the desktop has stored from an earlier start
        std::lock_guard guard(lock);
        remembered = std::move(keys);
    }
    // How GNOME 48 answers after it has asked the user for the shortcuts. Only "Add" sends their list. If the
    // backend service crashes while it asks, the portal answers as after "Cancel".
    enum class User { is_not_asked, adds, cancels, sees_a_crash };
    std::atomic<User> user = User::is_not_asked;
    // Whether the program has an entry in the desktop's menu. Without it, the portal does not know the
    // program and refuses its requests.
    std::atomic<bool> has_entry = true;

  private:
    static int version(sd_bus*, const char*, const char*, const char*, sd_bus_message* reply, void*,
                       sd_bus_error*) {
        return sd_bus_message_append(reply, "u", 1);
    }
    // Finds one text among the options and, if asked, collects the shortcuts in the same pass,
    // since the message is read only once. It and read call each other, but only one level deep,
    // because read passes no place for shortcuts. A wanted key whose value is not a text is
    // skipped like any other.
    static std::string text_at(sd_bus_message* message, std::string_view wanted, Keys* shortcuts = nullptr) {
        std::string found;
        sd_bus_message_enter_container(message, 'a', "{sv}");
        while (sd_bus_message_enter_container(message, 'e', "sv") > 0) {
            const char *key = "", *text = "";
            sd_bus_message_read(message, "s", &key);
            if (key == wanted && sd_bus_message_read(message, "v", "s", &text) >= 0) {
                found = text;
            } else if (std::string_view(key) == "shortcuts" && shortcuts) {
                sd_bus_message_enter_container(message, 'v', "a(sa{sv})");
                *shortcuts = read(message);
                sd_bus_message_exit_container(message);
            } else {
                sd_bus_message_skip(message, "v");
            }
            sd_bus_message_exit_container(message);
        }
        sd_bus_message_exit_container(message);
        return found;
    }
    // Turns the list into pairs of id and proposed key. A shortcut without a proposal gets an
    // empty key.
    static Keys read(sd_bus_message* message) {
        Keys shortcuts;
        sd_bus_message_enter_container(message, 'a', "(sa{sv})");
        while (sd_bus_message_enter_container(message, 'r', "sa{sv}") > 0) {
            const char* id = "";
            sd_bus_message_read(message, "s", &id);
            shortcuts.emplace_back(id, text_at(message, "preferred_trigger"));
            sd_bus_message_exit_container(message);
        }
        sd_bus_message_exit_container(message);
        return shortcuts;
    }
    void answer(sd_bus_message* call, const std::string& token, const Keys& shortcuts,
                User answers = User::is_not_asked) {
        // Builds the request path from the caller's bus name: ":1.7" loses its colon and becomes
        // "1_7", so the token "t" gives .../request/1_7/t.
        std::string sender = sd_bus_message_get_sender(call) + 1;
        std::ranges::replace(sender, '.', '_');
        auto request = std::string(object) + "/request/" + sender + "/" + token;
        sd_bus_reply_method_return(call, "o", request.c_str());
        sd_bus_message* signal = nullptr;
        sd_bus_message_new_signal(bus, &signal, request.c_str(), "org.freedesktop.portal.Request",
                                  "Response");
        // The code is 2 even when the user adds the shortcuts, so the program cannot go by the
        // code alone and must look for the list.
        sd_bus_message_append(signal, "u", answers == User::is_not_asked ? 0 : 2);
        sd_bus_message_open_container(signal, 'a', "{sv}");
        // Cancelling and a crash give the same empty result; only the service's vanished name
        // tells them apart.
        if (answers == User::cancels || answers == User::sees_a_crash) {
            sd_bus_message_close_container(signal);
            sd_bus_send(bus, signal, nullptr);
            sd_bus_message_unref(signal);
            return;
        }
        sd_bus_message_append(signal, "{sv}", "session_handle", "s", session.c_str());
        sd_bus_message_open_container(signal, 'e', "sv");
        sd_bus_message_append(signal, "s", "shortcuts");
        sd_bus_message_open_container(signal, 'v', "a(sa{sv})");
        sd_bus_message_open_container(signal, 'a', "(sa{sv})");
        for (auto& [id, keys] : shortcuts)
            sd_bus_message_append(signal, "(sa{sv})", id.c_str(), 1, "trigger_description", "s",
                                  keys.c_str());
        // Closes, from the inside out, the list, its variant, the dictionary entry and the
        // dictionary.
        for (int i = 0; i < 4; ++i) sd_bus_message_close_container(signal);
        sd_bus_send(bus, signal, nullptr);
        sd_bus_message_unref(signal);
    }
    static int create(sd_bus_message* message, void* self, sd_bus_error*) {
        auto& portal = *static_cast<FakePortal*>(self);
        // A refused call is not recorded, so calls shows only the sessions that were really
        // created.
        if (!portal.knows_program) return sd_bus_reply_method_errorf(message, failed, "App info not found");
        portal.called.push_back("create");
        // Every session gets a new path, so that a signal for an old session can be told from one
        // for the current session.
        portal.session = std::string(object) + "/session/" + std::to_string(++portal.sessions);
        Keys shortcuts;
        auto token = text_at(message, "handle_token", &shortcuts);
        portal.answer(message, token, portal.binds_at_once ? shortcuts : Keys());
        return 1;
    }
    // The arguments must be read in the order of the signature: session, shortcuts, parent window,
    // options.
    static int bind(sd_bus_message* message, void* self, sd_bus_error*) {
        auto& portal = *static_cast<FakePortal*>(self);
        portal.called.push_back("bind");
        const char *session = "", *window = "";
        sd_bus_message_read(message, "o", &session);
        EXPECT_EQ(session, portal.session);
        auto shortcuts = read(message);
        sd_bus_message_read(message, "s", &window);
        // The name goes before the answer is sent, so the program can already know of the crash
        // when the empty answer arrives.
        if (portal.user == User::sees_a_crash) sd_bus_release_name(portal.bus, service);
        portal.answer(message, text_at(message, "handle_token"), shortcuts, portal.user);
        return 1;
    }
    static int list(sd_bus_message* message, void* self, sd_bus_error*) {
        auto& portal = *static_cast<FakePortal*>(self);
        // Without remembered shortcuts the list is unavailable, and the program has to manage with
        // binding alone.
        if (!portal.remembered) return sd_bus_reply_method_errorf(message, failed, "no list");
        portal.called.push_back("list");
        sd_bus_message_skip(message, "o");
        portal.answer(message, text_at(message, "handle_token"), *portal.remembered);
        return 1;
    }
    static int introduce(sd_bus_message* message, void* self, sd_bus_error*) {
        auto& portal = *static_cast<FakePortal*>(self);
        // The entry is looked up only here. If has_entry changes later, the portal learns of it
        // only when the program registers again.
        portal.knows_program = bool(portal.has_entry);
        if (!portal.knows_program) return sd_bus_reply_method_errorf(message, failed, "App info not found");
        return sd_bus_reply_method_return(message, "");
    }
    // Plasma's service for global keys. Only requests in the program's own name are recorded;
    // others succeed without a trace.
    static int give_back(sd_bus_message* message, void* self, sd_bus_error*) {
        const char *owner = "", *id = "";
        sd_bus_message_read(message, "ss", &owner, &id);
        if (owner == std::string_view("talvori_kq"))
            static_cast<FakePortal*>(self)->called.push_back("give back " + std::string(id));
        return sd_bus_reply_method_return(message, "b", 1);
    }
    static constexpr sd_bus_vtable keeper[] = {
        SD_BUS_VTABLE_START(0), SD_BUS_METHOD("unregister", "ss", "b", give_back, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_VTABLE_END};
    static constexpr sd_bus_vtable registry[] = {
        SD_BUS_VTABLE_START(0),
        SD_BUS_METHOD("Register", "sa{sv}", "", introduce, SD_BUS_VTABLE_UNPRIVILEGED), SD_BUS_VTABLE_END};
    static constexpr sd_bus_vtable methods[] = {
        SD_BUS_VTABLE_START(0),
        SD_BUS_METHOD("CreateSession", "a{sv}", "o", create, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_METHOD("BindShortcuts", "oa(sa{sv})sa{sv}", "o", bind, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_METHOD("ListShortcuts", "oa{sv}", "o", list, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_PROPERTY("version", "u", version, 0, SD_BUS_VTABLE_PROPERTY_CONST),
        SD_BUS_VTABLE_END};

    // The constructor does not request this name, so each test decides whether and when the
    // service appears.
    static constexpr const char* service = "org.freedesktop.impl.portal.desktop.test";
    static constexpr const char* failed = "org.freedesktop.portal.Error.Failed";
    const bool binds_at_once;
    bool knows_program = true;
    std::optional<Keys> remembered;
    sd_bus* bus = nullptr;
    // The path of the latest session. Signals carry it, and bind expects it.
    std::string session;
    int sessions = 0;
    std::vector<std::string> called;
    // Guards the bus and the members that are not atomic, which both the portal's thread and the
    // test use.
    std::mutex lock;
    std::atomic<bool> stopping = false;
    std::thread thread;
};

// Each test starts its own D-Bus.
struct DesktopKeyboardTest : testing::Test {
    // Declared first, so it is running before a test connects and outlives whatever the test
    // creates.
    OwnBus bus;
    std::mutex lock;
    std::condition_variable arrived;
    std::optional<DesktopShortcuts> last;
    // An empty report and no report at all look the same in last, so this count tells them apart.
    int reports = 0;

    // The callback writes into the fixture, so the keyboard must not outlive it; the tests keep
    // theirs as local variables.
    void watch(Keyboard& keyboard, std::vector<Shortcut> shortcuts) {
        keyboard.watch_shortcuts(std::move(shortcuts), [this](std::optional<DesktopShortcuts> now) {
            std::lock_guard guard(lock);
            last = std::move(now);
            ++reports;
            arrived.notify_all();
        });
    }
    // Also succeeds at once if the latest report already fits. To prove that something new has
    // happened, a condition must not hold for the report before it.
    template <class Condition>
    bool becomes(Condition condition, std::chrono::milliseconds patience = 5s) {
        std::unique_lock guard(lock);
        return arrived.wait_for(guard, patience, [&] { return reports > 0 && condition(last); });
    }
};

TEST_F(DesktopKeyboardTest, TheDesktopTellsWhenItsKeysArePressedAndReleased) {
    // The keyboard must work with a desktop that binds along with the session and with one that
    // needs a second call.
    for (bool binds_at_once : {false, true}) {
        auto portal = std::make_unique<FakePortal>(binds_at_once);
        auto keyboard = make_desktop_keyboard();
        watch(*keyboard, {{"talk", "Speak", "F8"}, {"mute", "Mute", ""}});
        EXPECT_TRUE(becomes([](auto& now) { return now && now->keys.contains("talk"); }));
        // "mute" proposes no key and so gets none, which leaves only "talk" in the report.
        EXPECT_THAT(last->keys, ElementsAre(Pair("talk", "F8")));
        EXPECT_THAT(last->pressed, IsEmpty());
        std::vector<std::string> needed{"create"};
        if (!binds_at_once) needed.push_back("bind");
        EXPECT_EQ(portal->calls(), needed);
        portal->tell("Activated", "talk");
        EXPECT_TRUE(becomes([](auto& now) { return now && now->pressed.contains("talk"); }));
        portal->tell("Deactivated", "talk");
        EXPECT_TRUE(becomes([](auto& now) { return now && now->pressed.empty(); }));

        // While the screen is locked, and after the desktop has ended, the program does not learn when a key
        // is released. So it must treat all keys as released.
        using enum FakePortal::Cover;
        for (auto cover : {lock_of_plasma, lock_of_gnome, overview_of_gnome}) {
            portal->tell("Activated", "talk");
            EXPECT_TRUE(becomes([](auto& now) { return now && now->pressed.contains("talk"); }));
            portal->cover_screen(cover, true);
            EXPECT_TRUE(becomes([](auto& now) {
                // Only the press ends; the shortcut itself stays bound while the screen is
                // covered.
                return now && now->pressed.empty() && now->keys.contains("talk");
            })) << int(cover);
            portal->cover_screen(cover, false);
        }
        portal->tell("Activated", "talk");
        EXPECT_TRUE(becomes([](auto& now) { return now && now->pressed.contains("talk"); }));
        // The key is still pressed when the portal goes. The keyboard must bind again by itself
        // once a new portal appears, without keeping that press.
        portal.reset();
        EXPECT_TRUE(becomes([](auto& now) { return !now; }));
        portal = std::make_unique<FakePortal>(binds_at_once);
        EXPECT_TRUE(becomes([](auto& now) { return now && now->keys.contains("talk"); }));
        EXPECT_THAT(last->pressed, IsEmpty());
        // Without shortcuts the report exists but has no keys, unlike the empty report after the
        // portal has gone.
        watch(*keyboard, {});
        EXPECT_TRUE(becomes([](auto& now) { return now && now->keys.empty(); }));
    }
}

TEST_F(DesktopKeyboardTest, BindsOnlyWhatTheDesktopDoesNotKnowYet) {
    struct Case {
        FakePortal::Keys remembered;
        std::vector<std::string> needed;
    };
    // The user has removed a key in the desktop's settings. The program must not request that key again.
    for (const Case& each : {Case{{{"talk", "F7"}, {"mute", ""}}, {"create", "list"}},
                             Case{{{"talk", "F7"}}, {"create", "list", "bind"}}}) {
        FakePortal portal(false);
        portal.remember(each.remembered);
        auto keyboard = make_desktop_keyboard();
        watch(*keyboard, {{"talk", "Speak", "F8"}, {"mute", "Mute", "F9"}});
        // In the first case "mute" is remembered without a key, which counts as known, so "talk"
        // keeps F7 and is the only key. In the second "mute" is unknown, so the program binds, and
        // the fake takes over its proposals: "talk" becomes F8 and "mute" F9, two keys in all.
        const bool binds = each.needed.size() > 2;
        EXPECT_TRUE(becomes([&](auto& now) {
            return now && now->keys.size() == (binds ? 2 : 1) && now->keys["talk"] == (binds ? "F8" : "F7");
        }));
        EXPECT_EQ(portal.calls(), each.needed);
    }
}

TEST_F(DesktopKeyboardTest, TellsWhenTheUserRefusesTheKeysOnGnome) {
    using enum FakePortal::User;
    struct Case {
        const char* desktop;
        FakePortal::User user;
        bool has_keys, is_refused;
    };
    // Only a cancelled dialog on GNOME counts as a refusal. After a crash the user has decided
    // nothing, and on another desktop the same answer must not be taken for a refusal.
    for (const Case& each : {Case{"GNOME", adds, true, false}, Case{"GNOME", cancels, false, true},
                             Case{"GNOME", sees_a_crash, false, false}, Case{"KDE", cancels, false, false}}) {
        // Set before the keyboard is made, so that it finds the right desktop from the beginning.
        setenv("XDG_CURRENT_DESKTOP", each.desktop, true);
        FakePortal portal(false);
        portal.user = each.user;
        portal.set_service(true);
        auto keyboard = make_desktop_keyboard();
        watch(*keyboard, {{"talk", "Speak", "F8"}});
        // The last two cases have no report to wait for, so the test instead watches for 300 ms
        // that no refusal appears.
        if (each.has_keys || each.is_refused)
            EXPECT_TRUE(becomes([&](auto& now) {
                return now && now->keys.contains("talk") == each.has_keys &&
                       now->is_refused == each.is_refused;
            })) << each.desktop;
        else
            EXPECT_FALSE(becomes([](auto& now) { return now && now->is_refused; }, 300ms)) << each.desktop;
        // When the program wants no shortcuts any more, the earlier refusal must no longer be
        // reported.
        watch(*keyboard, {});
        EXPECT_TRUE(becomes([](auto& now) { return now && !now->is_refused; }));
    }
    // The variable belongs to the whole process and would otherwise reach the tests that follow.
    unsetenv("XDG_CURRENT_DESKTOP");
}

TEST_F(DesktopKeyboardTest, AsksAnewOnceTheDesktopCanKnowTheProgram) {
    FakePortal portal(true);
    portal.has_entry = false;
    auto keyboard = make_desktop_keyboard();
    watch(*keyboard, {{"talk", "Speak", "F8"}});
    // The desktop is there but refuses the program, so the report exists and merely has no keys.
    EXPECT_TRUE(becomes([](auto& now) { return now && now->keys.empty(); }));
    portal.has_entry = true;
    // The fake looks at has_entry only on Register, so the keys can arrive only if this call makes
    // the program register again.
    keyboard->program_is_registered();
    EXPECT_TRUE(becomes([](auto& now) { return now && now->keys.contains("talk"); }));
}

TEST_F(DesktopKeyboardTest, GivesAKeyBackBeforeItIsWantedForSomethingElse) {
    FakePortal portal(true);
    auto keyboard = make_desktop_keyboard();
    const Shortcut talk{"talk", "Speak", "F8"};
    watch(*keyboard, {talk, {"toggle", "Mute or not", "F9"}, {"next", "Next", "F10"}});
    EXPECT_TRUE(becomes([](auto& now) { return now && now->keys.contains("toggle"); }));
    // At this point the program cannot know which keys it will want again, so nothing may be given
    // back yet.
    watch(*keyboard, {});  // no shortcuts while the user chooses a new key
    EXPECT_TRUE(becomes([](auto& now) { return now && now->keys.empty(); }));
    watch(*keyboard, {talk, {"mute", "Mute", "F9"}, {"next", "Next", "F11"}});
    EXPECT_TRUE(becomes([](auto& now) { return now && now->keys.contains("mute"); }));
    // "toggle" is no longer wanted and "next" moves from F10 to F11, so both are given back, and
    // before the new session, because "mute" now wants the F9 of "toggle". "talk" is unchanged and
    // keeps its key.
    EXPECT_THAT(portal.calls(), ElementsAre("create", "give back toggle", "give back next", "create"));
}

TEST_F(DesktopKeyboardTest, FindsTheDesktopAgainWhenItsBusIsStartedAnew) {
    auto portal = std::make_unique<FakePortal>(true);
    auto keyboard = make_desktop_keyboard();
    watch(*keyboard, {{"talk", "Speak", "F8"}});
    EXPECT_TRUE(becomes([](auto& now) { return now && now->keys.contains("talk"); }));
    portal->tell("Activated", "talk");
    EXPECT_TRUE(becomes([](auto& now) { return now && now->pressed.contains("talk"); }));
    // The key is pressed when the whole bus ends, so the press must not survive either.
    bus.stop();
    EXPECT_TRUE(becomes([](auto& now) { return !now; }));
    // The old fake's connection ended with its bus, so the new bus needs a new fake.
    portal.reset();
    bus.start();
    portal = std::make_unique<FakePortal>(true);
    EXPECT_TRUE(becomes([](auto& now) { return now && now->keys.contains("talk"); }));
    EXPECT_THAT(last->pressed, IsEmpty());
}

TEST_F(DesktopKeyboardTest, BeginsAnewWhenTheServiceThatKnewTheKeysWasStartedAnew) {
    FakePortal portal(true);
    auto keyboard = make_desktop_keyboard();
    watch(*keyboard, {{"talk", "Speak", "F8"}});
    // Used again at the end, where the keys must be there after the new session.
    auto has_keys = [](auto& now) { return now && now->keys.contains("talk"); };
    EXPECT_TRUE(becomes(has_keys));
    // Drops the calls of the first start, so that the checks below see only what follows.
    portal.calls();
    portal.set_service(true);
    std::this_thread::sleep_for(200ms);
    // The portal's backend service has started for the first time, so it cannot have forgotten any shortcuts.
    // The program must not send them again.
    EXPECT_THAT(portal.calls(), IsEmpty());
    portal.tell("Activated", "talk");
    EXPECT_TRUE(becomes([](auto& now) { return now && now->pressed.contains("talk"); }));
    // The key is still pressed here, and without the service no release would ever be reported.
    portal.set_service(false);
    EXPECT_TRUE(becomes([](auto& now) { return now && now->pressed.empty(); })) << "nobody would tell";
    portal.set_service(true);
    std::vector<std::string> calls;
    // Each look empties the fake's list, so the loop stops at the first one that finds something,
    // or after 500 * 10 ms = 5 s.
    for (int i = 0; i < 500 && calls.empty(); ++i) {
        std::this_thread::sleep_for(10ms);
        calls = portal.calls();
    }
    EXPECT_THAT(calls, ElementsAre("create"));
    EXPECT_TRUE(becomes(has_keys));
}

// No portal runs here. The keyboard must still report, and with an empty report, so that the
// program does not wait for keys forever.
TEST_F(DesktopKeyboardTest, SaysWhenTheDesktopWatchesNothing) {
    auto keyboard = make_desktop_keyboard();
    watch(*keyboard, {{"talk", "Speak", "F8"}});
    EXPECT_TRUE(becomes([](auto& now) { return !now; }));
}

}  // namespace
}  // namespace kq
