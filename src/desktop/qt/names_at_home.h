#pragma once

#include <string>

namespace kq {

// The browser itself keeps what pages from the internet load away from addresses at home, see
// browser_start.cpp, but not their sockets. When one is asked for nobody has looked up its name yet, so what
// name servers have answered is remembered, and what they answer next is held to it.
//
// Whether a page from the host `asker` may open a socket to `host`. If so, and unless the page is from home
// itself, the name leads the browser to no address there for a while.
bool may_open_socket(const std::string& host, const std::string& asker);

// When no page from the internet is left: a name may lead elsewhere by the next time.
void forget_names();

}  // namespace kq
