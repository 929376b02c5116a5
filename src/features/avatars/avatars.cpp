/*
 * Uploads, removes and shows avatars. The server stores the picture as a file, and a property of
 * the client tells its hash to the others. An upload therefore changes the file and then the hash.
 * To show an avatar, resolve looks in the local folder first and downloads the file only if it is
 * not there. Both ways end in loaded, which makes the answer for the page.
 */
#include <fmt/format.h>

#include "base/file_name_from.h"
#include "base/text.h"
#include "base/translations.h"
#include "features/avatars/avatar_image.h"
#include "features/features.h"
#include "features/files/channel_paths.h"
#include "features/files/transfers.h"
#include "features/permissions/permissions.h"
#include "features/pictures/picture_bytes.h"
#include "features/pictures/picture_folder.h"
#include "features/pictures/server_pictures.h"
#include "features/program.h"
#include "ipc/router.h"
#include "runtime/single_flight.h"
#include "session/current_tab.h"
#include "session/event_log.h"
#include "session/properties.h"
#include "session/refusals.h"
#include "session/registry.h"

namespace kq {
namespace {

constexpr std::uint64_t folder_budget = 128 << 20;
// The first limit applies if the server's own limit is unknown. The second one, 1 MiB, is never
// exceeded, whatever the server allows.
constexpr std::size_t usual_limit = 200'000, highest_limit = 1 << 20;

// The handlers share one object of this type. The folder is built from the registry, so the
// registry must be declared before it.
struct Avatars {
    TabRegistry& registry;
    Painter& painter;
    PictureFolder folder{registry.runtime, registry.data_dir / "avatars", folder_budget};
    SingleFlight<Json> answers;
};

// The hash is part of the name, so a changed avatar gets a new file and the old one is not shown
// in its place.
std::string file_name(std::string_view unique_id, std::string_view hash) {
    return file_name_from(unique_id) + "-" + file_name_from(hash) + ".bin";
}

// For example, 200000 gives "195.3 KiB" and 1048576 gives "1.00 MiB".
std::string size_text(std::size_t bytes) {
    if (bytes < 1024) return fmt::format("{} B", bytes);
    if (bytes < 1 << 20) return fmt::format("{:.1f} KiB", double(bytes) / 1024);
    return fmt::format("{:.2f} MiB", double(bytes) / (1 << 20));
}

Task<Json> loaded(Avatars& avatars, std::string bytes) {
    Runtime& runtime = avatars.registry.runtime;
    const auto pixels = *co_await runtime.on_pool([&] { return pixel_count(bytes); });
    // A picture without a MIME type cannot be put into a page as it is. It is replaced by a copy,
    // too, even if it is small.
    bool is_for_pages = !picture_mime_type(bytes).empty();
    // A page shows the avatars of many people at once, so large ones are replaced by smaller copies.
    if (pixels > 400'000 || !is_for_pages) {
        // Starts as a failure, so that a picture with an unknown or too large number of pixels
        // gets the error below without being decoded.
        Result<std::string> copy = fail("not a picture");
        if (pixels > 0 && pixels <= most_small_pixels)
            copy = co_await avatars.painter.copy(bytes, {320, 320}, PictureSizeClass::small, Priority::first);
        if (!copy) co_return Json{{"status", "error"}, {"errorMessage", "Das Bild ist zu groß"}};
        bytes = std::move(*copy);
    }
    co_return co_await runtime.on_pool(
        [&] { return Json{{"status", "loaded"}, {"url", avatar_url(bytes)}}; });
}

// Returns the most bytes that the user's avatar may have. The server is asked for the number of
// the permission, because own_permission needs it. If that fails or the permission has no value,
// the usual limit applies.
Task<std::size_t> largest_avatar(std::shared_ptr<Tab> tab) {
    auto rows = co_await send_request(tab, "permidgetbyname", {{"permsid", "i_client_max_avatar_filesize"}});
    auto value =
        rows && !rows->empty() ? own_permission(*tab, prop_int(rows->front(), "permid")) : std::nullopt;
    if (!value) co_return usual_limit;
    // This must come before the next check, which would treat -1 as a ban on avatars. Here it
    // means that the server sets no limit.
    if (*value == -1) co_return highest_limit;
    if (*value < 1) co_return fail("failure.avatarNotAllowed");
    co_return std::min(std::size_t(*value), highest_limit);
}

Task<Json> upload(Avatars& avatars, IpcRequest& request) {
    auto tab = CO_TRY(connected_tab(avatars.registry, request));
    auto& runtime = avatars.registry.runtime;
    auto picture = CO_TRY(co_await picture_to_upload(runtime, request.payload, "filePath"));
    auto limit = CO_TRY(co_await largest_avatar(tab));
    auto bytes = CO_TRY(co_await prepare_avatar(runtime, avatars.painter, std::move(picture), limit));
    // prepare_avatar returns files that it cannot read unchanged, so they are refused here, before
    // anything is uploaded.
    if (picture_format(bytes).empty()) co_return fail(lookup_translation("chat.noPicture"));
    if (bytes.size() > limit)
        co_return fail("failure.avatarTooLarge",
                       {{"size", size_text(bytes.size())}, {"limit", size_text(limit)}});
    if (pixel_count(bytes) > most_small_pixels)
        co_return fail("failure.fileTooLarge");  // other users would not see the avatar

    // The hash must belong to the prepared bytes and not to the chosen file, because others
    // compare it with what they download.
    auto hash = avatar_hash(bytes);
    // The file comes before the hash. If the upload fails, the handler ends here and the server
    // keeps the old hash.
    CO_TRY(co_await upload_bytes(tab, {.path = "/avatar"}, bytes));
    CO_TRY(co_await send_request(tab, "clientupdate", {{"client_flag_avatar", hash}}));
    log_event(*tab, lookup_translation("log.avatarUploaded"), "info");
    auto self = tab->session.clients.find(tab->session.own_clid);
    // Stores the avatar under the name that resolve will look for, so the user's own avatar need
    // not be downloaded.
    if (auto unique_id = self ? prop_text(*self, "client_unique_identifier") : ""; !unique_id.empty())
        co_await avatars.folder.keep(file_name(unique_id, hash), bytes);
    co_return Json{{"avatarHash", hash}, {"avatarUrl", avatar_url(bytes)}};
}

Task<Json> remove(Avatars& avatars, IpcRequest& request) {
    auto tab = CO_TRY(connected_tab(avatars.registry, request));
    // The path of a person's avatar ends with the person's id. Without an id, the server deletes the avatar
    // of the user who sends the request.
    auto deleted = co_await delete_file(tab, {.path = "/avatar_"});
    // A missing file is no reason to stop: the hash must still be cleared, or others would go on
    // asking for the avatar. After any other error the hash stays.
    if (!deleted && refusal_kind(deleted.error()) != refusal::file_missing)
        co_return std::unexpected(deleted.error());
    CO_TRY(co_await send_request(tab, "clientupdate", {{"client_flag_avatar", ""}}));
    log_event(*tab, lookup_translation("log.avatarRemoved"), "info");
    co_return nullptr;
}

Task<Json> fetch(Avatars& avatars, std::shared_ptr<Tab> tab, std::string path, std::string name,
                 std::string hash) {
    auto turn = co_await take_picture_turn(tab, PictureSizeClass::small, Priority::first);
    auto bytes = co_await fetch_from_server(tab, path);
    // The turn covers just the download. Giving it back now lets other pictures start while this
    // one is decoded.
    turn.reset();
    // A failed download is a normal answer with the status "error", not a failed request.
    if (!bytes) co_return Json{{"status", "error"}, {"errorMessage", bytes.error().text}};
    if (bytes->empty()) co_return Json{{"status", "empty"}};
    // Stored avatars are shown on every server, so only one with the right hash is stored. Otherwise a server
    // could choose the avatars of people on other servers.
    if (avatar_hash(*bytes) == ascii_lower(trim(hash))) co_await avatars.folder.keep(name, *bytes);
    co_return co_await loaded(avatars, std::move(*bytes));
}

Task<Json> resolve(Avatars& avatars, IpcRequest& request) {
    const Json empty{{"status", "empty"}};
    auto unique_id = request.text("uniqueId"), hash = request.text("avatarHash");
    if (trim(unique_id).empty() || trim(hash).empty()) co_return empty;
    auto name = file_name(unique_id, hash);
    // Comes before the search for a tab, so a stored avatar can be shown without a connection.
    if (auto kept = co_await avatars.folder.read(name)) co_return co_await loaded(avatars, std::move(*kept));
    auto tab = connected_tab(avatars.registry, request);
    auto key = avatar_key_from_uid(unique_id);
    // Without a connection or a usable id, the page gets "empty" instead of an error.
    if (!tab || !key) co_return empty;
    // The key contains the session's id, so that an avatar fetched from one server does not answer
    // a request for another.
    co_return co_await avatars.answers.get(avatars.registry.runtime, (*tab)->session.id + "|" + name, [&] {
        return fetch(avatars, *tab, "/avatar_" + *key, name, hash);
    });
}

}  // namespace

// Avatars: everybody can upload one picture to a server, and the others see it.
void add_avatars(Program& program) {
    Router& router = program.router;
    // Each handler holds a share of this object, so it lives as long as the router keeps one of
    // them. It refers to the tabs and the painter without owning them, so both must live longer.
    auto avatars = std::make_shared<Avatars>(program.tabs, painter_of(program));
    router.add("connection:upload-avatar",
               [avatars](IpcRequest& request) { return upload(*avatars, request); });
    router.add("connection:delete-avatar",
               [avatars](IpcRequest& request) { return remove(*avatars, request); });
    router.add("connection:resolve-avatar",
               [avatars](IpcRequest& request) { return resolve(*avatars, request); });
}

}  // namespace kq
