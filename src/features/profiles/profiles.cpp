/*
 * Registers the handlers through which pages work with identities, bookmarks and old contacts,
 * plus the windows that belong to them. Most channels go through a local helper that copies the
 * payload and runs a plain function on the thread pool. Channels that may open a file dialog are
 * coroutines of their own: they first get a path, then do the blocking part on a thread, and
 * answer null if the user cancels. The handlers outlive the function that adds them, so they own a
 * copy of the data folder, while the runtime, desktop and windows are held by reference and must
 * live at least as long as the handlers.
 */
#include "base/data_folder.h"
#include "base/files.h"
#include "base/text.h"
#include "connection/connections.h"
#include "desktop/desktop.h"
#include "features/features.h"
#include "features/profiles/bookmarks.h"
#include "features/profiles/identities.h"
#include "features/profiles/old_version.h"
#include "features/program.h"
#include "features/windows/windows.h"
#include "ipc/router.h"
#include "runtime/runtime.h"

namespace kq {
namespace {

// Prepares a single identity for a page that wants to use it: sets "hasPrivateKey" to true, without checking
// whether the private key exists. If the key is missing, the user gets an error when they connect to a
// server.
Result<Json> usable(Result<Json> record) {
    // A failed result passes through unchanged, so the page gets the original error.
    if (record) (*record)["hasPrivateKey"] = true;
    return record;
}

// Returns the path in the request, or asks the user for one. Returns nothing if they cancel.
boost::asio::awaitable<std::optional<fs::path>> choose_path(Desktop& desktop, IpcRequest& request,
                                                            std::string path, FileDialog dialog) {
    // A path of nothing but white space counts as no path and leads to the dialog.
    if (auto named = trim(path); !named.empty()) co_return fs::path(named);
    dialog.window = request.window;
    auto chosen = co_await desktop.choose_files(std::move(dialog));
    if (chosen.empty()) co_return std::nullopt;
    co_return fs::path(chosen.front());
}

// Suggests a file name for an export: "Home/Work" becomes "Home-Work.ini", because a slash would
// be taken for a folder separator. If no record has this id, or the identities cannot be read, the
// result is just ".ini".
std::string export_name(const fs::path& data_dir, const std::string& id) {
    std::string name;
    for (const Json& record : list_identities(data_dir))
        if (text_at(record, "id") == id) name = text_at(record, "name");
    std::ranges::replace(name, '/', '-');
    return name + ".ini";
}

// Fails if the old database is missing or unreadable. A text that is not valid JSON only turns its
// own member into null, so damaged contacts do not hide the defaults, and the reverse.
Result<Json> read_old_contacts() {
    auto texts =
        TRY(read_web_storage(old_web_storage(), {"talvori.contacts.v1", "talvori.contacts.defaults.v1"}));
    auto value = [](const std::optional<std::string>& text) {
        return parse_json(text.value_or("")).value_or(nullptr);
    };
    // The texts come back in the order of the requested keys, so these indexes must follow the
    // list above.
    return Json{{"contacts", value(texts[0])}, {"defaults", value(texts[1])}};
}

}  // namespace

// Answers the requests "identity:...", "bookmarks:..." and "contacts:...". At the first start it also creates
// the user's first identity.
void add_profiles(Program& program) {
    Router& router = program.router;
    Runtime& runtime = program.runtime;
    Desktop& desktop = program.desktop;
    const fs::path data_dir = program.data;
    // This calls the blocking function directly, without a switch to the thread pool. So the
    // caller must be on a thread that may block.
    program.connections.store_identity = [data_dir](const std::string& id, const Identity& identity) {
        return store_key_offset(data_dir, id, identity);
    };
    Windows& windows = program.windows;
    windows.add({"dialog-favorites", {860, 620}, {680, 460}, "window.favorites"});
    windows.add({"dialog-contacts", {820, 600}, {620, 440}, "window.contacts"});
    windows.add({.label = "profiles",
                 .size = {960, 640},
                 .minimum = {780, 520},
                 .title = "profiles.windowTitle",
                 .background = "#14161a"});
    windows.add({.label = "profile-create",
                 .size = {480, 280},
                 .minimum = {420, 240},
                 .title = "profileCreate.windowTitle",
                 .background = "#14161a",
                 .adapt = [&windows](WindowRequest& opening, const IpcRequest&) {
                     // Captures `windows` itself and not `opening`, because the callback runs
                     // later than this function.
                     opening.at_end = [&windows] { bring_to_front(windows, "profiles"); };
                 }});
    // Runs in the background, so adding the features does not wait for the disk. The record itself
    // is dropped; only an error is passed on to the runtime.
    runtime.spawn([&runtime, data_dir]() -> Task<> {
        CO_TRY(co_await runtime.on_pool([data_dir] { return active_identity(data_dir); }));
        co_return Result<>();
    });

    // These requests read or write files, so they run on the thread pool.
    auto add = [&](std::string channel,
                   std::function<Result<Json>(const fs::path&, const Json& payload)> answer) {
        // The inner function owns copies of the folder, the answer and the payload, so it needs
        // neither the request nor the local variables of `add_profiles` while it runs on another
        // thread.
        router.add(std::move(channel), [&runtime, data_dir, answer](IpcRequest& request) -> Task<Json> {
            co_return co_await runtime.on_pool(
                [data_dir, answer, payload = request.payload] { return answer(data_dir, payload); });
        });
    };
    using Folder = const fs::path&;
    using Payload = const Json&;

    // `list_identities` returns an empty list when the file cannot be read. The check before it
    // turns a missing data folder into an error, so pages can tell it from a user without
    // identities.
    add("identity:list", [](Folder data, Payload) -> Result<Json> {
        TRY(expect_data_folder(data));
        return list_identities(data);
    });
    add("identity:get-active", [](Folder data, Payload) { return usable(active_identity(data)); });
    add("identity:set-active", [](Folder data, Payload payload) {
        return usable(set_active_identity(data, text_or_member(payload, "id")));
    });
    add("identity:create", [](Folder data, Payload payload) {
        return usable(create_identity(data, text_or_member(payload, "name")));
    });
    add("identity:rename", [](Folder data, Payload payload) {
        return usable(rename_identity(data, text_at(payload, "id"), text_at(payload, "name")));
    });
    // Not wrapped in `usable`, because the answer is the list of the remaining identities and not
    // a single record.
    add("identity:delete",
        [](Folder data, Payload payload) { return delete_identity(data, text_or_member(payload, "id")); });
    // The member "privateKey" may also hold the whole content of an exported file, since
    // `import_identity_text` accepts both.
    add("identity:import", [](Folder data, Payload payload) {
        return usable(import_identity_text(data, text_at(payload, "name"), text_at(payload, "privateKey")));
    });
    add("identity:import-legacy", [](Folder data, Payload) {
        return import_old_identities(data, old_settings_dir() / "identities_v2.json");
    });

    add("bookmarks:list", [](Folder data, Payload) -> Result<Json> {
        // If the data folder is missing, the request fails, and pages keep the favourites that they show. An
        // empty list would replace them.
        TRY(expect_data_folder(data));
        return list_bookmarks(data);
    });
    add("bookmarks:save", [](Folder data, Payload payload) { return save_bookmark(data, payload); });
    add("bookmarks:delete",
        [](Folder data, Payload payload) { return delete_bookmark(data, text_or_member(payload, "id")); });
    // Old bookmarks refer to identities by their old ids, and an import may have given an identity
    // a new one. So the map of ids is made first and handed to the import.
    add("bookmarks:import-legacy", [](Folder data, Payload) {
        auto identity_ids = map_old_identity_ids(data, old_settings_dir() / "identities_v2.json");
        return import_old_bookmarks(data, old_settings_dir() / "bookmarks.json", identity_ids);
    });
    add("contacts:read-legacy", [](Folder, Payload) { return read_old_contacts(); });

    router.add("identity:import-file", [&runtime, &desktop, data_dir](IpcRequest& request) -> Task<Json> {
        auto file = co_await choose_path(desktop, request, text_or_member(request.payload, "path"), {});
        if (!file) co_return nullptr;
        co_return usable(co_await runtime.on_thread([=] { return import_identity_file(data_dir, *file); }));
    });
    router.add("identity:export-file", [&runtime, &desktop, data_dir](IpcRequest& request) -> Task<Json> {
        std::string id = request.text("id");
        FileDialog dialog{.kind = FileDialog::Kind::save};
        // The name is worked out before the path is looked at, so this step also runs, and can
        // fail, when the request names a path and no dialog opens.
        dialog.start = CO_TRY(co_await runtime.on_pool([=] { return export_name(data_dir, id); }));
        auto file = co_await choose_path(desktop, request, request.text("path"), dialog);
        if (!file) co_return nullptr;
        CO_TRY(co_await runtime.on_thread([=] { return export_identity_file(data_dir, id, *file); }));
        // A value other than null, so that the page can tell a finished export from a cancelled
        // dialog.
        co_return Json{{"ok", true}};
    });
    router.add("bookmarks:import-file", [&runtime, &desktop, data_dir](IpcRequest& request) -> Task<Json> {
        auto file = co_await choose_path(desktop, request, text_or_member(request.payload, "path"), {});
        if (!file) co_return nullptr;
        co_return co_await runtime.on_thread([=] { return import_bookmarks_file(data_dir, *file); });
    });
    router.add("bookmarks:export-file", [&runtime, &desktop, data_dir](IpcRequest& request) -> Task<Json> {
        FileDialog dialog{.kind = FileDialog::Kind::save, .start = "talvori-bookmarks.json"};
        auto file = co_await choose_path(desktop, request, text_or_member(request.payload, "path"), dialog);
        if (!file) co_return nullptr;
        // Passwords are part of the exported file unless the page sends false here.
        bool with_passwords = flag_at(request.payload, "withPasswords", true);
        co_return co_await runtime.on_thread(
            [=] { return export_bookmarks_file(data_dir, *file, with_passwords); });
    });
}

}  // namespace kq
