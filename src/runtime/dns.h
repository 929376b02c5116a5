#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/runtime.h"

namespace kq {

// Where a service runs, as its domain tells.
struct SrvRecord {
    std::string host;  // never empty, without a dot at the end
    std::uint16_t port = 0;
    std::uint16_t priority = 0;  // the lowest first
    std::uint16_t weight = 0;    // share among those of the same priority
    bool operator==(const SrvRecord&) const = default;
};

struct NameServer {
    std::string address;  // in numbers
    std::uint16_t port = 53;
    bool operator==(const NameServer&) const = default;
};

// The name servers of the system, each once. Reads a file.
std::vector<NameServer> system_name_servers();

// The records of a name, "_service._udp.example.org", asked of all servers at once: the first answer counts,
// even if it says that there are none. Empty also when no server answers within five seconds.
boost::asio::awaitable<std::vector<SrvRecord>> look_up_srv(Runtime& runtime, std::vector<NameServer> servers,
                                                           std::string name);

// The records of a name as one server knows them. An empty list means that it says there are none, an error
// that it gave no usable answer within four seconds.
Task<std::vector<SrvRecord>> query_srv(Runtime& runtime, NameServer server, std::string name);

// The system's own look-up of a host: its addresses in numbers, in the system's order, or an error when it
// has none. Blocks: for the pool.
Result<std::vector<std::string>> look_up_host(const std::string& host);

// The messages behind query_srv.

std::string srv_question(std::uint16_t id, std::string_view name);

struct SrvAnswer {
    bool truncated = false;  // to be asked again over TCP
    std::vector<SrvRecord> records;
};
// An error for everything that is no answer to this question, and for what servers answer when they fail.
Result<SrvAnswer> read_srv_answer(std::string_view message, std::string_view question);

}  // namespace kq
