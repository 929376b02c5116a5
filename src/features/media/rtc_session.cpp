/*
 * Passes the WebRTC messages of pages to the server, and keeps in the login's `MediaState` which
 * window owns the session and which videos it watches. An offer or a join claims the session for
 * the page's window; the other operations just check that no other window has it. A claim also
 * registers a cleanup for the end of the page's scope, which frees the session again. The
 * coroutines check the connection first, then the owner, and then send their request.
 */
#include "features/media/rtc_session.h"

#include "base/log.h"
#include "base/text.h"

namespace kq {
namespace {

bool is_connected(const std::shared_ptr<Tab>& tab) {
    return tab && tab->session.is_connected();
}

// Also succeeds if nobody has the session. So success means that no other window has it, not that
// this window does.
Result<> check_rtc_owner(Tab& tab, const std::string& window, const std::string& operation) {
    auto& owner = tab.of_login<MediaState>().owner;
    if (owner.empty() || owner == window) return {};
    log_warning("[rtc] " + operation + " of window " + window + " refused: " + owner + " has the session");
    return fail("failure.videoElsewhere", failure::other_window_has_session);
}

Parameters parameters_of(BroadcastRef broadcast) {
    return {{"bt", std::to_string(broadcast.type)}, {"bid", std::to_string(broadcast.id)}};
}

// Whether the server has refused a request because the video no longer exists. This compares the text of the
// error, because the server has no error number for it.
bool says_broadcast_has_gone(const Error& error) {
    return ascii_lower(error.text).contains("broadcast does not exist");
}

// The server ends the user's videos by itself. This removes them here at once, so that the tray icon no
// longer shows that the user shares something.
void forget_own_videos(Tab& tab) {
    for (auto& own : tab.of_login<MediaState>().own) own.end();
    tab.registry.changes.tell();
}

// Runs when the scope of a page that claimed the session ends. The session may have been reset
// since then, and claimed by another window, so this does nothing unless `window` is still the
// owner.
void release_rtc_session(Tab& tab, const std::string& window) {
    auto& media = tab.of_login<MediaState>();
    if (media.owner != window) return;
    log_info("[rtc] window " + window + " gone — leaving " + std::to_string(media.watched.size()) +
             " broadcast(s)");
    media.owner.clear();
    forget_own_videos(tab);
    // The local state is emptied before the connection is checked, so nothing of it remains if the
    // connection is already lost. The messages below need a connection.
    auto watched = std::exchange(media.watched, {});
    if (!tab.session.is_connected()) return;
    for (auto [id, type] : watched) send_command(tab, "broadcastvideoleave", parameters_of({id, type}));
    send_command(tab, "rtcsessionreset");
}

}  // namespace

Result<> claim_rtc_session(Tab& tab, const RtcPage& page, const std::string& operation) {
    TRY(check_rtc_owner(tab, page.window, operation));
    auto scope = page.scope;
    if (scope.has_ended()) return fail("failure.windowClosed");
    auto& owner = tab.of_login<MediaState>().owner;
    // After the check above, an owner that is not empty is this window itself. Its cleanup is
    // already registered, so another offer or join must not add one more.
    if (!owner.empty()) return {};
    owner = page.window;
    // The weak pointer keeps an open page from keeping the tab alive. The label is copied because
    // `page` is a reference that may be gone when the scope ends.
    scope.at_end([weak = tab.weak_from_this(), window = page.window] {
        if (auto kept = weak.lock()) release_rtc_session(*kept, window);
    });
    return {};
}

Task<> describe_rtc_session(std::shared_ptr<Tab> tab, RtcPage page, std::string mode, std::string sdp) {
    if ((mode != "offer" && mode != "answer") || sdp.empty())
        co_return fail("Ungültige Sitzungsbeschreibung");
    if (!is_connected(tab)) co_return fail("failure.notConnected");
    auto operation = "rtcsessiondescribe " + mode;
    // An offer claims the session. An answer leaves the owner as it is, and is refused if that is
    // another window.
    CO_TRY(mode == "offer" ? claim_rtc_session(*tab, page, operation)
                           : check_rtc_owner(*tab, page.window, operation));
    log_info("[rtc] → " + mode + " SDP (" + std::to_string(sdp.size()) + " bytes)");
    auto answer = co_await send_request(tab, "rtcsessiondescribe", {{"mode", mode}, {"sdp", std::move(sdp)}});
    if (answer) co_return Result<>();
    log_warning("[rtc] " + mode + " SDP rejected: " + answer.error().text);
    co_return std::unexpected(answer.error());
}

Task<> send_rtc_candidate(std::shared_ptr<Tab> tab, RtcPage page, Json payload) {
    if (!is_connected(tab)) co_return Result<>();
    CO_TRY(check_rtc_owner(*tab, page.window, "rtcicecandidate"));
    auto candidate = text_at(payload, "candidate");
    Parameters params;  // if this stays empty, the server learns that no more ICE candidates follow
    if (!trim(candidate).empty()) {
        // A line that is missing or negative becomes 0: for example, -1 is sent as "0".
        auto line = std::max<std::int64_t>(lenient_integer_at(payload, "mediaLine").value_or(0), 0);
        params = {{"media_line", std::to_string(line)}, {"candidate", candidate}};
    }
    auto answer = co_await send_request(tab, "rtcicecandidate", std::move(params));
    // A refused candidate is logged, but is no error for the page: WebRTC can still connect with
    // another candidate.
    if (!answer) log_warning("[rtc] ICE candidate ignored: " + answer.error().text);
    co_return Result<>();
}

Task<> reset_rtc_session(std::shared_ptr<Tab> tab, RtcPage page) {
    if (!is_connected(tab)) co_return Result<>();
    CO_TRY(check_rtc_owner(*tab, page.window, "rtcsessionreset"));
    log_info("[rtc] → reset session");
    auto& media = tab->of_login<MediaState>();
    // The local state is cleared before the request, so it stays cleared even if the server
    // refuses. The page still gets the server's error.
    forget_own_videos(*tab);
    media.owner.clear();
    media.watched.clear();
    CO_TRY(co_await send_request(tab, "rtcsessionreset"));
    co_return Result<>();
}

Result<BroadcastRef> broadcast_in(const Json& payload) {
    auto id = lenient_integer_at(payload, "broadcastId"), type = lenient_integer_at(payload, "type");
    // Missing numbers are refused, too: a missing id counts as -1, and an empty `type` is unequal
    // to both 0 and 1.
    if (id.value_or(-1) < 0) return fail("Ungültige Übertragung");
    if (type != 0 && type != 1) return fail("Ungültiger Übertragungstyp");
    return BroadcastRef{*id, *type};
}

Task<> join_broadcast(std::shared_ptr<Tab> tab, RtcPage page, BroadcastRef broadcast) {
    if (!is_connected(tab)) co_return fail("failure.notConnected");
    CO_TRY(claim_rtc_session(*tab, page, "broadcastvideojoin"));
    auto answer = co_await send_request(tab, "broadcastvideojoin", parameters_of(broadcast));
    auto& media = tab->of_login<MediaState>();
    if (answer) {
        media.watched.insert({broadcast.id, broadcast.type});
        co_return Result<>();
    }
    log_warning("[rtc] join broadcast rejected: " + answer.error().text);
    if (!says_broadcast_has_gone(answer.error())) co_return std::unexpected(answer.error());
    // The local list may still contain the video. An entry must match in both type and id, and the
    // list is published again only if one was removed.
    auto gone = std::erase_if(media.broadcasts, [&](auto& each) {
        return each.first.second == broadcast.type && each.second == broadcast.id;
    });
    if (gone) publish_broadcasts(*tab);
    co_return fail("failure.broadcastGone", failure::broadcast_gone);
}

Task<> leave_broadcast(std::shared_ptr<Tab> tab, RtcPage page, BroadcastRef broadcast) {
    if (!is_connected(tab)) co_return Result<>();
    CO_TRY(check_rtc_owner(*tab, page.window, "broadcastvideoleave"));
    // This comes before the wait: if the page closes while the request is on its way, the cleanup
    // does not send a second leave for this video.
    tab->of_login<MediaState>().watched.erase({broadcast.id, broadcast.type});
    (void)co_await send_request(tab, "broadcastvideoleave", parameters_of(broadcast));
    co_return Result<>();
}

}  // namespace kq
