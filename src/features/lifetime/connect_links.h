#pragma once

#include <optional>
#include <string>
#include <vector>

#include "connection/connect_link.h"
#include "features/windows/windows.h"

namespace kq {

// Links that ask the program to connect to a server, from the arguments of this start and of later starts.
// Only the main window's page gets them, because they may have passwords in them. This page asks the user
// before it connects, because any web site can contain such a link.
class ConnectLinks {
  public:
    explicit ConnectLinks(Windows& windows_) : windows(windows_) {}

    void accept(const std::vector<std::string>& arguments);
    // Returns the newest connect link. Each link is returned only once, and only to the main window.
    std::optional<ConnectLink> take(const std::string& window);
    // Returns the text of the newest connect link, even if `take` has already returned the link. Only the
    // main window gets it.
    std::optional<std::string> current(const std::string& window) const;

  private:
    Windows& windows;
    std::optional<ConnectLink> pending;
    std::optional<std::string> latest;
};

}  // namespace kq
