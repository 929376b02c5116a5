#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "session/session.h"

namespace kq {

// Names of people and channels for texts that the user reads. A person's name is a link that they can click.
// A nickname cannot contain characters that would end this link.
std::string client_link(std::int64_t clid, std::string_view nickname, std::string_view unique_id);
// Returns a link with the client's name. The nickname and unique id come from the notification, or from the
// session if the notification does not contain them.
std::string client_display_name(const Session& session, std::int64_t clid, const PropertyMap& notification);
std::string client_display_name_by_id(const Session& session, std::int64_t clid);
std::string invoker_display_name(const PropertyMap& notification);  // "" if the notification names no person
std::string channel_display_name(const Session& session, std::int64_t cid);

}  // namespace kq
