#pragma once

#include <chrono>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "base/result.h"

namespace kq {

// A TCP connection for a thread that may block, see Runtime::on_thread: a large file passes by without a word
// to the runtime thread. Closed with the object. Errors are like those of TcpStream.
class BlockingTcp {
  public:
    static constexpr std::chrono::seconds usual_patience{30};  // for each step

    // "192.0.2.1:30303" or "[2001:db8::1]:30303".
    static Result<BlockingTcp> connect(const std::string& address,
                                       std::chrono::milliseconds patience = usual_patience);
    // Takes over an open socket.
    explicit BlockingTcp(int socket, std::chrono::milliseconds patience = usual_patience);

    // How many bytes have arrived in `piece`; 0 when the other side has finished.
    Result<std::size_t> read(std::span<char> piece);
    Result<> write(std::string_view bytes);  // all of them
    void finish_writing();                   // the other side sees the end; reading goes on
    // How many of the bytes written the other side's system has not confirmed yet; its end counts as one. An
    // error once the connection is broken.
    Result<std::size_t> unconfirmed() const;
    void set_patience(std::chrono::milliseconds patience);
    // Asked several times a second while nothing moves: once it says no, the step has failed.
    void go_on_while(std::function<bool()> wanted);
    // For who has much to write or to read, after each piece of it: when bytes pile up before a slow line
    // they come slower, and the voice on the same line is not late.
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
    std::function<bool()> is_wanted;  // none = always
    std::chrono::steady_clock::time_point next_look;
    double shortest_way = 1;  // there and back, in seconds
    double best_rate = 0;     // bytes a second
    double pace = 0;          // of writing, in bytes a second; 0 = as fast as it goes
    double window = 0;        // so many bytes may be on their way to us; 0 = as many as the system likes
    std::size_t read_since = 0;
};

}  // namespace kq
