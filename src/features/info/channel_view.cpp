/*
 * Turns the properties that a session holds for a channel into JSON for pages, once as a short
 * summary and once as the data of an edit form. The summary looks the channel up by its id. The
 * form gets the properties from its caller and uses the session only to list the neighbouring
 * channels. Both take their limits for clients from the same helper, which returns either a word
 * or a number. The powers are read from separate permission rows and handed to the form as a
 * finished JSON value. Nothing here changes the session.
 */
#include "features/info/channel_view.h"

#include <algorithm>

#include "base/text.h"
#include "session/channel_order.h"
#include "session/node_ids.h"
#include "session/properties.h"

namespace kq {
namespace {

// The position in this list is the codec's number in the protocol, so the order must stay as it
// is.
constexpr std::array codecs = {"Speex Narrowband", "Speex Wideband", "Speex Ultra-Wideband",
                               "CELT Mono",        "Opus Voice",     "Opus Music"};

// Without a codec property the number 4 is used, and without a quality the number 6, which gives
// "Opus Voice (Qualität 6)". A number outside the list stays visible: 9 becomes "Codec 9".
std::string codec_text(const PropertyMap& channel) {
    auto codec = integer_of(channel, "channel_codec", 4);
    // Both bounds are checked before the cast, because a negative number would turn into a huge
    // index.
    auto name = codec >= 0 && codec < std::int64_t(codecs.size()) ? codecs[std::size_t(codec)]
                                                                  : "Codec " + std::to_string(codec);
    return name + " (Qualität " + std::to_string(integer_of(channel, "channel_codec_quality", 6)) + ")";
}

std::vector<std::string> labels(const PropertyMap& channel) {
    std::vector<std::string> labels;
    if (is_set(channel, "channel_flag_default")) labels.push_back("Standard");
    // The permanent flag wins over the semi-permanent one. "Temporär" is only claimed if the
    // permanent flag was sent and is not set; if neither flag is known, there is no label for the
    // type.
    if (is_set(channel, "channel_flag_permanent"))
        labels.push_back("Permanent");
    else if (is_set(channel, "channel_flag_semi_permanent"))
        labels.push_back("Semi-Permanent");
    else if (channel.contains("channel_flag_permanent"))
        labels.push_back("Temporär");
    if (is_set(channel, "channel_flag_password")) labels.push_back("Passwort");
    // A missing property says nothing about encryption, so it gets no label at all.
    if (channel.contains("channel_codec_is_unencrypted"))
        labels.push_back(is_set(channel, "channel_codec_is_unencrypted") ? "Unverschlüsselt"
                                                                         : "Verschlüsselt");
    return labels;
}

// Gives a number only if the flag was sent and is not set: flag 0 with a maximum of 32 gives 32.
// Without the flag the channel counts as unlimited, whatever the maximum says.
Json max_clients(const PropertyMap& channel) {
    constexpr const char* unlimited = "channel_flag_maxclients_unlimited";
    if (!channel.contains(unlimited) || is_set(channel, unlimited)) return "unlimited";
    return integer_of(channel, "channel_maxclients");
}

// "inherited" is checked first and so wins if both flags are set. The number counts only if at
// least one of the flags was sent and none is set.
Json max_family_clients(const PropertyMap& channel) {
    constexpr const char *inherited = "channel_flag_maxfamilyclients_inherited",
                         *unlimited = "channel_flag_maxfamilyclients_unlimited";
    if (is_set(channel, inherited)) return "inherited";
    if (is_set(channel, unlimited) || (!channel.contains(inherited) && !channel.contains(unlimited)))
        return "unlimited";
    return integer_of(channel, "channel_maxfamilyclients");
}

// The other channels with the same parent, in the order in which they are shown. The user can put this
// channel above or below each of them.
Json siblings(const Session& session, const PropertyMap& channel) {
    auto cid = integer_of(channel, "cid"), parent = channel_parent_id(channel);
    // `found`, `names` and, further down, `places` share their indexes: entry i is the same
    // channel in all three. The pointers lead into the session's own channels, which do not change
    // during this function.
    std::vector<const PropertyMap*> found;
    std::vector<std::string> names;
    for (const auto& other : session.channels)
        if (other.id != cid && channel_parent_id(other.properties) == parent) {
            found.push_back(&other.properties);
            names.push_back(lower(prop_text(other.properties, "channel_name")));
        }
    std::vector<Sibling> places;
    for (std::size_t i = 0; i < found.size(); ++i) {
        // Example: 5, 7 and 9 stand below one another and the user edits 7. Channel 9 has the
        // order 7, so it gets the order of 7, which is 5. The remaining chain 5, 9 then has no
        // gap.
        auto order = prop_int(*found[i], "channel_order");
        // `channel_order` is the id of the channel directly above. The list leaves out `cid`, the channel
        // that the user edits. So if `cid` is directly above this channel, use the id of the channel above
        // `cid` instead.
        places.push_back({prop_int(*found[i], "cid"),
                          order == cid ? prop_int(channel, "channel_order") : order, names[i]});
    }
    Json list = Json::array();
    // The order comes back as indexes into `places`, which also fit `found`. The name is read
    // again from there, because `names` has only the lower-case form.
    for (auto i : display_order(places))
        list.push_back(
            {{"channelId", channel_node_id(places[i].cid)}, {"name", prop_text(*found[i], "channel_name")}});
    return list;
}

}  // namespace

Json channel_view(const Session& session, std::int64_t cid) {
    auto channel = session.channels.find(cid);
    if (!channel) return nullptr;
    return {{"id", channel_node_id(cid)},
            {"name", prop_text(*channel, "channel_name")},
            {"topic", prop_text(*channel, "channel_topic")},
            {"description", prop_text(*channel, "channel_description")},
            {"codec", codec_text(*channel)},
            {"properties", labels(*channel)},
            {"currentClients", std::ranges::count_if(session.clients,
                                                     [&](const auto& client) {
                                                         // Counts only people directly in this channel;
                                                         // people in its subchannels have another `cid`.
                                                         return prop_int(client.properties, "cid") == cid;
                                                     })},
            {"maxClients", max_clients(*channel)},
            {"moderated", integer_of(*channel, "channel_needed_talk_power") > 0}};
}

// Sets every power to 0 first, so the result has all keys of `needed_powers` even if there are no
// rows. Rows with other permissions are ignored, and if a permission occurs twice, the last row
// wins.
Json read_needed_powers(const std::vector<PropertyMap>& permissions) {
    Json powers;
    for (auto [key, permission] : needed_powers) powers[key] = 0;
    for (const PropertyMap& row : permissions) {
        // Rows can name the permission and its value in two ways, and the two choices are made
        // separately for each row.
        auto name = prop_text(row, row.contains("permsid") ? "permsid" : "permname");
        for (auto [key, permission] : needed_powers)
            if (name == permission)
                powers[key] = integer_of(row, row.contains("permvalue") ? "permvalue" : "value");
    }
    return powers;
}

// Gives the form raw numbers where the summary has texts, for example for the codec. The fallbacks
// for codec and quality must match those in `codec_text`, or the two would show different values
// for the same channel.
Json channel_form(const Session& session, const PropertyMap& channel, Json powers) {
    auto order = integer_of(channel, "channel_order");
    auto description = channel.find("channel_description");
    // The icon id is cast to 32 bits without a sign, so a stored -2 becomes 4294967294. A channel
    // without type flags counts as temporary here, while `labels` stays silent. `encrypted` is
    // true only if the server sent the property and it is not set. An empty `orderAfterChannelId`
    // means that no channel is above this one.
    return {{"channelId", channel_node_id(prop_int(channel, "cid"))},
            {"name", prop_text(channel, "channel_name")},
            {"passwordSet", is_set(channel, "channel_flag_password")},
            {"topic", prop_text(channel, "channel_topic")},
            {"description", description == channel.end() ? Json() : Json(description->second)},
            {"phoneticName", prop_text(channel, "channel_name_phonetic")},
            {"iconId", std::uint32_t(integer_of(channel, "channel_icon_id"))},
            {"channelType", is_set(channel, "channel_flag_permanent")        ? "permanent"
                            : is_set(channel, "channel_flag_semi_permanent") ? "semi-permanent"
                                                                             : "temporary"},
            {"isDefault", is_set(channel, "channel_flag_default")},
            {"orderAfterChannelId", order > 0 ? channel_node_id(order) : ""},
            {"siblings", siblings(session, channel)},
            {"neededTalkPower", integer_of(channel, "channel_needed_talk_power")},
            {"codec", integer_of(channel, "channel_codec", 4)},
            {"codecQuality", integer_of(channel, "channel_codec_quality", 6)},
            {"encrypted", channel.contains("channel_codec_is_unencrypted") &&
                              !is_set(channel, "channel_codec_is_unencrypted")},
            {"deleteDelay", integer_of(channel, "channel_delete_delay", 60)},
            {"maxClients", max_clients(channel)},
            {"maxFamilyClients", max_family_clients(channel)},
            {"neededPowers", std::move(powers)}};
}

}  // namespace kq
