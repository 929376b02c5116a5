#include "desktop/qt/browser_start.h"

#include <malloc.h>

#include <QtGlobal>

namespace kq {
namespace {

// Blocks from this size on come from the system and go back to it. Left to itself, the C library soon takes
// even a window's picture from its heap, and without a graphics card each frame is a new one: the holes that
// they leave are too tight for the next, and a busy window would grow by 150 MB a minute.
constexpr int large_block = 1 << 20;

// What pages from the internet load, and their frames, must reach nothing at home, whatever its name and
// however they come there: RequestGuard knows only the name, and hears of redirections when they are being
// followed. The browser looks at the address that it has connected to, before it sends anything. Over HTTPS
// it first asks whoever is there whether he wants to be reached. For sockets see names_at_home.h.
constexpr char checks_at_home[] =
    "--enable-features="
    "BlockInsecurePrivateNetworkRequests,"
    "BlockInsecurePrivateNetworkRequestsFromPrivate,"
    "BlockInsecurePrivateNetworkRequestsForNavigations,"  // Qt 6.4
    "PrivateNetworkAccessForNavigations,"                 // Qt 6.8
    "PrivateNetworkAccessForWorkers,"
    "PrivateNetworkAccessSendPreflights,"
    "PrivateNetworkAccessRespectPreflightResults,";
// Else Qt 6.8 only warns of some.
constexpr char mere_warnings[] =
    "--disable-features="
    "PrivateNetworkAccessForNavigationsWarningOnly,"
    "PrivateNetworkAccessForWorkersWarningOnly,";

}  // namespace

BrowserStart::BrowserStart() {
    mallopt(M_MMAP_THRESHOLD, large_block);
    prepend("GLIBC_TUNABLES", "glibc.malloc.mmap_threshold=" + QByteArray::number(large_block), ':');
    // The browser's own lines on the standard error stream help nobody who uses the program. And our pages
    // stay open all day: their scripts' heap is to be tidied as it goes, not to spread for an hour first.
    // Nobody is asked what the sockets of shared workers reach, and nothing of ours needs these workers.
    prepend("QTWEBENGINE_CHROMIUM_FLAGS",
            "--log-level=3 --js-flags=--optimize-for-size --disable-shared-workers --enable-features= "
            "--disable-features=",
            ' ');
    // Of several lists the browser reads only the last, which may be the user's.
    auto flags = qgetenv("QTWEBENGINE_CHROMIUM_FLAGS");
    flags.replace("--enable-features=", checks_at_home).replace("--disable-features=", mere_warnings);
    qputenv("QTWEBENGINE_CHROMIUM_FLAGS", flags);
}

// What was not set stays as an empty variable: taking one out is not safe while other threads read them.
BrowserStart::~BrowserStart() {
    for (auto& [variable, value] : before) qputenv(variable, value);
}

// What the user has set comes last, and so it holds.
void BrowserStart::prepend(const char* variable, const QByteArray& ours, char separator) {
    QByteArray theirs = qgetenv(variable);
    before.emplace_back(variable, theirs);
    qputenv(variable, theirs.isEmpty() ? ours : ours + separator + theirs);
}

}  // namespace kq
