#include "features/plugins/shortcut_calls.h"

#include "base/clean_text.h"
#include "base/numbers.h"
#include "base/text.h"
#include "features/plugins/agreements.h"
#include "features/plugins/rate_limit.h"
#include "runtime/debouncer.h"

namespace kq {
namespace {

constexpr std::size_t most_shortcuts = 100, longest_accelerator = 100;
// Debouncing: changes of shortcuts are collected for this time, and then passed on together. The reason is
// that the desktop may register all shortcuts anew after each change, even the one for push-to-talk.
constexpr milliseconds pause{50};
constexpr seconds time_for_window{2};  // a plugin may open a window this long after its shortcut was pressed

struct Shortcuts {
    std::vector<std::string> accelerators;  // as the plugin writes them
    bool has_warned = false;
    Debouncer changes;
    RateLimit rate_limit{30, seconds(60)};
};

std::string word_for(std::string_view piece) {
    static const std::map<std::string_view, const char*> words{{"commandorcontrol", "ctrl"},
                                                               {"cmdorctrl", "ctrl"},
                                                               {"control", "ctrl"},
                                                               {"command", "meta"},
                                                               {"cmd", "meta"},
                                                               {"super", "meta"},
                                                               {"option", "alt"},
                                                               {"altgr", "altright"},
                                                               {"esc", "escape"},
                                                               {"return", "enter"},
                                                               {"", "vk187"},
                                                               {"plus", "vk187"},
                                                               {"up", "arrowup"},
                                                               {"down", "arrowdown"},
                                                               {"left", "arrowleft"},
                                                               {"right", "arrowright"},
                                                               {"numadd", "vk107"},
                                                               {"numsub", "vk109"},
                                                               {"numdec", "vk110"},
                                                               {"numdiv", "vk111"},
                                                               {"nummult", "*"}};
    auto name = ascii_lower(trim(piece));
    if (auto known = words.find(name); known != words.end()) return known->second;
    if (name.starts_with("num") && parse_integer<std::uint8_t>(name.substr(3)).value_or(10) < 10)
        return "numpad" + name.substr(3);
    return name;
}

bool types_text(KeyCode code) {
    return code == 0x20 || (code >= '0' && code <= '9') || (code >= 'A' && code <= 'Z') ||
           (code >= 0xba && code <= 0xe4) || code >= character_key;
}
// Whether the key is Shift or AltGr. With these, other keys still type text.
bool is_shift(KeyCode code) {
    return code == 0x10 || code == 0xa0 || code == 0xa1 || code == 0xa5;
}

bool is_click(KeyCode code) {
    return code == 0x01 || code == 0x02;
}
bool is_alt(KeyCode code) {
    return code == 0x12 || code == 0xa4 || code == 0xa5;
}
bool is_ctrl(KeyCode code) {
    return code == 0x11 || code == 0xa2 || code == 0xa3;
}
bool is_meta(KeyCode code) {
    return code == 0x5b || code == 0x5c;
}

// Keys of the number pad. Soundboards use them, but a plugin that hears them can also read what the user
// types in other programs, like PINs.
bool types_digit(KeyCode code) {
    return (code >= 0x60 && code <= 0x69) || code == 0x6c || code == 0x6e;
}
bool reads_digits(const std::string& accelerator) {
    auto is_typing = [](const std::vector<KeyCode>& key) {
        return std::ranges::any_of(
            key, [](KeyCode code) { return types_digit(code) || types_text(code) || is_shift(code); });
    };
    return std::ranges::all_of(parse_hotkey(*plugin_hotkey(accelerator))->keys, is_typing);
}

bool has_key(const Hotkey& hotkey, auto matches) {
    return std::ranges::any_of(hotkey.keys, [&](auto& codes) { return std::ranges::any_of(codes, matches); });
}

Result<> add(std::vector<std::string>& own, const std::string& accelerator) {
    if (own.size() >= most_shortcuts) return fail("there are " + std::to_string(own.size()) + " already");
    if (accelerator.size() > longest_accelerator) return fail("there is no such key");
    TRY(plugin_hotkey(accelerator));
    if (std::ranges::find(own, accelerator) != own.end()) return fail("it is one already");
    own.push_back(accelerator);
    return {};
}

}  // namespace

Result<std::string> plugin_hotkey(std::string_view accelerator) {
    std::string text;
    bool has_plus = false;
    for (auto piece : split(accelerator, '+')) {
        auto word = word_for(piece);
        // "Ctrl++" means Ctrl and the key "+". Splitting this text at "+" leaves two empty pieces, and both
        // are read as the key "+". So skip the second one.
        if (word == "vk187" && std::exchange(has_plus, true)) continue;
        text.append(text.empty() ? "" : "+").append(word);
    }
    auto hotkey = parse_hotkey(text);
    auto is_typing = [](const std::vector<KeyCode>& key) {
        return std::ranges::any_of(key, [](KeyCode code) { return types_text(code) || is_shift(code); });
    };
    if (!hotkey) return fail("there is no such key");
    if (has_key(*hotkey, is_click)) return fail("it is a click");
    if (std::ranges::all_of(hotkey->keys, is_typing))
        return fail("it only types text; with Ctrl, Alt or the like it can be one");
    return text;
}

bool asks_for_plugin(std::string_view accelerator) {
    auto text = plugin_hotkey(accelerator);
    auto hotkey = text ? parse_hotkey(*text) : std::nullopt;
    // Shortcuts with F4 or Tab may not be meant for the plugin: users also press these keys to close a window
    // (Alt+F4) or to leave it (Alt+Tab).
    auto leads_away = [](KeyCode code) { return code == 0x73 || code == 0x09; };
    if (!hotkey || has_key(*hotkey, leads_away)) return false;
    auto is_enough = [](KeyCode code) {
        return (code >= 0x70 && code <= 0x87) || (code >= 0x60 && code <= 0x69);  // F1 to F24, Numpad0 to 9
    };
    // A shortcut with an ordinary key is surely meant for the plugin only if it also has Meta or Ctrl+Alt:
    // users press Ctrl or Alt with many keys while they write. The space bar does not count as an ordinary
    // key, because Meta and the space bar change the keyboard layout.
    auto is_key = [](KeyCode code) {
        return !is_ctrl(code) && !is_meta(code) && !is_alt(code) && !is_shift(code) && code != 0x20;
    };
    const bool is_command =
        has_key(*hotkey, is_meta) || (has_key(*hotkey, is_ctrl) && has_key(*hotkey, is_alt));
    return has_key(*hotkey, is_enough) || (is_command && has_key(*hotkey, is_key));
}

void watch_shortcuts(Plugins& plugins, TalkKeys& keys, std::shared_ptr<RunningPlugin> plugin) {
    auto& own = plugin->of<Shortcuts>();
    auto& runtime = plugins.needs.runtime;
    auto watch = [&plugins, &keys, &runtime, &own, plugin]() -> Task<> {
        co_await own.rate_limit.wait(runtime, plugin->scope);
        bool may_read = false, has_to_ask = false;
        if (std::ranges::any_of(own.accelerators, reads_digits)) {
            auto decided =
                CO_TRY(co_await runtime.on_pool([data = plugins.needs.data_dir, id = plugin->manifest.id] {
                    return may_hear_number_pad(data, id);
                }));
            may_read = decided.value_or(false);
            has_to_ask = !decided;
        }
        if (std::exchange(plugin->wants_number_pad, has_to_ask) != has_to_ask) plugins.changed();

        // Several plugins may use the same keys, so the id of each shortcut contains the plugin's id.
        const std::string beginning = "plugin " + plugin->manifest.id + " \"";
        auto name = first_characters(clean_line(plugin->manifest.name), 60);
        auto wanted = Json::array();
        for (auto& accelerator : own.accelerators)
            if (may_read || !reads_digits(accelerator))
                wanted.push_back({{"id", beginning + accelerator + '"'},
                                  {"binding", *plugin_hotkey(accelerator)},
                                  {"description", name + ": " + accelerator}});
        auto pressed = [&plugins, weak = std::weak_ptr(plugin), beginning](const std::string& id) {
            auto accelerator = id.substr(beginning.size(), id.size() - beginning.size() - 1);
            auto kept = weak.lock();
            if (!kept) return;
            if (asks_for_plugin(accelerator))
                kept->wanted_until = plugins.needs.runtime.now() + time_for_window;
            plugins.tell(*kept, "__shortcut", {{"accel", accelerator}});
        };
        keys.configure_actions(plugin->scope, wanted, std::move(pressed));
        const bool works = keys.sees_all_keys() || keys.desktop_shortcuts();
        if (!works && !wanted.empty() && !std::exchange(own.has_warned, true))
            plugins.warn(*plugin,
                         "its keys work in the background only while the user lets the desktop watch keys");
        co_return Result<>();
    };
    own.changes.act(runtime, std::move(watch), runtime.now() + pause);
}

void serve_shortcut_calls(Plugins& plugins, TalkKeys& keys) {
    using Work = std::function<Json(const RunningPlugin& plugin, std::vector<std::string>& own,
                                    const std::string& accelerator)>;
    auto serve = [&](const char* op, Work work) {
        plugins.serve(op, [&, work](PluginCall call) -> Task<Json> {
            auto& own = call.plugin->of<Shortcuts>().accelerators;
            auto before = own;
            auto answer = work(*call.plugin, own, text_at(call.arguments, "accel"));
            if (own != before) watch_shortcuts(plugins, keys, call.plugin);
            co_return answer;
        });
    };
    serve("shortcut.register", [&plugins](auto& plugin, auto& own, auto& accelerator) -> Json {
        auto added = add(own, accelerator);
        if (!added) plugins.warn(plugin, accelerator + " is no key for it: " + added.error().text);
        return added.has_value();
    });
    serve("shortcut.unregister", [](auto&, auto& own, auto& accelerator) {
        std::erase(own, accelerator);
        return Json();
    });
    serve("shortcut.isRegistered", [](auto&, auto& own, auto& accelerator) -> Json {
        return std::ranges::find(own, accelerator) != own.end();
    });
    serve("shortcut.unregisterAll", [](auto&, auto& own, auto&) {
        own.clear();
        return Json();
    });
}

}  // namespace kq
