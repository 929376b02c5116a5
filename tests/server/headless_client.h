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

// A client without a user interface, for tests and as a partner to talk to. Runtime thread only; lives until
// its connection ends.
class HeadlessClient : public std::enable_shared_from_this<HeadlessClient> {
  public:
    using Sender = std::move_only_function<void(std::string_view datagram)>;
    using Receiver = std::function<void(std::string_view datagram)>;
    using Cable = std::function<Sender(Receiver)>;  // made by `TestServer::plug_in`, or by `cable_to` for UDP

    // Logs in as soon as the connection is open. `login` adds parameters to "clientinit". Passwords in it are
    // hashes; the client proves that it knows them, as the protocol demands.
    static std::shared_ptr<HeadlessClient> join(Runtime& runtime, const Cable& cable,
                                                const std::string& nickname, Parameters login = {},
                                                Identity identity = make_identity());

    void send(std::string_view command);
    // Sends one Opus frame. An empty frame ends the sentence.
    void speak(std::string_view frame, std::optional<WhisperTargets> whisper = {});
    // Sends these Opus frames, one every 20 ms.
    Task<> speak(std::vector<std::string> frames, std::optional<WhisperTargets> whisper = {});
    void leave();

    std::uint16_t id = 0;            // 0 = not logged in yet
    std::vector<Command> heard;      // all commands from the server, with its "error" lines
    std::optional<std::string> end;  // why the connection has ended; none = it is open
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
