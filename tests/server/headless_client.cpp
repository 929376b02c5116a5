#include "server/headless_client.h"

#include "protocol/password.h"
#include "server/world.h"

namespace kq {

std::shared_ptr<HeadlessClient> HeadlessClient::join(Runtime& runtime, const Cable& cable,
                                                     const std::string& nickname, Parameters login,
                                                     Identity identity) {
    std::shared_ptr<HeadlessClient> client(
        new HeadlessClient(runtime, *Wire::connect(identity, runtime.now())));
    login.insert(login.begin(), {{"client_nickname", nickname},
                                 {"client_version", "1.0"},
                                 {"client_platform", "Linux"},
                                 {"client_key_offset", std::to_string(identity.key_offset)}});
    client->login = std::move(login);
    client->sender = cable([kept = std::weak_ptr(client)](std::string_view datagram) {
        auto self = kept.lock();
        if (self && self->wire.receive(datagram, self->runtime.now())) self->exchange();
    });
    runtime.spawn([client] { return client->keep_time(); });
    return client;
}

HeadlessClient::HeadlessClient(Runtime& runtime_, Wire wire_)
    : wire(std::move(wire_)), runtime(runtime_), alarm(runtime), wake_at(runtime.now()), alarm_at(wake_at) {}

Task<> HeadlessClient::keep_time() {
    while (!end) {
        alarm_at = Time::min();
        wire.tick(runtime.now());
        exchange();
        alarm_at = wake_at;
        co_await alarm.wait(alarm_at);
    }
    sender = nullptr;
    co_return Result<>();
}

void HeadlessClient::exchange() {
    if (end) return;
    auto output = wire.take_output();
    for (auto& datagram : output.datagrams) sender(datagram);
    wake_at = output.wake_at;
    if (wake_at < alarm_at) alarm.notify();
    for (auto& arrival : output.arrivals) {
        if (std::get_if<WireOutput::Opened>(&arrival)) {
            log_in();
        } else if (auto* closed = std::get_if<WireOutput::Closed>(&arrival)) {
            end = closed->reason.text;
            alarm.notify();
        } else if (auto* voice = std::get_if<VoicePacket>(&arrival)) {
            on_voice(*voice);
        } else {
            for (auto& command : parse_commands(std::get<std::string>(arrival))) {
                if (command.name == "initserver") {
                    id = std::uint16_t(number_of(command.params, "aclid"));
                    wire.set_client_id(id);
                }
                heard.push_back(command);
                on_command(command);
            }
        }
    }
}

void HeadlessClient::log_in() {
    for (auto& [name, value] : login)
        if (name == "client_server_password" || name == "client_default_channel_password")
            value = password_proof(password_key(value, wire.peer_key()), wire.transcript());
    send(build_command_text("clientinit", login));
}

void HeadlessClient::send(std::string_view command) {
    (void)wire.send_command(command, runtime.now());
    exchange();
}

void HeadlessClient::speak(std::string_view frame, std::optional<WhisperTargets> whisper) {
    VoicePacket voice{id, sequence++};
    voice.payload = frame;
    voice.starts_spurt = frames_in_spurt < 5;
    frames_in_spurt = frame.empty() ? 0 : frames_in_spurt + 1;
    voice.whisper = whisper.has_value();
    if (whisper) voice.targets = *std::move(whisper);
    (void)wire.send_voice(voice, runtime.now());
    exchange();
}

Task<> HeadlessClient::speak(std::vector<std::string> frames, std::optional<WhisperTargets> whisper) {
    auto kept = shared_from_this();
    auto next = runtime.now();
    frames.emplace_back();
    for (auto& frame : frames) {
        speak(frame, whisper);
        next += milliseconds(20);
        co_await runtime.sleep_until(next);
    }
    co_return Result<>();
}

void HeadlessClient::leave() {
    send("clientdisconnect reasonid=8");
    wire.close(runtime.now());
    exchange();
}

HeadlessClient::Cable cable_to(Runtime& runtime, const std::string& address) {
    return [&runtime, address](HeadlessClient::Receiver receiver) -> HeadlessClient::Sender {
        return [socket = *UdpSocket::connect(runtime, address, std::move(receiver))](
                   std::string_view datagram) mutable { socket.send(datagram); };
    };
}

}  // namespace kq
