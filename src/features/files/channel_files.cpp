#include "features/files/channel_files.h"

#include <atomic>
#include <cmath>
#include <map>
#include <set>

#include "base/lenient_number.h"
#include "base/numbers.h"
#include "base/text.h"
#include "base/translations.h"
#include "features/features.h"
#include "features/files/channel_paths.h"
#include "features/files/transfers.h"
#include "features/program.h"
#include "features/windows/windows.h"
#include "ipc/payload_bytes.h"
#include "protocol/password.h"
#include "runtime/single_flight.h"
#include "session/current_tab.h"
#include "session/event_log.h"
#include "session/node_ids.h"
#include "session/properties.h"
#include "session/tab_losses.h"

namespace kq {
namespace {

std::string payload_channel_path(const Json& payload) {
    return normalize_channel_dir(text_at(payload, "path"));
}

// Reads a name that the user has typed, and removes all slashes and backslashes from it.
std::string typed_name(const IpcRequest& request, const char* key) {
    auto name = trimmed_text_at(request.payload, key);
    std::erase_if(name, [](char letter) { return letter == '/' || letter == '\\'; });
    return name;
}

void log_files_info(Tab& tab, const std::string& key, const std::string& name, const std::string& to = "") {
    log_event(tab, lookup_translation(key, {{"name", quoted_in_log(name)}, {"to", quoted_in_log(to)}}),
              "info");
}

Result<RemoteFile> named_file(const IpcRequest& request, std::string_view name) {
    return RemoteFile{.channel = TRY(channel_id_arg(request.payload)),
                      .password = request.text("password"),
                      .path = resolve_channel_path(payload_channel_path(request.payload), name).full};
}

// Reads a whole number, which the server may have written like 1.5e3.
std::optional<std::int64_t> whole_number(const PropertyMap& row, const char* key) {
    auto number = parse_number(prop_text(row, key));
    if (!number || !std::isfinite(*number)) return {};
    return saturate<std::int64_t>(*number);
}

// Decides what a transfer does if a file with this name already exists. If the request has the flag "isNew",
// the page did not know of such a file. Then the existing file is kept, and the transfer fails. Without the
// flag, the user has agreed to replace the file.
Existing existing_file(const IpcRequest& request) {
    return request.flag("isNew") ? Existing::kept : Existing::replaced;
}

// Counts the changes that the program makes to the server's files. Several requests for the same list share
// one answer from the server (single flight). But after a change, a list that was requested before is
// outdated. So requests share an answer only if this count has not changed between them.
struct FolderChanges {
    std::uint64_t count = 0;
};

// Whether the path contains a hidden file or folder, or leads into the system's virtual folders, like /proc.
// Programs keep their own data in hidden files and folders.
bool is_out_of_sight(const fs::path& place) {
    auto path = place.lexically_normal();
    auto top = *std::next(path.begin(), path.has_relative_path());
    auto is_hidden = [](const fs::path& name) { return name.native().starts_with('.'); };
    return top == "proc" || top == "sys" || top == "dev" || std::ranges::any_of(path, is_hidden);
}

// Finds the files that lie in hidden or virtual folders, where the user may never have seen them. Returns
// each file with its real path. Both the given path and the real path are checked: /proc/self/cwd, for
// example, is a symlink to a folder outside of /proc.
Json list_out_of_sight(const std::vector<std::string>& paths) {
    Json found = Json::array();
    for (const auto& path : paths) {
        std::error_code error;
        auto place = fs::canonical(path, error);
        if (error) place = path;
        if (is_out_of_sight(path) || is_out_of_sight(place))
            found.push_back({{"path", path}, {"place", place.native()}});
    }
    return found;
}

// The progress of a running transfer, as pages receive it.
class TransferProgress {
  public:
    TransferProgress(std::shared_ptr<Tab> tab, const char* direction, std::string name, std::string path)
        : tab(std::move(tab)), direction(direction), name(std::move(name)), path(std::move(path)) {
        ++this->tab->of<TabLosses>().files;
    }
    TransferProgress(const TransferProgress&) = delete;
    ~TransferProgress() {
        is_no_loss();
        under_way.erase(id);
    }

