#pragma once

#include <QByteArray>
#include <utility>
#include <vector>

namespace kq {

// Tells the browser, which starts with the first profile, and its helper processes how to behave. They
// only listen to the environment, so it is changed for as long as this lives; programs opened later do not
// see it.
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
