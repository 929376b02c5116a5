#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/runtime.h"

namespace kq {

// Where a service runs, according to an SRV record of its domain.
struct SrvRecord {
    std::string host;  // never empty, without a dot at the end
    std::uint16_t port = 0;
    std::uint16_t priority = 0;  // the lowest is tried first
    std::uint16_t weight = 0;    // its chance among records of the same priority
    bool operator==(const SrvRecord&) const = default;
};

struct NameServer {
    std::string address;  // an IP address
    std::uint16_t port = 53;
    bool operator==(const NameServer&) const = default;
};

// The system's name servers, without duplicates. Reads a file.
std::vector<NameServer> system_name_servers();

// Asks all servers at once for the SRV records of a name, "_service._udp.example.org". The first answer
// counts, even if it says that there are none. Empty also when no server answers within five seconds.
boost::asio::awaitable<std::vector<SrvRecord>> look_up_srv(Runtime& runtime, std::vector<NameServer> servers,
                                                           std::string name);

// Asks one server for the SRV records of a name. An empty list means that there are none, an error that the
// server gave no usable answer within four seconds.
Task<std::vector<SrvRecord>> query_srv(Runtime& runtime, NameServer server, std::string name);

// The system's own look-up of a host: its IP addresses in the system's order, or an error if it has none.
// Blocks: call it on the pool.
Result<std::vector<std::string>> look_up_host(const std::string& host);

// The DNS messages that `query_srv` sends and reads.

std::string srv_question(std::uint16_t id, std::string_view name);

struct SrvAnswer {
    bool truncated = false;  // the answer was too long for UDP: ask over TCP
    std::vector<SrvRecord> records;
};
// An error if the message is no answer to this question, or if it says that the server has failed.
Result<SrvAnswer> read_srv_answer(std::string_view message, std::string_view question);

}  // namespace kq
