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

// A jitter buffer: turns the packets of one person into the speech that the user hears. It sorts the packets
// and buffers a little sound, so that packets may be late. It replaces lost packets by generated sound
// (packet loss concealment). If too much sound is buffered, it leaves out parts that nobody misses (time
// stretching). README.md explains the idea and the values.
//
// Not thread-safe. Callers pass the current time.
class Talker {
  public:
    using Time = std::chrono::steady_clock::time_point;

    Talker(std::size_t wanted, Time now);

    // Sets how many samples to buffer. A larger buffer helps against a bad network.
    void set_wanted_store(std::size_t samples) { wanted = samples; }

    // Takes a packet and decodes all packets that can be decoded now. Returns true if the person begins to
    // talk or to whisper, or stops whispering.
    bool receive(const VoicePacket& packet, Time now);

    // Writes the next 10 ms of sound at 48 kHz, usually without allocating memory. Returns the number of
    // samples.
    std::size_t play(std::span<float, 480> samples);

    // Whether the person has stopped talking since the last call. Call this about ten times a second.
    bool end_if_silent(Time now);

    bool is_talking() const { return talking; }
    bool will_be_heard() const { return talking || !store.empty(); }
    Time last_heard_of() const { return last_packet; }

  private:
    // Measures how early packets arrive. The more sound is still buffered when a packet arrives, the earlier
    // it is. All values are in samples.
    struct Arrivals {
        float usual = 0;   // how early packets arrive on average, since the last pause
        float uneven = 0;  // the average difference from `usual`; a pause does not reset it
        // How many packets the averages `usual` and `uneven` contain, up to a limit. The fewer there are, the
        // more a new packet changes the average. So the first packets already show how good the network is.
        int count = 0, known = 0;

        void begin(float ahead);
        void add(float ahead);
        float needed(float in_store) const;
        std::size_t surplus(float in_store) const;
    };

    // Functions for packets that arrive.
    bool counts_anew(const VoicePacket& packet, Time now) const;
    bool put_in_order(const VoicePacket& packet);
    void update_due(const VoicePacket& packet, Time now);
    void decode_waiting(bool all = false);

    // Functions that decode packets to sound.
    void decode_packet(const VoicePacket& packet);
    void take_first();
    bool prepare_decoder(Codec codec);
    bool decode(std::string_view payload, bool lost);

    // Functions that decide when to play the sound.
    bool is_due() const;
    bool try_to_begin();
    bool prepare_chunk();
    void begin_to_play();
    void catch_up();
    bool leave_out_pause(std::span<const float> ahead, std::size_t surplus);
    void leave_out_period(std::span<float> ahead, std::size_t surplus);

    std::size_t wanted;  // how many samples to buffer
    SampleQueue store;
    // received packets, sorted; not decoded yet, because an earlier packet may still arrive
    std::vector<VoicePacket> waiting;
    std::unique_ptr<OpusDecoder, void (*)(OpusDecoder*)> decoder;
    Codec codec = Codec::opus_voice;
    Time last_packet;
    std::optional<std::uint16_t> last_sequence;
    bool buffering = true;          // plays nothing until enough sound is buffered
    bool begun = false;             // playing can begin now, even if some packets are still missing
    float due = 0;                  // how many samples would be buffered now if no packet were late
    std::optional<Time> beginning;  // when the first packet after the pause arrived
    bool begins_at_once = false;    // this client sends the first packets after a pause together
    bool talking = false;
    bool whispering = false;
    bool ended = false;          // the last packet before a pause has arrived
    std::uint8_t concealed = 0;  // frames of generated sound since the last packet
    Arrivals arrivals;
    // These count blocks of 10 ms. `chunks`: how many were played since the last pause. `last_cut`: the value
    // of `chunks` when a part of the voice was last left out. `silent_chunks`: how many silent blocks were
    // played in a row.
    int chunks = 0, last_cut = 0, silent_chunks = 0;
};

}  // namespace kq
