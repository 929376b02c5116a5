#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "session/session.h"

namespace kq {

// Adds a line to the tab's event log. The levels are "info", "warn", "error", and "system" for events of the
// connection itself.
void log_event(Tab& tab, const Words& line, std::string_view level);

// These functions add lines about events on the server. `notification` contains the person who has caused the
// event, and the reason.
void log_client_moved(Tab& tab, std::int64_t clid, std::int64_t from, std::int64_t to,
                      const PropertyMap& notification);
void log_client_entered(Tab& tab, std::int64_t clid, std::int64_t from, std::int64_t to,
                        const PropertyMap& notification);
void log_client_left(Tab& tab, std::int64_t clid, std::int64_t from, std::int64_t reason,
                     const PropertyMap& notification);
void log_channel_change(Tab& tab, std::string_view name, const std::string& channel,
                        const PropertyMap& notification);

// Returns other people's text in a safe form for the event log. It cannot begin a link or change the writing
// direction of the text after it.
std::string quoted_in_log(std::string_view text);
Words quoted_words(Words words);

std::string format_duration_short(std::int64_t seconds);  // "1d 2h 3m 4s", "1 д 2 ч 3 мин 4 с"

}  // namespace kq
