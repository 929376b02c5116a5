#include "features/chat/chat.h"

#include <ranges>

#include "base/clean_text.h"
#include "base/json.h"
#include "base/moment.h"
#include "base/numbers.h"
#include "base/text.h"
#include "features/chat/history.h"
#include "features/chat/pictures.h"
#include "features/features.h"
#include "features/people/same_person.h"
#include "features/program.h"
#include "protocol/password.h"
#include "session/current_tab.h"
#include "session/node_ids.h"
#include "session/properties.h"
#include "session/publication.h"
#include "session/refusals.h"
#include "session/tab_losses.h"

namespace kq {
namespace {

constexpr std::size_t kept_messages = 10'000;
constexpr std::size_t kept_bytes = 32 << 20;
constexpr std::size_t most_history = 80;
// A page gets at most this many messages of a conversation, with at most this many bytes of text.
constexpr std::size_t most_shown = 500, most_shown_bytes = 512 << 10;
constexpr std::size_t most_drafts = 50, longest_draft = 1 << 20;  // length in characters
constexpr std::size_t most_writers = 1000;
constexpr std::size_t most_open = 20;  // private chats; limited because strangers can open any number

// The name of the conversation that a message belongs to: "pm-uid-<unique id>", "pm-<client id>",
// "server-root" (pages also say "server") or "ch-<channel id>". A private conversation is named after the
// partner, no matter which of the two has written the message.
std::string conversation_of(Tab& tab, const PropertyMap& message) {
    const Session& session = tab.session;
    auto mode = prop_i64(message, "targetmode"), partner = prop_i64(message, "invokerid");
    if (mode == 1) {
        auto unique_id = limited_text(prop_text(message, "invokeruid"));
        if (partner == session.own_clid) {
            partner = prop_i64(message, "target");
            auto client = session.clients.find(partner);
            unique_id = client ? prop_text(*client, "client_unique_identifier") : "";
            if (!client)
                for (auto& [id, seen] : tab.of<ChatState>().last_seen_at)
                    if (seen.client == partner) unique_id = id;
        }
        return unique_id.empty() ? "pm-" + std::to_string(partner) : "pm-uid-" + percent_encode(unique_id);
    }
    auto cid = prop_i64(message, "cid") >= 1 ? prop_i64(message, "cid") : session.own_cid;
    return mode == 3 || cid < 1 ? "server-root" : channel_node_id(cid);
}

struct ChatTarget {
    const char* mode;  // who gets the message: "1" = one client, "2" = a channel, "3" = the whole server
    std::string id;
};

void remember_client(Tab& tab, std::string unique_id, std::int64_t client, std::int64_t wrote_from = 0) {
    auto& known = tab.of<ChatState>().last_seen_at;
    if (client == tab.session.own_clid || client < 1 || unique_id.empty()) return;
    // Servers reuse client numbers. So this removes the number from the person who had it before.
    std::erase_if(known, [&](auto& each) { return each.second.client == client; });
    if (known.size() == most_writers) known.clear();
    known[std::move(unique_id)] = {client, wrote_from, tab.registry.runtime.now()};
}

// If a partner loses the connection and logs in again, the server ends their old login within this time. If
// the old login lasts longer, the partner uses two computers at the same time. Messages then go to the
// computer from which the partner last wrote.
constexpr std::chrono::minutes until_lost_logins_end(2);

// Returns the client number to which messages for this person must be sent. 0 = the person is not on the
// server.
Task<std::int64_t> find_partner(std::shared_ptr<Tab> tab, std::string unique_id) {
    const Session& session = tab->session;
    auto& known = tab->of<ChatState>().last_seen_at;
    auto other_computer = [&] {
        auto seen = known.find(unique_id);
        bool is_settled =
            seen != known.end() && tab->registry.runtime.now() >= seen->second.since + until_lost_logins_end;
        return is_settled ? seen->second.wrote_from : 0;
    };
    if (auto client = other_computer()) {
        auto found = co_await expect_person(tab, client, unique_id);
        const bool is_gone = !found && found.error().kind == somebody_else;
        // While the program waited for the server's answer, the partner may have written from another client.
        // Messages then go to that client, and the server's answer about the older client is ignored.
        if ((found || is_gone) && client == other_computer())
            remember_client(*tab, unique_id, is_gone ? known.at(unique_id).client : client);
    }
    auto last = known.find(unique_id);
    auto last_client = last == known.end() ? 0 : last->second.client;
    std::int64_t newest = 0;
    for (const auto& client : session.clients) {
        // Skip the user's own client on this tab. The user may also be logged in on another computer with the
        // same unique id, and may write to that client.
        if (client.id == session.own_clid ||
            prop_text(client.properties, "client_unique_identifier") != unique_id)
            continue;
        if (client.id == last_client) co_return last_client;
        newest = client.id;
    }
    // The partner may be in a channel that the user cannot see. Then only the server knows whether the
    // partner is still online.
    bool is_unseen = last_client && !session.clients.find(last_client);
    if (is_unseen && co_await expect_person(tab, last_client, unique_id)) co_return last_client;
    co_return newest;
}

Task<ChatTarget> find_target(std::shared_ptr<Tab> tab, std::string conversation) {
    if (conversation.starts_with("pm-uid-")) {
        if (auto partner = CO_TRY(co_await find_partner(tab, percent_decode(conversation.substr(7)))))
            co_return ChatTarget{"1", std::to_string(partner)};
        co_return fail("failure.partnerOffline");
    }
    if (conversation.starts_with("pm-")) co_return ChatTarget{"1", conversation.substr(3)};
    if (conversation == "server" || conversation == "server-root") co_return ChatTarget{"3", "0"};
    // Fail if the channel's id is not a number. Servers would send the message to the user's own channel, and
    // everybody there would read what was not meant for them.
    auto cid = parse_integer(bare_channel_id(conversation)).value_or(0);
    if (cid < 1) co_return fail("failure.channelInvalid");
    co_return ChatTarget{"2", std::to_string(cid)};
}

std::size_t cost(const Json& message) {
    std::size_t bytes = 1000;  // the approximate size of a message without its texts
    for (auto key : {"text", "author", "authorUid", "channelId"}) bytes += text_at(message, key).size();
    return bytes;
}

void forget_old(ChatState& chat, std::size_t new_bytes) {
    auto& messages = chat.messages;
    while (messages.size() > kept_messages) messages.pop_front();
    chat.new_bytes += new_bytes;
    if (chat.new_bytes < kept_bytes / 8) return;
    chat.new_bytes = 0;
    std::size_t bytes = 0, newest = 0;
    while (newest < messages.size() && (bytes += cost(messages[messages.size() - 1 - newest])) <= kept_bytes)
        ++newest;
    messages.erase(messages.begin(), messages.end() - std::ptrdiff_t(newest));
}

// Whether the author's name looks like the name of another person, so that users could confuse the two.
bool looks_shared(Tab& tab, const Json& message) {
    auto node = tab.tree.client(integer_at(message, "authorClid").value_or(0));
    bool is_marked = node && text_at((*node)["meta"], "uid") == text_at(message, "authorUid") &&
                     (*node)["meta"].contains("ownName");
    return is_marked || tab.of<ChatState>().authors.is_shared(text_at(message, "author"));
}

void mark_look_alike(Tab& tab, Json& message) {
    if (looks_shared(tab, message)) message["authorMark"] = short_id(text_at(message, "authorUid"));
}

void message_arrived(Tab& tab, const Command& entry) {
    auto text = [&](const std::string& key) {
        return limited_text(clean_property(key, prop_text(entry.params, key)));
    };
    const Session& session = tab.session;
    auto author = prop_i64(entry.params, "invokerid"), time = prop_i64(entry.params, "timestamp");
    Json message{{"id", "m-" + random_uuid()},
                 {"channelId", conversation_of(tab, entry.params)},
                 {"timestamp", time > 0 ? time : unix_milliseconds()},
                 {"author", text("invokername")},
                 {"text", text("msg")},
                 {"targetMode", prop_i64(entry.params, "targetmode")},
                 {"connectionId", session.id},
                 {"authorClid", author},
                 {"authorUid", text("invokeruid")},
                 {"own", author == session.own_clid}};
    if (integer_at(message, "targetMode") == 1) remember_client(tab, text_at(message, "authorUid"), author);
    auto& chat = tab.of<ChatState>();
    if (author != session.own_clid) chat.closed.erase(text_at(message, "channelId"));
    chat.messages.push_back(message);
    forget_old(chat, cost(message));
    finish_publication(tab);
    chat.authors.add(text_at(message, "author"), text_at(message, "authorUid"));
    mark_look_alike(tab, message);
    emit_tab_event(tab, "chat:on-message", std::move(message));
}

// The partner's unique id is the name of the conversation, if it is known. So the conversation stays the same
// if the partner reconnects and gets another client id.
std::string lasting_name(const Session& session, const std::string& conversation) {
    if (!conversation.starts_with("pm-")) return conversation;
    auto client = session.clients.find(parse_integer(conversation.substr(3)).value_or(0));
    auto unique_id = client ? prop_text(*client, "client_unique_identifier") : "";
    return unique_id.empty() ? conversation : "pm-uid-" + percent_encode(unique_id);
}

Task<> read_history(std::shared_ptr<Tab> tab, std::string conversation) {
    auto cid = conversation == "server-root" ? 0 : channel_of_node(conversation);
    auto& chat = tab->of<ChatState>();
    auto& read = tab->of_login<ReadHistories>().conversations;
    if (!cid || !tab->session.is_connected() || read.contains(conversation)) co_return Result<>();
    auto rows = co_await send_request(
        tab, "conversationhistory",
        {{"cid", std::to_string(*cid)}, {"message_count", std::to_string(most_history)}});
    if (!rows && !rows.error().server_code)
        // if the server does not answer, the next call requests the history again
        co_return std::unexpected(rows.error());
    read.insert(conversation);
    auto told = rows.value_or(std::vector<PropertyMap>());
    if (auto until = chat.cleared.find(conversation); until != chat.cleared.end())
        std::erase_if(told, [&](auto& row) { return prop_int(row, "timestamp") <= until->second; });
    // Some servers return more messages than requested, with the newest first or last.
    if (told.size() > most_history) {
        if (prop_int(told.front(), "timestamp") < prop_int(told.back(), "timestamp"))
            std::ranges::rotate(told, told.end() - std::ptrdiff_t(most_history));
        told.resize(most_history);
    }
    merge_history(chat.messages, conversation, told, tab->session);
    forget_old(chat, kept_bytes);
    co_return Result<>();
}

Task<Json> get_messages(TabRegistry& registry, IpcRequest& request) {
    auto asked_for = text_or_member(request.payload, "channelId");
    auto tab = find_current_tab(registry, request);
    if (!tab) co_return Json::array();
    auto conversation = lasting_name(tab->session, asked_for);
    // A page requests the messages when the user opens the conversation. So the conversation no longer counts
    // as closed.
    tab->of<ChatState>().closed.erase(conversation);
    // if the server's history cannot be read, the page only gets messages that this tab has received
    (void)co_await read_history(tab, conversation);
    std::vector<Json> found;
    auto& chat = tab->of<ChatState>();
    std::size_t bytes = 0;
    for (Json& message : chat.messages | std::views::reverse) {
        auto place = text_at(message, "channelId");
        if (place == asked_for) message["channelId"] = conversation;
        if (place != asked_for && place != conversation) continue;
        bytes += text_at(message, "text").size();
        if (found.size() == most_shown || bytes > most_shown_bytes) continue;
        chat.authors.add(text_at(message, "author"), text_at(message, "authorUid"));
        found.push_back(message);
    }
    for (Json& message : found) mark_look_alike(*tab, message);
    co_return std::vector(found.rbegin(), found.rend());
}

// The open private conversations. The one with the newest message comes last. A page requests this list after
// it was reloaded.
Json open_conversations(Tab& tab) {
    auto& chat = tab.of<ChatState>();
    std::vector<Json> found;
    for (const Json& message : chat.messages | std::views::reverse) {
        auto conversation = text_at(message, "channelId");
        if (!conversation.starts_with("pm-") || chat.closed.contains(conversation)) continue;
        auto known =
            std::ranges::find(found, conversation, [](auto& one) { return text_at(one, "channelId"); });
        if (known == found.end()) {
            if (found.size() == most_open) continue;
            known = found.insert(known, Json{{"channelId", conversation}, {"partner", ""}});
        }
        if (text_at(*known, "partner").empty() && !message.value("own", false)) {
            auto author = text_at(message, "author");
            (*known)["partner"] = looks_shared(tab, message)
                                      ? name_with_short_id(author, text_at(message, "authorUid"))
                                      : author;
        }
    }
    return std::vector(found.rbegin(), found.rend());
}

Task<Json> delete_message(TabRegistry& registry, IpcRequest& request) {
    auto tab = CO_TRY(connected_tab(registry, request));
    auto conversation = request.text("channelId");
    auto time = lenient_integer_at(request.payload, "timestamp").value_or(-1);
    auto cid = channel_of_node(conversation);
    if (!cid || time < 0) co_return fail("Ungültige Kanalnachricht");
    // Deletes only a message with exactly this timestamp. If somebody else has already deleted the message, a
    // wider range of time would delete an older one.
    auto reply = co_await send_request(tab, "conversationmessagedelete",
                                       {{"cid", std::to_string(*cid)},
                                        {"cpw", hash_password(request.text("password"))},
                                        {"timestamp_begin", std::to_string(time)},
                                        {"timestamp_end", std::to_string(time)},
                                        {"limit", "1"}});
    // If the server has found nothing to delete, somebody else has already deleted the message.
    if (!reply && !says_empty(reply.error())) co_return std::unexpected(reply.error());
    auto& messages = tab->of<ChatState>().messages;
    auto deleted = std::ranges::find_if(messages, [&](const Json& message) {
        return text_at(message, "channelId") == conversation && integer_at(message, "timestamp") == time;
    });
    if (deleted != messages.end()) messages.erase(deleted);
    co_return nullptr;
}

// Removes the messages of a conversation, or all messages if `conversation` is "". The server's history still
// contains them. So `cleared` stores the time of the newest removed message, and `read_history` ignores all
// messages up to that time.
void clear_messages(ChatState& chat, const std::string& conversation) {
    std::erase_if(chat.messages, [&](const Json& message) {
        auto place = text_at(message, "channelId");
        if (!conversation.empty() && place != conversation) return false;
        auto& until = chat.cleared[place];
        until = std::max(until, integer_at(message, "timestamp").value_or(0));
        return true;
    });
}

// Tells the partner in a private conversation that the user is typing, or has closed the conversation.
Task<Json> send_status(TabRegistry& registry, IpcRequest& request) {
    auto tab = find_current_tab(registry, request);
    auto conversation = request.text("channelId");
    if (!tab || !conversation.starts_with("pm-")) co_return nullptr;
    if (request.text("status") == "closed")
        tab->of<ChatState>().closed.insert(lasting_name(tab->session, conversation));
    if (!tab->session.is_connected()) co_return nullptr;
    auto partner = co_await find_target(tab, conversation);
    auto clid = partner ? parse_integer(partner->id).value_or(0) : 0;
    if (clid < 1) co_return nullptr;
    CO_TRY(co_await send_request(
        tab, request.text("status") == "composing" ? "clientchatcomposing" : "clientchatclosed",
        {{"clid", std::to_string(clid)}}));
    co_return nullptr;
}

void status_arrived(Tab& tab, const Command& entry) {
    const Session& session = tab.session;
    auto clid = prop_i64(entry.params, "clid");
    if (clid < 1 || clid == session.own_clid) return;
    if (entry.name == "notifyclientchatcomposing")
        remember_client(tab, limited_text(prop_text(entry.params, "cluid")), clid);
    auto known = session.clients.find(clid);
    auto client = known ? *known : PropertyMap();
    auto first_of = [](std::string_view one, std::string_view other) {
        return std::string(trim(trim(one).empty() ? other : one));
    };
    auto told = [&](const std::string& key) {
        return limited_text(clean_property(key, prop_text(entry.params, key)));
    };
    auto nickname = first_of(prop_text(client, "client_nickname"), told("clname"));
    emit_tab_event(tab, "connection:on-private-chat-status",
                   {{"clientId", clid},
                    {"uniqueId", first_of(told("cluid"), prop_text(client, "client_unique_identifier"))},
                    {"nickname", nickname.empty() ? "Unbekannt" : nickname},
                    {"status", entry.name == "notifyclientchatcomposing" ? "composing" : "closed"}});
}

}  // namespace

// Text messages: stores and shows those that arrive, and sends those that the user writes.
void add_chat(Program& program) {
    Router& router = program.router;
    TabRegistry& registry = program.tabs;
    add_chat_pictures(router, registry, painter_of(program));
    registry.follow("notifytextmessage", message_arrived);
    // A partner who reconnects has a new client number. The server keeps the lost login for a while, but
    // nobody reads messages that are sent to it. So messages go to the new number.
    registry.follow("notifycliententerview", [](Tab& tab, const Command& entry) {
        auto who = limited_text(prop_text(entry.params, "client_unique_identifier"));
        bool has_come = prop_i64(entry.params, "cfid") < 1 && prop_i64(entry.params, "reasonid") == 0;
        auto& known = tab.of<ChatState>().last_seen_at;
        if (auto last = known.find(who); has_come && last != known.end()) {
            auto [client, wrote_from, since] = last->second;
            remember_client(tab, who, prop_i64(entry.params, "clid"), wrote_from ? wrote_from : client);
        }
    });
    registry.follow("notifyclientpoke", [](Tab& tab, const Command& entry) {
        remember_client(tab, limited_text(prop_text(entry.params, "invokeruid")),
                        prop_i64(entry.params, "invokerid"));
    });
    registry.follow("notifyclientchatcomposing", status_arrived);
    registry.follow("notifyclientchatclosed", status_arrived);
    // Only the people in a channel receive its messages. So a user who comes back to a channel has missed
    // some, and its history must be read again.
    registry.follow("notifyclientmoved", [](Tab& tab, const Command& entry) {
        const Session& session = tab.session;
        if (prop_i64(entry.params, "clid") == session.own_clid)
            tab.of_login<ReadHistories>().conversations.erase(channel_node_id(session.own_cid));
    });

    router.add("chat:send-message", [&](IpcRequest& request) -> Task<Json> {
        auto tab = find_current_tab(registry, request);
        if (!tab) co_return fail("failure.notConnected");
        auto target = CO_TRY(co_await find_target(tab, request.text("channelId")));
        // The server sends the message back to its author, and only then is it stored and shown.
        CO_TRY(co_await send_request(
            tab, "sendtextmessage",
            {{"targetmode", target.mode}, {"target", target.id}, {"msg", request.text("text")}}));
        co_return nullptr;
    });

    router.add("chat:get-messages", [&](IpcRequest& request) { return get_messages(registry, request); });
    router.add("chat:get-open-conversations", [&](IpcRequest& request) -> Task<Json> {
        auto tab = find_current_tab(registry, request);
        co_return tab ? open_conversations(*tab) : Json::array();
    });
    router.add("chat:keep-draft", [&](IpcRequest& request) -> Task<Json> {
        auto tab = find_current_tab(registry, request);
        if (!tab) co_return nullptr;
        auto& drafts = tab->of<ChatState>().drafts;
        auto conversation = request.text("channelId"), text = request.text("text");
        if (text.empty())
            drafts.erase(conversation);
        else if (drafts.size() < most_drafts || drafts.contains(conversation))
            drafts[conversation] = first_characters(text, longest_draft);
        co_return nullptr;
    });
    // A page reports what the user would lose by leaving the server: unread messages, and a text that the
    // user is typing right now. Only the page knows both.
    router.add("chat:keep-losses", [&](IpcRequest& request) -> Task<Json> {
        if (auto tab = registry.find(request.text("connectionId"))) {
            auto& losses = tab->of<TabLosses>();
            losses.unread = integer_at(request.payload, "unread").value_or(0);
            losses.has_draft = request.flag("hasDraft");
        }
        co_return nullptr;
    });
    router.add("chat:get-drafts", [&](IpcRequest& request) -> Task<Json> {
        auto tab = find_current_tab(registry, request);
        co_return tab ? Json(tab->of<ChatState>().drafts) : Json::object();
    });
    router.add("chat:delete-channel-message",
               [&](IpcRequest& request) { return delete_message(registry, request); });
    router.add("connection:send-private-chat-status",
               [&](IpcRequest& request) { return send_status(registry, request); });

    router.add("chat:clear-messages", [&](IpcRequest& request) -> Task<Json> {
        auto conversation = text_or_member(request.payload, "channelId");
        if (auto tab = find_current_tab(registry, request))
            clear_messages(tab->of<ChatState>(), conversation);
        co_return nullptr;
    });
}

}  // namespace kq
