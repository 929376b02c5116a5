#include "features/sounds/sound_pack_requests.h"

#include <QUrl>
#include <cmath>

#include "base/lenient_number.h"
#include "base/log.h"
#include "base/text.h"
#include "base/translations.h"
#include "base/web_address.h"
#include "features/content/import_source.h"
#include "features/content/pack_files.h"
#include "features/features.h"
#include "features/pictures/picture_bytes.h"
#include "features/program.h"
#include "features/voice/voice.h"
#include "runtime/semaphore.h"

namespace kq {
namespace {

constexpr seconds longest_wait(3);  // An announcement that had to wait longer is not played: it is old news.

std::string content_type(const fs::path& file) {
    static constexpr std::pair<std::string_view, const char*> types[] = {
        {".png", "image/png"},   {".jpg", "image/jpeg"},        {".jpeg", "image/jpeg"},
        {".webp", "image/webp"}, {".gif", "image/gif"},         {".svg", "image/svg+xml"},
        {".wav", "audio/wav"},   {".mp3", "audio/mpeg"},        {".ogg", "audio/ogg"},
        {".css", "text/css"},    {".json", "application/json"},
    };
    for (auto [ending, type] : types)
        if (lower_extension(file) == ending) return type;
    return "application/octet-stream";
}

// Reads the file that an address names: "/imported/ID/FILE" or "/ID/FILE", with each segment percent-encoded
// by itself.
Result<PageFile> read_pack_file(const SoundPacks& packs, std::string_view path) {
    path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));
    auto segments = split(path, '/');
    if (segments.size() > 2 && segments.front() == "imported") segments.erase(segments.begin());
    std::string file;
    for (std::size_t i = 1; i < segments.size(); ++i)
        file += (i > 1 ? "/" : "") + percent_decode(segments[i]);
    auto folder = packs.folder_of(percent_decode(segments.front()));
    auto found = folder ? find_pack_file(*folder, file) : std::nullopt;
    if (!found) return fail("Not found");
    PageFile page{TRY(read_file(*folder / *found)), content_type(*found)};
    // Preview pictures are called ".png" even if they are SVG.
    if (page.type == "image/png" && page.content.starts_with('<')) page.type = "image/svg+xml";
    if (page.type.starts_with("image/") && page.type != "image/svg+xml") {
        auto most = is_animated(page.content) ? most_moving_pixels : most_drawn_pixels;
        if (pixel_count(page.content) > most) return fail("Not found");
    }
    return page;
}

}  // namespace

