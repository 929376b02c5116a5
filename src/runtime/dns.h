#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/runtime.h"

namespace kq {

// The place where a service runs, from an SRV record of its domain.
struct SrvRecord {
    std::string host;  // never empty, without a dot at the end
    std::uint16_t port = 0;
    std::uint16_t priority = 0;  // the lowest is tried first
    std::uint16_t weight = 0;    // a higher weight means a better chance among records with the same priority
    bool operator==(const SrvRecord&) const = default;
};

struct NameServer {
    std::string address;  // an IP address
    std::uint16_t port = 53;
    bool operator==(const NameServer&) const = default;
};

// Returns the system's name servers without duplicates. Reads a file.
std::vector<NameServer> system_name_servers();

// Asks all name servers at once for the SRV records of a name like "_service._udp.example.org". The first
// answer is used, even if it says that there are none. If no server answers within five seconds, the result
// is empty, too.
boost::asio::awaitable<std::vector<SrvRecord>> look_up_srv(Runtime& runtime, std::vector<NameServer> servers,
                                                           std::string name);

// Asks one name server for the SRV records of a name. An empty list means that there are none. Fails if there
// is no valid answer within four seconds.
Task<std::vector<SrvRecord>> query_srv(Runtime& runtime, NameServer server, std::string name);

// Looks up a host with the system's own function. Returns its IP addresses in the system's order, and fails
// if there are none. Blocks, so call it on the thread pool.
Result<std::vector<std::string>> look_up_host(const std::string& host);

// These functions create and read the DNS messages for `query_srv`.

std::string srv_question(std::uint16_t id, std::string_view name);

struct SrvAnswer {
    bool truncated = false;  // the answer was too long for UDP, so ask again over TCP
    std::vector<SrvRecord> records;
};
// Fails if the message does not answer this question, or if the name server reports an error.
Result<SrvAnswer> read_srv_answer(std::string_view message, std::string_view question);

}  // namespace kq
