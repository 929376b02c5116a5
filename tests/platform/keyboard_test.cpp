#include "platform/keyboard.h"

#include <gmock/gmock.h>
#include <xkbcommon/xkbcommon.h>

#include <condition_variable>
#include <mutex>

#include "base/text.h"
#include "platform/own_screen.h"
#include "platform/x11_keyboard.h"

namespace kq {
namespace {

using namespace std::chrono_literals;
using Keys = std::set<KeyCode>;

// Sends real key events to an X server that belongs to the test.
struct KeyboardTest : testing::Test {
    OwnScreen screen;
    std::mutex lock;
    std::condition_variable arrived;
    std::vector<PressedKeys> reports;
    // This must be the last member, so that it is destroyed first. Until then the keyboard may run the
    // callback from `watch`, which uses the members above.
    std::unique_ptr<Keyboard> keyboard = make_keyboard();

    void watch(Keys keys) {
        keyboard->watch(std::move(keys), [this](PressedKeys pressed) {
            std::lock_guard guard(lock);
            reports.push_back(std::move(pressed));
            arrived.notify_all();
        });
    }
    void type(const std::string& command) { ASSERT_EQ(std::system(("xdotool " + command).c_str()), 0); }

    // Waits for the next reports. Returns the keys that were pressed in each report.
    std::vector<Keys> next(std::size_t count) {
        std::unique_lock guard(lock);
        arrived.wait_for(guard, 5s, [&] { return reports.size() >= count; });
        std::vector<Keys> keys;
        for (auto& report : std::exchange(reports, {})) keys.push_back(report.keys);
        return keys;
    }
};

TEST_F(KeyboardTest, TellsPressedKeysAndButtons) {
    constexpr KeyCode ctrl = 0xa2, x = 'X', f9 = 0x78, mouse4 = 0x05, numpad1 = 0x61;
    watch({ctrl, x, f9, mouse4, numpad1, character_key + '!'});
    EXPECT_EQ(next(1), (std::vector<Keys>{{}}));
    type("keydown ctrl keydown a keydown x keyup a keyup ctrl keyup x");
    EXPECT_EQ(next(4), (std::vector<Keys>{{ctrl}, {ctrl, x}, {x}, {}}));
    type("key F9 mousedown 8 mouseup 8 click 1 key KP_1");
    EXPECT_EQ(next(6), (std::vector<Keys>{{f9}, {}, {mouse4}, {}, {numpad1}, {}}));
    type("keydown 1 keyup 1");  // the program names this key "!", because it types "!" with Shift
    EXPECT_EQ(next(2), (std::vector<Keys>{{character_key + '!'}, {}}));

    // If the user already holds a key when the program begins to watch it, the keyboard reports the key at
    // once. It does not report keys that the program does not watch.
    type("keydown F9 mousedown 9");
    EXPECT_EQ(next(1), (std::vector<Keys>{{f9}}));
    watch({f9, 0x06});
    EXPECT_EQ(next(1), (std::vector<Keys>{{f9, 0x06}}));
    watch({});
    EXPECT_EQ(next(1), (std::vector<Keys>{{}}));
    type("keyup F9 key x mouseup 9");
    std::this_thread::sleep_for(50ms);
    EXPECT_TRUE(reports.empty());
}

TEST_F(KeyboardTest, KnowsTheKeysThatHaveOtherNamesOnOtherLayouts) {
    constexpr KeyCode alt = 0x12, right_alt = 0xa5, decimal = 0x6e, enter = 0x0d, numpad_enter = 269;
    // On a German keyboard, the right Alt key types characters like "@".
    for (auto [layout, right] : {std::pair("us", Keys{alt, right_alt}), {"de", {right_alt}}}) {
        ASSERT_EQ(std::system(("setxkbmap " + std::string(layout)).c_str()), 0);
        watch({alt, right_alt, decimal, enter, numpad_enter});
        next(1);
        type("key 108 key 91 key 36 key 104");
        EXPECT_EQ(next(8), (std::vector<Keys>{right, {}, {decimal}, {}, {enter}, {}, {numpad_enter}, {}}))
            << layout;
    }
}

TEST_F(KeyboardTest, KnowsThePlacesOfKeysThatDoSomethingElse) {
    ASSERT_EQ(std::system("setxkbmap us -option caps:none"), 0);
    constexpr KeyCode f13 = 0x7c, f24 = 0x87, caps_lock = 0x14;
    watch({f13, f24, caps_lock});
    next(1);
    type("key 191 key 202 key 66");
    EXPECT_EQ(next(6), (std::vector<Keys>{{f13}, {}, {f24}, {}, {caps_lock}, {}}));

    ASSERT_EQ(std::system("setxkbmap us -option '' -option ctrl:nocaps,shift:both_capslock"), 0);
    watch({f13, caps_lock});
    next(1);
    type("keydown 50 key 191 keyup 50 key 66");
    EXPECT_EQ(next(4), (std::vector<Keys>{{f13}, {}, {caps_lock}, {}}));
    std::system("setxkbmap us -option ''");
}

TEST_F(KeyboardTest, KnowsAccentsThatWaitForALetter) {
    ASSERT_EQ(std::system("setxkbmap de"), 0);
    constexpr KeyCode accent = character_key + '^', umlaut = character_key + 0xf6;
    watch({accent, umlaut});
    next(1);
    type("key 49 key 47");  // the keys to the left of 1 and to the right of L
    EXPECT_EQ(next(4), (std::vector<Keys>{{accent}, {}, {umlaut}, {}}));
}

TEST(X11Keyboard, CountsTheKeyThatTypesACharacterMostEasily) {
    // Some keys of different keyboard layouts, in the format of `xmodmap -pke`. Each key has a list of the
    // characters that it types. A "|" separates the keys.
    const std::string german =
                          "dead_circumflex degree dead_circumflex degree U2032 U2033|"
                          "adiaeresis Adiaeresis adiaeresis Adiaeresis dead_circumflex dead_caron|"
                          "numbersign apostrophe numbersign apostrophe rightsinglequotemark dead_breve|"
                          "dead_acute dead_grave dead_acute dead_grave dead_cedilla dead_ogonek",
                      british =
                          "grave notsign grave notsign bar bar|"
                          "numbersign asciitilde numbersign asciitilde dead_grave dead_breve",
                      french =
                          "ugrave percent ugrave percent dead_circumflex dead_caron|"
                          "dead_circumflex dead_diaeresis dead_circumflex dead_diaeresis dead_diaeresis "
                          "dead_abovering",
                      english_and_german =
                          "y Y z Z leftarrow yen|z Z y Y guillemotright U203A|"
                          "grave asciitilde dead_circumflex degree U2032 U2033|"
                          "Alt_R Meta_R ISO_Level3_Shift NoSymbol NoSymbol NoSymbol",
                      english_russian_german =
                          "y Y Cyrillic_en Cyrillic_EN z Z leftarrow yen|"
                          "z Z Cyrillic_ya Cyrillic_YA y Y guillemotright U203A|"
                          "6 asciicircum 6 colon 6 ampersand notsign fiveeighths|"
                          "grave asciitilde Cyrillic_io Cyrillic_IO dead_circumflex degree U2032 U2033|"
                          "Alt_R Meta_R Alt_R Meta_R ISO_Level3_Shift NoSymbol NoSymbol NoSymbol";
    struct Case {
        const std::string& layout;
        KeyCode key;
        // The user can switch between up to three keyboard layouts: `first`, `second` and `third`. Each of
        // these lists contains the physical keys that must trigger `key` while that layout is active. The
        // numbers are positions in `layout`; 0 is its first key.
        std::vector<std::uint32_t> first, second, third{};
    };
    for (auto& [layout, key, first, second, third] : std::vector<Case>{
             {german, character_key + '^', {0}, {0}},
             {german, character_key + 0xb4, {3}, {3}},
             {german, character_key + '\'', {2}, {2}},
             {british, character_key + '`', {0}, {0}},
             {british, character_key + '#', {1}, {1}},
             {french, character_key + '^', {1}, {1}},
             {english_and_german, 'Z', {1}, {0}},
             {english_and_german, character_key + '^', {2}, {2}},
             {english_and_german, character_key + 0xb0, {2}, {2}},
             {english_and_german, character_key + 0xa5, {0}, {0}},
             {english_and_german, character_key + 0xe4, {}, {}},
             {english_russian_german, 'Y', {0}, {0}, {1}},
             {english_russian_german, character_key + '^', {2}, {2}, {3}},
             {english_and_german, 0x12, {3}, {}},
             {english_russian_german, 0x12, {4}, {4}, {}},
         }) {
        const auto rows = split(layout, '|');
        KeyTable table{0, split(rows[0], ' ').size(), {}};
        for (auto row : rows)
            for (auto symbol : split(row, ' '))
                table.symbols.push_back(
                    xkb_keysym_from_name(std::string(symbol).c_str(), XKB_KEYSYM_NO_FLAGS));
        EXPECT_EQ(keys_for(key, table, 0), first) << layout << key;
        EXPECT_EQ(keys_for(key, table, 1), second) << layout << key;
        if (!third.empty()) EXPECT_EQ(keys_for(key, table, 2), third) << layout << key;
    }
}

TEST_F(KeyboardTest, FollowsTheLayoutInUse) {
    ASSERT_EQ(std::system("setxkbmap us,de"), 0);
    watch({'Y', 'Z'});
    next(1);
    // Presses two keys while the given keyboard layout is active. This uses a Python script, because xdotool
    // would change the layout.
    auto press_both = [](int layout) {
        auto command = R"py(python3 -c "
from ctypes import *
from sys import argv
x, t = CDLL('libX11.so.6'), CDLL('libXtst.so.6')
x.XOpenDisplay.restype = c_void_p
screen = c_void_p(x.XOpenDisplay(None))
x.XkbLockGroup(screen, 0x100, int(argv[1]))
for key in 29, 52:
    for is_down in 1, 0: t.XTestFakeKeyEvent(screen, key, is_down, 0)
x.XSync(screen, 0)" )py" +
                       std::to_string(layout);
        ASSERT_EQ(std::system(command.c_str()), 0);
    };
    press_both(0);
    EXPECT_EQ(next(4), (std::vector<Keys>{{'Y'}, {}, {'Z'}, {}}));
    press_both(1);
    EXPECT_EQ(next(4), (std::vector<Keys>{{'Z'}, {}, {'Y'}, {}}));
    ASSERT_EQ(std::system("setxkbmap us,ru,de"), 0);
    press_both(2);
    EXPECT_EQ(next(4), (std::vector<Keys>{{'Z'}, {}, {'Y'}, {}}));
}

TEST_F(KeyboardTest, SaysThatAHangingScreenTellsNothing) {
    watch({'A'});
    next(1);
    type("keydown a");
    EXPECT_EQ(next(1), (std::vector<Keys>{{'A'}}));
    for (bool hangs : {true, false}) {
        screen.hang(hangs);
        std::unique_lock guard(lock);
        EXPECT_TRUE(arrived.wait_for(guard, 10s, [&] { return !reports.empty(); }));
        for (auto& report : std::exchange(reports, {})) {
            EXPECT_EQ(report.keys, Keys{'A'});
            EXPECT_EQ(report.screen_hangs, hangs);
        }
    }
}

TEST_F(KeyboardTest, KnowsWhoseWindowIsInFront) {
    ScreenClient other;
    auto window = other.open_window();
    other.set(other.root, "_NET_ACTIVE_WINDOW", XCB_ATOM_WINDOW, {window});
    watch({'A'});
    for (std::uint32_t process : {::getpid(), ::getppid()}) {
        other.set(window, "_NET_WM_PID", XCB_ATOM_CARDINAL, {process});
        next(1);
        type("keydown a");
        {
            std::unique_lock guard(lock);
            ASSERT_TRUE(arrived.wait_for(guard, 5s, [&] { return !reports.empty(); }));
            EXPECT_EQ(reports.back().own_window_in_front, process == std::uint32_t(::getpid()));
            reports.clear();
        }
        type("keyup a");
    }
}

}  // namespace
}  // namespace kq
