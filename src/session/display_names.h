#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "session/session.h"

namespace kq {

// How texts for the user name people and channels. A person's name is a link that the pages make clickable; a
// nickname cannot break out of that link.
std::string client_link(std::int64_t clid, std::string_view nickname, std::string_view unique_id);
// If the notification has other data about the client than the session, that of the notification counts.
std::string client_display_name(const Session& session, std::int64_t clid, const PropertyMap& notification);
std::string client_display_name_by_id(const Session& session, std::int64_t clid);
std::string invoker_display_name(const PropertyMap& notification);  // "" when the notification names nobody
std::string channel_display_name(const Session& session, std::int64_t cid);

}  // namespace kq
