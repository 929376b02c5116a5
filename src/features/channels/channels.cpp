/*
 * Answers the pages' requests to read, edit, move, subscribe to, create and delete channels. A
 * handler looks up the tab of the request, sends its command to that tab's server and waits for
 * the reply. Views and form data are built from the tab's session, where needed after asking the
 * server for newer data. An accepted edit is also written into the session here, while moves,
 * creations and deletions are only sent. `edit_details` stores the powers needed in a channel in
 * the login's `InfoState`, and `set_needed_powers` keeps them up to date.
 */
#include "features/channels/channels.h"

#include "base/numbers.h"
#include "base/translations.h"
#include "features/channels/channel_form.h"
#include "features/channels/channel_moves.h"
#include "features/info/channel_view.h"
#include "features/info/panel.h"
#include "session/channel_order.h"
#include "session/current_tab.h"
#include "session/display_names.h"
#include "session/event_log.h"
#include "session/node_ids.h"
#include "session/properties.h"
#include "session/publication.h"
#include "session/refusals.h"

namespace kq {
namespace {

using namespace std::chrono_literals;

// A refusal because nothing would change counts as success, since the channel is then already as
// the user wants it.
bool is_done(const CommandReply& reply) {
    return reply || refusal_kind(reply.error()) == refusal::nothing_changed;
}

// Reads a channel id from a field that holds a node name, for example 5 from "ch-5". The caller
// passes the error, so that a request with several channels can say which one is invalid.
Result<std::int64_t> channel_at(const Json& payload, const char* key, const char* error) {
    if (auto cid = channel_of_node(text_at(payload, key))) return *cid;
    return fail(error);
}
Result<std::int64_t> channel_at(const Json& payload) {
    return channel_at(payload, "channelId", "failure.channelInvalid");
}

// Answers from the session alone, without asking the server. A missing tab or an unreadable id
// gives null instead of a failure.
Task<Json> channel_info(const Info& info, IpcRequest& request) {
    auto tab = find_current_tab(info.tabs, request);
    auto cid = channel_of_node(text_or_member(request.payload, "channelId"));
    if (!tab || !cid) co_return nullptr;
    co_return channel_view(tab->session, *cid);
}

Task<Json> refresh_channel(const Info& info, IpcRequest& request) {
    auto tab = find_current_tab(info.tabs, request);
    auto cid = channel_of_node(text_or_member(request.payload, "channelId"));
    if (!tab || !cid || !tab->session.channels.find(*cid)) co_return nullptr;
    // The result is dropped on purpose: if the server refuses or does not answer, the page still
    // gets a view of what the session knows.
    if (tab->session.is_connected()) (void)co_await ask_for_channel(info, tab, *cid);
    co_return channel_view(tab->session, *cid);
}

// Collects the data for the edit form: the properties the session knows, overlaid with the
// server's answer, plus the needed powers. Offline, it uses only what is already known.
Task<Json> edit_details(const Info& info, IpcRequest& request) {
    auto tab = CO_TRY(current_tab(info.tabs, request));
    auto cid = channel_of_node(text_or_member(request.payload, "channelId"));
    if (!cid) co_return fail("failure.channelInvalid");
    // A payload that is just the channel's id, without an object around it, also asks for fresh
    // data.
    bool refresh = request.payload.is_string() || request.flag("refresh");
    auto& powers = tab->of_login<InfoState>().needed_powers;
    auto known = tab->session.channels.find(*cid);
    // This is a copy, so the changes below affect the form and not the session's channel list.
    PropertyMap channel = known ? *known : PropertyMap();
    if ((refresh || !known) && tab->session.is_connected()) {
        auto fresh = co_await ask_for_channel(info, tab, *cid);
        // If the server does not answer and the program does not know the channel's description, this request
        // fails. Otherwise the form would say that the user may not read the description, although only the
        // server knows whether that is true.
        bool is_refused = !fresh && fresh.error().server_code != 0;
        // For a known channel, a refusal by the server lets the form open with the known
        // properties. A missing answer does so only if the description is among them.
        if (!fresh && (!known || (!is_refused && !channel.contains("channel_description"))))
            co_return std::unexpected(fresh.error());
        if (fresh) {
            // The old description must go first. If the answer contains none, the loop below would
            // otherwise leave the outdated text in the form.
            channel.erase("channel_description");
            for (auto& [key, value] : *fresh) channel[key] = value;
        }
        auto rows =
            co_await send_request(tab, "channelpermlist", {{"cid", std::to_string(*cid)}}, {"permsid"}, 10s);
        // An "empty" error means that the channel has no permissions set, so it replaces the
        // stored powers like a normal answer. After any other error, the earlier entry stays.
        if (rows || says_empty(rows.error()))
            powers[*cid] = read_needed_powers(rows.value_or(std::vector<PropertyMap>()));
    }
    // This happens, for example, when the tab is offline and the session does not know the
    // channel: the map is then still empty.
    if (!channel.contains("channel_name")) co_return fail("failure.channelLoading");
    channel["cid"] = std::to_string(*cid);
    auto found = powers.find(*cid);
    co_return channel_form(tab->session, channel, found == powers.end() ? Json() : found->second);
}

// Brings the session in line with an edit that the server has accepted. The position in the list
// is changed before the properties are merged, because the check needs the old "channel_order" for
// comparison.
void apply_edit(const Info& info, Tab& tab, std::int64_t cid, const Parameters& changes) {
    auto& channels = tab.session.channels;
    PropertyMap properties(changes.begin(), changes.end());
    // The password goes to the server only and is not merged into the channel's properties.
    properties.erase("channel_password");
    auto order = prop_int(properties, "channel_order");
    auto channel = channels.find(cid);
    // If channel 7 has order 3 and the edit says 5, it is taken out of its place and put below
    // channel 5. Order 7 is ignored, because a channel cannot be its own upper sibling.
    if (channel && properties.contains("channel_order") && order != cid &&
        order != prop_int(*channel, "channel_order")) {
        // An edit changes only the order, so the channel keeps its parent. The parent is read
        // before the list is changed.
        auto parent = channel_parent_id(*channel);
        unlink_channel_order(channels, cid);
        move_channel_in_list(channels, cid, order, parent);
    }
    merge_channel(info, tab, cid, properties);
}

// Sets which powers people need in the channel, for example to join it. Returns an error text with a line for
// each power that could not be set, but at most four lines.
Task<Words> set_needed_powers(std::shared_ptr<Tab> tab, std::int64_t cid, Json wanted) {
    Words failures;
    int lines = 0;
    for (auto [key, permission] : needed_powers) {
        // Powers that the page did not send stay untouched on the server.
        if (!number_at(wanted, key)) continue;
        auto value = lenient_integer_at(wanted, key).value_or(0);
        auto reply = co_await send_request(tab, "channeladdperm",
                                           {{"cid", std::to_string(cid)},
                                            {"permsid", permission},
                                            {"permvalue", std::to_string(value)},
                                            {"permnegated", "0"},
                                            {"permskip", "0"}});
        auto& known = tab->of_login<InfoState>().needed_powers;
        if (!is_done(reply)) {
            // Each new error contains the earlier ones as "before", so the lines keep their order.
            // From the fifth failure on, the text no longer grows, but the remaining powers are
            // still sent.
            if (++lines <= 4)
                failures = make_error("failure.oneOfMany", {{"before", failures},
                                                            {"name", permission_words(permission)},
                                                            {"reason", reply.error()}});
        } else if (auto powers = known.find(cid); powers != known.end()) {
            // Only an existing entry is updated. A new one would hold just the powers set here,
            // and `edit_details` would pass it to the form as if it were complete.
            powers->second[key] = value;
        }
    }
    co_return failures;
}

// Saves the properties first and the needed powers second. If a power fails, the request fails
// although the properties are already saved, and neither the sound nor the log entry follows.
Task<Json> edit_channel(const Info& info, IpcRequest& request) {
    auto tab = CO_TRY(connected_tab(info.tabs, request));
    auto cid = CO_TRY(channel_at(request.payload));
    auto changes = CO_TRY(map_channel_properties(request.payload));
    if (!changes.empty()) {
        // The command needs "cid" in front, while `apply_edit` later needs the changes without it,
        // so this works on a copy.
        auto params = changes;
        params.emplace(params.begin(), "cid", std::to_string(cid));
        auto reply = co_await send_request(tab, "channeledit", std::move(params));
        if (!is_done(reply)) co_return std::unexpected(reply.error());
        apply_edit(info, *tab, cid, changes);
    }
    auto powers = member(request.payload, "neededPowers");
    auto failures = CO_TRY(co_await set_needed_powers(tab, cid, powers ? *powers : Json()));
    if (!failures.text.empty()) co_return fail("failure.neededPowers", {{"reasons", failures}});
    emit_tab_event(*tab, "connection:on-sound-event", {{"key", "channel.edited.self"}});
    log_event(*tab, lookup_translation("log.channelEdited"), "info");
    co_return nullptr;
}

Task<Json> move_channel(std::shared_ptr<Tab> tab, ChannelMove move) {
    auto reply = co_await send_request(tab, "channelmove",
                                       {{"cid", std::to_string(move.channel)},
                                        {"cpid", std::to_string(move.parent)},
                                        {"order", std::to_string(move.order)}});
    if (!is_done(reply)) co_return std::unexpected(reply.error());
    co_return nullptr;
}

Task<Json> move_one_channel(const Info& info, IpcRequest& request) {
    auto tab = CO_TRY(connected_tab(info.tabs, request));
    ChannelMove move{.channel = CO_TRY(channel_at(request.payload))};
    // An empty field leaves 0, which means the top level. A filled but unreadable field must fail,
    // since falling back to 0 would move the channel to the wrong place.
    if (!request.text("parentChannelId").empty())
        move.parent = CO_TRY(channel_at(request.payload, "parentChannelId", "Ungültiger Parent-Channel"));
    if (!request.text("orderAfterChannelId").empty())
        move.order = CO_TRY(channel_at(request.payload, "orderAfterChannelId", "Ungültiger Order-Channel"));
    co_return co_await move_channel(tab, move);
}

Task<Json> move_channels(const Info& info, IpcRequest& request) {
    auto tab = CO_TRY(current_tab(info.tabs, request));
    auto moves = CO_TRY(plan_channel_moves(tab->session.channels, texts_at(request.payload, "channelIds"),
                                           request.text("targetChannelId"), request.text("mode")));
    // The plan needs only the session, so a request that moves nothing succeeds even without a
    // connection.
    if (!moves.empty()) CO_TRY(connected_tab(info.tabs, request));
    // The moves run one after the other, because a move can name a sibling that an earlier one has
    // put in place. The first failure ends the loop, and the moves before it remain.
    for (const auto& move : moves) CO_TRY(co_await move_channel(tab, move));
    co_return nullptr;
}

Task<Json> subscribe(const Info& info, IpcRequest& request) {
    auto tab = CO_TRY(connected_tab(info.tabs, request));
    auto cid = CO_TRY(channel_at(request.payload));
    bool on = request.flag("subscribe");
    CO_TRY(co_await send_request(tab, on ? "channelsubscribe" : "channelunsubscribe",
                                 {{"cid", std::to_string(cid)}}));
    // Reached only if the server has accepted the command, so the log does not report a failed
    // subscription.
    log_event(*tab,
              lookup_translation(on ? "log.channelSubscribed" : "log.channelUnsubscribed",
                                 {{"channel", channel_display_name(tab->session, cid)}}),
              "info");
    co_return nullptr;
}

Task<Json> subscribe_all(const Info& info, IpcRequest& request) {
    auto tab = CO_TRY(connected_tab(info.tabs, request));
    bool on = request.flag("subscribe");
    CO_TRY(co_await send_request(tab, on ? "channelsubscribeall" : "channelunsubscribeall"));
    log_event(*tab, lookup_translation(on ? "log.allSubscribed" : "log.allUnsubscribed"), "info");
    co_return nullptr;
}

// These handlers share one signature and are registered together. Creating and deleting are added
// separately in `add_channel_requests`.
const InfoRequests requests = {
    {"connection:get-channel-info", channel_info},
    {"connection:refresh-channel-info", refresh_channel},
    {"connection:get-channel-edit-details", edit_details},
    {"connection:edit-channel", edit_channel},
    {"connection:move-channel", move_one_channel},
    {"connection:move-channels", move_channels},
    {"connection:subscribe-channel", subscribe},
    {"connection:subscribe-all-channels", subscribe_all},
};

}  // namespace

Task<Json> run_tab_command(TabRegistry& registry, const IpcRequest& request, std::string command,
                           Parameters params) {
    auto tab = find_current_tab(registry, request);
    if (!tab) co_return fail("failure.notConnected");
    // Unlike `is_done`, this passes on every error, even one that says that nothing has changed.
    CO_TRY(co_await send_request(tab, std::move(command), std::move(params)));
    co_return nullptr;
}

// The handlers keep a reference to `info`, so it must live as long as the router can call them.
void add_channel_requests(Router& router, const Info& info) {
    add_requests(router, info, requests);
    router.add("connection:create-channel", [&info](IpcRequest& request) -> Task<Json> {
        auto params = CO_TRY(map_channel_properties(request.payload));
        auto parent = channel_id_from_payload(request.payload, "parentChannelId");
        // Without a parent, the channel is created at the top level, which is parent 0.
        params.emplace(params.begin(), "cpid", parent.empty() ? "0" : parent);
        co_return co_await run_tab_command(info.tabs, request, "channelcreate", std::move(params));
    });
    // With "force" set to 1, the server deletes the channel even if people are in it.
    router.add("connection:delete-channel", [&info](IpcRequest& request) {
        return run_tab_command(
            info.tabs, request, "channeldelete",
            {{"cid", channel_id_from_payload(request.payload, "channelId")}, {"force", "1"}});
    });
}

}  // namespace kq
