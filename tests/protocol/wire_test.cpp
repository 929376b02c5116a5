#include "protocol/wire.h"

#include "protocol/opening.h"
#include "protocol/wire_server.h"
#include "rough_network.h"

namespace kq {
namespace {

using namespace std::chrono_literals;
using Arrival = WireOutput::Arrival;

// A client and a server on a simulated network, in simulated time.
struct Course {
    explicit Course(std::uint32_t seed = 1) : network(seed) {}

    RoughNetwork network;
    WireTime now{1h};
    Identity identity = make_identity();
    PrivateKey server_key = PrivateKey::generate();
    Wire client = *Wire::connect(identity, now);
    WireServer door{server_key};
    std::optional<Wire> server;
    WireTime wake[2] = {now, WireTime::max()};
    std::vector<Arrival> arrived[2];   // what has arrived: [0] at the client, [1] at the server
    std::vector<std::string> sent[2];  // datagrams: [0] to the client, [1] to the server
    std::function<void(int to, std::string&)> tamper = [](int, auto&) {};

    Wire* wire(int end) { return end == 0 ? &client : server ? &*server : nullptr; }

    void collect(int end) {
        auto output = wire(end)->take_output();
        for (auto& datagram : output.datagrams) {
            ASSERT_LE(datagram.size(), 1200u);
            network.send(1 - end, datagram, now);
            sent[1 - end].push_back(datagram);
        }
        std::ranges::move(output.arrivals, std::back_inserter(arrived[end]));
        wake[end] = output.wake_at;
    }

    void deliver(int end, std::string datagram) {
        tamper(end, datagram);
        if (auto to = wire(end); to && to->receive(datagram, now)) return collect(end);
        if (end == 0) return;
        auto answer = door.receive("client", datagram, now);
        if (!answer.datagram.empty()) {
            EXPECT_LE(answer.datagram.size(), datagram.size());
            network.send(0, answer.datagram, now);
            sent[0].push_back(answer.datagram);
        }
        if (answer.wire) {
            server = std::move(answer.wire);
            collect(1);
        }
    }

    void run_until(WireTime end) {
        for (;;) {
            auto next =
                std::min({wake[0], wake[1],
                          network.under_way.empty() ? WireTime::max() : network.under_way.begin()->first});
            if (next > end) break;
            now = std::max(now, next);
            if (!network.under_way.empty() && network.under_way.begin()->first <= now) {
                auto delivery = network.under_way.extract(network.under_way.begin()).mapped();
                deliver(delivery.to, delivery.datagram);
            }
            for (int side : {0, 1})
                if (wake[side] <= now && wire(side)) {
                    wire(side)->tick(now);
                    collect(side);
                }
        }
        now = end;
    }
    void run_for(WireTime::duration time) { run_until(now + time); }

