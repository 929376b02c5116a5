#pragma once

#include <QTemporaryDir>
#include <QWebEngineDownloadRequest>
#include <QWebEngineProfile>
#include <map>
#include <memory>
#include <string>

#include "desktop/qt/dialogs.h"
#include "runtime/runtime.h"

namespace kq {

// Handles downloads from outside pages. The user chooses where to save each file. If a page's `PageWorld`
// does not allow file dialogs, its downloads are refused. Main thread.
class Downloads {
  public:
    Downloads(const OpenWindows& windows, Dialogs& dialogs, Runtime& runtime)
        : windows(windows), dialogs(dialogs), runtime(runtime) {}

    void save(const QWebEngineProfile& profile, QWebEngineDownloadRequest& download);

  private:
    Window* find_window(const QWebEngineProfile& profile, const QWebEngineDownloadRequest& download);
    bool count_download(const std::string& world);  // false = too many downloads in this minute
    // Asks the user where to save the downloaded file. `waiting` is an object that is deleted together with
    // the page's window. If that happens before the dialog opens, the file is deleted, too.
    Task<> offer(QPointer<QObject> waiting, decltype(PageWorld::wait_for_dialog) wait_for_dialog,
                 std::weak_ptr<QTemporaryDir> kept, FileDialog place, MessageDialog failure);
    Task<> put(std::shared_ptr<QTemporaryDir> arrived, QString file, MessageDialog failure);
    void tell(MessageDialog failure, const Error& reason);

    const OpenWindows& windows;
    Dialogs& dialogs;
    Runtime& runtime;
    // For each `PageWorld`, by name: when its current minute ends, and how many downloads its pages have
    // started in that minute.
    std::map<std::string, std::pair<Time, int>> counts;
};

}  // namespace kq
