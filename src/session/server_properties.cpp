#include "session/server_properties.h"

#include <array>

#include "base/clean_text.h"
#include "base/numbers.h"
#include "base/text.h"
#include "session/properties.h"
#include "session/publication.h"
#include "session/tabs.h"

namespace kq {

namespace {

constexpr std::pair<const char*, std::string Session::*> text_properties[] = {
    {"virtualserver_name", &Session::server_name},
    {"virtualserver_version", &Session::server_version},
    {"virtualserver_platform", &Session::server_platform},
    {"virtualserver_hostbanner_gfx_url", &Session::hostbanner_gfx_url},
    {"virtualserver_hostbanner_url", &Session::hostbanner_url},
    {"virtualserver_hostbutton_url", &Session::hostbutton_url},
    {"virtualserver_hostbutton_gfx_url", &Session::hostbutton_gfx_url},
    {"virtualserver_hostbutton_tooltip", &Session::hostbutton_tooltip},
};
constexpr std::pair<const char*, std::int64_t Session::*> number_properties[] = {
    {"virtualserver_maxclients", &Session::max_clients},
    {"virtualserver_clientsonline", &Session::clients_online},
    {"virtualserver_channelsonline", &Session::channels_online},
    {"virtualserver_hostbanner_mode", &Session::hostbanner_mode},
    {"virtualserver_hostbanner_gfx_interval", &Session::hostbanner_gfx_interval},
    {"virtualserver_icon_id", &Session::icon_id},
};

}  // namespace

void apply_server_properties(Tab& tab, const PropertyMap& properties) {
    Session& session = tab.session;
    for (auto [key, field] : text_properties)
        if (auto found = properties.find(key); found != properties.end())
            session.*field = limited_text(clean_property(key, found->second));
    for (auto [key, field] : number_properties)
        if (auto found = properties.find(key); found != properties.end())
            session.*field = parse_integer(trim(found->second)).value_or(session.*field);
    if (auto uptime = parse_integer(trim(prop_text(properties, "virtualserver_uptime")));
        uptime && *uptime >= 0)
        session.uptime = {*uptime, tab.registry.runtime.now()};
    if (std::exchange(session.label, session.shown_name()) != session.label) publish_tabs(tab.registry);
    publish_session_state(tab);
}

void reset_server_properties(Session& session) {
    for (auto [key, field] : text_properties) (session.*field).clear();
    for (auto [key, field] : number_properties) session.*field = 0;
    session.uptime.reset();
}

void apply_client_list(Tab& tab, const std::vector<PropertyMap>& clients) {
    Session& session = tab.session;
    if (session.clients.empty()) {
        session.clients.assign(clients);
    } else {
        for (const PropertyMap& client : clients) {
            auto clid = prop_int(client, "clid");
            if (auto known = session.clients.find(clid)) {
                for (const auto& [key, value] : client)
                    if (!known->contains(key)) session.clients.set(clid, key, value);
            } else if (clid > 0 && clid == session.own_clid) {
                session.clients.merge(client);
            }
        }
    }
    if (auto own = session.clients.find(session.own_clid); own && session.own_clid > 0)
        session.own_cid = prop_int(*own, "cid");
    publish_session_state(tab);
}

std::string license_class_code(std::int64_t license_class) {
    constexpr std::array codes = {"none", "NPG", "CGL", "ATHP", "ATS"};
    return license_class > 0 && license_class < std::int64_t(codes.size()) ? codes[std::size_t(license_class)]
                                                                           : codes[0];
}

}  // namespace kq
