/*
 * Answers the commands by which pages ask about the program, windows, dialogs, paths and each
 * other's events. The constructor fills one table of commands, and call looks up the full name
 * there and runs the work for the calling window. Most answers come from the Desktop, others are
 * constants or computed from the arguments. Event listeners are shared between windows and belong
 * to the window that registered them. The first command of a page also arranges that its listeners
 * and objects are dropped when the page ends.
 */
#include "features/page_tools/page_commands.h"

#include <QtGlobal>
#include <algorithm>

#include "base/build_info.h"
#include "base/text.h"
#include "features/page_tools/file_requests.h"
#include "features/windows/links.h"

namespace kq {
namespace {

Json position_json(Position position) {
    return {{"x", position.x}, {"y", position.y}};
}
Json size_json(Size size) {
    return {{"width", size.width}, {"height", size.height}};
}
Json screen_json(const Screen& screen) {
    return {{"name", screen.name},
            {"position", position_json(screen.position)},
            {"size", size_json(screen.size)},
            {"workArea",
             {{"position", position_json(screen.work_position)}, {"size", size_json(screen.work_size)}}},
            {"scaleFactor", screen.scale}};
}

}  // namespace

PageCommands::PageCommands(Windows& windows_, const ConnectLinks& links_, Painter& painter)
    : windows(windows_),
      links(links_),
      objects(windows_, painter,
              [this](auto window, auto event, Json payload) { tell_listeners(event, payload, window); }) {
    add_app_commands();
    add_event_commands();
    add_window_commands();
    add_dialog_commands();
    add_path_commands();
    add_page_commands();
    // The objects register through add as well, so their commands get the same prefix and land in
    // the same table.
    objects.add_commands(
        [this](std::string command, Work work) { add(std::move(command), std::move(work)); });
}

Task<Json> PageCommands::call(std::string window, std::string command, Json arguments) {
    auto known = commands.find(command);
    // An unknown command fails before the window is noted, so it leaves no trace in `pages`.
    if (known == commands.end()) co_return fail("Command " + command + " not allowed by ACL");
    // insert tells whether this is the page's first command, so the cleanup is registered once per
    // page and not with each call.
    if (pages.insert(window).second)
        windows.scopes(window).page.at_end([this, window] { forget_page(window); });
    // The work gets references to the window and the arguments. Awaiting it here keeps both alive
    // in this frame until it is done.
    co_return co_await known->second(window, arguments);
}

void PageCommands::add(std::string command, Work work) {
    // emplace keeps an existing entry, so of two commands with the same name the one added first
    // counts.
    commands.emplace("plugin:" + command, std::move(work));
}

void PageCommands::add_app_commands() {
    auto constant = [this](std::string command, Json value) {
        // The lambda holds its own copy of the value, because it runs long after this function has
        // returned.
        add(std::move(command), [value](auto&, auto&) -> Task<Json> { co_return value; });
    };
    constant("app|bundle_type", nullptr);
    constant("app|identifier", program_identifier);
    constant("app|name", product_name);
    constant("app|version", client_version);
    // qVersion() names the Qt library that is loaded at run time, which can differ from the one
    // used for building.
    constant("app|qt_version", qVersion());
    constant("app|supports_multiple_windows", true);
    // With these commands, pages register and remove listeners for events. This desktop has no such events,
    // so the commands do nothing.
    constant("app|register_listener", nullptr);
    constant("app|remove_listener", nullptr);
    add("deep-link|get_current", [this](const std::string& window, auto&) -> Task<Json> {
        // The link is wrapped in an array of one element; without a link the answer is null, not
        // an empty array.
        auto link = links.current(window);
        co_return link ? Json::array({*link}) : Json();
    });
    // The address comes in the argument "path". The answer is null whatever becomes of the
    // opening.
    add("shell|open", [this](auto&, const Json& arguments) -> Task<Json> {
        open_outside(windows.runtime, windows.desktop, text_at(arguments, "path"));
        co_return nullptr;
    });
}

// Pages can send each other events. Such an event always arrives under the name "page:on-event", so that a
// page cannot fake an event of the program.
void PageCommands::add_event_commands() {
    add("event|listen", [this](const std::string& window, const Json& arguments) -> Task<Json> {
        listeners[++last_listener] = {window, text_at(arguments, "event")};
        // Nothing suspends between the increment and this line, so the number is still the one of
        // this listener.
        co_return last_listener;
    });
    add("event|unlisten", [this](const std::string& window, const Json& arguments) -> Task<Json> {
        auto found = listeners.find(integer_at(arguments, "eventId").value_or(0));
        // A page can remove only the listeners of its own window. A foreign or unknown id is
        // ignored without an error.
        if (found != listeners.end() && found->second.window == window) listeners.erase(found);
        co_return nullptr;
    });
    // An empty target means all windows. A missing payload is sent as null.
    auto emit = [this](const Json& arguments, const std::string& target) {
        const Json* payload = member(arguments, "payload");
        tell_listeners(text_at(arguments, "event"), payload ? *payload : Json(), target);
    };
    add("event|emit", [emit](auto&, const Json& arguments) -> Task<Json> {
        emit(arguments, "");
        co_return nullptr;
    });
    add("event|emit_to", [emit](auto&, const Json& arguments) -> Task<Json> {
        // Without a target the event is dropped, since an empty target would send it to every
        // listening window.
        if (auto target = text_at(arguments, "target"); !target.empty()) emit(arguments, target);
        co_return nullptr;
    });
}

// Sends one message for each matching listener, with its id, so a window that listens twice to an
// event gets two messages. Nothing called in the loop may remove listeners, as that would break
// the iteration.
void PageCommands::tell_listeners(const std::string& event, const Json& payload, const std::string& target) {
    for (auto& [id, listener] : listeners)
        if (listener.event == event && (target.empty() || target == listener.window))
            send_to_window(windows, listener.window, "page:on-event",
                           {{"id", id}, {"event", event}, {"payload", payload}});
}

void PageCommands::add_window_commands() {
    // Commands that change or describe a window. The argument "label" names the window. Without this
    // argument, the command is about the window of the calling page.
    auto target = [](const std::string& window, const Json& arguments) {
        auto label = text_at(arguments, "label");
        return label.empty() ? window : label;
    };
    // Adds a command that passes a fixed order to the window. It answers null at once and does not
    // tell whether the window exists.
    auto change = [this, target](std::string command, WindowChange order) {
        add("window|" + command, [this, target, order](auto& window, auto& arguments) -> Task<Json> {
            windows.desktop.change_window(target(window, arguments), order);
            co_return nullptr;
        });
    };
    // Adds a command that fetches the current state of a window and lets `read` pick one value
    // from it. Unlike the commands that change a window, it fails if the window is not found.
    auto tell = [this, target](std::string command, auto read) {
        add("window|" + command, [this, target, read](auto& window, auto& arguments) -> Task<Json> {
            auto state = co_await windows.desktop.window_state(target(window, arguments));
            if (!state) co_return fail("window not found");
            co_return read(*state);
        });
    };
    auto constant = [this](std::string command, Json value) {
        add("window|" + command, [value](auto&, auto&) -> Task<Json> { co_return value; });
    };

    // Each order sets just the property it is about. For the paired commands, false is an order
    // too: it hides or restores the window.
    change("close", {.close = true});
    change("hide", {.visible = false});
    change("show", {.visible = true});
    change("maximize", {.maximized = true});
    change("unmaximize", {.maximized = false});
    change("minimize", {.minimized = true});
    change("unminimize", {.minimized = false});
    change("set_focus", {.focus = true});
    change("start_dragging", {.start_move = true});
    for (auto command : {"toggle_maximize", "internal_toggle_maximize"})
        add("window|" + std::string(command), [this, target](auto& window, auto& arguments) -> Task<Json> {
            auto label = target(window, arguments);
            // The new state is the opposite of the one just read: a maximized window gets the
            // order `maximized = false`. If the window is not found, nothing happens and the
            // answer is still null.
            if (auto state = co_await windows.desktop.window_state(label))
                windows.desktop.change_window(label, {.maximized = !state->maximized});
            co_return nullptr;
        });
    // This goes straight to close_window, whereas "close" is an order given through change_window.
    add("window|destroy", [this, target](auto& window, auto& arguments) -> Task<Json> {
        windows.desktop.close_window(target(window, arguments));
        co_return nullptr;
    });
    add("window|set_title", [this, target](auto& window, auto& arguments) -> Task<Json> {
        // Without "value" the title becomes empty.
        windows.desktop.change_window(target(window, arguments), {.title = text_at(arguments, "value")});
        co_return nullptr;
    });
    add("window|set_size", [this, target](auto& window, auto& arguments) -> Task<Json> {
        const Json* size = member(arguments, "value");
        // A missing size is passed on as null, which leaves the judgement and the answer to
        // resize_window.
        co_return co_await resize_window(windows, target(window, arguments), size ? *size : Json());
    });
    add("window|center", [this, target](auto& window, auto& arguments) -> Task<Json> {
        auto label = target(window, arguments);
        auto state = co_await windows.desktop.window_state(label);
        auto screen = co_await windows.desktop.screen_of(label);
        // Centring needs both the window's size and its screen, and uses the outer size so that
        // the frame counts. If either is missing, the window stays where it is.
        if (state && screen)
            windows.desktop.change_window(label, {.position = centred(*screen, state->outer_size)});
        co_return nullptr;
    });
    for (auto command : {"window|create", "webview|create_webview_window"})
        add(command, [this](auto&, const Json& arguments) -> Task<Json> {
            const Json* options = member(arguments, "options");
            // A page cannot make up windows: the label must belong to a known kind with a title.
            // Missing options end in the same error.
            auto kind = options ? windows.find_kind(text_at(*options, "label")) : nullptr;
            if (!kind || kind->title.empty()) co_return fail("Unbekanntes Fenster");
            CO_TRY(co_await open_window(windows,
                                        window_request(windows, kind->label, text_at(*options, "route"))));
            co_return nullptr;
        });

    // Mind the names in the state: `position` is the outer position, but `size` is the inner size.
    tell("inner_position", [](auto& state) { return position_json(state.inner_position); });
    tell("outer_position", [](auto& state) { return position_json(state.position); });
    tell("inner_size", [](auto& state) { return size_json(state.size); });
    tell("outer_size", [](auto& state) { return size_json(state.outer_size); });
    tell("scale_factor", [](auto& state) { return state.scale; });
    tell("title", [](auto& state) { return state.title; });
    tell("is_always_on_top", [](auto& state) { return state.always_on_top; });
    tell("is_focused", [](auto& state) { return state.focused; });
    tell("is_fullscreen", [](auto& state) { return state.fullscreen; });
    tell("is_maximized", [](auto& state) { return state.maximized; });
    tell("is_minimized", [](auto& state) { return state.minimized; });
    tell("is_visible", [](auto& state) { return state.visible; });
    // These answers are the same for any label, even one that no window has.
    for (auto command : {"is_closable", "is_enabled", "is_resizable"}) constant(command, true);
    constant("is_decorated", false);  // our pages draw their title bars
    // The window "poke-received" is the exception that can be neither maximized nor minimized.
    for (auto command : {"is_maximizable", "is_minimizable"})
        add("window|" + std::string(command), [target](auto& window, auto& arguments) -> Task<Json> {
            co_return target(window, arguments) != "poke-received";
        });
    // The scheme holds for the whole program, so the label is not looked at.
    add("window|theme",
        [this](auto&, auto&) -> Task<Json> { co_return windows.light_scheme ? "light" : "dark"; });
    constant("activity_name", nullptr);
    constant("scene_identifier", nullptr);

    add("window|get_all_windows",
        [this](auto&, auto&) -> Task<Json> { co_return co_await windows.desktop.window_labels(); });
    add("window|cursor_position", [this](auto&, auto&) -> Task<Json> {
        co_return position_json(co_await windows.desktop.cursor_position());
    });
    add("window|current_monitor", [this, target](auto& window, auto& arguments) -> Task<Json> {
        auto screen = co_await windows.desktop.screen_of(target(window, arguments));
        co_return screen ? screen_json(*screen) : Json();
    });
    add("window|available_monitors", [this](auto&, auto&) -> Task<Json> {
        Json list = Json::array();
        for (const Screen& screen : co_await windows.desktop.screens()) list.push_back(screen_json(screen));
        co_return list;
    });
    add("window|primary_monitor", [this](auto&, auto&) -> Task<Json> {
        auto screens = co_await windows.desktop.screens();
        // The first screen in the list counts as the primary one, so this relies on the order in
        // which the Desktop lists them.
        co_return screens.empty() ? Json() : screen_json(screens.front());
    });
    add("window|monitor_from_point", [this](auto&, const Json& arguments) -> Task<Json> {
        // A missing coordinate counts as 0. The right and lower edges are excluded, so neighbours
        // do not overlap: with a screen from 0 that is 1920 wide, x = 1919 is on it and x = 1920
        // belongs to the next. A point outside all screens gives null.
        double x = number_at(arguments, "x").value_or(0), y = number_at(arguments, "y").value_or(0);
        for (const Screen& screen : co_await windows.desktop.screens())
            if (x >= screen.position.x && x < screen.position.x + screen.size.width &&
                y >= screen.position.y && y < screen.position.y + screen.size.height)
                co_return screen_json(screen);
        co_return nullptr;
    });
}

void PageCommands::add_dialog_commands() {
    add("dialog|message", [this](const std::string& window, const Json& arguments) -> Task<Json> {
        // Any kind other than "error" and "warning" is shown as info.
        auto kind = text_at(arguments, "kind");
        MessageDialog dialog{.kind = kind == "error"     ? MessageDialog::Kind::error
                                     : kind == "warning" ? MessageDialog::Kind::warning
                                                         : MessageDialog::Kind::info,
                             .window = window,
                             .title = text_at(arguments, "title"),
                             .text = text_at(arguments, "message"),
                             .buttons = texts_at(arguments, "buttons")};
        // A dialog needs at least one button to answer with.
        if (dialog.buttons.empty()) dialog.buttons = {"Ok"};
        co_return co_await windows.desktop.show_message(std::move(dialog));
    });
    auto choose = [this](std::string command, bool save) {
        add("dialog|" + command,
            [this, save](const std::string& window, const Json& arguments) -> Task<Json> {
                const Json* options = member(arguments, "options");
                // `wanted` may refer to this null value, so it has to live as long as the
                // coroutine. With it, the options below fall back to their defaults.
                const Json nothing;
                const Json& wanted = options ? *options : nothing;
                bool several = !save && flag_at(wanted, "multiple");
                // The order of the cases matters: saving wins over "directory", and that over
                // "multiple". With both of the latter, a folder dialog opens, but the answer is
                // still an array.
                FileDialog dialog{.kind = save                           ? FileDialog::Kind::save
                                          : flag_at(wanted, "directory") ? FileDialog::Kind::folder
                                          : several                      ? FileDialog::Kind::open_several
                                                                         : FileDialog::Kind::open,
                                  .window = window,
                                  .title = text_at(wanted, "title"),
                                  .start = text_at(wanted, "defaultPath"),
                                  .filters = read_file_filters(wanted)};
                auto chosen = co_await windows.desktop.choose_files(std::move(dialog));
                // A cancel gives null here even if several files were allowed.
                if (chosen.empty()) co_return nullptr;
                if (several) co_return chosen;
                co_return chosen.front();
            });
    };
    choose("open", false);
    choose("save", true);
}

// These commands work on the text of paths and do not look at the files. So ".." is resolved
// without regard to links: "/a/link/../b" becomes "/a/b".
void PageCommands::add_path_commands() {
    // Adds a command that works on the argument "path" and may fail; the failure becomes the
    // answer to the page.
    auto add_text = [this](std::string command, auto work) {
        add("path|" + command, [work](auto&, const Json& arguments) -> Task<Json> {
            co_return Json(CO_TRY(work(fs::path(text_at(arguments, "path")), arguments)));
        });
    };
    using Text = Result<std::string>;
    // An empty part is reported as an error, so pages can tell it from a real result.
    auto or_error = [](const fs::path& part) -> Text {
        return part.empty() ? Text(fail("path does not have this part")) : Text(part.string());
    };
    // Removes the "/" at the end of a path, because "/a/b/" is the same folder as "/a/b".
    auto bare = [](const fs::path& path) { return path.has_filename() ? path : path.parent_path(); };
    add_text("basename", [=](const fs::path& path, const Json& arguments) -> Text {
        auto name = bare(path).filename().string();
        auto ending = text_at(arguments, "ext");
        // The ending is cut as given, with or without its dot: "take.wav" gives "take" for ".wav"
        // and "take." for "wav". A name that consists of the ending alone is kept.
        if (!ending.empty() && name.size() > ending.size() && name.ends_with(ending))
            name.resize(name.size() - ending.size());
        return or_error(name);
    });
    // "/a/b/" gives "/a", while a bare "b" has no parent and fails.
    add_text("dirname", [=](const fs::path& path, auto&) { return or_error(bare(path).parent_path()); });
    add_text("extname", [=](const fs::path& path, auto&) -> Text {
        auto ending = bare(path).extension().string();
        // Drops the dot: "a.tar.gz" gives "gz". Names like ".profile" or "a." have no ending and
        // fail.
        return or_error(ending.empty() ? ending : ending.substr(1));
    });
    add_text("normalize",
             [](const fs::path& path, auto&) -> Text { return path.lexically_normal().string(); });
    add("path|is_absolute", [](auto&, const Json& arguments) -> Task<Json> {
        co_return fs::path(text_at(arguments, "path")).is_absolute();
    });
    auto join = [](const Json& arguments) {
        std::string whole;
        // Parts are joined as text, so a leading "/" in a later part does not start a new path:
        // "/a" and "/b" give "/a//b", normalized to "/a/b". Empty parts at the start add no slash.
        for (const auto& part : texts_at(arguments, "paths")) whole += (whole.empty() ? "" : "/") + part;
        return fs::path(whole).lexically_normal();
    };
    add("path|join",
        [join](auto&, const Json& arguments) -> Task<Json> { co_return join(arguments).string(); });
    add("path|resolve", [](auto&, const Json& arguments) -> Task<Json> {
        fs::path whole = user_folder("home");
        // Here an absolute part replaces what came before, unlike in "path|join": "x" and "/tmp"
        // give "/tmp". Relative parts start at the home folder.
        for (const auto& part : texts_at(arguments, "paths")) whole /= part;
        co_return whole.lexically_normal().string();
    });
    // The argument "directory" is the name of one of the user's folders, like "documents" or "downloads".
    add("path|resolve_directory", [](auto&, const Json& arguments) -> Task<Json> {
        auto folder = fs::path(user_folder(text_at(arguments, "directory")));
        // relative_path() removes the root, as an absolute path would otherwise replace the
        // folder: "/x" becomes "x" inside it. An unknown folder name means the home folder.
        co_return (folder / fs::path(text_at(arguments, "path")).relative_path()).lexically_normal().string();
    });
}

// Commands about the pages in windows. Each window has exactly one page, with the same label as the window.
void PageCommands::add_page_commands() {
    add("webview|get_all_webviews", [this](auto&, auto&) -> Task<Json> {
        Json list = Json::array();
        for (const auto& label : co_await windows.desktop.window_labels())
            list.push_back({{"windowLabel", label}, {"label", label}});
        co_return list;
    });
    // The page starts at the origin of its window, so a default position is the answer.
    add("webview|webview_position", [](auto&, auto&) -> Task<Json> { co_return position_json({}); });
    add("webview|webview_size", [this](const std::string& window, const Json& arguments) -> Task<Json> {
        // Goes through call with the full name, because the prefix is added only on registration.
        // The argument "label" keeps its effect this way.
        return call(window, "plugin:window|inner_size", arguments);
    });
    add("webview|internal_toggle_devtools",
        [](auto&, auto&) -> Task<Json> { co_return nullptr; });  // our pages have no developer tools
}

void PageCommands::forget_page(const std::string& window) {
    // With the window gone from `pages`, the next page in a window of this name registers its own
    // cleanup. Listeners left behind would keep getting events meant for the old page.
    pages.erase(window);
    objects.forget_page(window);
    std::erase_if(listeners, [&](auto& entry) { return entry.second.window == window; });
}

}  // namespace kq
