#pragma once

#include <chrono>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "base/result.h"

namespace kq {

// A TCP connection for a thread that may block, see `Runtime::on_thread`. With it, large files are
// transferred without work for the runtime thread. The destructor closes the connection. It has the same
// errors as `TcpStream`.
class BlockingTcp {
  public:
    static constexpr std::chrono::seconds usual_timeout{30};  // timeout for each step

    // `address` must contain an IP address and a port, like "192.0.2.1:30303" or "[2001:db8::1]:30303".
    static Result<BlockingTcp> connect(const std::string& address,
                                       std::chrono::milliseconds patience = usual_timeout);
    // Uses an open socket, which this object then owns.
    explicit BlockingTcp(int socket, std::chrono::milliseconds patience = usual_timeout);

    // Reads into `piece` and returns the number of bytes; 0 = the other side has finished.
    Result<std::size_t> read(std::span<char> piece);
    Result<> write(std::string_view bytes);  // writes all bytes
    void finish_writing();  // tells the other side that this was all; reading is still possible
    // Returns how many sent bytes the other computer has not confirmed yet. The end of the stream counts as
    // one byte. Fails if the connection is broken.
    Result<std::size_t> unconfirmed() const;
    void set_timeout(std::chrono::milliseconds patience);
    // While no data arrive or leave, `wanted` is called several times a second. If it returns false, the read
    // or write fails.
    void cancel_unless(std::function<bool()> wanted);
    // Congestion control for large transfers: call `throttle_writing` after each written piece, or
    // `throttle_reading` after each piece that was read. If data wait in a queue in front of a slow line, the
    // transfer becomes slower, so that it does not delay the voice.
    void throttle_writing();
    void throttle_reading(std::size_t read);

    BlockingTcp(BlockingTcp&& other) noexcept
        : socket(std::exchange(other.socket, -1)),
          patience(other.patience),
          is_wanted(std::move(other.is_wanted)) {}
    BlockingTcp& operator=(BlockingTcp&& other) noexcept {
        std::swap(socket, other.socket);
        std::swap(patience, other.patience);
        std::swap(is_wanted, other.is_wanted);
        return *this;
    }
    ~BlockingTcp();

  private:
    bool waits_on(std::chrono::steady_clock::time_point end, int error) const;

    int socket;
    std::chrono::milliseconds patience;
    std::function<bool()> is_wanted;  // empty = the transfer is always wanted
    std::chrono::steady_clock::time_point next_look;
    double shortest_round_trip = 1;  // the shortest round trip so far, in seconds
    double best_rate = 0;            // the best rate so far, in bytes per second
    double pace = 0;                 // limit for writing, in bytes per second; 0 = no limit
    // limit for reading: how many bytes may be on their way to this computer; 0 = the system's own limit
    double window = 0;
    std::size_t read_since = 0;
};

}  // namespace kq
