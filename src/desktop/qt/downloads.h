#pragma once

#include <QTemporaryDir>
#include <QWebEngineDownloadRequest>
#include <map>
#include <memory>
#include <string>

#include "desktop/qt/dialogs.h"
#include "runtime/runtime.h"

namespace kq {

// Downloads from pages of others. Only pages whose world may ask the user can offer a file, and it is saved
// only where the user chooses. Main thread.
class Downloads {
  public:
    Downloads(Dialogs& dialogs, Runtime& runtime) : dialogs(dialogs), runtime(runtime) {}

    void save(QWebEngineDownloadRequest& download);

  private:
    bool is_one_too_many(const std::string& world);
    // Asks the user where to save the file, unless the page's window has closed by then: `waiting` and the
    // file go with it.
    Task<> offer(QPointer<QObject> waiting, decltype(PageWorld::may_ask) may_ask,
                 std::weak_ptr<QTemporaryDir> kept, FileDialog place, MessageDialog failure);
    Task<> put(std::shared_ptr<QTemporaryDir> arrived, QString file, MessageDialog failure);
    void tell(MessageDialog failure, const Error& reason);

    Dialogs& dialogs;
    Runtime& runtime;
    // By world: when the minute ends, and the downloads in it.
    std::map<std::string, std::pair<Time, int>> counts;
};

}  // namespace kq
