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
constexpr std::int64_t noticeable = 100 << 20;  // growth of this process's memory that is worth a look
constexpr auto pause = 1s, patience = 20s;

// The browser has a page that lists all Blobs of a profile. Each takes some memory, however small it is.
constexpr char list[] = "chrome://blob-internals/";
constexpr char sum_of_list[] = R"(
    [...document.querySelectorAll('li')].reduce((sum, {textContent: line}) =>
        sum + (line.startsWith('Length: ') ? 8000 + Number(line.slice(8).replaceAll(',', '')) : 0), 0))";

// The memory of this process, without what it shares with others.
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
        // Keep the browser's list open while it is still loading. Once the memory for Blobs is full, the
        // browser keeps them on the disk: then this process grows no more, and nothing would start another
        // count.
        if (is_counting()) return lists_end.start(patience);
        let_go();
    });
}

void BlobWatch::begin() {
    if (timer.isActive()) return;
    seen = own_memory();
    timer.start(pause);
}

// Starts a count only when this process has grown, because the browser's list costs a process. The growth
// alone proves nothing: the program itself may hold much, a long recording for example.
void BlobWatch::look() {
    auto profiles = program.profiles();
    if (profiles.empty()) return timer.stop();
    // If a count is still running, the next round looks at the growth since then.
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

// Loads the browser's list, and reloads it if it is still open from the last count. It stays open for a while
// because a busy machine may need seconds for a new process, and meanwhile a page takes another gigabyte.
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
