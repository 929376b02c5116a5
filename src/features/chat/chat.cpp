#include "features/chat/chat.h"

#include "base/moment.h"
#include "base/text.h"
#include "session/current_tab.h"
#include "session/publication.h"

namespace kq {
namespace {

constexpr std::size_t kept_messages = 10'000;

// Conversations are named "pm-uid-<unique id>", "pm-<client id>", "server-root" (pages also say "server") or
// "ch-<channel id>". Messages are filed by the other side of the conversation.
std::string conversation_of(const Session& session, const PropertyMap& message) {
    auto mode = prop_i64(message, "targetmode"), partner = prop_i64(message, "invokerid");
    if (mode == 1) {
        auto unique_id = limited_text(prop_text(message, "invokeruid"));
        if (partner == session.own_clid) {
            partner = prop_i64(message, "target");
            auto client = session.clients.find(partner);
            unique_id = client ? prop_text(*client, "client_unique_identifier") : "";
        }
        return unique_id.empty() ? "pm-" + std::to_string(partner) : "pm-uid-" + percent_encode(unique_id);
    }
    auto cid = prop_i64(message, "cid") >= 1 ? prop_i64(message, "cid") : session.own_cid;
    return mode == 3 || cid < 1 ? "server-root" : "ch-" + std::to_string(cid);
}

struct ChatTarget {
    const char* mode;  // "1" one client, "2" a channel, "3" the server
    std::string id;
};

Result<ChatTarget> find_target(const Session& session, std::string_view conversation) {
    if (conversation.starts_with("pm-uid-")) {
        auto unique_id = percent_decode(conversation.substr(7));
        for (const auto& client : session.clients)
            if (prop_text(client.properties, "client_unique_identifier") == unique_id)
                return ChatTarget{"1", std::to_string(client.id)};
        return fail("Privatchat-Partner ist nicht online");
    }
    if (conversation.starts_with("pm-")) return ChatTarget{"1", std::string(conversation.substr(3))};
    if (conversation == "server" || conversation == "server-root") return ChatTarget{"3", "0"};
    while (conversation.starts_with("ch-")) conversation.remove_prefix(3);
    return ChatTarget{"2", std::string(conversation)};
}

void message_arrived(Tab& tab, const Command& entry) {
    auto text = [&](const std::string& key) { return limited_text(prop_text(entry.params, key)); };
    const Session& session = tab.session;
    auto author = prop_i64(entry.params, "invokerid");
    Json message{{"id", "m-" + random_uuid()},
                 {"channelId", conversation_of(session, entry.params)},
                 {"timestamp", unix_milliseconds()},
                 {"author", text("invokername")},
                 {"text", text("msg")},
                 {"targetMode", prop_i64(entry.params, "targetmode")},
                 {"connectionId", session.id},
                 {"authorClid", author},
                 {"authorUid", text("invokeruid")},
                 {"own", author == session.own_clid}};
    auto& messages = tab.of<ChatState>().messages;
    messages.push_back(message);
    if (messages.size() > kept_messages) messages.pop_front();
    finish_publication(tab);
    emit_tab_event(tab, "chat:on-message", std::move(message));
}

}  // namespace

void add_chat(Router& router, TabRegistry& registry) {
    registry.follow("notifytextmessage", message_arrived);

    router.add("chat:send-message", [&](IpcRequest& request) -> Task<Json> {
        auto tab = find_current_tab(registry, request);
        if (!tab) co_return fail("Nicht verbunden");
        auto target = CO_TRY(find_target(tab->session, request.text("channelId")));
        // The message is kept when the server sends it back.
        CO_TRY(co_await send_request(
            tab, "sendtextmessage",
            {{"targetmode", target.mode}, {"target", target.id}, {"msg", request.text("text")}}));
        co_return nullptr;
    });

    router.add("chat:get-messages", [&](IpcRequest& request) -> Task<Json> {
        auto conversation = text_or_member(request.payload, "channelId");
        Json messages = Json::array();
        if (auto tab = find_current_tab(registry, request))
            for (const Json& message : tab->of<ChatState>().messages)
                if (text_at(message, "channelId") == conversation) messages.push_back(message);
        co_return messages;
    });

    router.add("chat:clear-messages", [&](IpcRequest& request) -> Task<Json> {
        auto conversation = text_or_member(request.payload, "channelId");
        if (auto tab = find_current_tab(registry, request))
            std::erase_if(tab->of<ChatState>().messages, [&](const Json& message) {
                return conversation.empty() || text_at(message, "channelId") == conversation;
            });
        co_return nullptr;
    });
}

}  // namespace kq
