/*
 * Announces the user's screen and camera to the server and records in `MediaState` what the server
 * accepted. A start raises the video's `generation`, learns the permission ids, and lets
 * `announce` choose and send a bitrate; only after acceptance does the video appear in `running`.
 * Later changes and announcements after a channel move work on that entry. Much can change during
 * a request, so the code remembers `generation` (which video) and `own_moves` (which channel)
 * before waiting and compares them afterwards.
 */
#include "features/media/own_videos.h"

#include <cmath>

#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "session/properties.h"
#include "session/refusals.h"

namespace kq {
namespace {

// The defaults for a page that sends no numbers. Bitrates are in bits per second, except where a
// name says kbps.
constexpr std::int64_t usual_max_bitrate = 4'000'000, usual_keyframe_interval = 5000;
constexpr std::int64_t careful_bitrate = 2'500'000;  // used if the limit is unknown
// A first bitrate below 166,667 gets no second try at 60 percent: 166,666 * 0.6 rounds down to
// 99,999.
constexpr std::int64_t lowest_second_try = 100'000;
constexpr const char* permissions[] = {"b_video_screen", "b_video_camera", "i_video_max_kbps"};

// Asks the server for the ids of the permissions, once for each login.
Task<> ask_for_permission_ids(std::shared_ptr<Tab> tab) {
    // The flag is set before the request, so even a failed request is not repeated during this
    // login.
    if (std::exchange(tab->of_login<MediaState>().asked_for_ids, true)) co_return Result<>();
    Parameters all;
    for (auto name : permissions) {
        if (!all.empty()) all.emplace_back("|", "");
        all.emplace_back("permsid", name);
    }
    // A failed request becomes an empty list and so leads to the single requests below, just like
    // an empty answer.
    auto rows = (co_await send_request(tab, "permidgetbyname", all)).value_or(std::vector<PropertyMap>());
    // If a server does not know one of the permissions, it may send no ids at all. Then request the id of
    // each permission alone.
    if (rows.empty())
        for (auto name : permissions)
            if (auto row = co_await send_request(tab, "permidgetbyname", {{"permsid", name}}))
                rows.insert(rows.end(), row->begin(), row->end());
    for (auto& row : rows)
        if (auto id = prop_int(row, "permid"); id >= 1 && row.contains("permsid"))
            tab->of_login<MediaState>().permission_ids[row.at("permsid")] = id;
    co_return Result<>();
}

// Returns the first usable limit in kbit/s, or nothing. A row without a permission name counts as
// a match, because the request names only one permission. Values below -1 are skipped: rows with
// -5 and then 8000 give 8000.
std::optional<std::int64_t> limit_in(const std::vector<PropertyMap>& rows) {
    for (auto& row : rows) {
        auto name = row.contains("permsid") ? "permsid" : "permname";
        if (row.empty() || (row.contains(name) && row.at(name) != "i_video_max_kbps")) continue;
        auto value = row.find(row.contains("permvalue") ? "permvalue" : "value");
        if (value == row.end()) continue;
        if (auto kbps = parse_integer(trim(value->second)); kbps && *kbps >= -1) return kbps;
    }
    return {};
}

// Asks the server for the highest bitrate that is allowed for videos in the channel. This happens only once
// for each channel, and only if the server has not sent the limit by itself.
Task<> ask_for_limit(std::shared_ptr<Tab> tab) {
    auto& media = tab->of_login<MediaState>();
    // The known limit is tested first, so `asked` stays false as long as no request is needed.
    if (media.max_kbps() || std::exchange(media.limit.asked, true)) co_return Result<>();
    auto channel = media.own_moves;
    auto rows = co_await send_request(tab, "permget", {{"permsid", "i_video_max_kbps"}}, {}, seconds(2));
    if (!rows) log_info("[rtc] permget i_video_max_kbps failed: " + rows.error().text);
    // An answer that arrives after a channel move belongs to the old channel, so it must not
    // become the limit of the new one.
    if (rows && channel == media.own_moves) media.limit.kbps = limit_in(*rows);
    co_return Result<>();
}

// Single flight: callers that come while the server is being asked wait for the same answer.
Task<> learn_permission_ids(std::shared_ptr<Tab> tab) {
    auto& questions = tab->of_login<MediaState>().questions;
    return questions.get(tab->registry.runtime, "ids", [tab] { return ask_for_permission_ids(tab); });
}
Task<> learn_limit(std::shared_ptr<Tab> tab) {
    auto& media = tab->of_login<MediaState>();
    // The key contains the channel count, so a caller in the new channel does not join a request
    // from the old one: "limit 3" and "limit 4" are separate.
    return media.questions.get(tab->registry.runtime, "limit " + std::to_string(media.own_moves),
                               [tab] { return ask_for_limit(tab); });
}

// Announces the video to the server. If the server refuses the bitrate as too high, this retries once with a
// lower one, unless `is_wanted` returns false by then. Returns the accepted bitrate.
Task<std::int64_t> announce(std::shared_ptr<Tab> tab, Video video, OwnVideo wish,
                            std::function<bool()> is_wanted) {
    auto& media = tab->of_login<MediaState>();
    auto send = [&](std::int64_t bitrate) {
        Parameters params{{"type", std::to_string(video_number(video))}, {"ssrc", std::to_string(wish.ssrc)}};
        if (wish.audio_ssrc > 0) params.emplace_back("audio_ssrc", std::to_string(wish.audio_ssrc));
        params.emplace_back("broadcast_bitrate_max", std::to_string(bitrate));
        params.emplace_back("broadcast_keyframe_interval", std::to_string(wish.keyframe_interval));
        return send_request(tab, "broadcastvideo", std::move(params));
    };
    auto bitrate = choose_bitrate(wish.max_bitrate, media.max_kbps());
    auto answer = co_await send(bitrate);
    if (answer) co_return bitrate;
    // An `ssrc` of 0 reports the end of a video, so a lower bitrate could not help there.
    bool can_be_too_high = wish.ssrc >= 1 && refusal_kind(answer.error()) == refusal::not_allowed;
    // The second try uses 60 percent: 4,000,000 becomes 2,400,000.
    auto lower = saturate<std::int64_t>(std::floor(double(bitrate) * 0.6));
    if (!can_be_too_high || lower < lowest_second_try) co_return std::unexpected(answer.error());
    // The limit may have become known during the request, and then it replaces the guess. Example:
    // 2,500,000 was refused without a known limit, and now 2000 kbps is known, so the second try
    // uses 2,000,000 instead of 1,500,000.
    if (auto allowed = choose_bitrate(wish.max_bitrate, media.max_kbps()); allowed < bitrate) lower = allowed;
    // `lower` may just have changed, so it is tested again. The caller gets the error of the first
    // try.
    if (lower < lowest_second_try || !tab->session.is_connected() || !is_wanted())
        co_return std::unexpected(answer.error());
    log_warning("[rtc] broadcastvideo type=" + std::to_string(video_number(video)) + " bitrate=" +
                std::to_string(bitrate) + " rejected (2568) — retrying with " + std::to_string(lower));
    CO_TRY(co_await send(lower));
    co_return lower;
}

Error refused(Error error, Video video, std::optional<std::int64_t> max_kbps) {
    auto words = [](const char* key) { return Words(make_error(key)); };
    auto limit = !max_kbps       ? words("failure.limitUnknown")
                 : *max_kbps < 0 ? words("failure.limitNone")
                                 : Words(std::to_string(*max_kbps) + " kbps");
    return reworded(std::move(error), "failure.videoRefused",
                    {{"video", words(video == Video::screen ? "failure.videoScreen" : "failure.videoCamera")},
                     {"limit", limit}});
}

// Returns a function that tells whether the user's present video is still running. It returns false after the
// video has ended, even if the user has started a new one.
std::function<bool()> same_generation(Tab& tab, MediaState::Own& own) {
    // `own` is captured by reference but the generation by value, so the function compares the
    // present number with the one at its creation. The login is tested first, so `own` is not read
    // after the login has ended.
    return [&own, generation = own.generation, login = tab.login] {
        return !login.has_ended() && own.generation == generation;
    };
}

}  // namespace

// For a wish of 4,000,000, a limit of 3000 gives 3,000,000, an unknown limit gives 2,500,000, and
// -1 gives 4,000,000. A wish of 0 or less means no wish and gives the limit itself, or 0 if the
// limit is negative.
std::int64_t choose_bitrate(std::int64_t wanted, std::optional<std::int64_t> max_kbps) {
    wanted = std::max<std::int64_t>(wanted, 0);
    if (max_kbps && *max_kbps < 0) return wanted;
    std::int64_t most = careful_bitrate;
    // The limit is converted from kbit/s to bits per second. If the product overflows, the limit
    // counts as the largest possible number.
    if (max_kbps && __builtin_mul_overflow(*max_kbps, 1000, &most))
        most = std::numeric_limits<std::int64_t>::max();
    return wanted > 0 ? std::min(wanted, most) : most;
}

Task<Json> start_video(std::shared_ptr<Tab> tab, RtcPage page, Video video, Json payload) {
    auto number = [&](const char* key, std::int64_t usual) {
        return std::max<std::int64_t>(lenient_integer_at(payload, key).value_or(usual), 0);
    };
    OwnVideo wish{.name = text_at(payload, "name"),
                  .is_desktop = flag_at(payload, "isDesktop"),
                  .max_bitrate = number("maxBitrate", usual_max_bitrate),
                  .keyframe_interval = number("keyframeInterval", usual_keyframe_interval)};
    // A missing `ssrc` becomes -1 and is refused, while 0 is valid and ends the video.
    wish.ssrc = lenient_integer_at(payload, "ssrc").value_or(-1);
    if (wish.ssrc < 0) co_return fail("Ungültige SSRC");
    if (!tab || !tab->session.is_connected()) co_return fail("failure.notConnected");
    CO_TRY(claim_rtc_session(*tab, page, std::string("broadcastvideo ") + video_name(video)));
    // Sound belongs only to a running screen video. A sound `ssrc` equal to that of the video is
    // dropped.
    if (auto sound = number("audioSsrc", 0); video == Video::screen && wish.ssrc >= 1 && sound != wish.ssrc)
        wish.audio_ssrc = sound;

    auto& media = tab->of_login<MediaState>();
    auto& own = media.of(video);
    // Both branches raise the generation before the first wait, so tasks of the earlier video
    // notice that they are outdated. `is_wanted` must be created after this, or it would return
    // false from the start.
    if (wish.ssrc == 0)
        own.end();
    else
        ++own.generation;
    auto is_wanted = same_generation(*tab, own);
    co_await learn_permission_ids(tab);
    // If the user has stopped the video during the request, do not announce it to the server.
    if (!is_wanted()) co_return fail("failure.videoEnded");
    auto channel = media.own_moves;
    auto bitrate = co_await announce(tab, video, wish, is_wanted);
    if (!bitrate) {
        if (refusal_kind(bitrate.error()) == refusal::not_allowed)
            bitrate = std::unexpected(refused(bitrate.error(), video, media.max_kbps()));
        co_return std::unexpected(bitrate.error());
    }
    wish.bitrate = *bitrate;
    // `running` is set only for a video that has not ended or been replaced during the request.
    // Otherwise a late answer would bring back a stopped video.
    if (wish.ssrc >= 1 && tab->session.is_connected() && is_wanted()) {
        own.running = wish;
        tab->registry.changes.tell();
        // If the user has changed the channel during the request, announce the video again in the new
        // channel.
        if (channel != media.own_moves) announce_videos_again(tab);
    }
    log_info("[rtc] ✓ broadcastvideo " + std::string(video_name(video)) +
             " ssrc=" + std::to_string(wish.ssrc) + " bitrate=" + std::to_string(*bitrate) +
             " audio_ssrc=" + std::to_string(wish.audio_ssrc));
    co_return Json{{"ok", true}, {"ssrc", wish.ssrc}, {"bitrate", *bitrate}};
}

Task<Json> configure_video(std::shared_ptr<Tab> tab, Video video, Json payload) {
    auto wanted = lenient_integer_at(payload, "bitrate").value_or(0);
    bool is_connected = tab && tab->session.is_connected();
    // Without a connection the limit counts as unknown, so the answer still contains a bitrate, at
    // most 2,500,000.
    auto bitrate =
        choose_bitrate(wanted, is_connected ? tab->of_login<MediaState>().max_kbps() : std::nullopt);
    Json answer{{"ok", true}, {"mode", video_name(video)}, {"bitrate", bitrate}};
    auto refuse = [&](const char* reason) {
        answer["ok"] = false;
        answer["reason"] = reason;
        return answer;
    };
    if (!is_connected) co_return refuse("not-connected");
    // The broadcast may show another screen or window from now on.
    if (auto& running = tab->of_login<MediaState>().of(video).running; running && payload.contains("name")) {
        // The new name is stored before the request, so it stays even if the server refuses the
        // bitrate.
        running->name = text_at(payload, "name");
        running->is_desktop = flag_at(payload, "isDesktop");
        tab->registry.changes.tell();
    }
    Parameters params{{"bt", std::to_string(video_number(video))},
                      {"broadcast_bitrate_max", std::to_string(bitrate)}};
    auto done = co_await send_request(tab, "broadcastvideoconfigure", std::move(params));
    if (!done) {
        log_warning("[rtc] broadcastvideoconfigure failed: " + done.error().text);
        answer["message"] = done.error().text;
        answer["words"] = words_json(done.error());
        co_return refuse(refusal_kind(done.error()) == refusal::not_allowed ? "permission" : "failed");
    }
    // The video may have ended during the request, so it is looked up again. `max_bitrate` keeps
    // the uncapped wish: with 6,000,000 wanted and a limit of 3000, a later channel with a limit
    // of 5000 can get 5,000,000.
    if (auto& running = tab->of_login<MediaState>().of(video).running) {
        running->bitrate = bitrate;
        running->max_bitrate = wanted;
    }
    co_return answer;
}

// Returns at once; the work runs as a task of its own, which keeps the tab alive.
void announce_videos_again(std::shared_ptr<Tab> tab) {
    tab->registry.runtime.spawn([tab]() -> Task<> {
        auto& media = tab->of_login<MediaState>();
        // Give the server time to move the user into the new channel.
        co_await tab->registry.runtime.sleep_for(milliseconds(200));
        if (!tab->session.is_connected()) co_return Result<>();
        co_await learn_permission_ids(tab);
        // `announce` only reads the limit and does not request it, so the new channel's limit must
        // be learned first.
        co_await learn_limit(tab);
        std::vector<std::pair<Video, Error>> ended;
        for (auto video : {Video::screen, Video::camera}) {
            auto& own = media.of(video);
            if (!tab->session.is_connected()) break;
            if (!own.running) continue;
            auto is_wanted = same_generation(*tab, own);
            log_info("[rtc] → re-broadcast " + std::string(video_name(video)) + " after own channel move");
            auto bitrate = co_await announce(tab, video, *own.running, is_wanted);
            // This test must come before any use of `own.running`, which may now be empty or hold
            // a newer video.
            if (!is_wanted() || !tab->session.is_connected()) continue;
            if (bitrate) {
                // The exchange stores the new bitrate and returns the old one, so the page gets
                // the event only if the two differ.
                if (std::exchange(own.running->bitrate, *bitrate) != *bitrate)
                    emit_tab_event(*tab, "media:on-local-broadcast-limited",
                                   {{"mode", video_name(video)}, {"bitrate", *bitrate}});
                continue;
            }
            // Only a video that the server refused ends here. The pages are told after the loop,
            // when the other video has had its turn.
            own.end();
            ended.emplace_back(video, bitrate.error());
        }
        for (auto& [video, error] : ended)
            tell_video_ended(*tab, video,
                             refusal_kind(error) == refusal::not_allowed ? "permission" : "failed", error);
        co_return Result<>();
    });
}

Task<> stop_videos(std::shared_ptr<Tab> tab, std::vector<Video> videos) {
    // All videos end locally before the first wait, so an announcement still in progress finds its
    // generation outdated and does not set `running` again.
    for (auto video : videos) tab->of_login<MediaState>().of(video).end();
    tab->registry.changes.tell();
    for (auto video : videos)
        if (tab->session.is_connected())
            (void)co_await send_request(tab, "broadcastvideo",
                                        {{"type", std::to_string(video_number(video))}, {"ssrc", "0"}});
    co_return Result<>();
}

Task<Json> video_permissions(std::shared_ptr<Tab> tab) {
    if (!tab || !tab->session.is_connected())
        co_return Json{{"screen", true}, {"camera", true}, {"maxKbps", nullptr}};
    co_await learn_permission_ids(tab);
    co_await learn_limit(tab);
    auto& media = tab->of_login<MediaState>();
    // An unknown value counts as 1. Positive values and -1 grant the permission; 0 and other
    // negative values deny it.
    auto allowed = [&](const char* name) {
        auto value = media.permission(name).value_or(1);
        return value > 0 || value == -1;
    };
    auto limit = media.max_kbps();
    // For the page, null means that the limit is unknown and -1 that there is none. Lower numbers
    // are raised to -1.
    co_return Json{{"screen", allowed("b_video_screen")},
                   {"camera", allowed("b_video_camera")},
                   {"maxKbps", limit ? Json(std::max<std::int64_t>(*limit, -1)) : Json()}};
}

}  // namespace kq