    static void stop(std::int64_t id) {
        auto found = under_way.find(id);
        if (found == under_way.end() || std::exchange(found->second->stopped, true)) return;
        // Tell the page at once that the transfer has been stopped. A transfer that still waits in the queue
        // notices this only when its turn comes.
        if (found->second->is_granted) return;
        found->second->tell("error", make_error("failure.stopped", "stopped"));
        found->second->is_no_loss();
    }

    void wait(std::uint64_t bytes) {
        static std::atomic<std::int64_t> last{0};  // ids are unique across all tabs
        id = ++last;
        under_way[id] = this;
        size = bytes;
        tell("waiting");
    }

    TransferObserver observer() {
        return {.waits = [this](std::uint64_t bytes) { wait(bytes); },
                .started =
                    [this](std::uint64_t bytes) {
                        is_granted = true;
                        size = bytes;
                        tell("running");
                    },
                .moved =
                    [this](std::uint64_t bytes) {
                        moved = bytes;
                        tell("running");
                    },
                .is_wanted = [this] { return !stopped; }};
    }

    Result<Json> conclude(Result<> outcome, const Scope& page) {
        if (!outcome) {
            if (stopped) outcome.error() = make_error("failure.stopped", "stopped");
            if (outcome.error().kind == failure::file_exists && !page.has_ended())
                tell("taken");  // a file with this name exists: the page asks the user whether to replace it
            else
                tell("error", outcome.error());
            return std::unexpected(outcome.error());
        }
        moved = size;
        if (direction == std::string_view("upload")) ++tab->of<FolderChanges>().count;
        tell("finished");
        emit_tab_event(*tab, "connection:on-sound-event",
                       {{"key", "file." + std::string(direction) + ".finished"}});
        log_files_info(
            *tab, direction == std::string_view("upload") ? "log.fileUploaded" : "log.fileDownloaded", name);
        return nullptr;
    }

  private:
    void is_no_loss() {
        if (std::exchange(is_loss, false)) --tab->of<TabLosses>().files;
    }
    void tell(const char* status, const Error& error = {}) {
        auto percent = size ? std::min(100.0, std::round(100.0 * double(moved) / double(size)))
                            : (status == std::string_view("finished") ? 100 : 0);
        Json progress{{"id", id},
                      {"direction", direction},
                      {"name", name},
                      {"path", path},
                      {"bytesTransferred", moved},
                      {"totalBytes", size},
                      {"percent", int(percent)},
                      {"status", status}};
        if (!error.text.empty()) {
            progress["error"] = error.text;
            progress["words"] = words_json(error);
            progress["kind"] = error.kind;
        }
        // This event is sent even if the tab has closed, so that pages learn how each transfer has ended.
        progress["connectionId"] = tab->session.id;
        emit_event(
            tab->registry.events,
            is_granted ? "connection:on-file-transfer-progress" : "connection:on-file-transfer-waiting",
            std::move(progress));
    }

    std::shared_ptr<Tab> tab;
    const char* direction;
    std::string name, path;
    std::int64_t id = 0;
    bool is_granted = false;  // the server has granted the transfer
    // the transfer is counted in `TabLosses`, because the user would lose it by leaving the server
    bool is_loss = true;
    std::uint64_t size = 0, moved = 0;
    bool stopped = false;  // by the user

