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

// How loud and from where the user hears a client. An empty member leaves the current value as it is.
struct ClientAudio {
    std::optional<double> volume;  // percent
    std::optional<bool> muted;
    std::optional<double> latency_ms;     // how much speech is buffered, which helps against a bad network
    std::optional<StereoGains> position;  // direction of the voice; usually the middle
};

// Mixes everything that the user hears, in blocks of 10 ms: the voices of all talkers, videos, and the
// program's own sounds. Not thread-safe. Callers pass the current time.
class Mixer {
  public:
    using Time = std::chrono::steady_clock::time_point;

    // Decodes a packet. Returns an update if the client has just begun to talk or to whisper.
    std::optional<TalkUpdate> receive(const std::string& connection_id, const VoicePacket& packet, Time now);

    // Writes the next 10 ms of sound at 48 kHz, usually without allocating memory. Returns false if these 10
    // ms are silent and nobody is about to talk. `gain` changes the volume of people and videos. `recorded`
    // receives the mix without `gain`.
    bool mix(std::span<float, 480> left, std::span<float, 480> right, float gain,
             std::array<float, 480>* recorded = nullptr);

    // Returns all clients that have stopped talking since the last call. Also frees memory that the mixer no
    // longer needs, for example for clients that have been silent for a minute. Call this about ten times a
    // second.
    std::vector<TalkUpdate> end_silent_talkers(Time now);

    std::vector<TalkUpdate> remove_connection(const std::string& connection_id);
    std::set<std::uint16_t> talking_clients(const std::string& connection_id) const;

    void set_client_audio(const std::string& connection_id, std::uint16_t client_id,
                          const ClientAudio& change);
    // Turns off the sound of the connections in `connection_ids`, and turns on the sound of all others.
    void set_deafened(const std::vector<std::string>& connection_ids);

    // Plays a sound that only the user hears, in mono at 48 kHz. If 16 sounds are already playing, the new
    // one replaces the oldest. `stop` ends the sound early.
    void play(std::vector<float> samples, float gain, SoundTurn turn = SoundTurn::beside,
              std::stop_token stop = {});

    // Adds sound of a video on a page, as pairs of left and right samples at 48 kHz. It is muted while the
    // user has turned off the sound of its connection. It ends if no more samples arrive.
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
        // Whether this client is silent and has only default settings. Its entry can then be deleted without
        // a loss.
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
        std::size_t wait = 0;  // how many samples to wait before the sound begins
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
    std::size_t speaking = 0;  // samples until all playing and waiting announcements have ended
    // since when the program's own sounds have been waiting, because no loudspeaker has requested sound
    std::optional<Time> untaken_since;
};

}  // namespace kq
