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

// The connection that carries one file, for a thread that may block. Whoever connects says the key that the
// server has given him, then the bytes of the file go one way.

namespace failure {
constexpr std::string_view transfer = "transfer";  // it did not come about, or broke off
}

struct TransferRoute {
    std::string server;          // where the voice server is, in numbers or by name
    std::string announced = {};  // where it says that its files are; empty = with itself
    std::uint16_t port = 0;
    std::string key;
    std::string seal =
        {};  // the key of the pieces; empty = the server has none, and the file travels as it is
    std::chrono::milliseconds patience{30'000};  // for each step
};

Error transfer_error(const Error& reason);
std::unexpected<Error> incomplete_transfer(std::uint64_t moved, std::uint64_t size,
                                           std::string_view kind = {});

// Where to connect, in numbers. A server on the internet cannot lead us to machines in the user's own
// network.
Result<std::vector<std::string>> transfer_addresses(const TransferRoute& route);

using ByteSource = std::function<Result<std::size_t>(std::span<char> piece)>;  // 0 = there is no more
using ByteSink = std::function<Result<>(std::string_view piece)>;
using ByteCounter = std::function<bool(std::uint64_t bytes)>;  // so far, after each piece; false = stop

// Exactly `size` bytes, or an error. What was sent has reached the server's system; whether the server has
// kept it, it says elsewhere.
Result<> send_file(const TransferRoute& route, std::uint64_t size, const ByteSource& source,
                   const ByteCounter& count);
Result<> receive_file(const TransferRoute& route, std::uint64_t size, const ByteSink& sink,
                      const ByteCounter& count);

}  // namespace kq