    static inline std::map<std::int64_t, TransferProgress*> under_way;  // all running transfers, by their id
};

// Removes invisible characters from a name.
std::string strip_invisible_chars(std::string name) {
    for (auto unseen : {"\u200b", "\u200c", "\u200d", "\ufeff"}) replace_all(name, unseen, "");
    return name;
}

// Converts an entry of the server's file list for pages. Returns null if the entry is no file or folder of
// the channel. The name keeps its invisible characters: Persian words and some emoji need them, and servers
// know a file only by its whole name.
Json file_list_entry_to_json(const PropertyMap& row, const std::string& folder) {
    auto name = limited_text(prop_text(row, "name"));
    replace_all(name, "\a", "&");
    auto seen = strip_invisible_chars(name);
    if (seen.empty() || seen == "." || seen == ".." || parse_icon_file_name(seen)) return nullptr;
    auto type = prop_text(row, "type");
    Json entry{{"name", name},
               {"path", folder},
               {"size", std::max<std::int64_t>(0, whole_number(row, "size").value_or(0))},
               {"type", type == "directory" || type == "0" ? "directory" : "file"}};
    auto time = whole_number(row, "datetime");
    if (!time) time = whole_number(row, "mtime");
    if (time > 0) entry["datetime"] = *time;
    return entry;
}

Task<Json> list_channel_files(TabRegistry& tabs, SingleFlight<Json>& lists, IpcRequest& request) {
    auto tab = CO_TRY(connected_tab(tabs, request));
    RemoteFile folder{.channel = CO_TRY(channel_id_arg(request.payload)),
                      .password = request.text("password"),
                      .path = payload_channel_path(request.payload)};
    auto key = json_text({"files", tab->session.id, tab->of<FolderChanges>().count, folder.channel,
                          folder.path, folder.password});
    co_return co_await lists.get(tabs.runtime, key, [&]() -> Task<Json> {
        auto list = CO_TRY(co_await list_files(tab, folder));
        Json entries = Json::array();
        std::set<std::string> names;
        for (auto& row : list.rows)
            if (auto entry = file_list_entry_to_json(row, folder.path);
                entry.is_object() && names.insert(entry["name"]).second)
                entries.push_back(std::move(entry));
        co_return entries;
    });
}

Task<Json> create_channel_folder(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(connected_tab(tabs, request));
    auto channel = CO_TRY(channel_id_arg(request.payload));
    auto name = typed_name(request, "name");
    if (name.empty()) co_return fail("failure.folderName");
    CO_TRY(
        co_await send_request(tab, "ftcreatedir",
                              {{"cid", std::to_string(channel)},
                               {"cpw", hash_password(request.text("password"))},
                               {"dirname", join_channel_path(payload_channel_path(request.payload), name)}}));
    ++tab->of<FolderChanges>().count;
    log_files_info(*tab, "log.folderCreated", name);
    co_return nullptr;
}

Task<Json> delete_channel_file(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(connected_tab(tabs, request));
    auto name = request.text("name");
    auto file = CO_TRY(named_file(request, name));
    if (name.empty()) co_return fail("failure.newName");
    CO_TRY(co_await delete_file(tab, std::move(file)));
    ++tab->of<FolderChanges>().count;
    log_files_info(*tab, "log.fileDeleted", name);
    co_return nullptr;
}

Task<Json> rename_channel_file(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(connected_tab(tabs, request));
    auto channel = CO_TRY(channel_id_arg(request.payload));
    auto old_name = request.text("name"), new_name = typed_name(request, "newName");
    if (new_name.empty() || new_name == "." || new_name == "..") co_return fail("failure.newName");
    auto in_folder = [folder = payload_channel_path(request.payload)](const std::string& name) {
        return resolve_channel_path("", join_channel_path(folder, name)).full;
    };
    CO_TRY(co_await send_request(tab, "ftrenamefile",
                                 {{"cid", std::to_string(channel)},
                                  {"cpw", hash_password(request.text("password"))},
                                  {"oldname", in_folder(old_name)},
                                  {"newname", in_folder(new_name)}}));
    ++tab->of<FolderChanges>().count;
    log_files_info(*tab, "log.fileRenamed", old_name, new_name);
    co_return nullptr;
}

Task<Json> download_channel_file(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(connected_tab(tabs, request));
    auto name = request.text("name"), destination = request.text("destinationPath");
    auto file = CO_TRY(named_file(request, name));
    if (name.empty() || destination.empty()) co_return fail("failure.requestInvalid");
    // The download may be a little larger than the size in the server's file list, because other people may
    // write to the file, and servers round sizes. A listed size of 0 means that the server does not know the
    // size. Then there is no limit.
    auto listed = integer_at(request.payload, "size").value_or(0);
    auto limit = listed > 0 ? std::uint64_t(listed) / 10 * 11 + (1 << 20) : UINT64_MAX;
    TransferProgress progress(tab, "download", name, file.path);
    progress.wait(std::uint64_t(std::max<std::int64_t>(0, listed)));
    co_return progress.conclude(co_await download_file(tab, std::move(file), destination, progress.observer(),
                                                       limit, existing_file(request)),
                                request.page);
}

}  // namespace

Task<Json> upload_channel_file(TabRegistry& tabs, IpcRequest& request, Start start) {
    auto tab = CO_TRY(connected_tab(tabs, request));
    CO_TRY(channel_id_arg(request.payload));
    auto source = request.text("sourcePath");
    auto bytes = payload_bytes(request.payload);
    if (!bytes && source.empty()) co_return fail("failure.fileNone");
    auto given_name = bytes ? optional_text_at(request.payload, "name") : std::nullopt;
    auto name = local_file_name(given_name.value_or(source));
    if (name.empty()) co_return fail("failure.fileName");
    auto file = CO_TRY(named_file(request, name));
    TransferProgress progress(tab, "upload", name, file.path);
    if (bytes) progress.wait(bytes->size());
    auto existing = existing_file(request);
    auto moved =
        bytes ? co_await upload_bytes(tab, std::move(file), std::move(*bytes), progress.observer(), existing,
                                      start)
              : co_await upload_file(tab, std::move(file), std::move(source), progress.observer(), existing);
    co_return progress.conclude(std::move(moved), request.page);
}

Result<std::int64_t> channel_id_arg(const Json& payload) {
    auto id = integer_at(payload, "channelId");
    if (auto text = trimmed_text_at(payload, "channelId"); !text.empty()) {
        id = parse_integer(bare_channel_id(text));
    }
    if (id.value_or(-1) < 0) return fail("failure.channelInvalid");
    return *id;
}

// The files of the channels, as pages see and change them. Requests name the channel by "channelId", the
// folder by "path" and the channel's password, if it has one, by "password".
void add_files(Program& program) {
    Router& router = program.router;
    TabRegistry& tabs = program.tabs;
    program.last_tasks.push_back([&tabs] { return end_transfers(tabs.runtime); });
    program.windows.add({.label = "channel-files",
                         .size = {900, 620},
                         .minimum = {640, 420},
                         .title = "channelFiles.windowTitle",
                         .parameters = {"channelId", {"channelName", text_at}, "pickAudioForBotId"},
                         .for_server = true,
                         .background = "#1a1a1a",
                         .adapt = [](WindowRequest& opening, const IpcRequest& request) {
                             bool picks = !request.text("pickAudioForBotId").empty();
                             opening.title = lookup_translation(
                                 picks ? "channelFiles.pickTitle" : "channelFiles.windowTitle",
                                 {{"channel", request.text("channelName")}});
                         }});
    follow_transfers(tabs);
    router.add("connection:list-channel-files",
               [&tabs, lists = std::make_shared<SingleFlight<Json>>()](IpcRequest& request) {
                   return list_channel_files(tabs, *lists, request);
               });
    router.add("files:list-out-of-sight", [&tabs](IpcRequest& request) {
        return tabs.runtime.on_thread(
            [paths = texts_at(request.payload, "paths")] { return list_out_of_sight(paths); });
    });
    router.add("connection:stop-file-transfer", [](IpcRequest& request) -> Task<Json> {
        TransferProgress::stop(integer_at(request.payload, "id").value_or(0));
        co_return nullptr;
    });
    using Function = Task<Json> (*)(TabRegistry&, IpcRequest&);
    const std::pair<const char*, Function> changes[] = {
        {"connection:create-channel-folder", create_channel_folder},
        {"connection:delete-channel-file", delete_channel_file},
        {"connection:rename-channel-file", rename_channel_file},
        {"connection:download-channel-file", download_channel_file},
        {"connection:upload-channel-file", [](TabRegistry& registry, IpcRequest& request) {
             return upload_channel_file(registry, request, Start::in_turn);
         }}};
    for (auto [channel, function] : changes)
        router.add(channel, [&tabs, function](IpcRequest& request) { return function(tabs, request); });
}

}  // namespace kq
