#include "desktop/qt/downloads.h"

#include <QStorageInfo>
#include <QWebEnginePage>

#include "base/clean_text.h"
#include "base/log.h"
#include "base/new_file.h"
#include "base/system_error.h"
#include "base/text.h"
#include "base/translations.h"
#include "desktop/qt/conversions.h"
#include "desktop/qt/main_thread.h"

namespace kq {
namespace {

constexpr int most_downloads = 10;  // per minute, for all pages with the same `PageWorld`

}  // namespace

// Downloads a file into a temporary folder, and then asks the user where to save it. If the browser asked the
// user before the download, all pages would hang until the answer. The temporary folder is not in the home
// folder: that may be on a slow network share, which could block all windows.
void Downloads::save(const QWebEngineProfile& profile, QWebEngineDownloadRequest& download) {
    auto* window = find_window(profile, download);
    if (!window || window->world().file_dialog_title.empty() || !window->isVisible()) return;
    if (!count_download(window->world().name)) return;

    MessageDialog failure{.kind = MessageDialog::Kind::error,
                          .window = window->label(),
                          .title = window->world().file_dialog_title,
                          .buttons = {lookup_translation("common.close")}};
    auto place = std::make_shared<QTemporaryDir>("/var/tmp/talvori-kq-download-XXXXXX");
    // Without a temporary folder, the browser would save the file in the user's own download folder.
    if (!place->isValid()) return tell(std::move(failure), make_error(place->errorString().toStdString()));
    QObject::connect(&download, &QWebEngineDownloadRequest::receivedBytesChanged, window, [&download, place] {
        if (QStorageInfo(place->path()).bytesAvailable() < left_for_settings) download.cancel();
    });
    // If the window closes, the program cannot ask the user where to save the file. So it cancels the
    // download.
    QObject::connect(window, &QObject::destroyed, &download, [&download](QObject* gone) {
        QObject::disconnect(&download, nullptr, gone, nullptr);
        download.cancel();
    });
    const std::string name = safe_file_name(download.downloadFileName().toStdString());
    download.setDownloadDirectory(place->path());
    download.setDownloadFileName("file");
    QObject::connect(&download, &QWebEngineDownloadRequest::isFinishedChanged, window,
                     [this, &download, window, place, name, failure] {
                         // The download has ended, so disconnect its event handlers. They hold references to
                         // the temporary folder, which would otherwise exist until the window closes.
                         QObject::disconnect(&download, nullptr, window, nullptr);
                         if (download.state() != QWebEngineDownloadRequest::DownloadCompleted) {
                             log_warning("[main] a file of " + window->world().name + " has not arrived: " +
                                         download.interruptReasonString().toStdString());
                             if (download.interruptReason() == QWebEngineDownloadRequest::FileNoSpace ||
                                 QStorageInfo(place->path()).bytesAvailable() < left_for_settings)
                                 tell(failure, system_error(ENOSPC).error());
                             return;
                         }
                         // If the window closes before the user is asked where to save the downloaded file,
                         // the file is deleted.
                         auto* waiting = new QObject(window);
                         QObject::connect(waiting, &QObject::destroyed, [place] {});
                         runtime.spawn(offer(waiting, window->world().wait_for_dialog, place,
                                             {.kind = FileDialog::Kind::save,
                                              .window = window->label(),
                                              .title = window->world().file_dialog_title,
                                              .start = name},
                                             failure));
                     });
    download.accept();
}

// The window whose page has requested the download, or null if it is closed by now.
Window* Downloads::find_window([[maybe_unused]] const QWebEngineProfile& profile,
                               [[maybe_unused]] const QWebEngineDownloadRequest& download) {
#if QT_VERSION < QT_VERSION_CHECK(6, 8, 0)  // there, `page` crashes if the page no longer exists
    // Windows with the same profile belong to the same plugin, so any of them can ask where to save the file.
    // The first one usually stays open the longest.
    for (auto& [label, window] : windows)
        if (window->isVisible() && window->page()->profile() == &profile &&
            !window->world().file_dialog_title.empty())
            return window;
    return nullptr;
#else
    return qobject_cast<Window*>(QWebEngineView::forPage(download.page()));
#endif
}

Task<> Downloads::offer(QPointer<QObject> waiting, decltype(PageWorld::wait_for_dialog) wait_for_dialog,
                        std::weak_ptr<QTemporaryDir> kept, FileDialog place, MessageDialog failure) {
    if (wait_for_dialog) co_await wait_for_dialog();
    on_main_thread([=, this] {
        auto arrived = kept.lock();
        if (!arrived) return;
        delete waiting;
        dialogs.choose_files(place, [=, this](const QStringList& chosen) {
            for (const QString& file : chosen) runtime.spawn(put(arrived, file, failure));
        });
    });
    co_return Result<>();
}

// Saves the file where the user wants it. The disk may be slow or full, so an existing file stays until the
// new one is complete.
Task<> Downloads::put(std::shared_ptr<QTemporaryDir> arrived, QString file, MessageDialog failure) {
    auto saved = co_await runtime.on_thread([&]() -> Result<> {
        auto made = TRY(NewFile::create_document(file.toStdString(), "." + random_hex(8) + ".part"));
        TRY(made.take(arrived->filePath("file").toStdString()));
        return made.finish(made.replaces());
    });
    if (!saved) on_main_thread([=, this, reason = saved.error()] { tell(failure, reason); });
    co_return saved;
}

void Downloads::tell(MessageDialog failure, const Error& reason) {
    failure.text = say(make_error("failure.fileWrite", {{"reason", reason}}));
    dialogs.show_message(failure, [](auto) {});
}

bool Downloads::count_download(const std::string& world) {
    auto& [minute_end, count] = counts[world];
    if (Clock::now() > minute_end) {
        minute_end = Clock::now() + std::chrono::minutes(1);
        count = 0;
    }
    return ++count <= most_downloads;
}

}  // namespace kq
