#pragma once

#include <QByteArray>
#include <utility>
#include <vector>

namespace kq {

// Sets options for the browser, which starts with the first profile, and for its helper processes. They read
// these options only from environment variables. The destructor restores the variables, so programs that are
// opened later do not see them.
class BrowserStart {
  public:
    BrowserStart();
    ~BrowserStart();
    BrowserStart(const BrowserStart&) = delete;
    BrowserStart& operator=(const BrowserStart&) = delete;

  private:
    void prepend(const char* variable, const QByteArray& ours, char separator);

    std::vector<std::pair<const char*, QByteArray>> before;
};

}  // namespace kq
