#pragma once

#include <string>

namespace kq {

// Keeps pages from the internet from opening sockets to this computer or the user's own network. The browser
// itself checks everything else that such pages load, see browser_start.cpp.
//
// Returns whether a page from the host `asker` may open a socket to `host`. The IP address of `host` is not
// known yet. So the answer depends on the addresses to which this name has led before. If the page may open
// the socket, local addresses in later DNS answers for `host` are blocked for a while. For pages from the
// user's own network, the answer is always yes.
bool may_open_socket(const std::string& host, const std::string& asker);

// Forgets everything about all host names. DNS answers for them may then contain local addresses again. Call
// this when no page from the internet is open.
void forget_names();

}  // namespace kq
