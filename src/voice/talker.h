#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "protocol/voice_packet.h"
#include "voice/sample_queue.h"

struct OpusDecoder;

namespace kq {

// The speech of one person, from his packets to what is heard: a jitter buffer. It puts packets in order and
// keeps a little in store, so that they may come late; makes up what is lost (packet loss concealment); and
// when too much is in store, leaves out what nobody misses (time stretching). README.md has the idea and the
// figures.
//
// Not thread-safe; the time comes from outside.
class Talker {
  public:
    using Time = std::chrono::steady_clock::time_point;

    Talker(std::size_t wanted, Time now);

    void keep_in_store(std::size_t samples) { wanted = samples; }  // against a bad network

    // Decodes what has its turn. true = he begins to talk, or to whisper, or no longer whispers.
    bool receive(const VoicePacket& packet, Time now);

    // The next 10 ms at 48 kHz. The answer is how many of the samples he has filled. Allocates nothing, as a
    // rule.
    std::size_t play(std::span<float, 480> samples);

    // Whether he has stopped talking since. To be called about ten times a second.
    bool has_fallen_silent(Time now);

    bool is_talking() const { return talking; }
    bool will_be_heard() const { return talking || !store.empty(); }
    Time last_heard_of() const { return last_packet; }

  private:
    // How many samples before their turn his packets are there.
    struct Arrivals {
        float usual = 0;   // in this spurt
        float uneven = 0;  // how far from it, on average; remembered from spurt to spurt
        // Packets that count, in this spurt and in all: the first ones already tell what the way is like.
        int count = 0, known = 0;

        void begin(float ahead);
        void add(float ahead);
        float needed(float in_store) const;
        std::size_t surplus(float in_store) const;
    };

    // Packets.
    bool counts_anew(const VoicePacket& packet, Time now) const;
    bool put_in_order(const VoicePacket& packet);
    void expect(const VoicePacket& packet, Time now);
    void settle(bool all = false);

    // Sound.
    void take(const VoicePacket& packet);
    void take_first();
    bool prepare_decoder(Codec codec);
    bool decode(std::string_view payload, bool lost);

    // Time.
    bool is_due() const;
    bool has_waited();
    bool has_chunk();
    void begin_to_play();
    void catch_up();
    bool leave_out_pause(std::span<const float> ahead, std::size_t surplus);
    void leave_out_period(std::span<float> ahead, std::size_t surplus);

    std::size_t wanted;  // samples in store
    SampleQueue store;
    std::vector<VoicePacket> waiting;  // in order, behind one that is still missing
    std::unique_ptr<OpusDecoder, void (*)(OpusDecoder*)> decoder;
    Codec codec = Codec::opus_voice;
    Time last_packet;
    std::optional<std::uint16_t> last_sequence;
    bool buffering = true;  // not heard until enough is in store
    bool begun = false;     // enough has come by now, even if a part of it is still missing
    float due = 0;          // samples that would be in store by now, had all come as soon as the quickest
    std::optional<Time> beginning;  // when the first packet of the spurt was there
    bool begins_at_once = false;    // the first packets of his spurts leave together
    bool talking = false;
    bool whispering = false;
    bool ended = false;          // the spurt's last packet was there
    std::uint8_t concealed = 0;  // frames made up since the last packet
    Arrivals arrivals;
    int chunks = 0, last_cut = 0, silent_chunks = 0;  // of this spurt
};

}  // namespace kq
