/*
 * Moves datagrams between clients and the protocol's `Wire` objects, and passes on the commands
 * and voice that the wires decode. Datagrams arrive from the UDP socket or from a plug, and
 * `receive` gives them to the connection at that address, or else to `door`. Code that gives a
 * wire something to do then calls `touch`, because a wire's output leaves only when `flush`
 * collects it. `keep_time` ticks the wires whose wake-up time has come. `speakers` points into
 * `peers`, so it must not keep a client whose peer has been erased.
 */
#include "server/test_server.h"

#include "server/broadcasts.h"
#include "server/permission_values.h"

namespace kq {

std::shared_ptr<TestServer> TestServer::start(Runtime& runtime, const Json& config) {
    // The constructor is private, so `std::make_shared` could not call it.
    std::shared_ptr<TestServer> server(new TestServer(runtime, config));
    runtime.spawn([server] { return server->keep_time(); });
    return server;
}

TestServer::TestServer(Runtime& runtime_, const Json& config)
    : runtime(runtime_),
      world(config),
      started(runtime.now()),
      started_at(
          std::chrono::duration_cast<seconds>(std::chrono::system_clock::now().time_since_epoch()).count()),
      alarm(runtime) {
    if (auto limits = member(config, "files")) {
        if (auto folder = text_at(*limits, "folder"); !folder.empty()) files.keep_in(folder);
        files.quota = std::uint64_t(integer_at(*limits, "quota").value_or(FileStore::endless));
        files.disk_space = std::uint64_t(integer_at(*limits, "diskSpace").value_or(FileStore::endless));
    }
    add_former_visitors(*this, integer_at(config, "formerVisitors").value_or(0));
    auto refused = member(config, "refusals");
    if (!refused) return;
    // A refusal without an "id" gets 1, because 0 would mean that the command has succeeded.
    for (auto& [command, refusal] : refused->items())
        refusals[command] = {int(integer_at(refusal, "id").value_or(1)), text_at(refusal, "text"),
                             text_at(refusal, "extra"),
                             std::uint64_t(integer_at(refusal, "permission").value_or(0))};
}

const PrivateKey& TestServer::common_key() {
    static const PrivateKey made = PrivateKey::generate();
    return made;
}

Result<std::uint16_t> TestServer::listen(std::uint16_t port) {
    socket = TRY(UdpSocket::listen(runtime, "127.0.0.1:" + std::to_string(port),
                                   [this](std::string_view datagram, std::string_view sender) {
                                       if (!weather.loss && !weather.delay.count() && !weather.jitter.count())
                                           return receive(std::string(sender), datagram);
                                       // The delivery may run after this callback has returned, so
                                       // it owns copies of the address and the bytes, and `kept`
                                       // keeps the server alive until then.
                                       carry([this, kept = shared_from_this(), address = std::string(sender),
                                              bytes = std::string(datagram)] { receive(address, bytes); });
                                   }));
    // Port 0 lets the system choose a free port for file transfers.
    files.listener = TRY(TcpListener::listen(runtime, "127.0.0.1:0", [this](TcpStream stream) {
        runtime.spawn([kept = shared_from_this(), stream = std::move(stream)]() mutable {
            return serve_file(*kept, std::move(stream));
        });
    }));
    return socket->port();
}

TestServer::Sender TestServer::plug_in(Receiver receiver) {
    // a client without a socket gets a simulated address
    auto address = "192.0.2." + std::to_string(++last_plug) + ":9987";
    // The returned `Sender` holds the only lasting strong pointer to the receiver, while `plugs`
    // holds a weak one. Once the client has destroyed the `Sender`, `transmit` cannot lock the
    // receiver any more and its datagrams are dropped.
    auto kept = std::make_shared<Receiver>(std::move(receiver));
    plugs[address] = kept;
    return [server = weak_from_this(), address, kept](std::string_view datagram) {
        auto self = server.lock();
        if (self)
            self->carry([self, address, bytes = std::string(datagram)] { self->receive(address, bytes); });
    };
}

void TestServer::carry(std::move_only_function<void()> deliver) {
    std::uniform_real_distribution<> share;
    // `share` yields values from 0 up to, but not including, 1. So a loss of 0 drops nothing, and
    // a loss of 1 drops everything.
    if (share(random) < weather.loss) return;
    // With a delay of 50 and a jitter of 20, a datagram takes 50 to 69 ms, as the fraction is cut
    // off. Each datagram draws its own delay, so a later one can overtake an earlier one.
    auto delay = weather.delay + milliseconds(std::int64_t(double(weather.jitter.count()) * share(random)));
    // Posting keeps `deliver` from running inside the caller, which may be in the middle of
    // `flush`.
    if (!delay.count()) return runtime.post(std::move(deliver));
    // A coroutine lambda reads its captures from the lambda object, so that object has to exist
    // until `deliver` has run.
    runtime.spawn([&runtime = runtime, delay, deliver = std::move(deliver)]() mutable -> Task<> {
        co_await runtime.sleep_for(delay);
        deliver();
        co_return Result<>();
    });
}

void TestServer::transmit(const std::string& address, std::string datagram) {
    if (silent) return;
    if (auto plug = plugs.find(address); plug != plugs.end())
        return carry([plug = plug->second, datagram = std::move(datagram)] {
            if (auto receiver = plug.lock()) (*receiver)(datagram);
        });
    if (!weather.loss && !weather.delay.count() && !weather.jitter.count())
        return socket->send(datagram, address);
    carry([this, kept = shared_from_this(), address, datagram = std::move(datagram)] {
        socket->send(datagram, address);
    });
}

void TestServer::receive(const std::string& address, std::string_view datagram) {
    if (silent) return;
    auto known = peers.find(address);
    if (known != peers.end() && known->second.wire.receive(datagram, runtime.now()))
        return touch(known->second);
    // Reached when the address is new or when its wire has not accepted the datagram. A client can
    // therefore start a new connection from the address of its old one.
    auto answer = door.receive(address, datagram, runtime.now());
    if (!answer.datagram.empty()) transmit(address, std::move(answer.datagram));
    if (!answer.wire) return;
    if (known != peers.end()) {
        // `lost` runs before the erasure, while the `Peer` to which `speakers` may point still
        // exists.
        lost(known->second.client, {"connection lost"});
        peers.erase(known);
    }
    touch(peers.try_emplace(address, Peer{address, std::move(*answer.wire), runtime.now()}).first->second);
}

// Marks a connection that has data to send. `flush` runs a little later and sends the data of all marked
// connections. By then more data may be ready, so that fewer packets are needed.
void TestServer::touch(Peer& peer) {
    if (std::exchange(peer.touched, true)) return;
    touched.push_back(peer.address);
    // If the list already had an entry, a flush is already posted and will serve this connection
    // too.
    if (touched.size() == 1)
        runtime.post([server = weak_from_this()] {
            if (auto self = server.lock()) self->flush();
        });
}

void TestServer::flush() {
    // The list is taken out first. Connections that are marked during the loop go into the new
    // list and post another flush.
    for (auto& address : std::exchange(touched, {})) {
        auto found = peers.find(address);
        if (found == peers.end()) continue;
        auto& peer = found->second;
        // Reset before the arrivals are handled, so that the answer to a command can mark this
        // connection again.
        peer.touched = false;
        auto output = peer.wire.take_output();
        // Sent before the arrivals are handled, because a `Closed` arrival erases the plug that
        // `transmit` looks up.
        for (auto& datagram : output.datagrams) transmit(address, std::move(datagram));
        peer.wake_at = output.wake_at;
        // `keep_time` sleeps until `alarm_at`, so only an earlier time has to wake it.
        if (peer.wake_at < alarm_at) alarm.notify();
        for (auto& arrival : output.arrivals) {
            if (auto* text = std::get_if<std::string>(&arrival)) {
                read_command(peer, *text);
            } else if (auto* voice = std::get_if<VoicePacket>(&arrival)) {
                // The talker's id comes from the connection, not from the packet. Before the login
                // it is 0, and the voice is dropped.
                voice->client_id = peer.client;
                if (peer.client) speak(std::move(*voice));
            } else if (auto* closed = std::get_if<WireOutput::Closed>(&arrival)) {
                lost(peer.client, closed->reason);
                plugs.erase(address);
                peers.erase(address);
                // `peer` has been destroyed, so the loop must not handle further arrivals.
                break;
            }
        }
    }
}

Task<> TestServer::keep_time() {
    for (;;) {
        alarm_at = Time::max();
        for (auto& [address, peer] : peers) {
            if (peer.wake_at <= runtime.now()) {
                peer.wire.tick(runtime.now());
                peer.wake_at = Time::max();  // no wake-up until `flush` sets the next time
                touch(peer);
            }
            alarm_at = std::min(alarm_at, peer.wake_at);
        }
        // Waits at least 1 ms unless notified, so that wake-up times close together share one
        // pass.
        co_await alarm.wait(std::max(alarm_at, runtime.now() + milliseconds(1)));
    }
}

void TestServer::restart() {
    peers.clear();
    speakers.clear();
    touched.clear();
    // Clients without the property "client_version" stay in the world, and so do all channels.
    std::erase_if(world.clients,
                  [](auto& client) { return client.second.properties.contains("client_version"); });
    of<Permissions>().told.clear();
    of<Broadcasts>().all.clear();
    // Built anew, so that a `lasting_key` changed by a test takes effect.
    door = WireServer(lasting_key);
    password_keys.clear();
}

// `leave` has to take the client out of `speakers`, or the loop would not end. Each round starts
// again at `begin`, because the map has changed.
void TestServer::shut_down() {
    while (!speakers.empty()) leave(speakers.begin()->first, 11, "server is shutting down", 0);
}

void TestServer::tell(ClientId client, std::string_view text) {
    auto speaker = speakers.find(client);
    if (speaker == speakers.end()) return;
    // If sending fails, the connection closes by itself, so this ignores the result.
    (void)speaker->second->wire.send_command(text, runtime.now());
    touch(*speaker->second);
}

void TestServer::tell_all(std::string_view text) {
    for (auto& [client, peer] : speakers) tell(client, text);
}

void TestServer::tell_viewers(ClientId of, std::string_view text) {
    // `of` has to be in the world, because `operator[]` would add an empty client for an unknown
    // id.
    auto channel = world.clients[of].channel;
    for (auto& [client, peer] : speakers)
        if (client == of || world.clients[client].sees(channel)) tell(client, text);
}

void TestServer::speak(VoicePacket voice) {
    auto talker = world.clients.find(voice.client_id);
    if (talker == world.clients.end()) return;
    auto channel = talker->second.channel;
    // The targets steer the delivery below, but are taken out of the packet that the listeners
    // get.
    auto targets = std::exchange(voice.targets, {});
    auto& properties = world.channels[channel].properties;
    // Whispering needs no talk power. Otherwise, if the channel needs 50, a client with 50 may
    // talk, and one with 30 only if "client_is_talker" is set.
    if (!voice.whisper &&
        number_of(properties, "channel_needed_talk_power") >
            number_of(talker->second.properties, "client_talk_power") &&
        !number_of(talker->second.properties, "client_is_talker"))
        return;
    for (auto& [client, peer] : speakers) {
        if (client == voice.client_id) continue;
        auto his_channel = world.clients[client].channel;
        bool hears = voice.whisper ? std::ranges::count(targets.client_ids, client) ||
                                         std::ranges::count(targets.channel_ids, his_channel)
                                   : his_channel == channel;
        if (!hears) continue;
        (void)peer->wire.send_voice(voice, runtime.now());
        touch(*peer);
    }
}

}  // namespace kq
