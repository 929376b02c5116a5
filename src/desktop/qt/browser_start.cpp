#include "desktop/qt/browser_start.h"

#include <malloc.h>

#include <QtGlobal>

namespace kq {
namespace {

// The C library returns memory blocks of at least this size to the system as soon as they are freed. By
// default, it would soon keep even the pictures of a window in its heap. Without a graphics card each frame
// is a new picture. So the heap would fragment, and a busy window would grow by 150 MB a minute.
constexpr int large_block = 1 << 20;

// Browser features that keep pages from the internet from reaching this computer or the user's own network.
// The browser then checks the IP address of each connection before it sends anything. `RequestGuard` is not
// enough: it only sees host names, and a host name may lead to a local address. It also learns of a redirect
// too late. For a page that was loaded over HTTPS, the browser first asks the local server whether it accepts
// requests from the internet (a preflight request). The browser does not check sockets, see private_names.h.
constexpr char local_network_checks[] =
    "--enable-features="
    "BlockInsecurePrivateNetworkRequests,"
    "BlockInsecurePrivateNetworkRequestsFromPrivate,"
    "BlockInsecurePrivateNetworkRequestsForNavigations,"  // Qt 6.4
    "PrivateNetworkAccessForNavigations,"                 // Qt 6.8
    "PrivateNetworkAccessForWorkers,"
    "PrivateNetworkAccessSendPreflights,"
    "PrivateNetworkAccessRespectPreflightResults,";
// Without this option, Qt 6.8 only logs a warning for some forbidden requests, and allows them.
constexpr char mere_warnings[] =
    "--disable-features="
    "PrivateNetworkAccessForNavigationsWarningOnly,"
    "PrivateNetworkAccessForWorkersWarningOnly,";

}  // namespace

BrowserStart::BrowserStart() {
    mallopt(M_MMAP_THRESHOLD, large_block);
    prepend("GLIBC_TUNABLES", "glibc.malloc.mmap_threshold=" + QByteArray::number(large_block), ':');
    // --log-level: the browser's own messages do not help users, so they are off.
    // --js-flags: our pages stay open all day, so their scripts use a small heap from the beginning.
    // --disable-shared-workers: the browser does not ask the program where the sockets of shared workers may
    // connect. Our pages do not need such workers.
    prepend("QTWEBENGINE_CHROMIUM_FLAGS",
            "--log-level=3 --js-flags=--optimize-for-size --disable-shared-workers --enable-features= "
            "--disable-features=",
            ' ');
    // If there are several feature lists, the browser reads only the last one, which may be the user's. So
    // our features are added to each list.
    auto flags = qgetenv("QTWEBENGINE_CHROMIUM_FLAGS");
    flags.replace("--enable-features=", local_network_checks).replace("--disable-features=", mere_warnings);
    qputenv("QTWEBENGINE_CHROMIUM_FLAGS", flags);
}

// Restores the environment variables. If a variable was not set before, it is empty now. Removing it would
// not be thread-safe while other threads read variables.
BrowserStart::~BrowserStart() {
    for (auto& [variable, value] : before) qputenv(variable, value);
}

// Adds our value to an environment variable, before the value that the user has set. The browser uses the
// last one, so the user's value wins.
void BrowserStart::prepend(const char* variable, const QByteArray& ours, char separator) {
    QByteArray theirs = qgetenv(variable);
    before.emplace_back(variable, theirs);
    qputenv(variable, theirs.isEmpty() ? ours : ours + separator + theirs);
}

}  // namespace kq
