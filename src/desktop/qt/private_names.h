#pragma once

#include <string>

namespace kq {

// Keeps pages from the internet from opening sockets to this computer or the user's own network. The browser
// itself checks everything else that such pages load, see browser_start.cpp, but not sockets. When a page
// opens a socket, the IP address of the host is not known yet. So the program looks at the addresses to which
// the host name has led before. If it then allows the socket, it blocks local addresses in later DNS answers
// for this name.
//
// Returns whether a page from the host `asker` may open a socket to `host`. If it may, `host` cannot lead to
// a local address for a while, unless the page itself is from the local network.
bool may_open_socket(const std::string& host, const std::string& asker);

// Forgets all host names, so that none of them is kept from leading to a local address any more. Call this
// when no page from the internet is open.
void forget_names();

}  // namespace kq
