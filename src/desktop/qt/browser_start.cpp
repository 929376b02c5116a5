#include "desktop/qt/browser_start.h"

#include <malloc.h>

#include <QtGlobal>

namespace kq {
namespace {

// Memory blocks from this size on come from the system and go back to it when they are freed. By default the
// C library soon takes even a window's picture from its heap, and without a graphics card each frame is a new
// picture. The heap would fragment, and a busy window would grow by 150 MB a minute.
constexpr int large_block = 1 << 20;

// Pages from the internet, and their frames, must not reach this computer or the user's own network, whatever
// name or redirection leads there. `RequestGuard` cannot prevent that alone: it knows only the name, and
// hears of redirections when they are being followed. With these features the browser checks the address that
// it has connected to, before it sends anything. Over HTTPS it first asks the other side whether it wants to
// be reached. For sockets see names_at_home.h.
constexpr char checks_at_home[] =
    "--enable-features="
    "BlockInsecurePrivateNetworkRequests,"
    "BlockInsecurePrivateNetworkRequestsFromPrivate,"
    "BlockInsecurePrivateNetworkRequestsForNavigations,"  // Qt 6.4
    "PrivateNetworkAccessForNavigations,"                 // Qt 6.8
    "PrivateNetworkAccessForWorkers,"
    "PrivateNetworkAccessSendPreflights,"
    "PrivateNetworkAccessRespectPreflightResults,";
// Without this option Qt 6.8 allows some forbidden requests and only logs a warning.
constexpr char mere_warnings[] =
    "--disable-features="
    "PrivateNetworkAccessForNavigationsWarningOnly,"
    "PrivateNetworkAccessForWorkersWarningOnly,";

}  // namespace

BrowserStart::BrowserStart() {
    mallopt(M_MMAP_THRESHOLD, large_block);
    prepend("GLIBC_TUNABLES", "glibc.malloc.mmap_threshold=" + QByteArray::number(large_block), ':');
    // The browser's own messages on the standard error stream help no user. Our pages stay open all day, so
    // the heap of their scripts is kept small from the beginning, instead of growing for an hour first.
    // Shared workers are off, because the browser asks nobody what their sockets may reach; our pages do not
    // need them.
    prepend("QTWEBENGINE_CHROMIUM_FLAGS",
            "--log-level=3 --js-flags=--optimize-for-size --disable-shared-workers --enable-features= "
            "--disable-features=",
            ' ');
    // Of several feature lists the browser reads only the last one, which may be the user's. So each list
    // gets our features.
    auto flags = qgetenv("QTWEBENGINE_CHROMIUM_FLAGS");
    flags.replace("--enable-features=", checks_at_home).replace("--disable-features=", mere_warnings);
    qputenv("QTWEBENGINE_CHROMIUM_FLAGS", flags);
}

// A variable that was not set before stays as an empty one: removing it is not thread-safe while other
// threads read variables.
BrowserStart::~BrowserStart() {
    for (auto& [variable, value] : before) qputenv(variable, value);
}

// Puts our value before the user's value. The last one takes precedence, so the user's value counts.
void BrowserStart::prepend(const char* variable, const QByteArray& ours, char separator) {
    QByteArray theirs = qgetenv(variable);
    before.emplace_back(variable, theirs);
    qputenv(variable, theirs.isEmpty() ? ours : ours + separator + theirs);
}

}  // namespace kq
