/*
 * Keeps a session for each capture from the page's request until its end, and connects three
 * sides: the capture system that opens the source, the server from which the page fetches it, and
 * the events that tell the page about changes. start() registers the session, opens the source on
 * another thread and offers it to the server. From then on the server reports the end, and ended()
 * removes the session and answers the tasks waiting in end(). Before the offer, end() removes the
 * session itself, and start() notices this when it continues.
 */
#include "features/media/captures.h"

#include "base/log.h"
#include "base/numbers.h"
#include "features/media/capture_sources.h"

namespace kq {
namespace {

constexpr int widest = 7680, highest = 4320, most_per_second = 120;

// A missing value, one that is not a number or one below 1 gives the usual value, and a larger one
// is cut to its limit: 500 for "fps" becomes 120, and 0 becomes the default of CaptureWish.
CaptureWish read_wish(const Json& payload) {
    auto number = [&](const char* key, int usual, int most) {
        auto found = payload.is_object() ? payload.find(key) : payload.end();
        if (found == payload.end() || !found->is_number()) return usual;
        double value = found->get<double>();
        return std::isfinite(value) && value >= 1 ? std::min(saturate<int>(value), most) : usual;
    };
    CaptureWish usual;
    auto [width, height] = usual.limits.largest;
    return {.limits = {.largest = {number("maxWidth", width, widest), number("maxHeight", height, highest)},
                       .by_one_side = flag_at(payload, "oneSide")},
            .pictures_per_second = unsigned(number("fps", int(usual.pictures_per_second), most_per_second))};
}

}  // namespace

Task<Json> Captures::start(Json payload, std::string window, Scope page) {
    auto target = parse_capture_source_id(text_at(payload, "sourceId"));
    if (!target) co_return fail("failure.captureNone");
    auto wish = read_wish(payload);

    auto id = ++last_id;
    // Registered before the wait below, so that end() can find and cancel a capture that is still
    // being opened.
    sessions[id].window = window;
    struct Opened {
        std::unique_ptr<Capture> capture;
        std::unique_ptr<ProgramSound> sound;
    };
    // Runs on another thread, so it holds its own reference to the capture system and copies of
    // the other values instead of using `this`. If the sound cannot be opened, the capture goes on
    // without it, and the page learns this from "audio".
    auto open = [from = system, source = *target,
                 with_sound = flag_at(payload, "audio")](std::stop_token stop) -> Result<Opened> {
        Opened made{TRY(from->open(source, stop)), nullptr};
        if (with_sound)
            if (auto sound = from->open_sound()) made.sound = std::move(*sound);
        return made;
    };
    auto source = co_await runtime.on_thread(page, std::move(open));
    // While the source was being opened, the page may have gone or end() may have removed the
    // session. In both cases the opened source is discarded when this function returns.
    if (page.has_ended()) sessions.erase(id);
    if (!sessions.contains(id)) co_return fail("failure.windowClosed");
    auto opened = source ? open_server() : Result<>(std::unexpected(source.error()));
    if (!opened) {
        sessions.erase(id);
        co_return std::unexpected(opened.error());
    }
    // The size and the presence of sound are read here, because the capture and the sound are
    // moved away in offer().
    auto size = fit_picture({source->capture->width(), source->capture->height()}, wish.limits);
    bool has_sound = source->sound != nullptr;
    // From here on end() goes through the server. The server exists at this point, because
    // open_server() has succeeded.
    sessions[id].is_offered = true;
    auto address = server->offer(id, std::move(source->capture), std::move(source->sound), wish);
    log_info("[capture] #" + std::to_string(id) + " " + capture_source_id(*target) + " for " + window + " (" +
             std::to_string(size.width) + "x" + std::to_string(size.height) + ")");
    co_return Json{{"id", id},
                   {"width", size.width},
                   {"height", size.height},
                   {"audio", has_sound},
                   {"address", address}};
}

Result<> Captures::open_server() {
    if (server) return {};
    // Makes callbacks for the server that do their work in a task on the runtime thread, and do
    // nothing if this object has been deleted meanwhile.
    auto here = [this](auto work) {
        return [this, work, alive = std::weak_ptr(self)](std::uint64_t id, auto what) {
            // `what` may be a `string_view`, which does not own its text. The text still exists when the
            // posted task runs, because it is always one of the constants of `capture_end`.
            runtime.post([=] {
                if (auto captures = alive.lock()) work(**captures, id, what);
            });
        };
    };
    // If opening fails, `server` stays empty and the error is returned, so the next call tries
    // again.
    server = TRY(CaptureServer::open(
        page_origin, {.ended = here([](Captures& captures, std::uint64_t id, std::string_view reason) {
                          captures.ended(id, reason);
                      }),
                      .hidden = here([](Captures& captures, std::uint64_t id, bool hidden) {
                          captures.tell(id, "media:on-native-capture-hidden", {{"hidden", hidden}});
                      })}));
    return {};
}

Result<std::string> Captures::receive_sound(CaptureServer::Sound take) {
    TRY(open_server());
    return server->receive_sound(std::move(take));
}

void Captures::tell(std::uint64_t id, const char* event, Json what) {
    auto session = sessions.find(id);
    if (session == sessions.end()) return;
    what["id"] = id;
    events.emit({event, Json::array({std::move(what)}), session->second.window});
}

void Captures::ended(std::uint64_t id, std::string_view reason) {
    log_info("[capture] #" + std::to_string(id) + " ended (" + std::string(reason) + ")");
    // Must come before the session is removed, because tell() looks up the window there. No event
    // is sent for `stopped`.
    if (reason != capture_end::stopped) tell(id, "media:on-native-capture-ended", {{"reason", reason}});
    // Removing the session first makes a repeated report for the same id harmless: nobody is
    // answered twice.
    auto session = sessions.extract(id);
    if (!session) return;
    for (auto& each : session.mapped().waiting) each.send(true);
    // The capture is over, so the end of a page or connection no longer has to end it.
    for (auto& each : session.mapped().endings) each.withdraw();
}

Task<> Captures::end(std::uint64_t id, std::string_view reason) {
    auto session = sessions.find(id);
    if (session == sessions.end()) co_return Result<>();
    if (!session->second.is_offered) {
        ended(id, reason);
        co_return Result<>();
    }
    auto [sender, done] = make_reply<bool>(runtime);
    // Stored before the server is asked, so that ended() finds it. Several tasks can wait for the
    // same capture, and ended() answers them all.
    session->second.waiting.push_back(std::move(sender));
    server->end(id, reason);
    co_await done.wait();
    co_return Result<>();
}

Task<> Captures::end_all() {
    // The ids are copied, because `sessions` changes while end() waits. Captures that start during
    // the wait are not ended.
    std::vector<std::uint64_t> running;
    for (auto& [id, session] : sessions) running.push_back(id);
    for (auto id : running) co_await end(id, capture_end::stopped);
    co_return Result<>();
}

void Captures::end_sound(std::uint64_t id) {
    if (server) server->end_sound(id);
}

void Captures::end_with(std::uint64_t id, Scope scope, std::string_view reason) {
    auto ending = scope.at_end([this, id, reason, alive = std::weak_ptr(self)] {
        if (alive.lock()) runtime.spawn(end(id, reason));
    });
    if (auto session = sessions.find(id); session != sessions.end())
        session->second.endings.push_back(std::move(ending));
}

}  // namespace kq
