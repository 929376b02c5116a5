#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "runtime/runtime.h"

namespace kq {

// The error of a wait that took too long. All others carry the system's words.
inline const Error tcp_timeout = make_error("failure.timeout");

namespace failure {
constexpr std::string_view address_in_use = "address-in-use";    // another program listens there
constexpr std::string_view no_such_address = "no-such-address";  // no address of this computer
}  // namespace failure

// A TCP connection, closed with the object. One task may read while another writes. Runtime thread only. An
// address is an IP address with a port: "192.0.2.1:30303" or "[2001:db8::1]:30303".
class TcpStream {
  public:
    static Task<TcpStream> connect(Runtime& runtime, std::string address, Time until);

    // Reads what has arrived, at most that many bytes; "" when the other side has finished.
    Task<std::string> read(std::size_t at_most, Time until);
    Task<> write(std::string_view bytes, Time until);  // writes all; `bytes` must stay until then
    void finish_writing();                             // the other side sees the end; reading goes on
    void close();                                      // reads and writes that still wait fail
    int release() &&;                                  // gives the socket away, for a `BlockingTcp`

    TcpStream(TcpStream&&) noexcept = default;
    TcpStream& operator=(TcpStream&&) noexcept = default;

  private:
    friend class TcpListener;
    struct State;
    explicit TcpStream(std::shared_ptr<State> state) : state(std::move(state)) {}
    std::shared_ptr<State> state;
};

// Takes connections at an address until it is destroyed; port 0 takes a free one.
class TcpListener {
  public:
    static Result<TcpListener> listen(Runtime& runtime, const std::string& address,
                                      std::function<void(TcpStream)> receiver);
    std::uint16_t port() const;

    TcpListener(TcpListener&&) noexcept;
    TcpListener& operator=(TcpListener&&) noexcept;
    ~TcpListener();

  private:
    struct State;
    explicit TcpListener(std::shared_ptr<State> state);
    std::shared_ptr<State> state;
};

}  // namespace kq
