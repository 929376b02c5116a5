#include "desktop/qt/browser_start.h"

#include <dlfcn.h>
#include <malloc.h>
#include <netinet/in.h>

#include <QtGlobal>
#include <cerrno>

namespace kq {
namespace {

// Blocks from this size on come from the system and go back to it. Left to itself, the C library soon takes
// even a window's picture from its heap, and without a graphics card each frame is a new one: the holes that
// they leave are too tight for the next, and a busy window would grow by 150 MB a minute.
constexpr int large_block = 1 << 20;

// What pages from the internet load, and their frames, must reach nothing at home, whatever its name and
// however they come there: RequestGuard knows only the name, and hears of redirections when they are being
// followed. The browser looks at the number that it has connected to, before it sends anything. Over HTTPS it
// first asks whoever is there whether he wants to be reached.
constexpr char checks_at_home[] =
    "--enable-features="
    "BlockInsecurePrivateNetworkRequests,"
    "BlockInsecurePrivateNetworkRequestsFromPrivate,"
    "BlockInsecurePrivateNetworkRequestsForNavigations,"
    "PrivateNetworkAccessForWorkers,"
    "PrivateNetworkAccessSendPreflights,"
    "PrivateNetworkAccessRespectPreflightResults";

// 0.0.0.0 and its like.
bool is_no_number(const sockaddr* address) {
    if (address->sa_family == AF_INET)
        return reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr == INADDR_ANY;
    if (address->sa_family != AF_INET6) return false;
    const in6_addr& six = reinterpret_cast<const sockaddr_in6*>(address)->sin6_addr;
    return IN6_IS_ADDR_UNSPECIFIED(&six) || (IN6_IS_ADDR_V4MAPPED(&six) && six.s6_addr32[3] == INADDR_ANY);
}

}  // namespace

BrowserStart::BrowserStart() {
    mallopt(M_MMAP_THRESHOLD, large_block);
    prepend("GLIBC_TUNABLES", "glibc.malloc.mmap_threshold=" + QByteArray::number(large_block), ':');
    // The browser's own lines on the standard error stream help nobody who uses the program. And our pages
    // stay open all day: their scripts' heap is to be tidied as it goes, not to spread for an hour first.
    // Nobody is asked what the sockets of shared workers reach, and nothing of ours needs these workers.
    prepend(
        "QTWEBENGINE_CHROMIUM_FLAGS",
        QByteArray("--log-level=3 --js-flags=--optimize-for-size --disable-shared-workers ") + checks_at_home,
        ' ');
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

// The system takes these numbers for this computer, but the browser for some on the internet, which all pages
// may reach. The program's own functions go before those of its libraries, so this one stands in for the
// system's.
extern "C" int connect(int socket, const sockaddr* address, socklen_t size) {
    static const auto system_connect = reinterpret_cast<decltype(&connect)>(::dlsym(RTLD_NEXT, "connect"));
    if (!kq::is_no_number(address)) return system_connect(socket, address, size);
    errno = ECONNREFUSED;
    return -1;
}
