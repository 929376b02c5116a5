#include "base/log.h"
#include "base/translations.h"
#include "features/features.h"
#include "features/media/capture_sources.h"
#include "features/media/captures.h"
#include "features/media/own_videos.h"
#include "features/media/player_page.h"
#include "features/media/rtc_session.h"
#include "features/media/watch_together.h"
#include "features/program.h"
#include "features/voice/voice.h"
#include "ipc/page_rights.h"
#include "session/current_tab.h"

namespace kq {
namespace {

// Hands the sound of a video that a page plays to the voice engine. Any thread.
using PlayVideo =
    std::function<void(const std::string& connection_id, std::uint64_t video, std::span<const float> pairs)>;

struct Media {
    Runtime& runtime;
    TabRegistry& tabs;
    std::shared_ptr<CaptureSystem> screens;
    Http http;
    std::string videos;  // address of the video service
    PlayVideo play_video;
    std::string player_html;
    std::uint64_t last_video = 0;
    Captures captures{runtime, tabs.events, screens, std::string(own_origin)};
    PlayerPage player{runtime, videos, player_html};
};

RtcPage page_of(const IpcRequest& request) {
    return {request.window, request.page};
}

using MaybeTab = std::shared_ptr<Tab>;
using Answer = Task<Json> (*)(Media&, IpcRequest&, MaybeTab tab);

// Waits until `work` has ended, and then answers the page's request with null, or with the error.
Task<Json> done(Task<> work) {
    CO_TRY(co_await std::move(work));
    co_return Json();
}

Task<Json> stop_stream(Media&, IpcRequest& request, MaybeTab tab) {
    auto one = video_named(request.text("mode"));
    if (!tab) co_return Json();
    auto videos = one ? std::vector{*one} : std::vector{Video::screen, Video::camera};
    co_return co_await done(stop_videos(tab, videos));
}

// Ends all screens and cameras that the user shares, on all tabs. The tray icon's menu offers this, because
// the page that shares them may be hidden. That page gets an event for each video that has ended.
Task<Json> stop_sharing(Media& media, IpcRequest&, MaybeTab) {
    auto tabs = media.tabs.tabs;
    for (auto& tab : tabs)
        for (auto video : {Video::screen, Video::camera})
            if (tab->of_login<MediaState>().of(video).running) tell_video_ended(*tab, video, "stopped");
    co_await media.captures.end_all();
    for (auto& tab : tabs) co_await stop_videos(tab, {Video::screen, Video::camera});
    co_return Json();
}

Task<Json> list_sources(Media& media, IpcRequest& request, MaybeTab) {
    auto with_thumbnails = flag_at(request.payload, "thumbnails", true);
    co_return co_await media.runtime.on_pool([screens = media.screens, with_thumbnails] {
        return list_capture_sources(*screens, with_thumbnails);
    });
}

template <Video video>
Task<Json> start(Media&, IpcRequest& request, MaybeTab tab) {
    return start_video(tab, page_of(request), video, request.payload);
}

Task<Json> configure(Media&, IpcRequest& request, MaybeTab tab) {
    auto video = video_named(request.text("mode"));
    if (!video) co_return fail("Ungültiger Modus");
    co_return co_await configure_video(tab, *video, request.payload);
}

Task<Json> describe(Media&, IpcRequest& request, MaybeTab tab) {
    return done(describe_rtc_session(tab, page_of(request), request.text("mode"), request.text("sdp")));
}
Task<Json> send_candidate(Media&, IpcRequest& request, MaybeTab tab) {
    return done(send_rtc_candidate(tab, page_of(request), request.payload));
}
Task<Json> reset(Media&, IpcRequest& request, MaybeTab tab) {
    return done(reset_rtc_session(tab, page_of(request)));
}

Task<Json> join(Media&, IpcRequest& request, MaybeTab tab) {
    auto broadcast = CO_TRY(broadcast_in(request.payload));
    co_return co_await done(join_broadcast(tab, page_of(request), broadcast));
}
Task<Json> leave(Media&, IpcRequest& request, MaybeTab tab) {
    auto broadcast = CO_TRY(broadcast_in(request.payload));
    co_return co_await done(leave_broadcast(tab, page_of(request), broadcast));
}

Task<Json> list(Media&, IpcRequest&, MaybeTab tab) {
    co_return tab ? broadcast_list(*tab) : Json::array();
}

// Asks the server which videos people share. The result is empty, because the server sends the list as
// notifications.
Task<Json> ask_for_broadcasts(Media&, IpcRequest&, MaybeTab tab) {
    if (tab && tab->session.is_connected()) (void)co_await send_request(tab, "requeststreaminfo");
    co_return Json();
}

Task<Json> permissions(Media&, IpcRequest&, MaybeTab tab) {
    return video_permissions(tab);
}

// Refuses to share sound alone: sound can only be shared together with the screen.
Task<Json> refuse_sound_alone(Media&, IpcRequest& request, MaybeTab) {
    auto ssrc = std::max<std::int64_t>(lenient_integer_at(request.payload, "ssrc").value_or(0), 0);
    log_warning("[rtc] broadcastaudio ssrc=" + std::to_string(ssrc) +
                " ignored — share audio uses audio_ssrc of broadcastvideo");
    co_return Json{{"ok", false}, {"ssrc", ssrc}, {"reason", "unsupported"}};
}

Task<Json> start_capture(Media& media, IpcRequest& request, MaybeTab tab) {
    auto capture = CO_TRY(co_await media.captures.start(request.payload, request.window, request.page));
    std::uint64_t id = capture["id"];
    media.captures.end_with(id, request.page, capture_end::window_closed);
    if (tab && tab->session.is_connected())
        media.captures.end_with(id, tab->of_login<MediaState>().line, capture_end::disconnected);
    co_return capture;
}
Task<Json> stop_capture(Media& media, IpcRequest& request, MaybeTab) {
    auto id = std::uint64_t(std::max<std::int64_t>(integer_at(request.payload, "id").value_or(0), 0));
    if (request.flag("audioOnly"))
        media.captures.end_sound(id);
    else
        CO_TRY(co_await media.captures.end(id, capture_end::stopped));
    co_return Json{{"ok", true}};
}

// Plays a video's sound through the voice engine, so that muting, volume and output device apply to it as
// they do to voices.
Task<Json> play_sound(Media& media, IpcRequest&, MaybeTab tab) {
    if (!tab) co_return fail("failure.notConnected");
    auto take = [play = media.play_video, number = ++media.last_video, connection = tab->session.id](
                    std::span<const float> pairs) { play(connection, number, pairs); };
    co_return Json{{"address", CO_TRY(media.captures.receive_sound(std::move(take)))}};
}
Task<Json> ignore_preference(Media&, IpcRequest&, MaybeTab) {
    co_return Json{{"ok", true}};
}

Task<Json> send_message(Media&, IpcRequest& request, MaybeTab tab) {
    return done(send_watch_together(tab, request.payload));
}
Task<Json> search(Media& media, IpcRequest& request, MaybeTab) {
    return search_videos(media.http, media.videos, text_or_member(request.payload, "query"), system_locale());
}

Task<Json> find_player(Media& media, IpcRequest&, MaybeTab) {
    co_return media.player.places();
}

constexpr std::pair<const char*, Answer> channels[] = {
    {"media:stop-stream", stop_stream},
    {"media:stop-sharing", stop_sharing},
    {"media:list-sources", list_sources},
    {"media:start-screen-share", start<Video::screen>},
    {"media:start-camera", start<Video::camera>},
    {"media:configure-broadcast", configure},
    {"media:rtc-description", describe},
    {"media:rtc-ice-candidate", send_candidate},
    {"media:rtc-session-reset", reset},
    {"media:join-broadcast", join},
    {"media:leave-broadcast", leave},
    {"media:list-broadcasts", list},
    {"media:request-broadcasts", ask_for_broadcasts},
    {"media:get-video-permissions", permissions},
    {"media:start-audio-share", refuse_sound_alone},
    {"media:native-capture-start", start_capture},
    {"media:native-capture-stop", stop_capture},
    {"media:play-video-sound", play_sound},
    {"media:prefer-desktop-source", ignore_preference},
    {"media:watch-together-send", send_message},
    {"media:watch-together-search", search},
    {"media:watch-together-places", find_player},
};

}  // namespace

void add_media(Program& program) {
    // A `shared_ptr` without ownership: it never deletes `program.screens`, which lives as long as the
    // program.
    std::shared_ptr<CaptureSystem> screens(std::shared_ptr<void>(), &program.screens);
    auto& media = program.keep<Media>(program.runtime, program.tabs, std::move(screens), program.http,
                                      program.services.videos,
                                      std::bind_front(&VoiceEngine::play_video, &program.get<Voice>().engine),
                                      program.read_asset("/player.html").value_or(""));
    for (auto [channel, answer] : channels)
        program.router.add(channel, [&media, answer](IpcRequest& request) {
            return answer(media, request, find_current_tab(media.tabs, request));
        });
    program.tabs.follow("notify*", follow_media_news);
    // After a new login the pages must no longer show the videos of the last login.
    program.tabs.follow("initserver", [](Tab& tab, const Command&) { publish_broadcasts(tab); });
    program.tabs.changes.follow(program.runtime.scope, [&media] {
        for (auto& tab : media.tabs.tabs)
            if (!tab->session.is_connected()) end_media(*tab);
    });
}

}  // namespace kq
