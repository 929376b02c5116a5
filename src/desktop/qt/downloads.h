#pragma once

#include <QWebEngineDownloadRequest>
#include <map>
#include <string>

#include "desktop/qt/dialogs.h"
#include "runtime/runtime.h"

namespace kq {

// What pages from elsewhere give the user to keep: only those whose world may ask him, and only where he
// chooses. Main thread.
class Downloads {
  public:
    explicit Downloads(Dialogs& dialogs) : dialogs(dialogs) {}

    void save(QWebEngineDownloadRequest& download);

  private:
    bool is_one_too_many(const std::string& world);

    Dialogs& dialogs;
    std::map<std::string, std::pair<Time, int>> counts;  // of this minute, by world
};

}  // namespace kq
