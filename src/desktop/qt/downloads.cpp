#include "desktop/qt/downloads.h"

#include <QFileInfo>
#include <QTemporaryDir>
#include <QWebEnginePage>
#include <memory>

#include "base/log.h"
#include "desktop/qt/conversions.h"

namespace kq {
namespace {

constexpr int most_downloads = 10;  // of a world in a minute

void move_file(const QString& from, const QString& to) {
    QFile::remove(to);  // the dialog has asked
    if (QFile arrived(from); !arrived.rename(to))
        log_error("[main] " + to.toStdString() +
                  " cannot be written: " + arrived.errorString().toStdString());
}

}  // namespace

// While the engine asks where to, no page works. So the file comes first, beside what the page stores, and
// the user is asked when it is there.
void Downloads::save(QWebEngineDownloadRequest& download) {
    auto* window = qobject_cast<Window*>(QWebEngineView::forPage(download.page()));
    if (!window || window->world().asks_as.empty() || !window->isVisible()) return;
    if (is_one_too_many(window->world().name)) return;

    auto place = std::make_shared<QTemporaryDir>(text(window->world().data_folder) + "/download-XXXXXX");
    const QString name = QFileInfo(download.downloadFileName()).fileName();
    download.setDownloadDirectory(place->path());
    download.setDownloadFileName("file");
    QObject::connect(
        &download, &QWebEngineDownloadRequest::isFinishedChanged, window,
        [this, &download, window, place, name] {
            if (download.state() != QWebEngineDownloadRequest::DownloadCompleted)
                return log_warning("[main] a file of " + window->world().name +
                                   " has not arrived: " + download.interruptReasonString().toStdString());
            dialogs.choose_files({.kind = FileDialog::Kind::save,
                                  .window = window->label(),
                                  .title = window->world().asks_as,
                                  .start = name.toStdString()},
                                 [place](const QStringList& chosen) {
                                     for (const QString& file : chosen)
                                         move_file(place->filePath("file"), file);
                                 });
        });
    download.accept();
}

bool Downloads::is_one_too_many(const std::string& world) {
    auto& [minute_end, count] = counts[world];
    if (Clock::now() > minute_end) {
        minute_end = Clock::now() + std::chrono::minutes(1);
        count = 0;
    }
    return ++count > most_downloads;
}

}  // namespace kq
