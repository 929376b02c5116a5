#include "desktop/qt/names_at_home.h"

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
constexpr std::chrono::minutes longest_memory{2};  // of the browser, for an answer
constexpr std::chrono::minutes longest_wait{5};    // of a socket for its address

struct Name {
    bool outside = false;         // it has led to the internet
    std::optional<Time> at_home;  // when it last led to an address here
    Time kept_out;                // until then it must not
};

std::mutex lock;
// Never taken away: the browser may still look up names when the program ends.
auto& names = *new std::unordered_map<std::string, Name>;

std::string key(std::string_view host) {
    while (host.ends_with('.')) host.remove_suffix(1);
    return ascii_lower(host);
}

// None when there are too many: a page can ask for names without end.
Name* find(std::string_view host) {
    auto name = key(host);
    if (names.size() >= most_names && !names.contains(name)) return nullptr;
    return &names[name];
}

bool is_at_home(const sockaddr& address) {
    char number[INET6_ADDRSTRLEN] = "";
    const void* bytes =
        address.sa_family == AF_INET
            ? static_cast<const void*>(&reinterpret_cast<const sockaddr_in&>(address).sin_addr)
            : &reinterpret_cast<const sockaddr_in6&>(address).sin6_addr;
    ::inet_ntop(address.sa_family, bytes, number, sizeof number);
    return reach_of(number) != Reach::internet;
}

// 0.0.0.0 and its like.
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
        if (!is_at_home(*answer->ai_addr))
            name->outside = true;
        else if (now < name->kept_out)
            make_unspecified(*answer->ai_addr);
        else
            name->at_home = now;
    }
}

// The rest of the program looks up names as well, and connects to whom the user wants.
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

// The program's own functions go before those of its libraries, so these stand in for the system's.

extern "C" int getaddrinfo(const char* host, const char* service, const addrinfo* wanted, addrinfo** answer) {
    static const auto system_call =
        reinterpret_cast<decltype(&getaddrinfo)>(::dlsym(RTLD_NEXT, "getaddrinfo"));
    int error = system_call(host, service, wanted, answer);
    if (!error && host && kq::is_browser(__builtin_return_address(0))) kq::check_answer(host, *answer);
    return error;
}

// The system takes 0.0.0.0 for this computer, but the browser for an address on the internet, which all pages
// may reach.
extern "C" int connect(int socket, const sockaddr* address, socklen_t size) {
    static const auto system_call = reinterpret_cast<decltype(&connect)>(::dlsym(RTLD_NEXT, "connect"));
    if (!address || !kq::is_unspecified(*address) || !kq::is_browser(__builtin_return_address(0)))
        return system_call(socket, address, size);
    errno = ECONNREFUSED;
    return -1;
}
