/*
 * Finds services and hosts through DNS. For SRV records, the code builds the question as raw
 * bytes, sends it over UDP, and repeats it over TCP if the answer was cut off. `look_up_srv`
 * starts one `query_srv` task for each name server, and the tasks share a `Race` that keeps the
 * first success. Both transports send the same question, and `read_srv_answer` checks each answer
 * against it. `look_up_host` is separate and blocks in the system's resolver.
 */
#include "runtime/dns.h"

#include <netdb.h>
#include <resolv.h>
#include <sys/socket.h>

#include <algorithm>
#include <boost/asio/as_tuple.hpp>
#include <boost/asio/connect.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ip/udp.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>
#include <random>

#include "base/files.h"
#include "base/text.h"

namespace kq {
namespace {

namespace asio = boost::asio;
using asio::ip::tcp;
using asio::ip::udp;
using namespace std::chrono_literals;

// With this token, an operation returns its error code in a tuple instead of throwing, so each
// `co_await` below checks for failure itself.
constexpr auto no_exceptions = asio::as_tuple(asio::use_awaitable);
constexpr unsigned srv_type = 33, internet_class = 1;
constexpr std::size_t header_size = 12;

// The high byte comes first, as DNS requires: 33 becomes the bytes 0 and 33. Higher bits are lost,
// so the number must be below 65536.
std::string two_bytes(unsigned number) {
    return {char(number >> 8), char(number)};
}

// Without the casts, bytes from 0x80 up would be negative where `char` is signed. The bytes 0x81
// and 0x80 give 0x8180.
unsigned number_at(const char* place) {
    return unsigned(static_cast<unsigned char>(place[0])) << 8 | static_cast<unsigned char>(place[1]);
}

// A timeout: when the time is over, it cancels the socket's current operation.
template <class Socket>
struct Deadline {
    Deadline(const std::shared_ptr<Socket>& socket, Time time) : timer(socket->get_executor(), time) {
        // The handler may run after the `Deadline` is gone, so it shares ownership of the socket.
        // Destroying the timer ends a pending wait with an error, and then the socket is left
        // alone.
        timer.async_wait([socket](const boost::system::error_code& error) {
            if (!error) socket->cancel();
        });
    }
    asio::steady_timer timer;
};

std::unexpected<Error> no_answer() {
    return fail("name server does not answer");
}

Task<std::string> ask_udp(Runtime& runtime, udp::endpoint server, std::string question, Time end) {
    auto socket = std::make_shared<udp::socket>(runtime.io());
    boost::system::error_code error;
    // after `connect`, the socket ignores packets from other addresses
    if (socket->connect(server, error)) co_return no_answer();
    // UDP may lose packets, so the question is sent again about once per second until `end`. The
    // id stays the same, so a late answer to an earlier packet still counts.
    while (Clock::now() < end) {
        Time again = std::min(end, Clock::now() + 1s);
        Deadline deadline(socket, again);
        co_await socket->async_send(asio::buffer(question), no_exceptions);
        while (Clock::now() < again) {
            std::string message(4096, '\0');
            auto [failure, size] = co_await socket->async_receive(asio::buffer(message), no_exceptions);
            // The deadline of this round has cancelled the receive, so send again. Other errors
            // end the attempt at once.
            if (failure == asio::error::operation_aborted) break;
            if (failure) co_return no_answer();
            message.resize(size);
            // Only the id is compared here, and packets with another id are skipped.
            // `read_srv_answer` compares the rest of the question.
            if (message.starts_with(question.substr(0, 2))) co_return message;
        }
    }
    co_return no_answer();
}

Task<std::string> ask_tcp(Runtime& runtime, tcp::endpoint server, std::string question, Time end) {
    auto socket = std::make_shared<tcp::socket>(runtime.io());
    // One deadline covers connecting, writing and both reads.
    Deadline deadline(socket, end);
    // Over TCP, a length of two bytes precedes each DNS message. A question of 40 bytes is sent as
    // 42 bytes.
    question = two_bytes(unsigned(question.size())) + question;
    if (auto [error] = co_await socket->async_connect(server, no_exceptions); error) co_return no_answer();
    if (auto [error, _] = co_await asio::async_write(*socket, asio::buffer(question), no_exceptions); error)
        co_return no_answer();
    std::string message(2, '\0');
    // The first pass reads the length, and the second overwrites it with the message itself. A
    // length of 0 leaves an empty message, which `read_srv_answer` refuses.
    for (int part = 0; part < 2; ++part) {
        if (part == 1) message.resize(number_at(message.data()));
        if (auto [error, _] = co_await asio::async_read(*socket, asio::buffer(message), no_exceptions); error)
            co_return no_answer();
    }
    co_return message;
}

}  // namespace

std::vector<NameServer> system_name_servers() {
    std::vector<NameServer> servers;
    std::string text = read_file("/etc/resolv.conf").value_or("");
    std::ranges::replace(text, '\t', ' ');
    for (std::string_view line : split(text, '\n')) {
        if (!line.starts_with("nameserver ")) continue;
        line = trim(line.substr(11));
        boost::system::error_code error;
        // Text after the first space is dropped. Without a space, `find` returns `npos` and the
        // whole line is the address.
        NameServer server{std::string(line.substr(0, line.find(' ')))};
        // Called only to check the syntax; the address is kept as text.
        asio::ip::make_address(server.address, error);
        if (!error && std::ranges::find(servers, server) == servers.end())
            servers.push_back(std::move(server));
    }
    return servers;
}

asio::awaitable<std::vector<SrvRecord>> look_up_srv(Runtime& runtime, std::vector<NameServer> servers,
                                                    std::string name) {
    struct Race {
        explicit Race(Runtime& runtime) : changed(runtime) {}
        Signal changed;
        std::optional<std::vector<SrvRecord>> first;
        std::size_t running = 0;
    };
    // Tasks that finish after this function has returned still write to the race, so they share
    // its ownership.
    auto race = std::make_shared<Race>(runtime);
    for (auto& server : servers) {
        // Counted before the task starts, so that the loop below cannot take a waiting task for a
        // finished one.
        ++race->running;
        runtime.spawn([&runtime, race, server, name]() -> Task<> {
            auto records = co_await query_srv(runtime, server, name);
            // A failed query only lowers `running`, so a slower server can still win.
            if (records && !race->first) race->first = std::move(*records);
            --race->running;
            race->changed.notify();
            co_return Result<>();
        });
    }
    Time end = runtime.now() + 5s;
    // Without any servers, `running` is 0 and the result is empty at once.
    while (!race->first && race->running > 0)
        if (!co_await race->changed.wait(end)) break;
    co_return race->first.value_or(std::vector<SrvRecord>());
}

Task<std::vector<SrvRecord>> query_srv(Runtime& runtime, NameServer server, std::string name) {
    // UDP and TCP share this end, so a change to TCP does not extend the four seconds.
    Time end = Clock::now() + 4s;
    boost::system::error_code error;
    auto address = asio::ip::make_address(server.address, error);
    if (error) co_return no_answer();
    std::string question = srv_question(std::uint16_t(std::random_device()()), name);
    if (question.empty()) co_return fail("no valid name");

    auto message = CO_TRY(co_await ask_udp(runtime, {address, server.port}, question, end));
    auto answer = CO_TRY(read_srv_answer(message, question));
    if (answer.truncated) {
        message = CO_TRY(co_await ask_tcp(runtime, {address, server.port}, question, end));
        answer = CO_TRY(read_srv_answer(message, question));
    }
    co_return std::move(answer.records);
}

Result<std::vector<std::string>> look_up_host(const std::string& host) {
    // Without a socket type, `getaddrinfo` would list the same address once for each type.
    addrinfo wanted{.ai_socktype = SOCK_DGRAM};
    addrinfo* found = nullptr;
    if (int error = ::getaddrinfo(host.c_str(), nullptr, &wanted, &found)) return fail(::gai_strerror(error));
    std::vector<std::string> addresses;
    for (auto* entry = found; entry; entry = entry->ai_next) {
        char text[NI_MAXHOST];
        if (::getnameinfo(entry->ai_addr, entry->ai_addrlen, text, sizeof text, nullptr, 0, NI_NUMERICHOST) ==
            0)
            addresses.emplace_back(text);
    }
    ::freeaddrinfo(found);
    if (addresses.empty()) return fail("no address");
    return addresses;
}

// The header has 12 bytes: the id, the flags (recursion desired), a count of one question, and
// three counts of zero. In the name, each label follows its length, and a zero byte ends it:
// "a.bc" becomes 1 'a' 2 'b' 'c' 0. Returns "" for an invalid name.
std::string srv_question(std::uint16_t id, std::string_view name) {
    std::string question = two_bytes(id) + two_bytes(0x0100) + two_bytes(1) + std::string(6, '\0');
    if (name.size() > 253) return "";
    for (auto label : split(name, '.')) {
        // An empty label would look like the end of the name. Lengths above 63 do not fit, because
        // DNS uses the two upper bits of the length byte for other purposes.
        if (label.empty() || label.size() > 63) return "";
        question += char(label.size());
        question += label;
    }
    return question + '\0' + two_bytes(srv_type) + two_bytes(internet_class);
}

// `question` must come from `srv_question` and must not be empty. The first check ensures that the
// message is at least as long, so the header can be read without further checks.
Result<SrvAnswer> read_srv_answer(std::string_view message, std::string_view question) {
    auto malformed = [] { return fail("malformed answer of a name server"); };
    // An answer must repeat the question, but upper and lower case may differ.
    if (message.size() < question.size() || message.substr(0, 2) != question.substr(0, 2) ||
        ascii_lower(message.substr(header_size, question.size() - header_size)) !=
            ascii_lower(question.substr(header_size)))
        return malformed();

    unsigned flags = number_at(message.data() + 2), questions = number_at(message.data() + 4);
    unsigned code = flags & 15;
    if (!(flags & 0x8000) || questions != 1) return malformed();
    if (code == 3) return SrvAnswer();  // the name does not exist
    if (code != 0) return fail("name server failed with code " + std::to_string(code));
    // The records may be incomplete, so none are read. The caller asks again over TCP.
    if (flags & 0x0200) return SrvAnswer{.truncated = true};

    SrvAnswer result;
    auto begin = reinterpret_cast<const unsigned char*>(message.data()), end = begin + message.size();
    auto place = begin + question.size();
    for (unsigned left = number_at(message.data() + 6); left > 0; --left) {
        // A record contains a name, its type, its class, its time to live, the size of its data, and the
        // data.
        int name = ::dn_skipname(place, end);
        // The 10 bytes are type (2), class (2), time to live (4) and data size (2), so the size is
        // at offset 8.
        if (name < 0 || end - place < name + 10) return malformed();
        auto fields = reinterpret_cast<const char*>(place) + name;
        std::ptrdiff_t size = number_at(fields + 8);
        place += name + 10;
        if (end - place < size) return malformed();
        // Other types, such as an alias on the way to the records, are skipped by their size.
        if (number_at(fields) == srv_type) {
            auto data = reinterpret_cast<const char*>(place);
            // `dn_expand` writes a backslash before characters that are not allowed in a host name, so refuse
            // such a result
            char host[1025];
            // Six bytes of numbers precede the host, which takes at least one byte. `dn_expand`
            // gets the whole message because a compressed name may point back into it. It returns
            // the bytes used in the record, which must fill the data exactly: with a size of 22,
            // the host must take 16.
            if (size < 7 || ::dn_expand(begin, end, place + 6, host, sizeof host) != size - 6 ||
                std::string_view(host).contains('\\'))
                return malformed();
            // The data holds priority, weight and port in this order, unlike the fields of
            // `SrvRecord`.
            SrvRecord record{host, std::uint16_t(number_at(data + 4)), std::uint16_t(number_at(data)),
                             std::uint16_t(number_at(data + 2))};
            // A host that consists only of the root expands to "" and means that the service is
            // not offered.
            if (!record.host.empty() && record.port != 0) result.records.push_back(std::move(record));
        }
        place += size;
    }
    return result;
}

}  // namespace kq
