#pragma once

#include <array>
#include <chrono>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "platform/sound_surplus.h"
#include "voice/sample_queue.h"
#include "voice/sound_turn.h"
#include "voice/talker.h"
#include "voice/voice_types.h"

namespace kq {

struct StereoGains {
    float left = 1;
    float right = 1;
    bool operator==(const StereoGains&) const = default;
};

// How the user hears one client. A member without a value changes nothing.
struct ClientAudio {
    std::optional<double> volume;  // percent
    std::optional<bool> muted;
    std::optional<double> latency_ms;     // how much speech is kept in store against a bad network
    std::optional<StereoGains> position;  // where the voice comes from; usually the middle
};

// Mixes all that the user hears, 10 ms at a time: each person's voice from their `Talker`, videos, and the
// program's own sounds. Not thread-safe; callers pass the current time.
class Mixer {
  public:
    using Time = std::chrono::steady_clock::time_point;

    // Decodes a packet. Returns an update when somebody starts to talk, or to whisper.
    std::optional<TalkUpdate> receive(const std::string& connection_id, const VoicePacket& packet, Time now);

    // Fills in the next 10 ms at 48 kHz. Usually allocates nothing. Returns false for silence, while nobody
    // is about to talk. `gain` is how loud people and videos are played; `recorded` gets the mix without it.
    bool mix(std::span<float, 480> left, std::span<float, 480> right, float gain,
             std::array<float, 480>* recorded = nullptr);

    // Returns who has stopped talking since the last call. To be called about ten times a second; also frees
    // what is no longer needed.
    std::vector<TalkUpdate> find_silent(Time now);

    std::vector<TalkUpdate> remove_connection(const std::string& connection_id);
    std::set<std::uint16_t> talking_clients(const std::string& connection_id) const;

    void set_client_audio(const std::string& connection_id, std::uint16_t client_id,
                          const ClientAudio& change);
    void set_deafened(const std::vector<std::string>& connection_ids);  // all others are heard

    // Plays a sound that only the user hears: mono, 48 kHz. At most 16 play at once; a new one replaces the
    // oldest. `stop` ends the sound early.
    void play(std::vector<float> samples, float gain, SoundTurn turn = SoundTurn::beside,
              std::stop_token stop = {});

    // Adds sound of a video that a page shows: pairs of left and right samples at 48 kHz. It is muted while
    // its connection is deafened, and ends when no more samples come.
    void play_video(const std::string& connection_id, std::uint64_t video, std::span<const float> pairs);

  private:
    struct Video {
        std::string connection_id;
        SampleQueue queue;
        bool buffering = true;
        int silent_chunks = 0;
        SoundSurplus surplus{100};
    };
    struct Client {
        float volume = 1;
        bool muted = false;
        std::uint32_t latency_ms = 0;
        StereoGains position;
        std::optional<Talker> talker;

        std::size_t wanted_store() const { return std::max(latency_ms * 48, 4800u); }
        // Whether this client is silent and has only default settings, so that nothing is lost without this
        // entry.
        bool is_forgettable() const {
            return !talker && volume == 1 && !muted && latency_ms == 0 && position == StereoGains{};
        }
    };
    struct Connection {
        bool deafened = false;
        std::map<std::uint16_t, Client> clients;
    };
    struct Sound {
        std::vector<float> samples;
        std::size_t position = 0;
        float gain = 1;
        std::size_t wait = 0;  // samples until it begins
        bool is_word = false;
        std::stop_token stop = {};

        bool is_over() const { return position == samples.size() || stop.stop_requested(); }
    };

    void cut_words_short();
    bool make_room();
    void forget_unused();
    static void mix_video(Video& video, std::span<float, 480> left, std::span<float, 480> right, float gain);
    static void mix_talker(Client& client, std::span<float, 480> left, std::span<float, 480> right,
                           float gain);

    std::map<std::string, Connection> connections;
    std::map<std::uint64_t, Video> videos;
    std::deque<Sound> sounds;
    std::size_t speaking = 0;           // samples until the last announcement is over
    std::optional<Time> untaken_since;  // since when sounds have waited without a loudspeaker
};

}  // namespace kq
