#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/result.h"

namespace kq {

class Runtime;

// A UDP socket. What arrives goes to a function, on the runtime thread, until the socket is destroyed. Like
// the network itself it promises nothing: what cannot be sent now is lost, and errors of single datagrams are
// ignored.
class UdpSocket {
  public:
    using Receiver = std::function<void(std::string_view datagram)>;
    // `sender` is the address in a short binary form, good for comparing and answering.
    using ServerReceiver = std::function<void(std::string_view datagram, std::string_view sender)>;

    // Talks to one address ("192.0.2.1:9987" or "[2001:db8::1]:9987"); datagrams from others do not arrive.
    // `refused` is called when that computer says that no program listens there.
    static Result<UdpSocket> connect(Runtime& runtime, const std::string& address, Receiver receiver,
                                     std::function<void()> refused = {});
    // Receives from everybody who sends to `address`. Port 0 means any free port.
    static Result<UdpSocket> listen(Runtime& runtime, const std::string& address, ServerReceiver receiver);

    UdpSocket(UdpSocket&&) noexcept;
    UdpSocket& operator=(UdpSocket&&) noexcept;
    ~UdpSocket();

    // `receiver` is only for a listening socket: it is the `sender` of a datagram that has arrived.
    void send(std::string_view datagram, std::string_view receiver = {});
    std::uint16_t port() const;  // our own

  private:
    struct State;
    explicit UdpSocket(std::shared_ptr<State> state);
    static Result<UdpSocket> open(Runtime& runtime, const std::string& address, bool connected,
                                  ServerReceiver receiver, std::function<void()> refused = {});
    std::shared_ptr<State> state;
};

}  // namespace kq