    void open() {
        run_for(5s);
        ASSERT_TRUE(server);
        ASSERT_EQ(arrived[0], std::vector<Arrival>{WireOutput::Opened{}});
        ASSERT_EQ(arrived[1], std::vector<Arrival>{WireOutput::Opened{}});
        arrived[0].clear();
        arrived[1].clear();
    }
    void say(int from, std::string_view text) {
        EXPECT_TRUE(wire(from)->send_command(text, now));
        collect(from);
    }
};

TEST(Wire, OpensOnceBothSidesHaveProvedTheirIdentities) {
    Course course;
    course.open();
    EXPECT_EQ(course.client.peer_key(), course.server_key.public_key());
    EXPECT_EQ(unique_id_of(course.server->peer_key()), *unique_id(course.identity));
    EXPECT_EQ(security_level_of(course.server->peer_key(), course.identity.key_offset),
              security_level(course.identity));
    EXPECT_EQ(course.client.transcript(), course.server->transcript());
    EXPECT_EQ(course.client.transcript().size(), 32u);
    for (auto& sent : course.sent)
        // No datagram may contain a public key. Otherwise an eavesdropper could find out who the client and
        // the server are.
        for (auto& datagram : sent) {
            EXPECT_FALSE(datagram.contains(course.client.peer_key()));
            EXPECT_FALSE(datagram.contains(course.server->peer_key()));
        }
    EXPECT_FALSE(Wire::connect({"no key"}, course.now));
}

TEST(Wire, AStrangerInTheServersPlaceLearnsNothing) {
    Course course;
    auto known = PrivateKey::generate().public_key();
    course.client = *Wire::connect(course.identity, course.now, known);
    course.run_for(20s);
    Error reason{.text = "Der Server hat einen anderen Schlüssel als bisher", .kind = failure::server_key};
    EXPECT_EQ(course.arrived[0], std::vector<Arrival>{WireOutput::Closed{reason}});
    EXPECT_EQ(course.client.peer_key(), course.server_key.public_key());
    EXPECT_FALSE(course.server);
    EXPECT_EQ(course.sent[1].size(), 2u);  // the client has only sent "hello" and "open"

    Course friends;
    friends.client = *Wire::connect(friends.identity, friends.now, friends.server_key.public_key());
    friends.open();
}

// If an attacker could change the first packets, they could pretend that one side is an older version. Both
// sides would then use weaker protection.
TEST(Wire, NobodyOnTheWayCanChangeAByteOfTheOpening) {
    struct {
        int to;
        PacketType type;
        std::size_t size;
    } packets[] = {{1, PacketType::hello, hello_size},
                   {0, PacketType::puzzle, puzzle_size},
                   {1, PacketType::open, open_size},
                   {0, PacketType::accept, accept_size},
                   {1, PacketType::introduce, introduce_size}};
    for (auto [to, type, size] : packets)
        for (std::size_t place = 0; place < size; ++place) {
            Course course;
            course.door.puzzle_level = 0;
            course.tamper = [=](int end, std::string& datagram) {
                if (end == to && datagram[0] == char(type)) datagram[place] ^= 1;
            };
            course.run_for(1s);
            EXPECT_FALSE(course.server) << int(type) << " " << place;
        }
}

TEST(Wire, ReplayedDatagramsOpenNothing) {
    Course course;
    course.open();
    Course other;
    for (int end : {0, 1})
        for (auto& datagram : course.sent[end]) {
            // Sends all datagrams of a connection again, also those that the server itself has sent. Nobody
            // may accept them.
            EXPECT_FALSE(other.client.receive(datagram, other.now));
            EXPECT_FALSE(course.door.receive("client", datagram, course.now).wire);
            EXPECT_FALSE(other.door.receive("client", datagram, other.now).wire);
        }
    other.open();
}

TEST(Wire, AnAttackerInTheMiddleCannotPassProofsOn) {
    Course to_him, from_him;
    to_him.open();
    from_him.open();
    EXPECT_NE(to_him.client.transcript(), from_him.server->transcript());
}

TEST(Wire, OpensWithAServerThatStartsAnewMeanwhile) {
    Course course;
    // by now the client has received the puzzle that it must solve before it can connect
    course.run_for(25ms);
    course.door = WireServer(course.server_key);
    course.open();
}

struct Weather {
    double loss, doubling;
    std::chrono::microseconds delay, jitter;
};

class RoughWire : public testing::TestWithParam<Weather> {};

// Simulates an hour. Both sides send commands of all lengths, and sometimes a voice packet.
TEST_P(RoughWire, CommandsArriveOnceAndInOrder) {
    auto [loss, doubling, delay, jitter] = GetParam();
    for (std::uint32_t seed : {1, 2, 3}) {
        SCOPED_TRACE(seed);
        Course course(seed);
        course.network.loss = loss;
        course.network.doubling = doubling;
        course.network.delay = delay;
        course.network.jitter = jitter;
        course.open();
        std::vector<std::string> said[2];
        for (auto end = course.now + 1h; course.now < end;) {
            for (int side : {0, 1}) {
                auto length = course.network.chance(0.02) ? 100'000 * course.network.chance_value()
                                                          : 200 * course.network.chance_value();
                said[side].push_back(std::to_string(said[side].size()) +
                                     std::string(std::size_t(length), 'x'));
                course.say(side, said[side].back());
                if (course.network.chance(0.5)) {
                    EXPECT_TRUE(course.wire(side)->send_voice({.payload = "frame"}, course.now));
                    course.collect(side);
                }
            }
            course.run_for(std::chrono::milliseconds(int(4000 * course.network.chance_value())));
        }
        course.run_for(30s);
        for (int side : {0, 1}) {
            std::erase_if(course.arrived[1 - side],
                          [](auto& item) { return std::holds_alternative<VoicePacket>(item); });
            EXPECT_TRUE(std::ranges::equal(course.arrived[1 - side], said[side], {}, [](auto& item) {
                auto text = std::get_if<std::string>(&item);
                return text ? *text : "closed: " + std::get<WireOutput::Closed>(item).reason.text;
            }));
            EXPECT_NEAR(course.wire(side)->statistics().loss, loss, 0.25);
            EXPECT_GE(course.wire(side)->statistics().ping, 2 * delay);
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Weathers, RoughWire,
                         testing::Values(Weather{0, 0, 10ms, 0ms}, Weather{0.05, 0.05, 30ms, 40ms},
                                         Weather{0.2, 0.1, 80ms, 150ms}));

TEST(Wire, AFullListTakesFewRoundTrips) {
    Course course;
    course.open();
    auto begin = course.now;
    std::string list(800'000, 'c');
    course.say(1, list);
    while (course.arrived[0].empty() && course.now < begin + 10s) course.run_for(1ms);
    EXPECT_EQ(course.arrived[0], std::vector<Arrival>{list});
    EXPECT_LE(course.now - begin, 200ms);
}

TEST(Wire, VoicePassesALongListOnANarrowLine) {
    Course course;
    course.network.bytes_per_second = 625'000;  // 5 Mbit/s
    course.open();
    auto begin = course.now;
    WireTime::duration longest{0}, list{0};
    int heard = 0;
    course.say(1, std::string(4'000'000, 'c'));
    for (std::uint16_t frame = 0; frame < 400; ++frame) {
        EXPECT_TRUE(course.server->send_voice({0, frame}, course.now));
        course.collect(1);
        for (int i = 0; i < 20; ++i) {
            course.run_for(1ms);
            for (auto& item : std::exchange(course.arrived[0], {})) {
                auto* voice = std::get_if<VoicePacket>(&item);
                if (!voice) list = course.now - begin;
                if (!voice) continue;
                ++heard;
                longest = std::max<WireTime::duration>(longest, course.now - begin - voice->sequence * 20ms);
            }
        }
    }
    EXPECT_LE(longest, 80ms);
    EXPECT_GT(list, 0s) << "the list has not arrived";
    EXPECT_LE(list, 7s);  // the simulated network needs 6.4 s to transfer the list
    EXPECT_EQ(heard, 400);
}

TEST(Wire, ALineThatLosesWhatIsTooMuchForItCarriesALongList) {
    Course course;
    course.network.bytes_per_second = 8'000;
    course.open();
    std::string list(300'000, 'c');
    course.say(1, list);
    course.run_for(1min);  // the simulated network needs 38 s to transfer the list
    EXPECT_EQ(course.arrived[0], std::vector<Arrival>{list});
}

TEST(Wire, ForgedAndRepeatedPacketsChangeNothing) {
    Course course;
    course.open();
    course.sent[1].clear();
    course.say(0, "once");
    course.run_for(100ms);
    ASSERT_EQ(course.arrived[1].size(), 1u);
    auto before = course.server->statistics().packets_received;
    for (auto datagram : course.sent[1]) {
        EXPECT_FALSE(course.server->receive(datagram, course.now));  // the same packet again
        datagram[8] += 64;                                           // the same packet with another id
        EXPECT_FALSE(course.server->receive(datagram, course.now));
        EXPECT_FALSE(course.server->receive(datagram.substr(0, datagram.size() / 2), course.now));
        EXPECT_FALSE(course.server->receive(datagram + std::string(1200, 'x'), course.now));
        EXPECT_FALSE(course.server->receive("", course.now));
    }
    EXPECT_EQ(course.server->statistics().packets_received, before);
    course.say(0, "twice");
    course.run_for(100ms);
    EXPECT_EQ(course.arrived[1], (std::vector<Arrival>{"once", "twice"}));
}

TEST(Wire, TheServerKeepsNothingBeforeThePuzzleIsSolved) {
    Course course;
    course.open();
    // Simulates a replay attack: sends all packets of the handshake again, from another address or too late.
    // No new connection may begin.
    for (auto& datagram : course.sent[1]) {
        auto answer = course.door.receive("elsewhere", datagram, course.now);
        EXPECT_FALSE(answer.wire);
        bool is_hello = &datagram == &course.sent[1][0];
        EXPECT_EQ(answer.datagram.empty(), !is_hello);
        EXPECT_EQ(course.door.receive("client", datagram, course.now + 20s).datagram.empty(), !is_hello);
    }
}

TEST(Wire, EndsWithAReason) {
    Course course;
    course.open();
    course.say(0, "last words");
    course.client.close(course.now);
    course.collect(0);
    course.run_for(1s);
    EXPECT_EQ(course.arrived[1],
              (std::vector<Arrival>{"last words",
                                    WireOutput::Closed{{"Die Gegenseite hat die Verbindung beendet"}}}));
    EXPECT_EQ(course.arrived[0], (std::vector<Arrival>{WireOutput::Closed{{"Getrennt"}}}));
    EXPECT_FALSE(course.client.send_command("more", course.now));

    Course silent;
    silent.open();
    silent.network.loss = 1;
    silent.say(0, "anybody?");
    silent.run_for(20s);
    EXPECT_EQ(silent.arrived[0],
              (std::vector<Arrival>{WireOutput::Closed{
                  {.text = "Timeout: Die Gegenseite antwortet nicht", .kind = failure::silence}}}));

    Course unreachable;
    unreachable.network.loss = 1;
    unreachable.run_for(11s);
    EXPECT_EQ(unreachable.arrived[0],
              (std::vector<Arrival>{WireOutput::Closed{
                  {.text = "Timeout: Der Server antwortet nicht", .kind = failure::silence}}}));
}

// After a change of the network, the server may no longer get the client's packets, although the client still
// gets the server's. The client must notice this and close the connection.
TEST(Wire, ClosesWhenTheServerNoLongerHearsUs) {
    Course course;
    course.open();
    auto talk = [&](WireTime::duration time) {
        for (auto end = course.now + time; course.now < end; course.run_for(20ms)) {
            EXPECT_TRUE(course.server->send_voice({.payload = "frame"}, course.now));
            course.collect(1);
        }
        return std::ranges::any_of(
            course.arrived[0], [](auto& item) { return std::holds_alternative<WireOutput::Closed>(item); });
    };
    course.client.doubt(course.now);
    course.collect(0);
    EXPECT_FALSE(talk(3s));
    course.tamper = [](int to, auto& datagram) {
        if (to == 1) datagram.clear();
    };
    course.client.doubt(course.now);
    course.collect(0);
    EXPECT_TRUE(talk(2100ms));
}

TEST(Wire, ALongWayIsGivenTheTimeToAnswer) {
    Course course;
    course.open();
    course.network.delay = 1500ms;
    course.run_for(1min);
    for (int doubts = 0; doubts < 500; ++doubts) {
        course.client.doubt(course.now, false);
        course.collect(0);
        course.run_for(20ms);
    }
    course.run_for(20s);
    EXPECT_TRUE(course.arrived[0].empty());
}

TEST(Wire, CarriesVoiceAndWhispersAtOnce) {
    Course course;
    course.open();
    course.client.set_client_id(7);
    VoicePacket voice{0, 65535, Codec::opus_music, false, true, std::string(1100, 'v')};
    VoicePacket whisper{0, 0, Codec::opus_voice, true, false, "", {{1, ~0ull}, {2, 3}}};
    auto sent_at = course.now;
    EXPECT_TRUE(course.client.send_voice(voice, course.now));
    EXPECT_TRUE(course.client.send_voice(whisper, course.now));
    course.collect(0);
    course.run_until(sent_at + course.network.delay);
    voice.client_id = whisper.client_id = 7;
    EXPECT_EQ(course.arrived[1], (std::vector<Arrival>{voice, whisper}));
    whisper.targets.channel_ids.resize(200);
    EXPECT_FALSE(course.client.send_voice(whisper, course.now));
}

}  // namespace
}  // namespace kq
