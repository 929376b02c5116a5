#include "features/admin/people.h"
#include "features/admin/requests.h"
#include "session/current_tab.h"

namespace kq {
namespace {

// At most this many names of senders are requested each time a page reads the list of messages. The server
// shuts out clients that send many requests at once.
constexpr int most_asked = 20;

// A cache of the senders' names for one login, by unique id.
struct KnownSenders {
    std::map<std::string, std::string> names;
};

bool is_read(const PropertyMap& row) {
    return first_text(row, {"flag_read"}) == "1";
}

Json message_record(const PropertyMap& row, std::string sender) {
    return {{"id", first_text(row, {"msgid"})},
            {"senderUid", first_text(row, {"cluid"})},
            {"senderName", std::move(sender)},
            {"subject", first_line(row, {"subject"})},
            {"timestamp", first_integer(row, {"timestamp"})},
            {"read", is_read(row)}};
}

Task<Json> list_messages(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(connected_tab(tabs, request));
    auto rows = CO_TRY(co_await ask_for_records(tab, "messagelist"));
    if (request.flag("onlyNew")) std::erase_if(rows, is_read);
    auto names = tab->of_login<KnownSenders>().names;
    Json messages = Json::array();
    for (int asked = 0; auto& row : rows) {
        auto sender = first_text(row, {"cluid"});
        if (!names.contains(sender))
            names[sender] = asked++ < most_asked ? co_await name_of_person(tab, sender) : sender;
        messages.push_back(message_record(row, names[sender]));
    }
    // Do not cache senders whose name is still unknown, so that the next call requests their names again.
    std::erase_if(names, [](auto& known) { return known.first == known.second; });
    tab->of_login<KnownSenders>().names = std::move(names);
    co_return messages;
}

Task<Json> get_message(TabRegistry& tabs, IpcRequest& request) {
    auto id = CO_TRY(required_text(request, "id"));
    auto tab = CO_TRY(connected_tab(tabs, request));
    auto rows = CO_TRY(co_await ask_for_records(tab, "messageget", {{"msgid", id}}));
    if (rows.empty()) co_return fail("failure.messageMissing");
    const auto& row = rows.front();
    CO_TRY(co_await send_if_logged_in(tab, "messageupdateflag", {{"msgid", id}, {"flag", "1"}}));
    auto message = message_record(row, co_await name_of_person(tab, first_text(row, {"cluid"})));
    if (message["id"] == "") message["id"] = id;
    message["read"] = true;
    message["message"] = first_text(row, {"message"});
    co_return message;
}

Task<Json> send_message(TabRegistry& tabs, IpcRequest& request) {
    auto recipient = CO_TRY(required_text(request, "recipientUid"));
    auto subject = CO_TRY(required_text(request, "subject"));
    auto message = CO_TRY(required_text(request, "message"));
    co_return co_await carry_out(tabs, request, "messageadd",
                                 {{"cluid", recipient}, {"subject", subject}, {"message", message}});
}

Task<Json> delete_message(TabRegistry& tabs, IpcRequest& request) {
    auto id = CO_TRY(required_text(request, "id"));
    co_return co_await carry_out(tabs, request, "messagedel", {{"msgid", id}});
}

}  // namespace

const AdminRequests offline_message_requests = {
    {"connection:list-offline-messages", list_messages},
    {"connection:get-offline-message", get_message},
    {"connection:send-offline-message", send_message},
    {"connection:delete-offline-message", delete_message},
};

}  // namespace kq
