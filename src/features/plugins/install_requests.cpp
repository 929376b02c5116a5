#include <map>

#include "base/clean_text.h"
#include "base/log.h"
#include "base/text.h"
#include "base/web_address.h"
#include "features/content/downloads.h"
#include "features/plugins/agreements.h"
#include "features/plugins/installation.h"
#include "features/plugins/plugin_list.h"
#include "ipc/events.h"

namespace kq {
namespace {

constexpr DownloadLimits download_limits{.size = 1 << 30, .time = seconds(300)};
constexpr double step_of_progress = 0.02;

// The HTTP headers that change when there is a new archive at the same address, the most reliable first.
constexpr std::array archive_marks = {"etag", "last-modified", "content-length"};

// Lets the thread pool destroy the object: its destructor deletes files, and that may take long.
template <class T>
std::shared_ptr<T> destroyed_on_pool(Runtime& runtime, std::unique_ptr<T> object) {
    return {object.release(), [&runtime](T* last) {
                runtime.spawn([&runtime, last = std::unique_ptr<T>(last)]() mutable -> Task<> {
                    co_await runtime.on_pool([last = std::move(last)]() mutable { last.reset(); });
                    co_return Result<>();
                });
            }};
}

constexpr const char* replaces_other_plugin = "plugin-replaces";

std::string shown_plugin(const PluginManifest& manifest) {
    auto shown = person_name(manifest.name + " " + manifest.version);
    return shown.empty() ? manifest.id : shown;
}

// A plugin that has been copied or unpacked, and is ready to be installed.
struct PreparedPlugin {
    std::shared_ptr<StagedPlugin> staged;
    std::string catalog_id = "";  // "" if the user has picked a file
    Json archive = nullptr;       // HTTP headers of the download, to recognise a newer archive later
    // Which installed plugin the new one may replace without a question: any (nullopt), none (""), or only
    // the plugin with this id, because the user has agreed to that. An update from the same entry of the
    // catalog never needs the user's agreement.
    std::optional<std::string> replaces = {};
};

// New plugins that wait until the user has agreed to replace an installed plugin. The key is a random name
// that only the page with the question knows. The new plugin's files are copied before the question, because
// the original files may change before the user answers.
using Questions = std::map<std::string, PreparedPlugin>;

std::string wait_for_answer(std::shared_ptr<Questions> questions, Scope page, PreparedPlugin prepared) {
    auto name = random_hex(16);
    questions->emplace(name, std::move(prepared));
    page.at_end([questions, name] { questions->erase(name); });
    return name;
}

struct Installer {
    PluginList list;
    std::shared_ptr<Questions> questions = std::make_shared<Questions>();
};

// Copies or unpacks the plugin without changing an installed one. This has its own thread, so that nothing
// else waits if the user's file lies on a broken network share.
Task<std::shared_ptr<StagedPlugin>> stage(const PluginList& list, fs::path source) {
    auto& runtime = list.program.runtime;
    co_return destroyed_on_pool(runtime,
                                CO_TRY(co_await runtime.on_thread([folder = list.plugins.folder(), source] {
                                    return StagedPlugin::from(folder, source);
                                })));
}

// Installs the plugin. An update keeps the stored data, and the plugin stays switched on or off. If a plugin
// from the catalog replaces one from another source with the same id, it counts as new and is switched off.
Task<Json> install(Installer installer, PreparedPlugin prepared, Scope page) {
    auto& [staged, catalog_id, archive, replaces] = prepared;
    auto& list = installer.list;
    auto& runtime = list.program.runtime;
    const auto folder = list.plugins.folder(), data = list.program.data;
    auto turn = co_await list.plugins.changes.take(runtime);
    const std::string id = staged->manifest.id;
    auto old =
        CO_TRY(co_await runtime.on_pool([=] { return replaced_plugin(list_installed_plugins(folder), id); }));
    const std::string old_id = old ? old->manifest.id : id;
    const bool is_same_offer = old && !catalog_id.empty() && *co_await runtime.on_pool([&] {
        return plugin_origin(data, old_id);
    }) == catalog_id;
    // Any author can give a plugin the id of another plugin. So the user is asked before the installed one is
    // replaced.
    if (replaces && old && !is_same_offer && *replaces != old_id) {
        WordValues values{
            {"name", shown_plugin(old->manifest)}, {"other", shown_plugin(staged->manifest)}, {"id", old_id}};
        values.emplace_back("question", wait_for_answer(installer.questions, page, std::move(prepared)));
        co_return fail("failure.pluginReplaces", std::move(values), replaces_other_plugin);
    }
    const bool was_running = old && list.plugins.find(old_id);
    // stops the old plugin, which may still run even if its folder has been deleted
    co_await list.plugins.stop(old_id);

    auto replaced = co_await runtime.on_pool([&]() -> Result<> {
        const bool is_update = old && (catalog_id.empty() || is_same_offer);
        // Change the permissions before the files. If the program is killed in between, the user may have to
        // agree once more, but a new plugin never gets the permissions of an old one.
        const bool was_agreed = old && !new_plugin_permissions(data, old->manifest);
        const auto offer = old ? plugin_origin(data, old_id) : "";
        const Json offered = installed_archive(data, offer);
        if (!is_update)
            TRY(forget_plugin(data, id));
        else if (was_agreed && old_id != id)
            TRY(pass_agreement_on(data, old_id, id));
        auto outcome = staged->replace(old, is_update && read_plugin_switch(old->folder));
        if (!outcome && was_agreed) (void)agree_to_plugin(data, old->manifest);
        if (!outcome && !offer.empty()) (void)note_plugin_origin(data, old_id, offer, offered);
        TRY(std::move(outcome));
        if (auto noted = note_plugin_origin(data, id, catalog_id, archive); !noted)
            log_error("[plugins] origin of " + id + " not noted: " + noted.error().text);
        return {};
    });
    staged.reset();
    turn.reset();
    if (!replaced) {
        if (was_running) (void)co_await list.plugins.start(*old);
        co_return std::unexpected(replaced.error());
    }
    list.tell();
    for (auto& [plugin, new_permissions, origin] : CO_TRY(co_await list.read()))
        if (plugin.manifest.id == id && plugin.enabled && !new_permissions)
            if (auto started = co_await list.start(plugin); !started)
                log_error("[plugins] failed to start " + id + " after install: " + started.error().text);
    co_return co_await list.as_json();
}

Task<Json> install_offer(Installer installer, IpcRequest& request) {
    auto& list = installer.list;
    const std::string catalog_id = request.text("catalogId"),
                      address = trimmed_text_at(request.payload, "downloadUrl");
    if (trim(catalog_id).empty()) co_return fail("catalogId fehlt");
    // The plugin's scripts run as soon as it is installed. So the download has to be encrypted, or somebody
    // could change the scripts on the way.
    if (!is_secure_address(address)) co_return fail("failure.downloadAddress");
    auto tell = [&events = list.program.events, catalog_id](double progress, const char* message) {
        emit_event(events, "soundpack:on-download-progress",
                   {{"catalogId", catalog_id}, {"progress", progress}, {"message", message}});
    };
    auto scratch = destroyed_on_pool(list.program.runtime,
                                     std::make_unique<ScratchPath>(list.program.data, "tkq-plugin"));
    const auto archive = scratch->path / "plugin.zip";
    std::error_code ignored;  // if the folder cannot be created, the download fails and returns an error
    fs::create_directory(scratch->path, ignored);
    tell(0, "Plugin-Download wird gestartet…");
    auto downloaded = co_await download_offer(
        limit_http_reach(list.program.runtime, list.program.http, list.program.services.catalog), address,
        archive,
        [tell, told = 0.0](double progress) mutable {
            if (progress - told < step_of_progress || progress == 1) return;
            told = progress;
            tell(progress, "Plugin wird heruntergeladen…");
        },
        download_limits);
    auto answer = CO_TRY(std::move(downloaded));
    tell(1, "Plugin wird installiert…");
    auto marks = Json::object();
    for (auto name : archive_marks) marks[name] = answer.header(name);
    PreparedPlugin prepared{CO_TRY(co_await stage(list, archive)), catalog_id, marks,
                            optional_text_at(request.payload, "replaces")};
    co_return co_await install(installer, std::move(prepared), request.page);
}

Task<Json> install_file(Installer installer, IpcRequest& request) {
    PreparedPlugin prepared{
        .staged = CO_TRY(co_await stage(installer.list, text_or_member(request.payload, "path"))),
        .replaces = optional_text_at(request.payload, "replaces")};
    co_return co_await install(installer, std::move(prepared), request.page);
}

// Takes the user's answer to the question that `install` has asked. Without `replaces` the user has refused,
// and the plugin is not installed.
Task<Json> answer_question(Installer installer, IpcRequest& request) {
    auto asked = installer.questions->extract(request.text("question"));
    if (asked.empty()) co_return fail("no such question");
    asked.mapped().replaces = optional_text_at(request.payload, "replaces");
    if (!asked.mapped().replaces) co_return nullptr;
    co_return co_await install(installer, std::move(asked.mapped()), request.page);
}

// Whether the catalog's archive differs from the installed one. Returns true if that is unknown, so that the
// user can try the update.
Task<Json> has_update(PluginList list, IpcRequest& request) {
    auto& program = list.program;
    const auto address = trimmed_text_at(request.payload, "downloadUrl");
    if (!is_secure_address(address)) co_return fail("failure.downloadAddress");
    auto installed = CO_TRY(co_await program.runtime.on_pool(
        [data = program.data, id = request.text("catalogId")] { return installed_archive(data, id); }));
    auto http = limit_http_reach(program.runtime, program.http, program.services.catalog);
    auto answer = co_await http({.url = address,
                                 .headers = content_headers(),
                                 .timeout = seconds(10),
                                 .redirects = 10,
                                 .only_head = true});
    if (!answer || answer->status < 200 || answer->status > 299) co_return true;
    for (auto name : archive_marks)
        if (auto before = text_at(installed, name), now = answer->header(name);
            !before.empty() && !now.empty())
            co_return before != now;
    co_return true;
}

// Deletes the plugin, what its pages have stored in the browser, and the user's consent.
Task<Json> uninstall(PluginList list, IpcRequest& request) {
    auto& runtime = list.program.runtime;
    auto turn = co_await list.plugins.changes.take(runtime);
    const auto id = text_or_member(request.payload, "id");
    const auto data = list.program.data;
    auto entry = co_await list.find(request);
    // The plugin's folder may have been deleted since the page got the plugin list. The request is still
    // valid if something else is stored about the plugin, because that has to be deleted, too.
    if (!entry && !*co_await runtime.on_pool([=] { return is_known_plugin(data, id); }))
        co_return std::unexpected(entry.error());
    co_await list.plugins.stop(id);
    auto removed = co_await runtime.on_pool([=, folder = entry ? entry->plugin.folder : "",
                                             pages = list.plugins.browser_folders(id)]() -> Result<> {
        if (!folder.empty()) TRY(remove_plugin_folder(folder));
        std::error_code ignored;
        for (auto& stored : pages) fs::remove_all(stored, ignored);
        if (auto forgotten = forget_plugin(data, id); !forgotten)
            log_error("[plugins] " + id + " not forgotten: " + forgotten.error().text);
        return {};
    });
    list.tell();
    CO_TRY(removed);
    co_return co_await list.as_json();
}

}  // namespace

void add_plugin_installation(const PluginList& list) {
    auto& router = list.program.router;
    const Installer installer{list};
    router.add("plugins:install",
               [installer](IpcRequest& request) { return install_file(installer, request); });
    router.add("plugins:install-from-url",
               [installer](IpcRequest& request) { return install_offer(installer, request); });
    router.add("plugins:install-asked",
               [installer](IpcRequest& request) { return answer_question(installer, request); });
    router.add("plugins:has-update", [list](IpcRequest& request) { return has_update(list, request); });
    router.add("plugins:uninstall", [list](IpcRequest& request) { return uninstall(list, request); });
}

}  // namespace kq
