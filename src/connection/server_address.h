#pragma once

#include <functional>
#include <map>
#include <optional>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/dns.h"

namespace kq {

// Users name a server as they like: "voice.example.org", "10.0.0.1:9987", "::1", "[::1]:9987", or by a
// nickname that stands for such an address. White space around it does not count.

bool is_server_nickname(std::string_view text);
bool has_port(std::string_view text);
std::string host_with_port(std::string_view host, std::string_view port);  // IPv6 in brackets
std::string with_port(std::string_view text);                              // adds 9987 when there is none
bool is_same_server(std::string_view one, std::string_view other);         // "A" and "a:9987" are the same
// The domain whose SRV records may say where its server runs; none for an IP address, or if there is a port.
std::optional<std::string> srv_domain(std::string_view text);

// The order in which to try SRV records: by priority, and at random among those of the same priority, where a
// higher weight makes a record more likely.
std::vector<SrvRecord> in_connection_order(std::vector<SrvRecord> records, std::mt19937& random);

// Finds the IP address of a server. Remembers what it has found, for times when no name server answers.
class AddressResolver {
  public:
    struct Sources {
        std::function<Task<std::string>(std::string nickname)> nickname;  // "host:port", "" = unknown
        std::function<boost::asio::awaitable<std::vector<SrvRecord>>(std::string name)> srv;
        std::function<Result<std::vector<std::string>>(const std::string& host)> host;  // may block
    };
    // Uses the system's name servers and its look-up of hosts.
    AddressResolver(Runtime& runtime, std::function<Task<std::string>(std::string nickname)> nickname);
    AddressResolver(Runtime& runtime, Sources sources) : runtime(runtime), sources(std::move(sources)) {}

    // Gives "192.0.2.1:9987" or "[2001:db8::1]:9987". The error is worded for the user.
    Task<std::string> resolve(std::string address);

  private:
    boost::asio::awaitable<std::vector<std::string>> candidates(std::string address);

    Runtime& runtime;
    Sources sources;
    std::mt19937 random{std::random_device()()};
    std::map<std::string, std::vector<std::string>> last_candidates;  // by domain in lower case
    std::map<std::string, std::string> last_results;                  // by what the user entered
};

}  // namespace kq
