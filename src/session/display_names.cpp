/*
 * Builds the names that texts show for people and channels. The functions for people all end in
 * `client_link`, which strips what could break the link markup, while channel names are returned
 * as stored. Data from a notification takes precedence over the session, and numbered placeholders
 * stand in for missing names.
 */
#include "session/display_names.h"

#include "base/clean_text.h"
#include "base/text.h"
#include "session/properties.h"

namespace kq {

std::string client_link(std::int64_t clid, std::string_view nickname, std::string_view unique_id) {
    // Removes brackets from a nickname or a unique id. In the link below, they could end the link too early
    // or begin another one.
    auto without_brackets = [](std::string_view text) {
        // Trimming comes last because removing brackets can expose spaces: "[ ]" becomes empty and
        // gets the placeholder label.
        std::string kept = clean_line(text);
        std::erase_if(kept, [](char c) { return c == '[' || c == ']'; });
        return std::string(trim(kept));
    };
    auto label = without_brackets(nickname);
    if (label.empty()) label = "Client " + (clid >= 1 ? std::to_string(clid) : "?");
    return "[URL=client://" + std::to_string(std::max<std::int64_t>(clid, 0)) + "/" +
           without_brackets(unique_id) + "~" + percent_encode(label) + "]" + label + "[/URL]";
}

std::string client_display_name(const Session& session, std::int64_t clid, const PropertyMap& notification) {
    auto client = session.clients.find(clid);
    auto known = [&](const std::string& key) {
        auto said = prop_text(notification, key);
        // Each property is chosen separately, so the nickname can come from the notification and
        // the unique id from the session.
        return !said.empty() || !client ? said : prop_text(*client, key);
    };
    auto nickname = known("client_nickname");
    return client_link(clid, nickname.empty() ? "Client " + std::to_string(clid) : nickname,
                       known("client_unique_identifier"));
}

std::string client_display_name_by_id(const Session& session, std::int64_t clid) {
    return client_display_name(session, clid, {});
}

std::string invoker_display_name(const PropertyMap& notification) {
    auto name = prop_text(notification, "invokername");
    if (trim(name).empty()) return "";
    return client_link(prop_i64(notification, "invokerid"), name, prop_text(notification, "invokeruid"));
}

// The name is not cleaned here. A caller that puts it into text with links must quote it, as the
// event log does.
std::string channel_display_name(const Session& session, std::int64_t cid) {
    auto channel = session.channels.find(cid);
    auto name = channel ? prop_text(*channel, "channel_name") : "";
    return name.empty() ? "Channel " + std::to_string(cid) : name;
}

}  // namespace kq
