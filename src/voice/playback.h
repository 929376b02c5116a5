#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "voice/mixer.h"

namespace kq {

// The mixer in the hands of many threads: whoever has something to be heard brings it here, one thread
// decodes, and the sound system's takes the mix. It knows when there was silence for so long that the
// loudspeakers may rest. All but run() returns at once.
class Playback {
  public:
    // `wake`: something is to be heard, and the loudspeakers rest.
    Playback(std::function<void(TalkUpdate)> talk, std::function<void()> wake)
        : talk(std::move(talk)), wake(std::move(wake)) {}

    void receive(std::string connection_id, VoicePacket packet, ClientAudio audio);
    void remove_connection(std::string connection_id);
    void set_deafened(const std::vector<std::string>& connection_ids);
    std::set<std::uint16_t> talking_clients(const std::string& connection_id) const;

    void play(std::vector<float> samples, float gain, SoundTurn turn = SoundTurn::beside,
              std::stop_token stop = {});  // see Mixer

    void play_video(const std::string& connection_id, std::uint64_t video, std::span<const float> pairs);

    // The next 10 ms, see Mixer. false = silence, for long already, and nobody `needs` what comes.
    bool mix(std::span<float, 480> left, std::span<float, 480> right, float gain,
             std::array<float, 480>* recorded, bool needs_silence);
    void woken() { silent_chunks = 0; }  // the loudspeakers do not rest any more

    // Decodes what arrives and notices who has stopped, on the calling thread, until stop(). Calls `then`
    // each time, at least ten times a second while somebody `needs_silence`.
    void run(const std::function<void()>& then = [] {});
    void stop();  // any thread

  private:
    struct Arrival {
        std::string connection_id;
        std::optional<VoicePacket> packet;  // none = the connection has gone
        ClientAudio audio;
    };
    void take_in(Arrival& arrival);
    void wake_resting();

    const std::function<void(TalkUpdate)> talk;
    const std::function<void()> wake;

    // Locks are held for moments only, one at a time.
    mutable std::mutex mixer_lock;
    Mixer mixer;
    std::mutex arrivals_lock;
    std::condition_variable arrived;
    std::vector<Arrival> arrivals;
    bool stopped = false;
    std::atomic<int> silent_chunks = 0;  // played in a row
};

}  // namespace kq
