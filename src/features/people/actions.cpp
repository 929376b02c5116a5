#include "base/numbers.h"
#include "base/translations.h"
#include "features/channels/channel_form.h"
#include "features/channels/channels.h"
#include "features/people/people.h"
#include "features/people/same_person.h"
#include "protocol/password.h"
#include "session/current_tab.h"
#include "session/display_names.h"
#include "session/event_log.h"

namespace kq {
namespace {

constexpr const char* not_connected = "failure.notConnected";

Parameters move_parameters(std::string client_id, std::string channel_id, const std::string& password) {
    Parameters params{{"clid", std::move(client_id)}, {"cid", std::move(channel_id)}};
    if (!password.empty()) params.emplace_back("cpw", hash_password(password));
    return params;
}

std::string client_id(const IpcRequest& request) {
    return std::to_string(request.integer("clientId").value_or(0));
}

Task<Json> poke(TabRegistry& registry, IpcRequest& request) {
    auto tab = find_current_tab(registry, request);
    if (!tab) co_return fail(not_connected);
    CO_TRY(co_await send_request(tab, "clientpoke",
                                 {{"clid", client_id(request)}, {"msg", request.text("message")}}));
    auto name = client_display_name_by_id(tab->session, request.integer("clientId").value_or(0));
    log_event(*tab, lookup_translation("log.pokeSent", {{"name", name}}), "info");
    co_return nullptr;
}

Task<Json> kick(TabRegistry& registry, IpcRequest& request) {
    auto tab = find_current_tab(registry, request);
    if (!tab) co_return fail(not_connected);
    auto id = request.integer("clientId").value_or(0);
    CO_TRY(co_await expect_person(tab, id, request.text("uniqueId")));
    bool from_channel = request.integer("reasonId") == Reason::kicked_from_channel;
    CO_TRY(co_await send_request(tab, "clientkick",
                                 {{"clid", std::to_string(id)},
                                  {"reasonid", from_channel ? "4" : "5"},
                                  {"reasonmsg", request.text("reason")}}));
    co_return nullptr;
}

Task<Json> set_own_nickname(TabRegistry& registry, IpcRequest& request) {
    auto tab = find_current_tab(registry, request);
    if (!tab) co_return fail(not_connected);
    auto reply = co_await send_request(tab, "clientupdate", {{"client_nickname", request.text("nickname")}});
    if (reply) co_return nullptr;
    log_event(*tab, translated_words("log.nicknameChangeFailed", {{"error", reply.error()}}), "error");
    co_return std::unexpected(reply.error());
}

Task<Json> join_channel(TabRegistry& registry, IpcRequest& request) {
    constexpr const char* no_server = "failure.noServer";
    auto tab = find_current_tab(registry, request);
    if (!tab) co_return fail(no_server);
    auto id = request.integer("channelId");
    if (!id) id = parse_integer(channel_id_from_payload(request.payload, "channelId"));
    if (!id || !tab->session.channels.find(*id)) co_return fail("failure.channelInvalid");
    if (tab->session.own_clid < 1) co_return fail(no_server);
    CO_TRY(co_await send_request(tab, "clientmove",
                                 move_parameters(std::to_string(tab->session.own_clid), std::to_string(*id),
                                                 request.text("password"))));
    co_return nullptr;
}

}  // namespace

void add_action_requests(Router& router, TabRegistry& registry) {
    for (auto channel : {"connection:poke", "connection:send-poke"})
        router.add(channel, [&](IpcRequest& request) { return poke(registry, request); });
    router.add("connection:set-own-nickname",
               [&](IpcRequest& request) { return set_own_nickname(registry, request); });
    router.add("connection:join-channel",
               [&](IpcRequest& request) { return join_channel(registry, request); });

    router.add("connection:set-recording", [&](IpcRequest& request) -> Task<Json> {
        bool recording = request.flag("recording");
        // Also tells the server whether the user is recording. An error from the server is ignored, because
        // the recording itself does not need the server.
        if (auto tab = find_current_tab(registry, request))
            (void)co_await send_request(tab, "clientupdate",
                                        {{"client_is_recording", recording ? "1" : "0"}});
        co_return Json{{"recording", recording}};
    });

    router.add("connection:kick-client", [&](IpcRequest& request) { return kick(registry, request); });

    router.add("connection:move-client", [&](IpcRequest& request) {
        return run_tab_command(
            registry, request, "clientmove",
            move_parameters(client_id(request), channel_id_from_payload(request.payload, "channelId"),
                            request.text("password")));
    });
    router.add("connection:move-clients", [&](IpcRequest& request) -> Task<Json> {
        auto channel = channel_id_from_payload(request.payload, "channelId");
        for (auto id : integers_at(request.payload, "clientIds"))
            CO_TRY(co_await run_tab_command(
                registry, request, "clientmove",
                move_parameters(std::to_string(id), channel, request.text("password"))));
        co_return nullptr;
    });
}

}  // namespace kq
