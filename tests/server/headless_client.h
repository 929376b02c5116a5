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

// A client without a face, for tests and as a partner to talk to. Runtime thread only; lives until its wire
// ends.
class HeadlessClient : public std::enable_shared_from_this<HeadlessClient> {
  public:
    using Sender = std::move_only_function<void(std::string_view datagram)>;
    using Receiver = std::function<void(std::string_view datagram)>;
    using Cable = std::function<Sender(Receiver)>;  // TestServer::plug_in, or cable_to()

    // Logs in as soon as the wire is open. `login` adds to the parameters of "clientinit"; passwords in it
    // are hashes, and are proved as the protocol wants it.
    static std::shared_ptr<HeadlessClient> join(Runtime& runtime, const Cable& cable,
                                                const std::string& nickname, Parameters login = {},
                                                Identity identity = make_identity());

    void send(std::string_view command);
    // One frame; an empty one ends the spurt.
    void speak(std::string_view frame, std::optional<WhisperTargets> whisper = {});
    Task<> speak(std::vector<std::string> frames, std::optional<WhisperTargets> whisper = {});  // 20 ms each
    void leave();

    std::uint16_t id = 0;            // 0 until the server has let us in
    std::vector<Command> heard;      // "error" lines too
    std::optional<std::string> end;  // why the wire has ended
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
