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

// Turns the packets of one person into the speech that the user hears: a jitter buffer. It puts packets in
// order and keeps a little sound in store, so that they may come late; makes up what is lost (packet loss
// concealment); and when too much is in store, leaves out what nobody misses (time stretching). README.md has
// the idea and the figures.
//
// Not thread-safe; callers pass the current time.
class Talker {
  public:
    using Time = std::chrono::steady_clock::time_point;

    Talker(std::size_t wanted, Time now);

    void keep_in_store(std::size_t samples) { wanted = samples; }  // more helps against a bad network

    // Takes a packet and decodes what can be decoded by now. Returns true when the person begins to talk or
    // to whisper, or no longer whispers.
    bool receive(const VoicePacket& packet, Time now);

    // Fills in the next 10 ms at 48 kHz and returns how many samples that were. Usually allocates nothing.
    std::size_t play(std::span<float, 480> samples);

    // Whether the person has stopped talking since the last call. To be called about ten times a second.
    bool has_fallen_silent(Time now);

    bool is_talking() const { return talking; }
    bool will_be_heard() const { return talking || !store.empty(); }
    Time last_heard_of() const { return last_packet; }

  private:
    // How early the packets arrive: the number of samples that are still to be played before them.
    struct Arrivals {
        float usual = 0;   // the average in this spurt
        float uneven = 0;  // the average distance from `usual`; kept from spurt to spurt
        // The number of packets in these averages, in this spurt and in all. The fewer there are, the more a
        // new packet counts. So the first packets already tell what the network is like.
        int count = 0, known = 0;

        void begin(float ahead);
        void add(float ahead);
        float needed(float in_store) const;
        std::size_t surplus(float in_store) const;
    };

    // For packets that arrive.
    bool counts_anew(const VoicePacket& packet, Time now) const;
    bool put_in_order(const VoicePacket& packet);
    void expect(const VoicePacket& packet, Time now);
    void settle(bool all = false);

    // For the sound that is played.
    void take(const VoicePacket& packet);
    void take_first();
    bool prepare_decoder(Codec codec);
    bool decode(std::string_view payload, bool lost);

    // For the time at which sound is played.
    bool is_due() const;
    bool has_waited();
    bool has_chunk();
    void begin_to_play();
    void catch_up();
    bool leave_out_pause(std::span<const float> ahead, std::size_t surplus);
    void leave_out_period(std::span<float> ahead, std::size_t surplus);

    std::size_t wanted;  // samples to keep in store
    SampleQueue store;
    std::vector<VoicePacket> waiting;  // in order; a packet before them is still missing
    std::unique_ptr<OpusDecoder, void (*)(OpusDecoder*)> decoder;
    Codec codec = Codec::opus_voice;
    Time last_packet;
    std::optional<std::uint16_t> last_sequence;
    bool buffering = true;  // not heard until enough is in store
    bool begun = false;     // enough has arrived to begin, even if a part of it is still missing
    float due = 0;  // samples that would be in store now if all packets had been as quick as the quickest
    std::optional<Time> beginning;  // when the first packet of the spurt arrived
    bool begins_at_once = false;    // this person's client sends the first packets of a spurt together
    bool talking = false;
    bool whispering = false;
    bool ended = false;          // the spurt's last packet has arrived
    std::uint8_t concealed = 0;  // frames made up since the last packet
    Arrivals arrivals;
    int chunks = 0, last_cut = 0, silent_chunks = 0;  // counted in this spurt
};

}  // namespace kq
