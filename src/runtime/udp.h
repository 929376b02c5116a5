#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/result.h"

namespace kq {

class Runtime;

// A UDP socket. It passes received datagrams to a function on the runtime thread until it is destroyed.
// Datagrams can get lost, as always with UDP: if one cannot be sent now, it is dropped, and errors of single
// datagrams are ignored.
class UdpSocket {
  public:
    using Receiver = std::function<void(std::string_view datagram)>;
    // `sender` is the sender's address in a short binary form. It can be compared, and used to answer.
    using ServerReceiver = std::function<void(std::string_view datagram, std::string_view sender)>;

    // Exchanges datagrams with one address ("192.0.2.1:9987" or "[2001:db8::1]:9987"). Datagrams from other
    // addresses are ignored. `refused` is called if that computer reports that no program listens at the
    // port.
    static Result<UdpSocket> connect(Runtime& runtime, const std::string& address, Receiver receiver,
                                     std::function<void()> refused = {});
    // Receives datagrams from all senders at `address`. Port 0 means any free port.
    static Result<UdpSocket> listen(Runtime& runtime, const std::string& address, ServerReceiver receiver);

    UdpSocket(UdpSocket&&) noexcept;
    UdpSocket& operator=(UdpSocket&&) noexcept;
    ~UdpSocket();

    // `receiver` is the address that gets the datagram. It is only needed for a listening socket: pass the
    // `sender` of a received datagram.
    void send(std::string_view datagram, std::string_view receiver = {});
    std::uint16_t port() const;  // this socket's own port

  private:
    struct State;
    explicit UdpSocket(std::shared_ptr<State> state);
    static Result<UdpSocket> open(Runtime& runtime, const std::string& address, bool connected,
                                  ServerReceiver receiver, std::function<void()> refused = {});
    std::shared_ptr<State> state;
};

}  // namespace kq
