#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "session/session.h"

namespace kq {

// How texts for the user name people and channels. People are named by a link that the pages make clickable;
// a nickname cannot break out of it.
std::string client_link(std::int64_t clid, std::string_view nickname, std::string_view unique_id);
// What the notification says of the client counts more than what the session knows.
std::string client_display_name(const Session& session, std::int64_t clid, const PropertyMap& notification);
std::string client_display_name_by_id(const Session& session, std::int64_t clid);
std::string invoker_display_name(const PropertyMap& notification);  // "" when there is none
std::string channel_display_name(const Session& session, std::int64_t cid);

}  // namespace kq
