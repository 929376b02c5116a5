#include "features/plugins/shortcut_calls.h"

#include "features/plugins/played_plugins.h"
#include "platform/fake_audio.h"
#include "platform/fake_keyboard.h"

namespace kq {
namespace {

TEST(PluginHotkey, IsWhatThePluginMeans) {
    const std::pair<const char*, const char*> cases[] = {
        {"CommandOrControl+Shift+X", "ctrl+shift+x"},
        {" Alt + F4 ", "alt+f4"},
        {"Super+Space", "meta+space"},
        {"Num5", "numpad5"},
        {"num07", "numpad07"},
        {"Ctrl+Plus", "ctrl+vk187"},
        {"Ctrl++", "ctrl+vk187"},
        {"Ctrl+nummult", "ctrl+*"},
        {"Option+Up", "alt+arrowup"},
        // The program refuses keys that would type text, and names that belong to no key.
        {"A", ""},
        {"Shift+A", ""},
        {"AltGr+Q", ""},
        {"a+b", ""},
        {"Space", ""},
        {"-", ""},
        {"Plus", ""},
        {"", ""},
        {"vk65", ""},
        {"ß", ""},
        {"num10", ""},
        {"Ctrl+MediaPlayPause", ""},
        {"Ctrl+\ufeff", ""},
        // The program refuses the left and the right mouse button. Other mouse buttons are allowed.
        {"vk1", ""},
        {"Ctrl+vk02", ""},
        {"Ctrl+vk5", "ctrl+vk5"},
    };
    for (auto& [text, hotkey] : cases) EXPECT_EQ(plugin_hotkey(text).value_or(""), hotkey) << text;
}

TEST(PluginHotkey, IsMeantForThePluginUnlessItWritesOrClosesWindows) {
    for (auto key : {"F8", "Shift+F8", "Num5", "Super+M", "Ctrl+Alt+Q"})
        EXPECT_TRUE(asks_for_plugin(key)) << key;
    for (auto key :
         {"Alt+F4", "F4", "Alt+Tab", "Tab", "Alt+Shift+Tab", "Enter", "Shift+Left", "vk5", "Ctrl", "Ctrl+Alt",
          "Alt+Shift", "Alt+Q", "AltGr+7", "Ctrl+V", "Ctrl+Shift+Left", "Alt+Backspace", "Super+Space"})
        EXPECT_FALSE(asks_for_plugin(key)) << key;
}

struct PluginShortcutTest : PluginsTest {
    FakeAudio audio;
    FakeKeyboard keyboard;
    VoiceEngine engine{audio, {}, {}};
    Whispers whispers{tabs, engine};
    TalkKeys keys{runtime, engine, keyboard, whispers};
    std::shared_ptr<FarPage> page;

    Task<bool> ask(std::string op, std::string accelerator) {
        auto answer = CO_TRY(co_await page->call_blocking("shortcut." + op, {{"accel", accelerator}}));
        co_return answer["value"] == true;
    }
};

TEST_F(PluginShortcutTest, ThePluginHearsItsKeysUntilItEnds) {
    serve_shortcut_calls(plugins, keys);
    constexpr KeyCode f8 = 0x77, f9 = 0x78;
    run([&]() -> Task<> {
        CO_TRY(co_await plugins.start(install("demo")));
        page = desktop.pages["Plugin demo"];
        keyboard.press(f8);
        EXPECT_TRUE(CO_TRY(co_await ask("register", "F8")));
        EXPECT_FALSE(CO_TRY(co_await ask("register", "F8")));
        co_await until([&] { return keyboard.watched.contains(f8); });
        EXPECT_TRUE(CO_TRY(co_await ask("register", " f8 ")));  // another spelling of the same key
        EXPECT_FALSE(CO_TRY(co_await ask("register", "x")));
        EXPECT_TRUE(CO_TRY(co_await ask("isRegistered", "F8")));
        EXPECT_FALSE(CO_TRY(co_await ask("isRegistered", "F9")));
        co_await runtime.sleep_for(milliseconds(200));
        // The user already held the key when the plugin registered it. So the plugin gets no event for it.
        EXPECT_THAT(desktop.events(), testing::IsEmpty());

        keyboard.release(f8);
        keyboard.press(f8);
        co_await until([&] { return desktop.events().size() == 2; });
        EXPECT_THAT(desktop.events(),
                    testing::ElementsAre(R"(__shortcut{"accel":"F8"})", R"(__shortcut{"accel":" f8 "})"));
        // The user has pressed the plugin's shortcut, so the plugin may open a window within the next
        // moments.
        EXPECT_GT(plugins.find("demo")->wanted_until, runtime.now());

        EXPECT_FALSE(CO_TRY(co_await ask("unregister", "F8")));
        EXPECT_TRUE(CO_TRY(co_await ask("register", "F9")));
        co_await until([&] { return keyboard.watched.contains(f9); });
        EXPECT_TRUE(CO_TRY(co_await ask("isRegistered", " f8 ")));
        CO_TRY(co_await ask("unregisterAll", ""));
        co_await until([&] { return keyboard.watched.empty(); });
        EXPECT_TRUE(CO_TRY(co_await ask("register", "F9")));
        co_await until([&] { return keyboard.watched.contains(f9); });
        co_await plugins.stop("demo");
        EXPECT_TRUE(keyboard.watched.empty());
        co_return Result<>();
    });
}

TEST_F(PluginShortcutTest, HearsDigitsOnlyOnceTheUserHasAgreed) {
    serve_shortcut_calls(plugins, keys);
    constexpr KeyCode f8 = 0x77, ctrl = 0xa2, numpad5 = 0x65, numpad6 = 0x66, separator = 0x6c;
    run([&]() -> Task<> {
        CO_TRY(co_await plugins.start(install("demo")));
        page = desktop.pages["Plugin demo"];
        auto plugin = plugins.find("demo");
        for (auto accelerator : {"Num5", "Shift+Num6", "vk108", "F8"})
            EXPECT_TRUE(CO_TRY(co_await ask("register", accelerator))) << accelerator;
        co_await until([&] { return plugin->wants_number_pad; });
        co_await until([&] { return keyboard.watched.contains(f8); });
        for (KeyCode digit : {numpad5, numpad6, separator}) EXPECT_FALSE(keyboard.watched.contains(digit));

        EXPECT_TRUE(decide_on_number_pad(folder.path, "demo", false));
        // allowed, since the digit types nothing together with Ctrl
        EXPECT_TRUE(CO_TRY(co_await ask("register", "Ctrl+Num5")));
        co_await until([&] { return keyboard.watched.contains(numpad5) && !plugin->wants_number_pad; });
        EXPECT_TRUE(keyboard.watched.contains(ctrl));
        EXPECT_FALSE(keyboard.watched.contains(numpad6));

        // The user has to agree before a plugin may use digits as shortcuts. If they refuse, the program asks
        // again when the plugin is next switched on. If they agree, it never asks again.
        EXPECT_TRUE(agree_to_plugin(folder.path, plugin->manifest));
        EXPECT_FALSE(may_hear_number_pad(folder.path, "demo"));
        EXPECT_TRUE(decide_on_number_pad(folder.path, "demo", true));
        EXPECT_TRUE(agree_to_plugin(folder.path, plugin->manifest));
        watch_shortcuts(plugins, keys, plugin);
        co_await until([&] { return keyboard.watched.contains(numpad6); });
        co_return Result<>();
    });
}

}  // namespace
}  // namespace kq
