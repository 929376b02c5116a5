#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "runtime/runtime.h"

namespace kq {

// The error after a timeout. All other errors have the system's text.
inline const Error tcp_timeout = make_error("failure.timeout");

namespace failure {
constexpr std::string_view address_in_use = "address-in-use";    // another program listens at this address
constexpr std::string_view no_such_address = "no-such-address";  // this computer does not have this address
}  // namespace failure

// A TCP connection. The destructor closes it. One task can read while another one writes. Runtime thread
// only. Addresses contain an IP address and a port, like "192.0.2.1:30303" or "[2001:db8::1]:30303".
class TcpStream {
  public:
    static Task<TcpStream> connect(Runtime& runtime, std::string address, Time until);

    // Returns the bytes that have arrived, but at most `at_most`; "" = the other side has finished.
    Task<std::string> read(std::size_t at_most, Time until);
    Task<> write(std::string_view bytes, Time until);  // writes all bytes, which must stay valid meanwhile
    void finish_writing();  // tells the other side that this was all; reading is still possible
    void close();           // waiting reads and writes fail
    int release() &&;       // returns the socket for use in a `BlockingTcp`

    TcpStream(TcpStream&&) noexcept = default;
    TcpStream& operator=(TcpStream&&) noexcept = default;

  private:
    friend class TcpListener;
    struct State;
    explicit TcpStream(std::shared_ptr<State> state) : state(std::move(state)) {}
    std::shared_ptr<State> state;
};

// Accepts connections at an address until it is destroyed. Port 0 means any free port.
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
