#pragma once

#include <string>

namespace kq {

// Keeps pages from the internet from opening sockets to this computer or the user's own network. For
// everything else that such pages load, the browser checks that itself, see browser_start.cpp. When a page
// opens a socket, its host name has not been looked up yet. So the program remembers earlier answers of the
// name servers, decides by them, and then refuses later answers that contradict the decision.
//
// Returns whether a page from the host `asker` may open a socket to `host`. If it may, `host` cannot lead to
// a local address for a while, unless the page itself is from the local network.
bool may_open_socket(const std::string& host, const std::string& asker);

// Call this when no page from the internet is open any more. All names may then lead to other addresses.
void forget_names();

}  // namespace kq
