#pragma once

#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "base/state_by_type.h"
#include "desktop/desktop.h"
#include "features/plugins/host.h"
#include "runtime/runtime_thread.h"
#include "runtime/scope.h"
#include "runtime/semaphore.h"

namespace kq {

// A plugin that runs, or is about to run. If one of its calls changes something outside of the plugin's page,
// the change must be undone when the plugin ends. So register a function in `scope` that undoes the change.
// If the plugin has already ended, `scope` calls this function at once.
struct RunningPlugin {
    // The stages follow each other in this order, and `over` may follow any of them. `Plugins::set_stage`
    // changes them.
    enum class Stage { starting, running, stopping, over };

    PluginManifest manifest;
    PluginFiles files;
    Stage stage = Stage::starting;
    Scope scope;                          // ends with the plugin
    std::string window;                   // label of its hidden page
    std::set<std::string> subscriptions;  // subscribed events: "talk", "mute", "connection"
    bool can_open = false;                // its script has a function `openUi`
    // the plugin opens no new windows before this time, because the user has just closed several
    Time unwanted_until{};
    // After the user has pressed the plugin's shortcut, the plugin may open one window until this time, even
    // if `unwanted_until` forbids new windows.
    Time wanted_until{};
    bool wants_number_pad = false;  // it wants keys of the number pad: the user has to be asked
    std::string mistake;  // the first uncaught error of its script: parts of the plugin may not work

    // an error if the plugin has ended: check this after each `co_await` in a call
    Result<> still_runs() const;

    // Returns the data that a feature stores about this plugin. The plugin has one object of each C++ type
    // `State`, which is created at its first use.
    template <class State>
    State& of() {
        return seats.of<State>();
    }
    StateByType seats;

    Semaphore turn{1};  // the plugin's calls begin one after the other
    Time rested_at{};   // when the next call may begin, see `limit_thread_time`

    // The secret key of the plugin's page, and the address to which its windows send questions for the user.
    std::string key, questions;
    Scope until_next_stage;
};

// A plugin's call, after the plugin's permission for it has been checked.
struct PluginCall {
    std::shared_ptr<RunningPlugin> plugin;
    Json arguments;
};

// Starts and ends plugins, and passes their calls to the functions that serve them. Each plugin has its own
// hidden page; see host.h and pages/README.md. Runtime thread only.
class Plugins {
  public:
    struct Needs {
        Runtime& runtime;
        Desktop& desktop;
        fs::path data_dir;
        // Reads a file of the folder pages/. Called on any thread.
        std::function<std::optional<std::string>(std::string_view name)> page_file;
        // The thread on which `PluginHost` runs; null = a new thread, which starts with the first plugin.
        Runtime* host_runtime = nullptr;
    };
    explicit Plugins(Needs needs);
    ~Plugins();

    // Registers the function that serves a call like "connection.list". Add the call's name to
    // permissions.cpp, too. If an error has a `kind` like "ENOENT", the plugin gets it as the error's code.
    using Handler = std::function<Task<Json>(PluginCall call)>;
    void serve(std::string op, Handler handler);

    // sends an event to the plugins that have subscribed to it
    void tell(std::string_view kind, const Json& payload);
    void warn(const RunningPlugin& plugin, std::string text);  // into the log, for the plugin's author
    bool has_followers(std::string_view kind) const;
    void tell(const RunningPlugin& plugin, std::string_view kind, Json payload);
    Task<Json> ask(std::shared_ptr<RunningPlugin> plugin, std::string method, Clock::duration patience);
    Task<bool> is_served_by(std::shared_ptr<RunningPlugin> plugin, std::uint16_t port);
    // Lets the plugin read the files and folders that the user has picked for it.
    void add_picked_files(RunningPlugin& plugin, const std::vector<std::string>& paths);

    // Starts the plugin and waits until it runs. A plugin that runs already is not started twice. Fails if
    // the user switches the plugin off before it has started.
    Task<> start(InstalledPlugin installed);
    // Loads all plugins at the same time, but starts their scripts in the order of `installed`.
    void start_all(std::vector<InstalledPlugin> installed);
    boost::asio::awaitable<void> stop(std::string id);  // a plugin that is still starting is ended at once
    void stop_all();                                    // call it when the program ends

    std::shared_ptr<RunningPlugin> find(std::string_view id) const;
    const std::vector<std::shared_ptr<RunningPlugin>>& all() const { return running; }
    fs::path folder() const { return needs.data_dir / "plugins"; }
    // The browser data of the pages in the plugin's windows, like local storage.
    fs::path browser_folder(const std::string& id) const { return needs.data_dir / "plugin-pages" / id; }
    // The browser data of the hidden page in which the plugin's script runs. This page has a new origin at
    // each start, so it never finds its old data again.
    fs::path script_folder(const std::string& id) const { return browser_folder(id + "~script"); }
    static constexpr char icon[] = "/brand/plugin-128.png";  // for all windows and dialogs of plugins
    BrowserFolders browser_folders(const std::string& id) const {
        return {script_folder(id), browser_folder(id)};
    }
    // Why the plugin's last start or run has failed, or what is wrong with it now. An empty text = nothing.
    Error error_of(const std::string& id) const;

    const Needs needs;
    std::function<void()> changed = [] {};  // called when the state or the error of a plugin has changed
    // A lock for the plugins' folders. Take it before you change anything in them. While it is taken, no
    // plugin starts.
    Semaphore changes{1};

  private:
    using Pointer = std::shared_ptr<RunningPlugin>;
    PluginHost& make_host();
    Runtime& host_runtime() { return thread ? thread->runtime : *needs.host_runtime; }
    void post_to_host(std::move_only_function<void(PluginHost&)> work);
    template <class Work>
    auto ask_host(Work work);  // runs a task on the host's thread and waits for it
    Pointer find_by_key(std::string_view key) const;
    boost::asio::awaitable<void> limit_thread_time(Pointer plugin);
    Task<Json> carry_out(std::string key, std::string op, Json arguments);
    Task<> start_after(InstalledPlugin installed, Pointer earlier);
    Task<> bring_up(Pointer plugin, Pointer earlier);
    Task<> load_page(Pointer plugin);
    std::function<void(std::string text, std::string script)> hear_browser(const Pointer& plugin,
                                                                           std::string page);
    Task<> watch(Pointer plugin);
    Task<> end_for_full_disk(Pointer plugin);
    void set_stage(Pointer plugin, RunningPlugin::Stage stage, const Error& failure = {});

    std::map<std::string, Handler> handlers;
    std::vector<Pointer> running;
    std::map<std::string, Error> errors;  // by the plugin's id
    std::uint64_t last_window = 0;
    bool is_over = false;
    std::unique_ptr<RuntimeThread> thread;
    std::unique_ptr<PluginHost> host;
};

}  // namespace kq
