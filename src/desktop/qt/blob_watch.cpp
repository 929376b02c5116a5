#include "desktop/qt/blob_watch.h"

#include <unistd.h>

#include <QPointer>
#include <QWebEnginePage>
#include <chrono>
#include <fstream>

namespace kq {
namespace {

using namespace std::chrono_literals;

constexpr double most_in_blobs = 500 << 20;
// if this process's memory has grown by this much, count the Blobs
constexpr std::int64_t noticeable = 100 << 20;
constexpr auto pause = 1s, patience = 20s;

// The browser has a page that lists all Blobs of a profile. The script below runs in that page and adds up
// the sizes of the Blobs. It adds 8,000 bytes for each one, because even a very small Blob needs some memory.
constexpr char list[] = "chrome://blob-internals/";
constexpr char sum_of_list[] = R"(
    [...document.querySelectorAll('li')].reduce((sum, {textContent: line}) =>
        sum + (line.startsWith('Length: ') ? 8000 + Number(line.slice(8).replaceAll(',', '')) : 0), 0))";

// Returns the memory of this process in bytes, without memory that it shares with other processes.
std::int64_t own_memory() {
    std::int64_t all = 0, resident = 0, shared = 0;
    std::ifstream("/proc/self/statm") >> all >> resident >> shared;
    return (resident - shared) * ::sysconf(_SC_PAGESIZE);
}

}  // namespace

BlobWatch::BlobWatch(Program program) : program(std::move(program)) {
    timer.callOnTimeout(this, &BlobWatch::look);
    lists_end.setSingleShot(true);
    lists_end.callOnTimeout(this, [this] {
        // Do not close the browser's list of Blobs while it is loading, because this count would be lost.
        // Perhaps no other count would follow: a count only starts when the memory of this process grows. But
        // when the memory for Blobs is full, the browser stores further Blobs on the disk instead.
        if (is_counting()) return lists_end.start(patience);
        let_go();
    });
}

void BlobWatch::begin() {
    if (timer.isActive()) return;
    seen = own_memory();
    timer.start(pause);
}

// The browser's list needs another process, so count only if this process has grown. The growth alone proves
// nothing, since the program itself can need much memory, for example for a long recording.
void BlobWatch::look() {
    auto profiles = program.profiles();
    if (profiles.empty()) return timer.stop();
    // If a count of the Blobs is still running, do not start another one. The timer calls this function again
    // later, and the growth of the memory is checked then.
    if (is_counting()) return;
    auto memory = own_memory();
    if (memory < seen + noticeable) {
        seen = std::min(seen, memory);
        return;
    }
    seen = memory;
    for (auto* profile : profiles) count(profile);
    lists_end.start(patience);
}

bool BlobWatch::is_counting() const {
    return std::ranges::any_of(findChildren<QWebEnginePage*>(), &QWebEnginePage::isLoading);
}

// Counts the Blobs: loads the browser's list of them, or reloads the list if it is still open. The list stays
// open for a while, because opening it again can take seconds on a busy machine. Meanwhile, a page could
// store another gigabyte.
void BlobWatch::count(QWebEngineProfile* profile) {
    for (auto* page : findChildren<QWebEnginePage*>())
        if (page->profile() == profile) return page->triggerAction(QWebEnginePage::Reload);
    auto* page = new QWebEnginePage(profile, this);
    connect(page, &QWebEnginePage::loadFinished, this, [this, page] {
        page->runJavaScript(sum_of_list, [this, page = QPointer(page)](const QVariant& sum) {
            if (page && sum.toDouble() > most_in_blobs) program.keeps_too_much(page->profile());
        });
    });
    page->load(QUrl(list));
}

void BlobWatch::let_go() {
    qDeleteAll(findChildren<QWebEnginePage*>());
}

}  // namespace kq
