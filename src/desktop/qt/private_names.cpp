#include "desktop/qt/private_names.h"

#include <arpa/inet.h>
#include <dlfcn.h>
#include <netdb.h>

#include <cerrno>
#include <mutex>
#include <unordered_map>

#include "base/text.h"
#include "base/web_address.h"
#include "runtime/runtime.h"

namespace kq {
namespace {

constexpr std::size_t most_names = 50'000;
// The browser caches the answer of a name server for at most this time.
constexpr std::chrono::minutes longest_memory{2};
// a socket waits for the look-up of its address for at most this time
constexpr std::chrono::minutes longest_wait{5};

struct Name {
    bool outside = false;         // a DNS answer for this name has contained an internet address
    std::optional<Time> at_home;  // when a DNS answer for this name last contained a local address
    Time kept_out;                // until this time, local addresses in DNS answers for this name are blocked
};

std::mutex lock;
// Never destroyed: the browser may still look up names when the program ends.
auto& names = *new std::unordered_map<std::string, Name>;

std::string key(std::string_view host) {
    while (host.ends_with('.')) host.remove_suffix(1);
    return ascii_lower(host);
}

// Finds or creates the entry of a host name. Returns null if there are too many entries, since a page can
// request any number of names.
Name* find(std::string_view host) {
    auto name = key(host);
    if (names.size() >= most_names && !names.contains(name)) return nullptr;
    return &names[name];
}

bool is_local_address(const sockaddr& address) {
    char number[INET6_ADDRSTRLEN] = "";
    const void* bytes =
        address.sa_family == AF_INET
            ? static_cast<const void*>(&reinterpret_cast<const sockaddr_in&>(address).sin_addr)
            : &reinterpret_cast<const sockaddr_in6&>(address).sin6_addr;
    ::inet_ntop(address.sa_family, bytes, number, sizeof number);
    return reach_of(number) != Reach::internet;
}

// Whether this is 0.0.0.0 or the corresponding IPv6 address.
bool is_unspecified(const sockaddr& address) {
    if (address.sa_family == AF_INET)
        return reinterpret_cast<const sockaddr_in&>(address).sin_addr.s_addr == INADDR_ANY;
    if (address.sa_family != AF_INET6) return false;
    const in6_addr& six = reinterpret_cast<const sockaddr_in6&>(address).sin6_addr;
    return IN6_IS_ADDR_UNSPECIFIED(&six) || (IN6_IS_ADDR_V4MAPPED(&six) && six.s6_addr32[3] == INADDR_ANY);
}

void make_unspecified(sockaddr& address) {
    if (address.sa_family == AF_INET)
        reinterpret_cast<sockaddr_in&>(address).sin_addr.s_addr = INADDR_ANY;
    else
        reinterpret_cast<sockaddr_in6&>(address).sin6_addr = in6addr_any;
}

void check_answer(std::string_view host, addrinfo* answer) {
    std::lock_guard locked(lock);
    Name* name = find(host);
    auto now = Clock::now();
    for (; name && answer; answer = answer->ai_next) {
        if (!is_local_address(*answer->ai_addr))
            name->outside = true;
        else if (now < name->kept_out)
            make_unspecified(*answer->ai_addr);
        else
            name->at_home = now;
    }
}

// Whether a function was called by the browser. `caller` is the return address of the call. Other parts of
// the program look up names, too, and may connect to any address that the user wants.
bool is_browser(const void* caller) {
    Dl_info library;
    return ::dladdr(caller, &library) && std::string_view(library.dli_fname).contains("WebEngineCore");
}

}  // namespace

bool may_open_socket(const std::string& host, const std::string& asker) {
    if (reach_of(asker) == Reach::own_network) return true;
    std::lock_guard locked(lock);
    if (auto from = names.find(key(asker));
        from != names.end() && from->second.at_home && !from->second.outside)
        return true;
    Name* name = find(host);
    auto now = Clock::now();
    if (!name || (name->at_home && now < *name->at_home + longest_memory)) return false;
    name->kept_out = now + longest_wait;
    return true;
}

void forget_names() {
    std::lock_guard locked(lock);
    names.clear();
}

}  // namespace kq

// Functions of the program take precedence over those of its libraries. So the two functions below replace
// the system's `getaddrinfo` and `connect`.

extern "C" int getaddrinfo(const char* host, const char* service, const addrinfo* wanted, addrinfo** answer) {
    static const auto system_call =
        reinterpret_cast<decltype(&getaddrinfo)>(::dlsym(RTLD_NEXT, "getaddrinfo"));
    int error = system_call(host, service, wanted, answer);
    if (!error && host && kq::is_browser(__builtin_return_address(0))) kq::check_answer(host, *answer);
    return error;
}

// For the system, 0.0.0.0 is this computer. But the browser thinks that it is an address on the internet, and
// lets all pages connect to it. So this function refuses such connections of the browser.
extern "C" int connect(int socket, const sockaddr* address, socklen_t size) {
    static const auto system_call = reinterpret_cast<decltype(&connect)>(::dlsym(RTLD_NEXT, "connect"));
    if (!address || !kq::is_unspecified(*address) || !kq::is_browser(__builtin_return_address(0)))
        return system_call(socket, address, size);
    errno = ECONNREFUSED;
    return -1;
}
