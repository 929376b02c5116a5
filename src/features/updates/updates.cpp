#include "features/updates/updates.h"

#include <QCryptographicHash>
#include <algorithm>
#include <utility>

#include "base/build_info.h"
#include "base/log.h"
#include "base/services.h"
#include "base/system_error.h"
#include "base/text.h"
#include "base/translations.h"
#include "base/web_address.h"
#include "features/features.h"
#include "features/lifetime/lifetime.h"
#include "features/lifetime/quit.h"
#include "features/program.h"
#include "features/updates/setup.h"
#include "features/updates/update_info.h"
#include "features/windows/windows.h"
#include "platform/desktop_entry.h"
#include "runtime/http_json.h"
#include "session/tab_losses.h"

namespace kq {
namespace {

constexpr std::size_t largest_archive = 512 << 20;
constexpr auto already_installing = "failure.updateBusy";

// The path of a symlink to the folder with the files of the last update. The symlink is deleted together with
// that folder.
fs::path work_link(const fs::path& data_dir) {
    return data_dir / "update";
}

void remove_work_folder(const fs::path& data_dir) {
    std::error_code error;
    auto folder = fs::read_symlink(work_link(data_dir), error);
    // The user may start the program while an update is being installed. The installation still needs the
    // files of the update, so they must not be deleted.
    if (error || is_folder_in_use(folder)) return;
    fs::remove_all(folder, error);
    fs::remove(work_link(data_dir), error);
}

void tell(Updates& updates, const std::string& line) {
    log_info("[updater] " + line);
    emit_event(updates.events, "updater:on-log", {{"type", "info"}, {"message", line}});
}

Task<Json> refresh(Updates& updates) {
    const auto channel = update_channel(updates.settings);
    emit_event(updates.events, "updater:on-status",
               {{"phase", "checking"},
                {"currentVersion", client_version},
                {"currentTimestamp", build_timestamp},
                {"channel", channel},
                {"releaseChannelEnabled", true}});
    std::optional<Json> info;
    auto address = service_url(updates.service, "/api.php?type=update-info");
    if (address)
        if (auto answer = co_await http_get_text(updates.http, *address)) info = std::move(*answer);
    Json status = build_update_status(info, channel, client_version, build_timestamp, !updates.is_installing);
    if (!info) {
        auto error = make_error(address ? "failure.updateServer" : "failure.updateService");
        status["message"] = error.text;
        status["words"] = words_json(error);
    }
    if (!updates.installation.key.empty()) status["installation"] = words_json(updates.installation);
    emit_event(updates.events, "updater:on-status", status);
    co_return status;
}

struct Archive {
    std::string bytes;
    bool is_too_large = false;
    std::uint64_t announced = 0;  // the archive's size according to the server; 0 = unknown
    QCryptographicHash hash{QCryptographicHash::Sha256};
    Time told;  // when the pages were last told the download's progress
};

// Takes a piece of the download, and tells the pages of the progress. Not called on the runtime thread.
bool take_piece(Archive& archive, std::string_view piece, std::uint64_t total, Events& events) {
    archive.announced = total;
    archive.is_too_large =
        std::max<std::uint64_t>(total, archive.bytes.size() + piece.size()) > largest_archive;
    if (archive.is_too_large) return false;
    archive.bytes.reserve(total);
    archive.bytes += piece;
    archive.hash.addData({piece.data(), qsizetype(piece.size())});
    const std::uint64_t received = archive.bytes.size();
    const Time now = Clock::now();
    if (total == 0 || (received < total && now - archive.told < milliseconds(50))) return true;
    archive.told = now;
    emit_event(events, "updater:on-progress",
               {{"message", "Download"},
                {"progress", 0.05 + 0.85 * std::min(double(received) / double(total), 1.0)},
                {"received", received},
                {"total", total}});
    return true;
}

Task<std::shared_ptr<Archive>> download(Updates& updates, const std::string& address) {
    auto archive = std::make_shared<Archive>();
    auto answer = co_await updates.http(
        {.url = address, .redirects = 10, .receive = [archive, &updates](auto piece, auto total) {
             return !updates.is_unwanted && take_piece(*archive, piece, total, updates.events);
         }});
    const auto received = archive->bytes.size(), announced = archive->announced;
    if (updates.is_unwanted) co_return fail("failure.updateStopped");
    if (archive->is_too_large) co_return fail("failure.updateArchive");
    if (received < announced)
        co_return fail("failure.updateIncomplete",
                       {{"bytes", std::to_string(received) + "/" + std::to_string(announced)}});
    if (!answer) co_return std::unexpected(answer.error());
    if (answer->status < 200 || answer->status > 299)
        co_return fail("Update-Download " + http_refusal(answer->status, address));
    co_return archive;
}

Result<> verify_update_archive(Updates& updates, const Json& asset, const std::string& digest) {
    auto expected = optional_text_at(asset, "sha256");
    if (!expected) return fail("failure.updateChecksum");
    *expected = ascii_lower(trim(*expected));
    if (*expected == digest) {
        tell(updates, "Update archive SHA-256 verified (" + digest + ").");
        return {};
    }
    tell(updates, "Update archive SHA-256 mismatch: expected " + *expected + ", got " + digest);
    return fail("failure.updateDamaged");
}

// Downloads the update, and returns once its setup program runs.
Task<> fetch_and_start(Updates& updates, const Json& asset, const std::string& version,
                       const std::string& address) {
    auto archive = CO_TRY(co_await download(updates, address));
    const auto digest = archive->hash.result().toHex().toStdString();
    CO_TRY(verify_update_archive(updates, asset, digest));
    const bool for_all = is_installed_for_all();
    const fs::path started =
        CO_TRY(co_await updates.runtime.on_pool([&, dir = updates.settings.folder]() -> Result<fs::path> {
            remove_work_folder(dir);
            std::error_code error;
            if (fs::is_symlink(work_link(dir), error)) return fail(already_installing);
            auto folder = fs::temp_directory_path(error) / ("talvori-kq-" + version + "-" + random_hex(8));
            if (!error) fs::create_symlink(folder, work_link(dir), error);
            if (error) return system_error(error.value());
            auto setup = TRY(unpack_update(archive->bytes, folder));
            if (!for_all) return setup;
            auto packed = folder / ("packed-" + random_hex(8));
            TRY(write_file(packed, archive->bytes));
            return packed;
        }));
    archive.reset();
    tell(updates, "Starting installer " + started.string());
    // This runs on its own thread, because the user may take long to enter the password.
    co_return co_await updates.runtime.on_thread([=, signature = text_at(asset, "signature")] {
        return for_all ? install_for_all(started, version, signature) : start_setup(started);
    });
}

Task<Json> install(Updates& updates) {
    const auto channel = update_channel(updates.settings);
    emit_event(updates.events, "updater:on-progress", {{"message", "Download"}, {"progress", 0.05}});
    auto service = CO_TRY(service_url(updates.service, "/api.php?type="));
    // Refuse an unsafe connection: an attacker could change the checksum on the way, and make us run any
    // program.
    if (!is_secure_address(service)) co_return fail("failure.updateSecure");
    // Refuse to begin while another program is installing something. Otherwise this program would end, the
    // setup would wait for the other installation, and the user would not know why nothing happens.
    if (is_installed_for_all() && is_locked("/var/lib/dpkg/lock-frontend"))
        co_return fail("failure.updateOthers");
    const Json info = CO_TRY(co_await http_get_text(updates.http, service + "update-info"));
    const Json* asset = find_update_asset(info, channel);
    if (!asset) co_return fail("failure.updateNone");
    const auto offered = latest_update_version(info, channel).value_or(VersionNumbers());
    CO_TRY(check_update(*asset, offered, updates.signed_by));
    const auto version = offered.text();
    const auto address = service + "update-download&platform=linux&arch=x64&version=" + version +
                         "&channel=" + percent_encode(channel);
    tell(updates, address);

    if (auto started = co_await fetch_and_start(updates, *asset, version, address); !started) {
        co_await updates.runtime.on_pool([dir = updates.settings.folder] { remove_work_folder(dir); });
        tell(updates, "Update failed: " + started.error().text);
        co_return std::unexpected(started.error());
    }
    emit_event(updates.events, "updater:on-progress", {{"message", "Install"}, {"progress", 0.95}});
    emit_event(updates.events, "updater:on-finish", {{"ok", true}});
    updates.installation = translated_words("updater.installing");
    updates.leave();
    co_return Json{{"ok", true}, {"version", version}};
}

Task<Json> install_once(Updates& updates, Scope page) {
    if (std::exchange(updates.is_installing, true)) co_return fail(already_installing);
    updates.is_unwanted = false;
    updates.installation = {};
    ++updates.attempts;
    auto installed = co_await install(updates);
    updates.is_installing = installed.has_value();  // after a success, the setup program is running
    // The page that has started the update is closed, so nobody would see its answer. Send the error to all
    // pages.
    if (!installed && page.has_ended() && !updates.is_unwanted)
        emit_event(updates.events, "updater:on-finish",
                   {{"ok", false}, {"words", words_json(installed.error())}});
    co_return installed;
}

// The key with which updates must be signed. Users can set another key in the settings, but not if the
// program is installed for all users of the computer.
std::string signer(const Settings& settings) {
    auto services = member(settings.all(), "services");
    auto own = services && !is_installed_for_all() ? trimmed_text_at(*services, "updateKey") : "";
    return own.empty() ? std::string(update_key) : own;
}

// Shows the result of an installation in a dialog. The dialog only opens when the main window has the focus,
// because otherwise it would take the focus from another program. If another installation begins before that,
// the dialog is not shown.
Task<> show_result_later(const Updates& updates, Windows& windows, MessageDialog::Kind kind) {
    const auto attempt = updates.attempts;
    const auto text = say(updates.installation);
    auto focused = std::make_shared<Signal>(windows.runtime);
    windows.follow([focused](const WindowEvent& event) {
        if (event.kind == WindowEvent::Kind::focused) focused->notify();
    });
    while (!(co_await windows.desktop.window_state("main")).value_or(WindowState()).focused)
        co_await focused->wait();
    if (attempt != updates.attempts) co_return Result<>();
    co_await windows.desktop.show_message({.kind = kind,
                                           .window = "main",
                                           .title = std::string(product_name),
                                           .text = text,
                                           .buttons = {lookup_translation("common.close")},
                                           .is_unasked = true});
    co_return Result<>();
}

// Each installation ends by starting the program, with the result as an argument. If the old version still
// runs, the new process passes the argument to it. So this function may run in the old version, although the
// new one is already installed.
void follow_end_of_update(Updates& updates, Windows& windows, Quit& quit,
                          const std::vector<std::string>& arguments) {
    auto end = std::ranges::find_if(arguments, [](auto& each) { return each.starts_with(update_end); });
    if (end == arguments.end()) return;
    const auto reason = end->substr(update_end.size());
    std::error_code error;
    // True if the new version is installed, but this process still runs the old one. Then the update is not
    // offered again before the next start.
    const bool is_waiting = reason.empty() && !fs::equivalent("/proc/self/exe", program_file(), error);
    updates.is_installing = is_waiting;
    updates.installation = {};
    ++updates.attempts;
    // The installation has failed, or this process still runs the old version. A page may still be asking the
    // user whether to quit the program for the update. Close that question: if the user quit now, nothing
    // would start the program again.
    if (!reason.empty() || is_waiting) quit.drop_question_for_update();
    if (!reason.empty()) {
        log_warning("[updater] nothing was installed: " + reason);
        updates.installation = translated_words("updater.failed", {{"reason", reason}});
        windows.runtime.spawn(show_result_later(updates, windows, MessageDialog::Kind::error));
    } else if (is_waiting) {
        updates.installation = translated_words("updater.startAnew");
        windows.runtime.spawn(show_result_later(updates, windows, MessageDialog::Kind::info));
    }
}

}  // namespace

void add_update_requests(Router& router, Updates& updates) {
    router.add("updater:refresh", [&updates](IpcRequest&) { return refresh(updates); });
    for (auto channel : {"updater:install", "updater:download"})
        router.add(channel, [&updates](IpcRequest& request) { return install_once(updates, request.page); });
    router.add("updater:cancel", [&updates](IpcRequest&) -> Task<Json> {
        updates.is_unwanted = true;
        co_return nullptr;
    });
    router.add("updater:get-channel",
               [&updates](IpcRequest&) -> Task<Json> { co_return update_channel(updates.settings); });
    router.add("updater:set-channel", [&updates](IpcRequest& request) -> Task<Json> {
        updates.settings.set("updateChannel", request.payload);
        co_return request.payload;
    });
    updates.runtime.spawn([&updates]() -> Task<> {
        co_return co_await updates.runtime.on_pool(
            [dir = updates.settings.folder] { remove_work_folder(dir); });
    });
}

void add_updates(Program& program) {
    Windows& windows = program.windows;
    auto& quit = program.get<Quit>();
    // During the download the user may have begun to write a message or to send a file. Then ask before the
    // program ends.
    auto leave = [&quit, &tabs = program.tabs.tabs] {
        const bool is_loss =
            std::ranges::any_of(tabs, [](auto& tab) { return tab->template of<TabLosses>().any(); });
        is_loss || quit.has_unsaved() ? quit.request(true) : quit.leave();
    };
    auto& updates =
        program.keep<Updates>(program.runtime, program.events, program.http, program.services.updates,
                              signer(program.settings), program.settings, leave);
    add_update_requests(program.router, updates);
    windows.add({"updater", {540, 620}, {460, 520}, "menu.help.checkUpdates"});
    program.router.add("updater:check", [&windows](IpcRequest&) -> Task<Json> {
        CO_TRY(co_await open_window(windows, window_request(windows, "updater")));
        co_return Json{{"ok", true}};
    });
    program.on_start.push_back([&updates, &windows, &quit](auto& arguments) {
        follow_end_of_update(updates, windows, quit, arguments);
    });
}

}  // namespace kq