void add_sound_packs(Router& router, Runtime& runtime, Desktop& desktop, Events& events, SoundPacks packs_,
                     Painter& painter,
                     std::function<Result<>(const fs::path& file, double volume, SoundTurn)> play) {
    auto packs = std::make_shared<const SoundPacks>(std::move(packs_));
    packs->finish_imports();
    // Registers a request handler that runs `function` on the thread pool.
    auto answer = [&, packs](const char* channel, auto function) {
        router.add(channel, [&runtime, packs, function](IpcRequest& request) -> Task<Json> {
            co_return co_await runtime.on_pool(
                [&]() -> Result<Json> { return function(*packs, request.payload); });
        });
    };
    answer("soundpack:list-imported", [](auto& store, auto&) {
        Json list = Json::array();
        for (const auto& pack : store.installed()) list.push_back(pack.json());
        return list;
    });
    answer("soundpack:get-active", [](auto& store, auto&) {
        auto active = store.active();
        Json result = {{"id", active.id}, {"persisted", active.is_stored}};
        if (!active.catalog_id.empty()) result["catalogId"] = active.catalog_id;
        if (active.updated_at) result["updatedAt"] = *active.updated_at;
        return result;
    });
    router.add("soundpack:set-active", [&, packs](IpcRequest& request) -> Task<Json> {
        auto id = CO_TRY(
            co_await runtime.on_pool([&] { return packs->choose(text_or_member(request.payload, "id")); }));
        emit_event(events, "soundpack:on-active-changed", {{"id", id}});
        co_return Json{{"ok", true}, {"id", id}};
    });
    router.add("soundpack:delete-imported", [&, packs](IpcRequest& request) -> Task<Json> {
        auto active = CO_TRY(co_await runtime.on_pool([&]() -> Result<std::string> {
            TRY(packs->remove(text_or_member(request.payload, "id")));
            return packs->active().id;
        }));
        emit_event(events, "soundpack:on-active-changed", {{"id", active}});
        co_return Json{{"ok", true}};
    });
    router.add("soundpack:import", [&, packs](IpcRequest& request) -> Task<Json> {
        auto source = CO_TRY(co_await choose_import_source(
            desktop, request, lookup_translation("sounds.importTitle"),
            {"Harrowin / Soundpack", {"zip", "hw3_soundpack", "ini", "json", "wav"}}));
        auto pack = CO_TRY(co_await runtime.on_thread([&] { return packs->import(source); })).json();
        for (auto key : {"catalogId", "imageFile", "imageUrl"}) pack.erase(key);
        co_return pack;
    });
    router.add("soundpack:create-folder", [&, packs](IpcRequest& request) -> Task<Json> {
        auto name = request.payload.is_string() ? request.payload.get<std::string>() : std::string();
        auto pack = CO_TRY(co_await runtime.on_pool([&] { return packs->create(name); }));
        co_await desktop.open_folder(pack.folder);  // ignores an error, because the pack exists anyway
        co_return Json{{"ok", true}, {"path", pack.folder.string()}, {"id", pack.id}};
    });
    router.add("soundpack:open-folder", [&, packs](IpcRequest&) -> Task<Json> {
        auto folder = CO_TRY(co_await runtime.on_pool([&] { return packs->folder(); }));
        CO_TRY(co_await desktop.open_folder(folder));
        co_return Json{{"ok", true}, {"path", folder.string()}};
    });

    // Reads only one sound at a time. Some sounds take seconds to read, and a busy server causes many events.
    // Without this limit, many sounds could be read at the same time.
    auto reading = std::make_shared<Semaphore>(1);
    // Counts the announcements that must be played at once. If several of them wait until their sounds are
    // read, only the newest one is played: the one with the highest number.
    auto newest = std::make_shared<std::uint64_t>(0);
    router.add(
        "voice:play-local-sound", [&, packs, play, reading, newest](IpcRequest& request) -> Task<Json> {
            // The volume, from 0 to 1. A value that is no number means full volume.
            double volume = lenient_number_at(request.payload, "volume").value_or(1);
            auto word = request.text("turn");
            auto turn = word == "next" ? SoundTurn::next : word == "now" ? SoundTurn::now : SoundTurn::beside;
            const Time asked = runtime.now();
            const auto number = turn == SoundTurn::now ? ++*newest : 0;
            auto mine =
                co_await reading->take(runtime, turn == SoundTurn::now ? Priority::first : Priority::none);
            bool is_late = turn == SoundTurn::next ? runtime.now() - asked > longest_wait
                                                   : turn == SoundTurn::now && number != *newest;
            if (is_late) co_return Json{{"ok", true}};
            CO_TRY(co_await runtime.on_pool([&]() -> Result<> {
                fs::path file = trimmed_text_at(request.payload, "path");
                if (file.empty())
                    file = packs->find_sound(request.text("packId"), request.text("file")).value_or("");
                if (file.empty()) return fail("failure.soundGone");
                if (!(volume > 0) || !std::isfinite(volume)) return {};
                auto percent = std::min(volume, 1.0) * 100;
                log_debug("[sound] play " + file.string() + " (" + std::to_string(std::lround(percent)) +
                          " %)");
                return play(file, percent, turn);
            }));
            co_return Json{{"ok", true}};
        });

    router.serve("fnm-soundpack", [&runtime, &painter, packs](FileRequest asked) -> Task<PageFile> {
        auto path = read_address(asked.address).path(QUrl::FullyEncoded).toStdString();
        co_return co_await painter.for_page(
            CO_TRY(co_await runtime.on_pool([&] { return read_pack_file(*packs, path); })));
    });
    runtime.spawn([&runtime, packs]() -> Task<> {
        co_await runtime.on_pool([&] { packs->remove_old_copies(); });
        co_return Result<>();
    });
}

SoundPacks sound_packs_of(const Program& program) {
    return {program.data, program.folder, program.read_asset};
}

void add_sounds(Program& program) {
    add_sound_packs(
        program.router, program.runtime, program.desktop, program.events, sound_packs_of(program),
        painter_of(program),
        [&engine = program.get<Voice>().engine](const fs::path& file, double volume, SoundTurn turn) {
            return engine.play_local_sound(file, volume, turn);
        });
}

}  // namespace kq
