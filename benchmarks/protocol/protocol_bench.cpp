#include <benchmark/benchmark.h>

#include "protocol/command.h"
#include "protocol/conversation.h"
#include "protocol/password.h"
#include "protocol/wire_server.h"

namespace kq {
namespace {

// Measures both ends of a voice packet: the talker encrypts it, and the listener decrypts it.
void packet_seal_open(benchmark::State& state) {
    SessionKeys keys{"0123456789abcdef", "fedcba9876543210"};
    WireTime now{};
    Conversation talker(keys, now), listener({keys.receiving, keys.sending}, now);
    talker.take_output();
    listener.take_output();
    VoicePacket voice;
    voice.payload = std::string(80, 'v');  // 32 kbit/s
    for (auto _ : state) {
        (void)talker.send_voice(voice, now);
        for (auto& datagram : talker.take_output().datagrams) listener.receive(datagram, now);
        auto heard = listener.take_output();
        if (heard.arrivals.size() != 1) return state.SkipWithError("the packet got lost");
    }
}
BENCHMARK(packet_seal_open);

// Measures the work of the client and the server for one login. The client's puzzle and the network are not
// included.
void link_open(benchmark::State& state) {
    auto identity = make_identity();
    WireServer door(PrivateKey::generate());
    door.puzzle_level = 0;
    WireTime now{};
    for (auto _ : state) {
        now += std::chrono::seconds(11);
        auto client = *Wire::connect(identity, now);
        std::optional<Wire> server;
        for (int i = 0; i < 3 && !server; ++i) {
            auto answer = door.receive("client", client.take_output().datagrams.at(0), now);
            client.receive(answer.datagram, now);
            server = std::move(answer.wire);
        }
        if (!server) return state.SkipWithError("the wire did not open");
    }
}
BENCHMARK(link_open)->Unit(benchmark::kMillisecond);

void password_prove(benchmark::State& state) {
    auto hash = hash_password("secret");
    std::string server(33, 's');
    for (auto _ : state) benchmark::DoNotOptimize(password_proof(password_key(hash, server), "wire"));
}
BENCHMARK(password_prove)->Unit(benchmark::kMillisecond);

void client_list_read(benchmark::State& state) {
    Parameters list;
    for (int i = 0; i < 2000; ++i) {
        if (i) list.emplace_back("|", "");
        auto number = std::to_string(i);
        list.insert(list.end(), {{"clid", number},
                                 {"cid", "12"},
                                 {"client_database_id", number},
                                 {"client_nickname", "Somebody with a name " + number},
                                 {"client_type", "0"},
                                 {"client_unique_identifier", "dGVzdCBzZXJ2ZXIgaWRlbnQ="},
                                 {"client_servergroups", "8,12,40"},
                                 {"client_channel_group_id", "7"},
                                 {"client_channel_group_inherited_channel_id", "0"},
                                 {"client_away", "0"},
                                 {"client_away_message", ""},
                                 {"client_input_muted", "0"},
                                 {"client_output_muted", "0"},
                                 {"client_input_hardware", "1"},
                                 {"client_output_hardware", "1"},
                                 {"client_talk_power", "75"},
                                 {"client_is_talker", "0"},
                                 {"client_is_recording", "0"},
                                 {"client_is_channel_commander", "0"},
                                 {"client_icon_id", "0"},
                                 {"client_country", "DE"}});
    }
    auto text = build_command_text("clientlist", list);
    for (auto _ : state) {
        auto clients = parse_commands(text);
        if (clients.size() != 2000) return state.SkipWithError("clients got lost");
        state.PauseTiming();  // the time to free the list does not count, since a real session keeps the list
        clients.clear();
        state.ResumeTiming();
    }
}
BENCHMARK(client_list_read)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace kq
