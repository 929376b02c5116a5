#include "features/info/panel.h"

#include "base/moment.h"
#include "base/translations.h"
#include "features/features.h"
#include "features/info/channel_view.h"
#include "features/info/client_view.h"
#include "features/info/licences.h"
#include "features/program.h"
#include "features/windows/windows.h"
#include "session/node_ids.h"
#include "session/properties.h"
#include "session/publication.h"
#include "session/refusals.h"

namespace kq {
namespace {

constexpr std::size_t most_properties = 256;  // a limit against malicious servers

using namespace std::chrono_literals;

// Finds a channel's description in the rows of the server's answer. Returns nullopt if there is none. Some
// servers do not mark their answers, so messages about other channels may be among the rows. These are
// skipped.
std::optional<std::string> description_in(const std::vector<PropertyMap>& rows, std::int64_t cid) {
    for (const auto& row : rows)
        if (auto text = row.find("channel_description");
            text != row.end() && (!row.contains("cid") || prop_int(row, "cid") == cid))
            return text->second;
    return {};
}

Json without_clock(Json view) {
    if (view.is_object()) view.erase("onlineSince");
    return view;
}

void show_selection(const Info& info, Tab& tab) {
    auto& state = tab.of_login<InfoState>();
    Json view = node_view(info, tab, state.selected);
    if (view.is_null()) return;
    Json known = without_clock(view);
    if (std::exchange(state.shown, known) == known) return;
    finish_publication(tab);
    if (client_of_node(state.selected))
        emit_tab_event(tab, "connection:on-user-info-changed", {{"userInfo", std::move(view)}});
    else
        emit_tab_event(tab, "connection:on-channel-info-changed", {{"channelInfo", std::move(view)}});
}

// Reads a changed description, but only if the info panel shows the channel. For any other channel, the page
// requests the description when the user selects the channel.
Task<> read_description(const Info& info, std::shared_ptr<Tab> tab, std::int64_t cid) {
    auto& state = tab->of_login<InfoState>();
    if (channel_of_node(state.selected) != cid || std::exchange(state.is_reading, true)) co_return Result<>();
    // Debounce: wait before requesting the description, because somebody may save it again and again.
    co_await info.tabs.runtime.sleep_for(milliseconds(500));
    tab->of_login<InfoState>().is_reading = false;
    if (tab->session.is_connected()) (void)co_await ask_for_channel(info, tab, cid);
    co_return Result<>();
}

void follow_news(const Info& info) {
    auto& tabs = info.tabs;
    for (auto name : {"initserver", "notifyserveredited", "notifyserverupdated"})
        tabs.follow(name, [](Tab& tab, const Command& news) { keep_server_properties(tab, news.params); });

    tabs.follow("notifychanneldescriptionchanged", [&](Tab& tab, const Command& news) {
        auto cid = prop_int(news.params, "cid");
        if (news.params.contains("channel_description"))
            tab.session.channels.set(cid, "channel_description",
                                     prop_text(news.params, "channel_description"));
        else
            tab.registry.runtime.spawn(read_description(info, tab.shared_from_this(), cid));
        refresh_panel(info, tab);
    });
    tabs.follow("notifyclientleftview", [&](Tab& tab, const Command& news) {
        tab.of_login<InfoState>().client_connections.erase(prop_int(news.params, "clid"));
        refresh_panel(info, tab);
    });
    for (auto name :
         {"notifychannelmoved", "notifychanneledited", "notifychannelcreated", "notifychannelpasswordchanged",
          "notifyclientupdated", "notifyclientmoved", "notifycliententerview", "notifyservergroupclientadded",
          "notifyservergroupclientdeleted", "notifyclientchannelgroupchanged", "notifyservergrouplist",
          "notifychannelgrouplist"})
        tabs.follow(name, [&](Tab& tab, const Command&) { refresh_panel(info, tab); });
}

}  // namespace

void keep_server_properties(Tab& tab, const PropertyMap& properties) {
    auto& known = tab.of_login<InfoState>().server;
    for (const auto& [key, value] : properties)
        if (key == "virtualserver_password")
            known["virtualserver_flag_password"] = value.empty() ? "0" : "1";
        else if (key.starts_with("virtualserver_") && (known.size() < most_properties || known.contains(key)))
            known[key] = limited_text(value);
}

Json node_view(const Info& info, const Tab& tab, std::string_view node) {
    if (auto cid = channel_of_node(node)) return channel_view(tab.session, *cid);
    if (auto clid = client_of_node(node))
        return client_view(tab.session, *clid, unix_milliseconds() / 1000, info.badge_service);
    return nullptr;
}

void select_node(const Info& info, Tab& tab, std::string node) {
    auto& state = tab.of_login<InfoState>();
    // Remember the node that the user has selected in the tree, for example a channel, and what the info
    // panel shows of it. The page requests this data by itself, and gets an event only if the data change
    // later.
    state.shown = without_clock(node_view(info, tab, node));
    state.selected = std::move(node);
}

void refresh_panel(const Info& info, Tab& tab) {
    auto& state = tab.of_login<InfoState>();
    if (state.selected.empty()) return;
    state.refreshes.act(tab.registry.runtime,
                        [&info, kept = tab.shared_from_this()] { show_selection(info, *kept); });
}

void merge_channel(const Info& info, Tab& tab, std::int64_t cid, const PropertyMap& fresh) {
    for (const auto& [key, value] : fresh)
        if (key.starts_with("channel_") && key != "channel_order") tab.session.channels.set(cid, key, value);
    publish_session_state(tab);
    refresh_panel(info, tab);
}

Task<PropertyMap> ask_for_channel(const Info& info, std::shared_ptr<Tab> tab, std::int64_t cid) {
    Parameters params{{"cid", std::to_string(cid)}};
    auto description = begin_request(*tab, "channelgetdescription", params);
    auto until = info.tabs.runtime.now() + 8s;
    auto rows = co_await send_request(tab, "channelinfo", params, {}, 10s);
    auto told = description ? co_await description->wait(until) : std::nullopt;
    auto text = told && *told ? description_in(**told, cid) : std::nullopt;
    if (!rows && !text) co_return std::unexpected(rows.error());
    PropertyMap channel = rows && !rows->empty() ? std::move(rows->front()) : PropertyMap();
    if (text) {
        channel["channel_description"] = *text;
    } else if (told && !*told && refusal_kind(told->error()) == refusal::not_allowed) {
        channel.erase("channel_description");
        if (auto known = tab->session.channels.change(cid)) known->erase("channel_description");
    } else if (auto known = tab->session.channels.find(cid);
               known && known->contains("channel_description")) {
        channel.try_emplace("channel_description", prop_text(*known, "channel_description"));
    } else if (told && *told) {
        channel.try_emplace("channel_description", "");
    }
    merge_channel(info, *tab, cid, channel);
    co_return channel;
}

void add_requests(Router& router, const Info& info, const InfoRequests& requests) {
    for (auto [channel, handler] : requests)
        router.add(channel, [&info, handler](IpcRequest& request) { return handler(info, request); });
}

void add_info_requests(Router& router, const Info& info) {
    follow_news(info);
    add_requests(router, info, info_requests);
}

void add_info(Program& program) {
    add_info_requests(program.router, program.keep<Info>(program.tabs, program.services.forum));
    look_up_licences(program.connections, program.http, program.services.licence);
    program.windows.add({.label = "dialog-client-connection-info",
                         .size = {560, 620},
                         .minimum = {460, 360},
                         .title = "window.clientConnectionInfo",
                         .adapt = [](WindowRequest& opening, const IpcRequest& request) {
                             if (auto nickname = dialog_parameter(request, "nickname"); !nickname.empty())
                                 opening.title = lookup_translation("connInfo.client.titleWithNick",
                                                                    {{"nickname", nickname}});
                         }});
    program.windows.add(
        {"dialog-server-connection-info", {560, 600}, {460, 360}, "window.serverConnectionInfo"});
}

}  // namespace kq
