/*
 * Lets pages reach the user's own files through dialogs, folder paths and a request that writes
 * bytes. The handlers registered in add_file_requests turn a request into a FileDialog, wait for
 * the Desktop and answer with the chosen paths. Disk access goes through runtime.on_thread,
 * outside the handler itself. The filter reader and the folder lookup keep no state, so the page
 * commands use them too.
 */
#include "features/page_tools/file_requests.h"

#include <QStandardPaths>

#include "base/clean_text.h"
#include "base/files.h"
#include "base/text.h"
#include "ipc/payload_bytes.h"

namespace kq {
namespace {

Task<Json> ask_where_to_save(Desktop& desktop, const IpcRequest& request) {
    FileDialog dialog{
        .kind = FileDialog::Kind::save, .window = request.window, .title = request.text("title")};
    // Of the suggested path only the last part is kept: "C:\rec\take.wav" turns into
    // "C:/rec/take.wav" and then "take.wav". Slashes at the end go first, because filename() of
    // "a/b/" would be empty.
    if (auto suggested = optional_text_at(request.payload, "defaultPath")) {
        replace_all(*suggested, "\\", "/");
        while (suggested->ends_with('/')) suggested->pop_back();
        dialog.start = fs::path(*suggested).filename();
        // "/" leaves nothing and "a/.." leaves "..", neither of which can name a file, so both get
        // the default name.
        if (dialog.start.empty() || dialog.start == "..") dialog.start = "recording.wav";
        dialog.start = safe_file_name(dialog.start);
    }
    auto chosen = co_await desktop.choose_files(std::move(dialog));
    // A cancelled dialog answers "" here, while ask_what_to_open answers null for a single file.
    co_return chosen.empty() ? "" : chosen.front();
}

Task<Json> ask_what_to_open(Desktop& desktop, const IpcRequest& request) {
    bool several = request.flag("multiSelections");
    auto chosen = co_await desktop.choose_files(
        {.kind = several ? FileDialog::Kind::open_several : FileDialog::Kind::open,
         .window = request.window,
         .title = request.text("title"),
         .filters = read_file_filters(request.payload)});
    // With "multiSelections" the answer is an array even for one file, and an empty array after a
    // cancel.
    if (several) co_return chosen;
    co_return chosen.empty() ? Json() : Json(chosen.front());
}

// Asks the user for a folder in which several files are to be saved, and tells which of them exist there
// already.
Task<Json> ask_for_folder(Runtime& runtime, Desktop& desktop, const IpcRequest& request) {
    auto chosen = co_await desktop.choose_files(
        {.kind = FileDialog::Kind::folder, .window = request.window, .title = request.text("title")});
    if (chosen.empty()) co_return nullptr;
    // The lambda owns copies of the folder and the names, since it runs on another thread.
    auto list_taken = [folder = fs::path(chosen.front()), names = texts_at(request.payload, "names")] {
        Json taken = Json::array();
        std::error_code ignored;
        // Only the last part of a name is looked up, so "../a.wav" is checked as "a.wav" inside
        // the folder, but reported as the page wrote it. symlink_status does not follow links, so
        // a dangling link also counts as taken.
        for (const auto& name : names)
            if (fs::exists(fs::symlink_status(folder / fs::path(name).filename(), ignored)))
                taken.push_back(name);
        return taken;
    };
    co_return Json{{"folder", chosen.front()},
                   {"taken", CO_TRY(co_await runtime.on_thread(std::move(list_taken)))}};
}

}  // namespace

std::string user_folder(const std::string& name) {
    using Paths = QStandardPaths;
    auto place = name == "documents"   ? Paths::DocumentsLocation
                 : name == "downloads" ? Paths::DownloadLocation
                 : name == "temp"      ? Paths::TempLocation
                                       : Paths::HomeLocation;
    // Qt gives an empty string if it cannot determine the location.
    return Paths::writableLocation(place).toStdString();
}

std::vector<FileFilter> read_file_filters(const Json& payload) {
    std::vector<FileFilter> filters;
    const Json* list = member(payload, "filters");
    if (!list || !list->is_array()) return filters;
    // An entry without a name or extensions still yields a filter, so the order and number of
    // filters match the list.
    for (const Json& entry : *list)
        filters.push_back({text_at(entry, "name"), texts_at(entry, "extensions")});
    return filters;
}

void add_file_requests(Router& router, Runtime& runtime, Desktop& desktop) {
    router.add("app:show-save-dialog",
               [&desktop](IpcRequest& request) { return ask_where_to_save(desktop, request); });
    router.add("app:show-open-dialog",
               [&desktop](IpcRequest& request) { return ask_what_to_open(desktop, request); });
    router.add("app:choose-folder", [&runtime, &desktop](IpcRequest& request) {
        return ask_for_folder(runtime, desktop, request);
    });
    router.add("app:get-path", [](IpcRequest& request) -> Task<Json> {
        // The payload is the bare name, not an object. Anything but a string means "documents".
        co_return user_folder(request.payload.is_string() ? request.payload.get<std::string>() : "documents");
    });
    router.add("app:write-binary-file", [&runtime](IpcRequest& request) -> Task<Json> {
        // The payload is moved into the work to avoid copying the file's bytes, so the request
        // must not read it afterwards.
        CO_TRY(co_await runtime.on_thread([payload = std::move(request.payload)]() -> Result<> {
            auto bytes = payload_bytes(payload);
            if (!bytes) return fail("Keine Daten");
            return write_document(text_at(payload, "path"), *bytes);
        }));
        co_return nullptr;
    });
}

}  // namespace kq
