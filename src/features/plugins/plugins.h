#pragma once

#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "base/seats.h"
#include "desktop/desktop.h"
#include "features/plugins/host.h"
#include "runtime/runtime_thread.h"
#include "runtime/scope.h"
#include "runtime/turns.h"

namespace kq {

// A plugin that runs, or is about to.
//
// What is made or changed for it outside its page ends with it: whoever does that says in `scope` how. When
// the plugin has been stopped meanwhile, that happens at once.
struct RunningPlugin {
    // One after the other; "over" may follow any of them. Plugins::enter is where it goes on.
    enum class Stage { starting, running, stopping, over };

    PluginManifest manifest;
    PluginFiles files;
    Stage stage = Stage::starting;
    Scope scope;                 // until it is over
    std::string window;          // label of its hidden page
    std::set<std::string> news;  // the kinds that it follows: "talk", "mute", "connection"
    bool can_open = false;       // it has a function for it
    Time unwanted_until{};       // its windows: the user has closed too many; he may still ask for them
    Time wanted_until{};         // one of them, meanwhile: he has pressed a key of the plugin
    bool wants_digits = false;   // see may_read_digits; the user has to be asked
    std::string mistake;         // nobody in it has caught this one, so something of it may no longer work

    Result<> still_runs() const;  // for whoever has waited in one of its calls

    // State of whoever serves its calls.
    template <class State>
    State& of() {
        return seats.of<State>();
    }
    Seats seats;

    Turns turn{1};     // of calls that begin
    Time rested_at{};  // from its calls so far

    std::string key, questions;  // see PluginHost::Opened
    Scope until_next_stage;
};

// A call of a plugin, which may make it.
struct PluginCall {
    std::shared_ptr<RunningPlugin> plugin;
    Json arguments;
};

// Starts and ends plugins, and takes their calls to whoever serves them. Each plugin has a hidden page of its
// own; see host.h and pages/README.md. Runtime thread only.
class Plugins {
  public:
    struct Needs {
        Runtime& runtime;
        Desktop& desktop;
        fs::path data_dir;
        std::function<std::optional<std::string>(std::string_view name)> page_file;  // of pages/; any thread
        Runtime* host_runtime = nullptr;  // none = a thread of its own, which begins with the first plugin
    };
    explicit Plugins(Needs needs);
    ~Plugins();

    // "connection.list"; permissions.cpp has to know the name. An error with a `kind` like "ENOENT" hands
    // that to the plugin as its code.
    using Handler = std::function<Task<Json>(PluginCall call)>;
    void serve(std::string op, Handler handler);

    void tell(std::string_view kind, const Json& payload);     // news, to those who follow them
    void warn(const RunningPlugin& plugin, std::string text);  // its author, in its log
    bool has_followers(std::string_view kind) const;
    void tell(const RunningPlugin& plugin, std::string_view kind, Json payload);
    Task<Json> ask(std::shared_ptr<RunningPlugin> plugin, std::string method, Clock::duration patience);
    Task<bool> is_served_by(std::shared_ptr<RunningPlugin> plugin, std::uint16_t port);
    // The user has picked these files and folders for the plugin, which may read them from now on.
    void grant(RunningPlugin& plugin, const std::vector<std::string>& paths);

    // When it runs already, or is about to, this waits until it does. It fails when the user no longer wants
    // it to run by the time it begins.
    Task<> start(InstalledPlugin installed);
    // In this order, but side by side as far as they can.
    void start_all(std::vector<InstalledPlugin> installed);
    boost::asio::awaitable<void> stop(std::string id);  // never waits for a start
    void stop_all();                                    // for good: the program ends

    std::shared_ptr<RunningPlugin> find(std::string_view id) const;
    const std::vector<std::shared_ptr<RunningPlugin>>& all() const { return running; }
    fs::path folder() const { return needs.data_dir / "plugins"; }
    // What the plugin's pages store in the browser.
    fs::path browser_folder(const std::string& id) const { return needs.data_dir / "plugin-pages" / id; }
    // The same of its script, whose page has another address at each start: nobody finds it there again.
    fs::path script_folder(const std::string& id) const { return browser_folder(id + "~script"); }
    static constexpr char icon[] = "/brand/plugin-128.png";  // of all that they show
    BrowserFolders browser_folders(const std::string& id) const {
        return {script_folder(id), browser_folder(id)};
    }
    // Why its last start or run has failed, or what is wrong with it now; without a text nothing.
    Error error_of(const std::string& id) const;

    const Needs needs;
    std::function<void()> changed = [] {};  // which plugins run, or why they do not
    // For whoever changes what lies in the folders: no plugin begins meanwhile.
    Turns changes{1};

  private:
    using Pointer = std::shared_ptr<RunningPlugin>;
    PluginHost& make_host();
    Runtime& host_runtime() { return thread ? thread->runtime : *needs.host_runtime; }
    void post_to_host(std::move_only_function<void(PluginHost&)> work);
    template <class Work>
    auto ask_host(Work work);  // a task there, for which the caller waits
    Pointer find_by_key(std::string_view key) const;
    boost::asio::awaitable<void> share_thread(Pointer plugin);
    Task<Json> carry_out(std::string key, std::string op, Json arguments);
    Task<> start_after(InstalledPlugin installed, Pointer earlier);
    Task<> bring_up(Pointer plugin, Pointer earlier);
    Task<> load_page(Pointer plugin);
    std::function<void(std::string text, std::string script)> hear_browser(const Pointer& plugin,
                                                                           std::string page);
    Task<> watch(Pointer plugin);
    Task<> end_flood(Pointer plugin);
    void enter(Pointer plugin, RunningPlugin::Stage stage, const Error& failure = {});

    std::map<std::string, Handler> handlers;
    std::vector<Pointer> running;
    std::map<std::string, Error> errors;  // by id
    std::uint64_t last_window = 0;
    bool is_over = false;
    std::unique_ptr<RuntimeThread> thread;
    std::unique_ptr<PluginHost> host;
};

}  // namespace kq
