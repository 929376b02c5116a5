#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "protocol/command.h"
#include "protocol/wire.h"
#include "runtime/runtime.h"
#include "runtime/udp.h"

namespace kq {

// A client without a user interface. Tests use it, and users can talk to it. Runs on the runtime thread, and
// exists until its connection ends.
class HeadlessClient : public std::enable_shared_from_this<HeadlessClient> {
  public:
    using Sender = std::move_only_function<void(std::string_view datagram)>;
    using Receiver = std::function<void(std::string_view datagram)>;
    // A function that connects a client to a server. It gets the client's `Receiver` and returns a `Sender`.
    // The server calls the `Receiver` to send a datagram, and the client calls the `Sender`.
    // `TestServer::plug_in` connects both in memory, and `cable_to` over UDP.
    using Cable = std::function<Sender(Receiver)>;

    // Connects and logs in at once. `login` adds parameters to the command "clientinit". Pass passwords as
    // hashes: the client then proves to the server that it knows the password.
    static std::shared_ptr<HeadlessClient> join(Runtime& runtime, const Cable& cable,
                                                const std::string& nickname, Parameters login = {},
                                                Identity identity = make_identity());

    void send(std::string_view command);
    // Sends one Opus frame. An empty frame tells the server that the user has stopped talking.
    void speak(std::string_view frame, std::optional<WhisperTargets> whisper = {});
    // Sends these Opus frames, one every 20 ms.
    Task<> speak(std::vector<std::string> frames, std::optional<WhisperTargets> whisper = {});
    void leave();

    std::uint16_t id = 0;            // 0 = not logged in yet
    std::vector<Command> heard;      // all commands from the server; errors are commands, too
    std::optional<std::string> end;  // why the connection ended; nullopt = open
    std::function<void(const Command&)> on_command = [](auto&) {};
    std::function<void(const VoicePacket&)> on_voice = [](auto&) {};

    Wire wire;

  private:
    HeadlessClient(Runtime& runtime, Wire wire);
    void exchange();
    void log_in();
    Task<> keep_time();

    Runtime& runtime;
    Sender sender;
    Parameters login;
    std::uint16_t sequence = 0;
    int frames_in_spurt = 0;
    Signal alarm;
    Time wake_at, alarm_at;
};

HeadlessClient::Cable cable_to(Runtime& runtime, const std::string& address);

}  // namespace kq
