#include "base/text.h"
#include "features/server/server_requests.h"
#include "session/current_tab.h"

namespace kq {
namespace {

struct ChatTarget {
    const char* mode;  // "1" one client, "2" a channel, "3" the server
    std::string id;
};

// Conversations are named "pm-uid-<unique id>", "pm-<client id>", "server", "server-root" or "ch-<channel
// id>".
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

}  // namespace

void add_chat_requests(Router& router, TabRegistry& registry) {
    router.add("chat:send-message", [&](IpcRequest& request) -> Task<Json> {
        auto tab = find_current_tab(registry, request);
        if (!tab) co_return fail("Nicht verbunden");
        auto target = CO_TRY(find_target(tab->session, request.text("channelId")));
        // The message enters the history when the server sends it back.
        CO_TRY(co_await send_request(
            tab, "sendtextmessage",
            {{"targetmode", target.mode}, {"target", target.id}, {"msg", request.text("text")}}));
        co_return nullptr;
    });

    // What the tab keeps of a conversation.
    router.add("chat:get-messages", [&](IpcRequest& request) -> Task<Json> {
        auto conversation = text_or_member(request.payload, "channelId");
        Json messages = Json::array();
        if (auto tab = find_current_tab(registry, request))
            for (const Json& message : tab->session.chat_history)
                if (text_at(message, "channelId") == conversation) messages.push_back(message);
        co_return messages;
    });

    router.add("chat:clear-messages", [&](IpcRequest& request) -> Task<Json> {
        auto conversation = text_or_member(request.payload, "channelId");
        if (auto tab = find_current_tab(registry, request))
            std::erase_if(tab->session.chat_history, [&](const Json& message) {
                return conversation.empty() || text_at(message, "channelId") == conversation;
            });
        co_return nullptr;
    });
}

}  // namespace kq
