#pragma once

#include <string>

namespace kq {

// Keeps the sockets of pages from the internet away from this computer and the user's own network. For all
// else that such pages load, the browser does that itself, see browser_start.cpp. When a page asks for a
// socket, its host name has not been looked up yet. So the earlier answers of name servers are remembered,
// and later answers must not break what was decided by them.
//
// Returns whether a page from the host `asker` may open a socket to `host`. If so, `host` leads the browser
// to no local address for a while, unless the page itself is from the local network.
bool may_open_socket(const std::string& host, const std::string& asker);

// Call this when no page from the internet is open any more. All names may then lead to other addresses.
void forget_names();

}  // namespace kq
