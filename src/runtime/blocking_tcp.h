#pragma once

#include <chrono>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "base/result.h"

namespace kq {

// A TCP connection for a thread that may block, see `Runtime::on_thread`: a large file is transferred without
// any work for the runtime thread. Closed with the object. Errors are like those of `TcpStream`.
class BlockingTcp {
  public:
    static constexpr std::chrono::seconds usual_patience{30};  // timeout for each step

    // `address` has an IP address and a port: "192.0.2.1:30303" or "[2001:db8::1]:30303".
    static Result<BlockingTcp> connect(const std::string& address,
                                       std::chrono::milliseconds patience = usual_patience);
    // Takes over an open socket.
    explicit BlockingTcp(int socket, std::chrono::milliseconds patience = usual_patience);

    // Reads into `piece` and gives the number of bytes; 0 when the other side has finished.
    Result<std::size_t> read(std::span<char> piece);
    Result<> write(std::string_view bytes);  // writes all bytes
    void finish_writing();                   // the other side sees the end; reading goes on
    // How many of the written bytes the other computer has not confirmed yet. The end of the stream counts as
    // one byte. An error once the connection is broken.
    Result<std::size_t> unconfirmed() const;
    void set_patience(std::chrono::milliseconds patience);
    // While no bytes move, `wanted` is called several times a second. Once it returns false, the read or
    // write fails.
    void go_on_while(std::function<bool()> wanted);
    // Congestion control for large transfers: call one of these after each piece. If bytes queue up before a
    // slow line, the transfer slows down, so that the voice on the same line is not late.
    void give_way_writing();
    void give_way_reading(std::size_t read);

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
    std::function<bool()> is_wanted;  // empty = always wanted
    std::chrono::steady_clock::time_point next_look;
    double shortest_way = 1;  // shortest round trip so far, in seconds
    double best_rate = 0;     // bytes a second
    double pace = 0;          // limit for writing, in bytes a second; 0 = none
    double window = 0;        // limit for bytes on their way to us; 0 = the system's own
    std::size_t read_since = 0;
};

}  // namespace kq
