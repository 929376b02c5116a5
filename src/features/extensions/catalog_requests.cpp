/*
 * Answers page requests for the content catalog: it lists what the catalog offers, installs a
 * chosen sound pack and serves the preview pictures. The handlers share one CatalogService, whose
 * CatalogImages delivers pictures both to pages and to give_picture, which copies them into pack
 * folders. Listing also starts a background task that gives installed packs their missing
 * pictures. Slow file work goes through Runtime::on_pool, while downloads are awaited.
 */
#include "features/extensions/catalog_requests.h"

#include <algorithm>

#include "base/folder_size.h"
#include "base/log.h"
#include "base/services.h"
#include "base/text.h"
#include "features/content/downloads.h"
#include "features/content/pack_files.h"
#include "features/extensions/catalog.h"
#include "features/extensions/catalog_images.h"
#include "features/features.h"
#include "features/program.h"
#include "features/sounds/sound_pack_requests.h"
#include "runtime/http_json.h"

namespace kq {
namespace {

// The limit for all cached pictures together, including pictures of items that the catalog no longer has.
constexpr std::uint64_t most_image_bytes = 128 << 20;

fs::path image_folder(const fs::path& data) {
    return data / "cache" / "catalog-images";
}

// add_catalog fills this struct by position, so the order of the fields must match the arguments
// of make_shared there.
struct CatalogService {
    Runtime& runtime;
    Events& events;
    const Http http;
    const std::string service;
    const fs::path data;
    const SoundPacks packs;
    CatalogImages images;
    // True while give_missing_pictures works through the packs, so that a second listing does not
    // start the same downloads again.
    bool gives_pictures = false;
};

Task<std::vector<CatalogItem>> ask_catalog(const CatalogService& catalog, std::string type) {
    auto address = service_url(catalog.service, "/api/packs.php");
    if (!address) co_return fail("Kein Katalog eingerichtet", "no-catalog");
    // Encoding keeps a "&" or a space in the type from changing the query. An empty type sends no
    // parameter at all.
    if (!type.empty()) *address += "?type=" + percent_encode(type);
    auto headers = content_headers();
    headers.emplace_back("Accept", "application/json");
    auto answer = co_await catalog.http({.url = *address,
                                         .headers = std::move(headers),
                                         .timeout = seconds(20),
                                         .body_limit = longest_json_answer,
                                         .redirects = 10});
    // The timeout has its own message, so it must be checked before the general branch below,
    // which would catch it as well.
    if (!answer && answer.error() == http_timeout) co_return fail("failure.catalogSlow");
    if (!answer) {
        log_warning("[catalog] " + answer.error().text);
        co_return fail("failure.catalogSilent");
    }
    // An HTTP error status is still an answer here. It is passed on with the body, and
    // read_catalog decides what it means.
    co_return read_catalog(answer->body, answer->status);
}

// Stores the catalog's preview picture in the pack's folder, so that pages can show it without the catalog.
Task<> give_picture(CatalogService& catalog, fs::path pack, std::string address) {
    auto picture = CO_TRY(co_await catalog.images.load(std::move(address)));
    // The file of a drawing (SVG) is called ".png", too. This works because the program looks at the file's
    // content, not at its name, when a page loads the picture.
    auto ending = picture.type == "image/svg+xml" ? "png" : picture.type.substr(picture.type.find('/') + 1);
    // The ending is the part of the type after the slash: "image/png" gives "png", and
    // "image/jpeg" gives "jpeg", which is shortened here, so the file becomes "pack-image.jpg".
    if (ending == "jpeg") ending = "jpg";
    co_return co_await catalog.runtime.on_pool([&]() -> Result<> {
        const auto name = "pack-image." + ending;
        // The new picture is written before anything else changes. If this fails, the function
        // returns here, and the old picture and its entry in pack.json stay as they were.
        TRY(write_file(pack / name, picture.content));
        std::error_code ignored;
        // A picture of another type has another file name, so writing the new one does not replace
        // it. Without this loop, an old "pack-image.png" would remain beside a new
        // "pack-image.jpg".
        for (auto other : {"png", "jpg", "jpeg", "gif", "webp"})
            if (ending != other) fs::remove(pack / (std::string("pack-image.") + other), ignored);
        auto described = update_json_file(pack, "pack.json", [&](Json& about) {
            if (about.is_object()) about["imageFile"] = name;
        });
        return described ? Result<>() : std::unexpected(described.error());
    });
}

// Downloads the preview pictures that installed sound packs do not have yet. Runs in the background, because
// each download may have to wait for a timeout.
Task<> give_missing_pictures(CatalogService& catalog, std::vector<CatalogItem> items) {
    auto installed = CO_TRY(co_await catalog.runtime.on_pool([&] { return catalog.packs.installed(); }));
    // The flag is read and set in one step, with no co_await in between. From here on, the
    // function must not return early, or the flag would stay set and later listings would fill in
    // no more pictures. That is why a failed picture is only logged in the loop.
    if (std::exchange(catalog.gives_pictures, true)) co_return Result<>();
    for (const auto& pack : installed) {
        auto item = std::ranges::find_if(
            items, [&](auto& each) { return each.id == pack.catalog_id && !each.image_url.empty(); });
        if (item == items.end() || pack.image_file) continue;
        if (auto given = co_await give_picture(catalog, pack.folder, item->image_url); !given)
            log_warning("[soundpack] image backfill failed for " + item->id + ": " + given.error().text);
    }
    catalog.gives_pictures = false;
    co_return Result<>();
}

Task<Json> list_available(CatalogService& catalog, IpcRequest& request) {
    auto items = CO_TRY(co_await ask_catalog(catalog, request.text("type")));
    co_await catalog.runtime.on_pool([&] { remove_largest(image_folder(catalog.data), most_image_bytes); });
    // The task gets its own copy of the items, made before the loop below rewrites their
    // addresses. So it works with the catalog's original addresses, and the page's answer does not
    // wait for it.
    catalog.runtime.spawn(give_missing_pictures(catalog, items));
    Json list = Json::array();
    for (auto& item : items) {
        // Pages receive the address of the local picture host, so their requests arrive at the
        // "fnm-catalog-img" handler in add_catalog and go through the cache.
        item.image_url = catalog.images.address_for_pages(item.image_url);
        list.push_back(item.json());
    }
    co_return list;
}

// The name of the archive file for a downloaded sound pack. If the pack does not contain a name, it is called
// after this file.
std::string archive_name(const std::string& wanted) {
    auto name = first_characters(shown_text(wanted), 50);
    // A slash would make the name a path with a folder that does not exist: "A/B" becomes
    // "A-B.zip".
    std::ranges::replace(name, '/', '-');
    return (name.empty() ? "Soundpack" : name) + ".zip";
}

Task<Json> download_pack(CatalogService& catalog, IpcRequest& request) {
    auto offer = CO_TRY(read_offer(request.payload));
    // The lambda owns a copy of the id and refers only to the shared events, so copies of it can
    // be handed to the download as its progress callback.
    auto tell = [&events = catalog.events, id = offer.catalog_id](double progress, const char* message) {
        emit_event(events, "soundpack:on-download-progress",
                   {{"catalogId", id}, {"progress", progress}, {"message", message}});
    };
    ScratchPath scratch(catalog.data, "tkq-pack");
    std::error_code ignored;  // if the folder cannot be created, the download fails and returns an error
    fs::create_directory(scratch.path, ignored);
    auto file = scratch.path / archive_name(request.text("name"));
    tell(0, "Download wird gestartet…");
    CO_TRY(co_await download_offer(catalog.http, offer.address, file, [tell](double progress) {
        tell(progress, "Soundpack wird heruntergeladen…");
    }));
    // Progress 1 means that the download is complete, not the installation. The page learns of the
    // end from the answer to its request.
    tell(1, "Soundpack wird installiert…");
    auto pack = CO_TRY(
        co_await catalog.runtime.on_pool([&] { return catalog.packs.install(file, offer.catalog_id); }));
    // The pack is already installed at this point, so a missing or failed picture does not make
    // the request fail.
    if (auto picture = trimmed_text_at(request.payload, "imageUrl"); !picture.empty())
        if (auto given = co_await give_picture(catalog, pack.folder, picture); !given)
            log_warning("[soundpack] catalog image failed for " + offer.catalog_id + ": " +
                        given.error().text);
    // give_picture may have changed pack.json since `pack` was returned, so the pack is read again
    // to include the picture. If it is not found, the earlier description is the answer.
    co_return co_await catalog.runtime.on_pool(
        [&] { return catalog.packs.find_by_catalog_id(offer.catalog_id).value_or(pack).json(); });
}

}  // namespace

void add_catalog(Router& router, Runtime& runtime, Events& events, Http http, std::string service,
                 SoundPacks packs, const fs::path& data, Painter& painter) {
    // The limited http replaces the given one before the picture cache and the service receive
    // their copies, so lists, pictures and packs are all requested through it. It needs `service`,
    // which is moved away only below.
    http = limit_http_reach(runtime, std::move(http), service);
    CatalogImages images(runtime, http, image_folder(data));
    auto catalog = std::make_shared<CatalogService>(runtime, events, http, std::move(service), data,
                                                    std::move(packs), std::move(images));
    router.add("soundpack:list-available",
               [catalog](IpcRequest& request) { return list_available(*catalog, request); });
    router.add("soundpack:download",
               [catalog](IpcRequest& request) { return download_pack(*catalog, request); });
    router.serve("fnm-catalog-img", [catalog, &painter](FileRequest asked) -> Task<PageFile> {
        // Only pictures for pages go through the painter. give_picture stores the content just as
        // CatalogImages::load returns it.
        co_return co_await painter.for_page(CO_TRY(co_await catalog->images.load(std::move(asked.address))));
    });
}

void add_extensions(Program& program) {
    add_catalog(program.router, program.runtime, program.events, program.http, program.services.catalog,
                sound_packs_of(program), program.data, painter_of(program));
}

}  // namespace kq
