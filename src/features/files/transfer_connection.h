#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace kq {

// The TCP connection that carries one file. Its functions block, so call them on a thread that may wait.
// After connecting, the program sends the key from the server's ticket. Then the bytes of the file go in one
// direction.

namespace failure {
constexpr std::string_view transfer = "transfer";  // error kind: the connection has failed or was lost
}

struct TransferRoute {
    std::string server;          // address of the voice server, an IP or a host name
    std::string announced = {};  // the host that the server has named for files; empty = `server`
    std::uint16_t port = 0;
    std::string key;
    std::string seal =
        {};  // the key that encrypts the pieces; empty = the server has none, and the file is not encrypted
    std::chrono::milliseconds patience{30'000};  // for each step
};

Error transfer_error(const Error& reason);
std::unexpected<Error> incomplete_transfer(std::uint64_t moved, std::uint64_t size,
                                           std::string_view kind = {});

// The IP addresses to connect to. A server on the internet cannot lead the program to machines in the user's
// own network.
Result<std::vector<std::string>> transfer_addresses(const TransferRoute& route);

// writes the next bytes into `piece`, and returns their number; 0 = the end
using ByteSource = std::function<Result<std::size_t>(std::span<char> piece)>;
using ByteSink = std::function<Result<>(std::string_view piece)>;
// Called after each piece with the number of bytes so far. Returns false to stop.
using ByteCounter = std::function<bool(std::uint64_t bytes)>;

// `send_file` and `receive_file` transfer exactly `size` bytes, or fail. After `send_file` the server's
// operating system has the bytes. `judge_upload` finds out whether the server has stored them.
Result<> send_file(const TransferRoute& route, std::uint64_t size, const ByteSource& source,
                   const ByteCounter& count);
Result<> receive_file(const TransferRoute& route, std::uint64_t size, const ByteSink& sink,
                      const ByteCounter& count);

}  // namespace kq
