#include "features/plugins/window_calls.h"

#include "base/numbers.h"
#include "base/text.h"
#include "base/web_address.h"
#include "features/plugins/rate_limit.h"
#include "features/plugins/user_calls.h"
#include "runtime/tcp.h"

namespace kq {
namespace {

using Number = std::uint64_t;  // the plugin's number for a window

constexpr std::size_t most_windows = 20, longest_title = 300;
// Without these limits a plugin could always cover the program with its windows, and the user would never get
// to the settings to switch the plugin off. A plugin may open `most_openings` windows in a minute. If the
// user closes `most_closed` of its windows within a minute, the plugin cannot open new ones for another
// minute.
constexpr std::size_t most_openings = 30, most_closed = 3;
constexpr seconds time_to_close{60}, time_without_windows{60};
constexpr double largest_side = 16384;
// A rate limit for calls about windows, because all windows of the program share one thread. A plugin may use
// `most_work` units in a second. Most calls count as one unit, a new window as `work_of_window`, and a script
// counts more the longer it is.
constexpr std::size_t most_work = 100, work_of_window = 20, script_for_work = 10'000;
constexpr std::size_t longest_script = 1 << 20;

struct OwnWindow {
    std::string label;
    Scope::Ending ending;
    bool is_on_top = false;  // the plugin keeps this window above all others
    WindowChange later;      // changes that wait until the user has answered a question
};
struct OwnWindows {
    std::map<Number, OwnWindow> open;
    RateLimit work{most_work, seconds(1)};
    RateLimit openings{most_openings, seconds(60)};
    std::vector<Time> closed;  // when the user has recently closed windows
    // After the user has closed several windows of the plugin, the plugin may open only one new window for
    // each press of its shortcut. `answer` is the number of the window that was allowed last, and `answered`
    // is the value that `RunningPlugin::wanted_until` had then. Each press changes `wanted_until`. So if the
    // two times differ, the user has pressed the shortcut again, and another window may open.
    Time answered{};
    Number answer = 0;
};

struct WindowCalls {
    Plugins& plugins;
    Windows& windows;
    Desktop& desktop = plugins.needs.desktop;
    struct Owner {
        std::weak_ptr<RunningPlugin> plugin;
        Number number;
    };
    std::map<std::string, Owner> owners;  // by window label
    std::uint64_t last_label = 0;
    Number last_page = Number(1) << 52;  // for windows that pages open; the plugin's own numbers begin at 1
};

OwnWindow* find_window(const WindowCalls& calls, const std::string& label) {
    auto owner = calls.owners.find(label);
    auto plugin = owner == calls.owners.end() ? nullptr : owner->second.plugin.lock();
    if (!plugin) return nullptr;
    auto& open = plugin->of<OwnWindows>().open;
    auto window = open.find(owner->second.number);
    return window == open.end() || window->second.label != label ? nullptr : &window->second;
}

void forget(WindowCalls& calls, const std::string& label) {
    if (auto* window = find_window(calls, label)) {
        window->ending.withdraw();
        auto& [plugin, number] = calls.owners[label];
        plugin.lock()->of<OwnWindows>().open.erase(number);
    }
    calls.owners.erase(label);
}

// Merges a change into earlier ones. The result is the same as if the window had been changed each time.
void add_change(WindowChange& all, const WindowChange& next) {
    auto take = [](auto& value, const auto& newer) {
        if (newer) value = newer;
    };
    if (next.visible) all.quietly = next.quietly;
    if (next.visible == false || next.minimized == true) all.focus = false;
    take(all.visible, next.visible);
    take(all.minimized, next.minimized);
    take(all.maximized, next.maximized);
    take(all.always_on_top, next.always_on_top);
    all.focus |= next.focus;
}

bool comes_forward(const WindowChange& change) {
    return change.focus || change.visible == true || change.minimized == false || change.maximized == true ||
           change.always_on_top == true;
}

// Changes the window. While the user has to read a question or types a password, a plugin's window must not
// come to the front or get the focus: the plugin could read the rest of the password. So such changes wait
// until the question is closed.
void change_window(WindowCalls& calls, OwnWindow& window, WindowChange change) {
    window.is_on_top = change.always_on_top.value_or(window.is_on_top);
    WindowChange place;
    add_change(place, change);
    if (calls.windows.has_protected_question() && place != WindowChange())
        return add_change(window.later, change);
    calls.desktop.change_window(window.label, std::move(change));
}

bool may_appear(WindowCalls& calls, RunningPlugin& plugin, Number number) {
    const Time now = calls.plugins.needs.runtime.now();
    if (now >= plugin.unwanted_until) return true;
    if (now >= plugin.wanted_until) return false;
    auto& own = plugin.of<OwnWindows>();
    if (std::exchange(own.answered, plugin.wanted_until) != plugin.wanted_until) own.answer = number;
    return own.answer == number;
}
void note_closed(WindowCalls& calls, RunningPlugin& plugin) {
    auto& closed = plugin.of<OwnWindows>().closed;
    const Time now = calls.plugins.needs.runtime.now();
    std::erase_if(closed, [&](Time time) { return time + time_to_close < now; });
    closed.push_back(now);
    if (closed.size() < most_closed) return;
    closed.clear();
    plugin.unwanted_until = now + time_without_windows;
}

void raise_questions(WindowCalls& calls) {
    for (auto& wish : calls.windows.protected_questions.all())
        if (!wish.value.empty()) calls.desktop.change_window(wish.value, {.raise = true});
}

bool is_covering_forbidden(const WindowCalls& calls) {
    return std::ranges::any_of(calls.windows.protected_questions.all(),
                               [](auto& wish) { return !wish.value.empty(); });
}

void follow_questions(WindowCalls& calls) {
    const bool is_asked = is_covering_forbidden(calls), waits = calls.windows.has_protected_question();
    for (auto& [label, owner] : calls.owners) {
        auto* window = find_window(calls, label);
        if (!window) continue;
        if (is_asked) {
            if (window->is_on_top) window->later.always_on_top = true;
            calls.desktop.change_window(label, {.fullscreen = false, .always_on_top = false});
        } else if (auto later = waits ? WindowChange() : std::exchange(window->later, {});
                   later != WindowChange()) {
            calls.desktop.change_window(label, std::move(later));
        }
    }
    if (is_asked && !calls.owners.empty()) raise_questions(calls);
}

std::optional<std::string> colour_at(const Json& object, std::string_view key) {
    auto text = trimmed_text_at(object, key);
    bool is_colour = (text.size() == 7 || text.size() == 9) && text[0] == '#' &&
                     text.find_first_not_of("0123456789abcdefABCDEF", 1) == text.npos;
    if (!is_colour) return {};
    return text;
}

double side_at(const Json& object, std::string_view key, double usual) {
    auto side = number_at(object, key).value_or(0);
    return side > 0 ? std::clamp(side, 1.0, largest_side) : usual;
}
Size size_at(const Json& object) {
    return {side_at(object, "width", 800), side_at(object, "height", 600)};
}

// The origin of an address, its scheme, host and port: "http://localhost:8123".
std::string origin_of(const std::string& address) {
    return address.substr(0, address.find('/', std::string_view("http://").size()));
}
std::uint16_t port_of(const std::string& address) {
    auto origin = origin_of(address);
    return parse_integer<std::uint16_t>(std::string_view(origin).substr(origin.rfind(':') + 1)).value_or(80);
}

// Fails if no server answers at the address. A slow server is no failure: the page waits for it.
Task<> check_server_answers(Runtime& runtime, std::string address) {
    const auto host = address_host(address), port = ":" + std::to_string(port_of(address));
    for (std::string each : {"127.0.0.1", "[::1]"}) {
        if (host != "localhost" && !each.contains(host)) continue;
        auto reached = co_await TcpStream::connect(runtime, each + port, runtime.now() + seconds(1));
        if (reached || reached.error() == tcp_timeout) co_return Result<>();
    }
    co_return fail("ERR_CONNECTION_REFUSED (-102) loading '" + address + "'", "ERR_CONNECTION_REFUSED");
}

std::string title_of(std::string_view text) {
    return first_characters(text, longest_title);
}

void follow_link(WindowCalls& calls, std::shared_ptr<RunningPlugin> plugin, const std::string& link);

// The script that replaces the browser's dialogs in the window's pages, see pages/dialogs.js.
std::string dialogs_of(const Plugins& plugins, const RunningPlugin& plugin, Number window) {
    auto script = plugins.needs.page_file("dialogs.js").value_or("");
    replace_all(script, "{{ADDRESS}}", plugin.questions + std::to_string(window));
    return script;
}

WindowOptions options_of(WindowCalls& calls, const std::shared_ptr<RunningPlugin>& plugin, Number number,
                         const Json& wanted, std::string address) {
    auto& manifest = plugin->manifest;
    Size minimum{side_at(wanted, "minWidth", 0), side_at(wanted, "minHeight", 0)};
    bool resizable = flag_at(wanted, "resizable", true);
    return {
        .label = "plugin-ui-" + std::to_string(++calls.last_label),
        .world = {.name = "plugin " + manifest.id,
                  .data_folder = calls.plugins.browser_folder(manifest.id),
                  .grants = {.full_screen = true, .sound = true},
                  .file_dialog_title = plugin_dialog_title(manifest),
                  .wait_for_dialog = [&calls] { return calls.windows.wait_for_protected_questions(); },
                  .icon = Plugins::icon,
                  .script = dialogs_of(calls.plugins, *plugin, number),
                  .logs = true,
                  .may_load = [](const std::string& next) { return local_page_address(next).has_value(); },
                  .open_link =
                      [&calls, weak = std::weak_ptr(plugin)](auto, const std::string& link) {
                          if (auto kept = weak.lock()) follow_link(calls, kept, link);
                      }},
        .page = std::move(address),
        .title = title_of(optional_text_at(wanted, "title").value_or(manifest.name)),
        .size = size_at(wanted),
        .minimum_size = minimum.width > 0 && minimum.height > 0 ? minimum : Size(),
        .background = colour_at(wanted, "backgroundColor").value_or("#ffffff"),
        .native_frame = true,
        .visible = flag_at(wanted, "show", true),
        .maximizable = resizable,
        .resizable = resizable};
}

Task<> show_page(WindowCalls& calls, std::shared_ptr<RunningPlugin> plugin, Number number, Json wanted,
                 std::string address) {
    auto& own = plugin->of<OwnWindows>();
    auto& runtime = calls.plugins.needs.runtime;
    auto turn = co_await own.work.wait(runtime, plugin->scope, work_of_window);
    // If no server answers, the window opens all the same, and its page tells the user.
    auto reached = co_await check_server_answers(runtime, address);
    CO_TRY(plugin->still_runs());

    auto& open = own.open;
    if (auto found = open.find(number); found != open.end()) {
        calls.desktop.change_window(found->second.label, {.address = address});
        co_return reached;
    }
    if (!may_appear(calls, *plugin, number) || open.size() >= most_windows ||
        !own.openings.take(runtime.now()))
        co_return fail("Zu viele Fenster");
    auto options = options_of(calls, plugin, number, wanted, address);
    const std::string label = options.label;
    const bool opens_later = options.visible && calls.windows.has_protected_question();
    if (opens_later) options.visible = false;
    calls.owners[label] = {plugin, number};
    open[number] = {label, plugin->scope.at_end([&calls, label] { calls.desktop.close_window(label); })};
    if (auto opened = co_await calls.desktop.open_window(std::move(options)); !opened) {
        forget(calls, label);
        co_return std::unexpected(opened.error());
    }
    if (auto runs = plugin->still_runs(); !runs) {  // the plugin has ended while this window was opening
        calls.desktop.close_window(label);
        co_return std::unexpected(runs.error());
    }
    auto* window = find_window(calls, label);
    if (!window) co_return reached;
    if (flag_at(wanted, "alwaysOnTop")) change_window(calls, *window, {.always_on_top = true});
    if (opens_later) change_window(calls, *window, {.visible = true, .focus = true});
    co_return reached;
}

Task<Json> open_window(std::shared_ptr<WindowCalls> calls, PluginCall call) {
    auto number = integer_at(call.arguments, "winId");
    if (number.value_or(-1) < 0) co_return fail("winId fehlt");
    auto address = local_page_address(text_at(call.arguments, "url"));
    if (!address) co_return fail("Plugin-Fenster: nur lokale Seiten (http://127.0.0.1:…) werden unterstützt");
    auto options = member(call.arguments, "options");
    CO_TRY(co_await show_page(*calls, call.plugin, Number(*number), options ? *options : Json(), *address));
    co_return Json();
}

// Opens a link from a page in a plugin's window. An address on this computer opens in a new window of the
// plugin. All other links open in the user's browser or mail program.
void follow_link(WindowCalls& calls, std::shared_ptr<RunningPlugin> plugin, const std::string& link) {
    auto address = local_page_address(link);
    auto& runtime = calls.plugins.needs.runtime;
    if (!address) return runtime.spawn(follow_plugin_link(calls.plugins, calls.windows, plugin, link));
    runtime.spawn([&calls, plugin, address = *address] {
        return show_page(calls, plugin, ++calls.last_page, Json(), address);
    });
}

// Runs a script in the window's page, but only if the plugin itself serves that page. The page may also
// belong to another program on this computer. If that program trusts its own pages, the script could control
// it.
Task<> run_script(WindowCalls& calls, std::shared_ptr<RunningPlugin> plugin, std::string label,
                  std::string script) {
    auto state = co_await calls.desktop.window_state(label);
    auto address = state ? local_page_address(state->address) : std::nullopt;
    if (!address) co_return Result<>();
    if (CO_TRY(co_await calls.plugins.is_served_by(plugin, port_of(*address))))
        co_await calls.desktop.run_script(label, std::move(script), origin_of(*address));
    co_return Result<>();
}

Task<> centre(WindowCalls& calls, std::string label) {
    auto screen = co_await calls.desktop.screen_of(label);
    auto state = co_await calls.desktop.window_state(label);
    if (screen && state)
        calls.desktop.change_window(label, {.position = centred(*screen, state->outer_size)});
    co_return Result<>();
}

std::optional<WindowChange> change_of(std::string_view action, const Json& arguments) {
    if (action == "show") return WindowChange{.visible = true};
    if (action == "showInactive") return WindowChange{.visible = true, .quietly = true};
    if (action == "hide") return WindowChange{.visible = false};
    if (action == "focus") return WindowChange{.visible = true, .minimized = false, .focus = true};
    if (action == "restore") return WindowChange{.minimized = false};
    if (action == "minimize") return WindowChange{.minimized = true};
    if (action == "maximize") return WindowChange{.maximized = true};
    if (action == "setTitle") return WindowChange{.title = title_of(text_at(arguments, "title"))};
    if (action == "setSize") return WindowChange{.size = size_at(arguments)};
    if (action == "setAlwaysOnTop") return WindowChange{.always_on_top = flag_at(arguments, "value")};
    if (action == "setBackgroundColor") return WindowChange{.background = colour_at(arguments, "color")};
    return {};
}

Task<Json> act_on_window(std::shared_ptr<WindowCalls> calls, PluginCall call) {
    auto& arguments = call.arguments;
    const Number number = Number(std::max<std::int64_t>(0, integer_at(arguments, "winId").value_or(0)));
    auto& runtime = calls->plugins.needs.runtime;
    auto& own = call.plugin->of<OwnWindows>();
    auto script = text_at(arguments, "code");
    if (script.size() > longest_script) co_return fail("Das Skript ist zu lang", "EIO");
    const auto action = text_at(arguments, "action");
    auto work = action == "focus" ? work_of_window : 1 + script.size() / script_for_work;
    auto turn = co_await own.work.wait(runtime, call.plugin->scope, work);
    auto found = own.open.find(number);
    if (found == own.open.end()) co_return Json();

    const std::string label = found->second.label;
    auto change = change_of(action, arguments);
    if (change && comes_forward(*change) && !may_appear(*calls, *call.plugin, number)) co_return Json();
    if (change)
        change_window(*calls, found->second, std::move(*change));
    else if (action == "close" || action == "destroy")
        calls->desktop.close_window(label);
    else if (action == "center")
        runtime.spawn([calls, label] { return centre(*calls, label); });
    else if (action == "eval")
        runtime.spawn([calls, plugin = call.plugin, label, script = std::move(script)]() mutable {
            return run_script(*calls, std::move(plugin), label, std::move(script));
        });
    else
        co_return fail("Unbekannte Fensteraktion: " + action);
    co_return Json();
}

Task<Json> ask_user(std::shared_ptr<WindowCalls> calls, PluginCall call) {
    auto& open = call.plugin->of<OwnWindows>().open;
    auto found = open.find(Number(integer_at(call.arguments, "winId").value_or(0)));
    if (found == open.end()) co_return Json();
    const std::string label = found->second.label;
    co_return co_await ask_for_page(calls->plugins, calls->windows, call.plugin, label,
                                    std::move(call.arguments));
}

void tell(WindowCalls& calls, const WindowEvent& event) {
    using Kind = WindowEvent::Kind;
    static const std::map<Kind, const char*> names{{Kind::page_loaded, "did-finish-load"},
                                                   {Kind::focused, "focus"},
                                                   {Kind::lost_focus, "blur"},
                                                   {Kind::destroyed, "closed"}};
    // While the program asks the user an important question, no window of a plugin may cover it. But the page
    // in this window may have switched to full screen by itself, so end the full-screen mode.
    if (event.kind == Kind::resized && is_covering_forbidden(calls) && find_window(calls, event.window)) {
        calls.desktop.change_window(event.window, {.fullscreen = false});
        raise_questions(calls);
    }
    auto name = names.find(event.kind);
    auto owner = calls.owners.find(event.window);
    if (name == names.end() || owner == calls.owners.end()) return;
    auto [weak, number] = owner->second;
    if (is_covering_forbidden(calls) && event.kind == Kind::focused) raise_questions(calls);
    if (event.kind == Kind::destroyed && event.text == WindowEvent::by_user)
        if (auto plugin = weak.lock()) note_closed(calls, *plugin);
    if (event.kind == Kind::destroyed) forget(calls, event.window);
    if (auto plugin = weak.lock())
        calls.plugins.tell(*plugin, "__window", {{"winId", number}, {"event", name->second}});
}

}  // namespace

void serve_window_calls(Plugins& plugins, Windows& windows) {
    auto calls = std::make_shared<WindowCalls>(plugins, windows);
    plugins.serve("window.open", [calls](PluginCall call) { return open_window(calls, std::move(call)); });
    plugins.serve("window.action",
                  [calls](PluginCall call) { return act_on_window(calls, std::move(call)); });
    plugins.serve("window.ask", [calls](PluginCall call) { return ask_user(calls, std::move(call)); });
    windows.follow([calls](const WindowEvent& event) { tell(*calls, event); });
    windows.questions_changed.follow({}, [calls] { follow_questions(*calls); });
}

}  // namespace kq
