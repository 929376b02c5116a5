#include "features/plugins/plugins.h"

#include "base/build_info.h"
#include "base/log.h"
#include "base/text.h"
#include "features/plugins/agreements.h"
#include "features/plugins/paths.h"
#include "features/plugins/permissions.h"
#include "runtime/reply.h"
#include "runtime/run_on.h"

namespace kq {
namespace {

using Stage = RunningPlugin::Stage;

constexpr seconds patience_for_page{20}, patience_for_start{60}, patience_for_end{5};
// When a plugin that hangs is to be stopped, it has this time to react again. If it does not, the program
// ends it without calling its `deactivate`.
constexpr milliseconds patience_for_silent{300};
// When the program starts, plugins start in a fixed order. Each waits at most this long for the previous one.
constexpr seconds patience_for_earlier{5};
constexpr seconds between_looks{10}, patience_for_look{5};
// On average, the calls of a plugin may take a fifth of the runtime thread's time. For a moment they may take
// more.
constexpr int rest_for_work = 5;
constexpr milliseconds most_ahead{100}, longest_call{5};

boost::asio::awaitable<void> wait_for_end(Runtime& runtime, Scope& scope, Time until = Time::max()) {
    auto ends = make_reply<bool>(runtime);
    auto ending = scope.at_end([sender = std::move(ends.first)]() mutable { sender.send(true); });
    co_await ends.second.wait(until);
    ending.withdraw();
}

// Reads the plugin's folder right before the start. Since the start was requested, the user may have switched
// the plugin off, or another version may have been installed. nullopt = the plugin must not run.
Result<std::optional<PluginManifest>> prepare_folder(const fs::path& data_dir, const std::string& id,
                                                     const fs::path& folder) {
    auto manifest = TRY(read_plugin_manifest(folder));
    if (manifest.id != id || !read_plugin_switch(folder) || new_plugin_permissions(data_dir, manifest))
        return std::nullopt;
    TRY(check_plugin_entry(folder, manifest));
    declare_plugin_modules(folder, manifest.id);
    return manifest;
}

void warn_of_unknown_permissions(const PluginManifest& manifest) {
    for (auto& permission : manifest.permissions)
        if (!is_known_plugin_permission(trim(permission)))
            log_warning("[plugins] " + manifest.id + " declares unknown permission " + permission);
}

}  // namespace

Result<> RunningPlugin::still_runs() const {
    if (stage == Stage::over) return fail("Plugin not running: " + manifest.id);
    return {};
}

Plugins::Plugins(Needs needs_) : needs(std::move(needs_)) {}

Plugins::~Plugins() {
    if (thread) thread->stop();
}

void Plugins::post_to_host(std::move_only_function<void(PluginHost&)> work) {
    PluginHost& there = make_host();
    host_runtime().post([&there, work = std::move(work)]() mutable { work(there); });
}

template <class Work>
auto Plugins::ask_host(Work work) {
    PluginHost& there = make_host();
    return run_on(host_runtime(), needs.runtime,
                  [&there, work = std::move(work)]() mutable { return work(there); });
}

PluginHost& Plugins::make_host() {
    if (host) return *host;
    if (!needs.host_runtime) thread = std::make_unique<RuntimeThread>("kq-plugins");
    Runtime& there = host_runtime();
    auto call = [this, &there](std::string key, std::string op, Json arguments) {
        return run_on(
            needs.runtime, there,
            [this, key = std::move(key), op = std::move(op), arguments = std::move(arguments)]() mutable {
                return carry_out(std::move(key), std::move(op), std::move(arguments));
            });
    };
    auto lost = [this](std::string key) {
        needs.runtime.post([this, key = std::move(key)] {
            if (auto plugin = find_by_key(key))
                set_stage(plugin, Stage::over, make_error("failure.pluginCrashed"));
        });
    };
    auto mistaken = [this](std::string key, std::string mistake) {
        needs.runtime.post([this, key = std::move(key), mistake = std::move(mistake)]() mutable {
            auto plugin = find_by_key(key);
            if (!plugin || !plugin->mistake.empty()) return;
            plugin->mistake = std::move(mistake);
            changed();
        });
    };
    host = std::make_unique<PluginHost>(there, PluginHost::Program{.call = call,
                                                                   .lost = lost,
                                                                   .mistaken = mistaken,
                                                                   .page_file = needs.page_file,
                                                                   .version = std::string(client_version)});
    return *host;
}

// ---- Calls from plugins, and events for them

void Plugins::serve(std::string op, Handler handler) {
    handlers[std::move(op)] = std::move(handler);
}

// Limits how much time a plugin's calls take on the runtime thread, which also carries the voice. The longer
// a call has taken, the longer the plugin's next call has to wait. To measure the time, this function posts a
// task to the thread. The task runs after the call, when the other tasks of the thread have had their turn.
boost::asio::awaitable<void> Plugins::limit_thread_time(Pointer plugin) {
    auto& runtime = needs.runtime;
    auto turn = co_await plugin->turn.take(runtime);
    auto next = plugin->rested_at - most_ahead;
    if (next > runtime.now() && !plugin->scope.has_ended()) co_await runtime.sleep_until(next);
    auto begin = runtime.now();
    runtime.post([&runtime, plugin, begin, turn = std::move(turn)] {
        auto taken = std::min<Clock::duration>(runtime.now() - begin, longest_call);
        plugin->rested_at = std::max(plugin->rested_at, begin) + taken * rest_for_work;
    });
}

Task<Json> Plugins::carry_out(std::string key, std::string op, Json arguments) {
    auto plugin = find_by_key(key);
    if (!plugin) co_return fail("Plugin not running");
    auto handler = handlers.find(op);
    if (handler == handlers.end()) co_return fail("Unbekannte Plugin-Funktion: " + op);
    co_await limit_thread_time(plugin);
    CO_TRY(plugin->still_runs());
    co_return co_await handler->second({std::move(plugin), std::move(arguments)});
}

void Plugins::tell(const RunningPlugin& plugin, std::string_view kind, Json payload) {
    post_to_host([key = plugin.key, kind = std::string(kind),
                  payload = std::move(payload)](PluginHost& there) { there.tell(key, kind, payload); });
}

void Plugins::tell(std::string_view kind, const Json& payload) {
    for (auto& plugin : running)
        if (plugin->subscriptions.contains(std::string(kind))) tell(*plugin, kind, payload);
}

void Plugins::warn(const RunningPlugin& plugin, std::string text) {
    post_to_host([key = plugin.key, text = std::move(text)](PluginHost& there) { there.warn(key, text); });
}

bool Plugins::has_followers(std::string_view kind) const {
    return std::ranges::any_of(
        running, [&](auto& plugin) { return plugin->subscriptions.contains(std::string(kind)); });
}

Task<Json> Plugins::ask(Pointer plugin, std::string method, Clock::duration patience) {
    co_return co_await ask_host([key = plugin->key, method, patience](PluginHost& there) {
        return there.ask(key, method, Json::object(), patience);
    });
}

Task<bool> Plugins::is_served_by(Pointer plugin, std::uint16_t port) {
    co_return co_await ask_host([key = plugin->key, port](PluginHost& there) -> Task<bool> {
        co_return there.has_server(key, port);
    });
}

void Plugins::add_picked_files(RunningPlugin& plugin, const std::vector<std::string>& paths) {
    for (auto& path : paths) plugin.files.picked.push_back(plugin_path("/", path));
    post_to_host([key = plugin.key, picked = plugin.files.picked](PluginHost& there) mutable {
        there.set_picked_files(key, std::move(picked));
    });
}

// ---- Starting and stopping plugins

Plugins::Pointer Plugins::find(std::string_view id) const {
    auto found = std::ranges::find_if(running, [&](auto& plugin) { return plugin->manifest.id == id; });
    return found == running.end() ? nullptr : *found;
}
Plugins::Pointer Plugins::find_by_key(std::string_view key) const {
    auto found = std::ranges::find(running, key, &RunningPlugin::key);
    return found == running.end() ? nullptr : *found;
}

Error Plugins::error_of(const std::string& id) const {
    auto found = errors.find(id);
    return found == errors.end() ? Error() : found->second;
}

// The one place that changes the stage of a plugin. `failure` says why the plugin has ended by itself, or
// what went wrong when it was stopped.
void Plugins::set_stage(Pointer plugin, Stage stage, const Error& failure) {
    if (plugin->stage == Stage::over) return;
    const Stage before = std::exchange(plugin->stage, stage);
    auto& id = plugin->manifest.id;
    if (stage == Stage::running) log_info("[plugins] started " + id + " v" + plugin->manifest.version);
    if (stage == Stage::over) {
        log_info((failure.text.empty() ? "[plugins] stopped " : "[plugins] crashed ") + id);
        if (!failure.text.empty() && before != Stage::stopping) errors[id] = failure;
        std::erase(running, plugin);
        plugin->scope.end();
    }
    std::exchange(plugin->until_next_stage, Scope()).end();
    if (stage == Stage::running) needs.runtime.spawn(watch(plugin));
    changed();
}

Task<> Plugins::start(InstalledPlugin installed) {
    co_return co_await start_after(std::move(installed), nullptr);
}

Task<> Plugins::start_after(InstalledPlugin installed, Pointer earlier) {
    const std::string id = installed.manifest.id;
    while (auto other = find(id)) {
        if (other->stage == Stage::running) co_return Result<>();
        co_await wait_for_end(needs.runtime, other->until_next_stage);
        if (auto error = error_of(id); !error.text.empty()) co_return std::unexpected(error);
    }
    if (is_over) co_return fail("Plugin not running: " + id);
    auto plugin = std::make_shared<RunningPlugin>();
    plugin->manifest = std::move(installed.manifest);
    plugin->files.folder = std::move(installed.folder);
    plugin->window = "plugin-host-" + std::to_string(++last_window);
    running.push_back(plugin);
    errors.erase(id);
    changed();

    auto result = co_await bring_up(plugin, std::move(earlier));
    result ? set_stage(plugin, Stage::running) : set_stage(plugin, Stage::over, result.error());
    if (auto error = error_of(id); !error.text.empty()) co_return std::unexpected(error);
    co_return plugin->still_runs();
}

Task<> Plugins::bring_up(Pointer plugin, Pointer earlier) {
    auto turn = co_await changes.take(needs.runtime);
    auto manifest = CO_TRY(co_await needs.runtime.on_pool(
        [data = needs.data_dir, id = plugin->manifest.id, folder = plugin->files.folder] {
            return prepare_folder(data, id, folder);
        }));
    turn.reset();
    if (!manifest) set_stage(plugin, Stage::over);
    CO_TRY(plugin->still_runs());
    plugin->manifest = std::move(*manifest);
    warn_of_unknown_permissions(plugin->manifest);
    CO_TRY(co_await load_page(plugin));
    if (earlier && earlier->stage == Stage::starting)
        co_await wait_for_end(needs.runtime, earlier->until_next_stage,
                              needs.runtime.now() + patience_for_earlier);
    auto answer = co_await ask(plugin, "activate", patience_for_start);
    // If the plugin does not answer because of an error that its script did not catch, report that error
    // instead of the timeout.
    if (!answer && answer.error().kind == failure::plugin_silent && !plugin->mistake.empty())
        co_return fail(plugin->mistake);
    plugin->can_open = flag_at(CO_TRY(answer), "hasOpenUi");
    co_return Result<>();
}

// Writes the browser's own messages into the plugin's log, for example why a `fetch` has failed. The browser
// names the page as the source of these messages. Messages of the plugin's scripts are skipped here, because
// the page itself sends them to the log.
std::function<void(std::string, std::string)> Plugins::hear_browser(const Pointer& plugin, std::string page) {
    return [this, weak = std::weak_ptr(plugin), page = std::move(page)](std::string text,
                                                                        const std::string& script) {
        if (script != page) return;
        needs.runtime.post([this, weak, text = std::move(text)] {
            if (auto kept = weak.lock()) warn(*kept, text);
        });
    };
}

Task<> Plugins::load_page(Pointer plugin) {
    auto& id = plugin->manifest.id;
    co_await needs.runtime.on_pool([folder = script_folder(id)] {
        std::error_code ignored;
        return fs::remove_all(folder, ignored);
    });
    auto opened =
        co_await ask_host([page = PluginPage{plugin->manifest, plugin->files}](
                              PluginHost& there) -> Task<PluginHost::Opened> { co_return there.open(page); });
    if (!opened) co_return fail("failure.pluginPage", {{"reason", opened.error()}});
    plugin->key = opened->key;
    plugin->questions = opened->questions;
    plugin->scope.at_end(
        [this, key = plugin->key] { post_to_host([key](PluginHost& there) { there.close(key); }); });
    CO_TRY(plugin->still_runs());

    auto shown = co_await needs.desktop.open_window(
        {.label = plugin->window,
         .world = {.name = "plugin " + id,
                   .origin = opened->origin,
                   .data_folder = script_folder(id),
                   .grants = {.sound = true},
                   .icon = icon,
                   .answer_prompt = opened->ask_at_once,
                   .hears_console = hear_browser(plugin, opened->address),
                   .may_load = [address =
                                    opened->address](const std::string& next) { return next == address; }},
         .page = opened->address,
         .title = "Plugin " + plugin->manifest.name,
         .size = {320, 240},
         .visible = false,
         .takes_focus = false,
         .stays_awake = true,
         .comes_back = false});
    if (!shown) co_return fail("failure.pluginPage", {{"reason", shown.error()}});
    plugin->scope.at_end([this, label = plugin->window] { needs.desktop.close_window(label); });

    auto until = needs.runtime.now() + patience_for_page;
    bool is_ready = CO_TRY(co_await ask_host([key = plugin->key, until](PluginHost& there) -> Task<bool> {
        co_return co_await there.wait_until_ready(key, until);
    }));
    if (!is_ready) co_return fail("failure.pluginSilent", {{"name", plugin->manifest.name}});
    co_return Result<>();
}

// Checks regularly whether a running plugin still reacts and whether it fills the disk. The plugin list shows
// which one hangs, so that the user knows which one to switch off.
Task<> Plugins::watch(Pointer plugin) {
    auto& id = plugin->manifest.id;
    auto& runtime = needs.runtime;
    const auto folders = browser_folders(id);
    const auto stored = *co_await runtime.on_pool([folders] { return stored_in_browser(folders); });
    while (true) {
        co_await wait_for_end(runtime, plugin->until_next_stage, runtime.now() + between_looks);
        if (plugin->stage != Stage::running) co_return Result<>();
        const bool is_flood = *co_await runtime.on_pool([=] { return fills_disk(folders, stored); });
        // If the plugin was stopped during this check, do nothing. It may have been started again, and then
        // its stored data must not be deleted.
        if (plugin->stage != Stage::running) co_return Result<>();
        if (is_flood) co_return co_await end_for_full_disk(plugin);
        auto answer = co_await ask_host([key = plugin->key](PluginHost& there) {
            return there.check_responsive(key, patience_for_look);
        });
        if (plugin->stage != Stage::running || answer.has_value() == error_of(id).text.empty()) continue;
        if (answer)
            errors.erase(id);
        else
            errors[id] = make_error("failure.pluginSilent", {{"name", plugin->manifest.name}});
        changed();
    }
}

// Ends the plugin and deletes what its pages have stored, as browsers do when the disk is full.
Task<> Plugins::end_for_full_disk(Pointer plugin) {
    set_stage(plugin, Stage::over, make_error("failure.pluginFillsDisk"));
    auto turn = co_await changes.take(needs.runtime);  // a lock: no plugin can start until `turn` ends
    co_await needs.desktop.window_labels();            // waits until the windows have closed
    co_await needs.runtime.on_pool([folders = browser_folders(plugin->manifest.id)]() -> Result<> {
        delete_browser_data(folders);
        return {};
    });
    co_return Result<>();
}

boost::asio::awaitable<void> Plugins::stop(std::string id) {
    const bool was_silent = errors.erase(id) > 0;
    auto plugin = find(id);
    if (!plugin) co_return;
    if (plugin->stage == Stage::starting) co_return set_stage(plugin, Stage::over);
    if (plugin->stage == Stage::stopping) co_return co_await wait_for_end(needs.runtime, plugin->scope);
    set_stage(plugin, Stage::stopping);
    auto answer = Result<Json>();
    if (was_silent)
        if (auto there = co_await ask_host([key = plugin->key](PluginHost& there) {
                return there.check_responsive(key, patience_for_silent);
            });
            !there)
            answer = std::unexpected(there.error());
    if (answer) answer = co_await ask(plugin, "deactivate", patience_for_end);
    if (!answer) log_warning("[plugins] deactivate failed for " + id + ": " + answer.error().text);
    set_stage(plugin, Stage::over, answer ? Error() : answer.error());
}

void Plugins::stop_all() {
    is_over = true;
    while (!running.empty()) set_stage(running.back(), Stage::over);
}

void Plugins::start_all(std::vector<InstalledPlugin> installed) {
    Pointer earlier;
    for (auto& plugin : installed) {
        const std::string id = plugin.manifest.id;
        needs.runtime.spawn([this, plugin = std::move(plugin), earlier, id]() -> Task<> {
            if (auto started = co_await start_after(plugin, earlier); !started)
                log_error("[plugins] failed to start " + id + ": " + started.error().text);
            co_return Result<>();
        });
        earlier = find(id);
    }
}

}  // namespace kq
