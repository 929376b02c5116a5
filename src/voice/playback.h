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

// A thread-safe `Mixer`. Any thread can add packets and sounds, one thread decodes them in `run`, and the
// sound system's thread calls `mix`. After a long silence the loudspeaker can rest. All functions except
// `run` return at once.
class Playback {
  public:
    // After a long silence the loudspeaker rests. When there is a new sound, `wake` is called to start it
    // again.
    Playback(std::function<void(TalkUpdate)> talk, std::function<void()> wake)
        : talk(std::move(talk)), wake(std::move(wake)) {}

    void receive(std::string connection_id, VoicePacket packet, ClientAudio audio);
    void remove_connection(std::string connection_id);
    void set_deafened(const std::vector<std::string>& connection_ids);
    std::set<std::uint16_t> talking_clients(const std::string& connection_id) const;

    void play(std::vector<float> samples, float gain, SoundTurn turn = SoundTurn::beside,
              std::stop_token stop = {});  // `Mixer::play` explains the parameters

    void play_video(const std::string& connection_id, std::uint64_t video, std::span<const float> pairs);

    // Writes the next 10 ms of sound, see `Mixer::mix`. Returns false after a long silence, so that the
    // loudspeaker can rest. `needs_silence` means that the caller also needs the silent blocks, for example
    // for a recording. The function then always returns true.
    bool mix(std::span<float, 480> left, std::span<float, 480> right, float gain,
             std::array<float, 480>* recorded, bool needs_silence);
    void woken() { silent_chunks = 0; }  // call this when the loudspeaker no longer rests

    // Runs a loop on the calling thread until `stop` is called. Each round decodes the packets that have
    // arrived, and calls `then`. The loop also regularly finds out who has stopped talking. It waits for
    // packets, but not for long: while `mix` is called with `needs_silence`, there are at least ten rounds a
    // second.
    void run(const std::function<void()>& then = [] {});
    void stop();  // may be called on any thread

  private:
    struct Arrival {
        std::string connection_id;
        std::optional<VoicePacket> packet;  // nullopt = the connection has ended
        ClientAudio audio;
    };
    void take_in(Arrival& arrival);
    void wake_resting();

    const std::function<void(TalkUpdate)> talk;
    const std::function<void()> wake;

    // Each lock is held only for a moment, and never two at the same time.
    mutable std::mutex mixer_lock;
    Mixer mixer;
    std::mutex arrivals_lock;
    std::condition_variable arrived;
    std::vector<Arrival> arrivals;
    bool stopped = false;
    std::atomic<int> silent_chunks = 0;  // how many silent blocks were played in a row
};

}  // namespace kq
