#include "voice/playback.h"

namespace kq {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr int long_silence = 200;  // blocks of 10 ms: 2 s
// How many received packets can wait for the decoder. The limit is only reached if a server floods the
// program.
constexpr std::size_t most_arrivals = 5000;

}  // namespace

void Playback::receive(std::string connection_id, VoicePacket packet, ClientAudio audio) {
    {
        std::lock_guard guard(arrivals_lock);
        if (arrivals.size() >= most_arrivals) return;
        arrivals.push_back({std::move(connection_id), std::move(packet), audio});
    }
    arrived.notify_one();
}

void Playback::remove_connection(std::string connection_id) {
    {
        std::lock_guard guard(arrivals_lock);
        arrivals.push_back({.connection_id = std::move(connection_id)});
    }
    arrived.notify_one();
}

void Playback::set_deafened(const std::vector<std::string>& connection_ids) {
    std::lock_guard guard(mixer_lock);
    mixer.set_deafened(connection_ids);
}

std::set<std::uint16_t> Playback::talking_clients(const std::string& connection_id) const {
    std::lock_guard guard(mixer_lock);
    return mixer.talking_clients(connection_id);
}

void Playback::play(std::vector<float> samples, float gain, SoundTurn turn, std::stop_token stop) {
    {
        std::lock_guard guard(mixer_lock);
        mixer.play(std::move(samples), gain, turn, std::move(stop));
    }
    wake_resting();
}

void Playback::play_video(const std::string& connection_id, std::uint64_t video,
                          std::span<const float> pairs) {
    {
        std::lock_guard guard(mixer_lock);
        mixer.play_video(connection_id, video, pairs);
    }
    wake_resting();
}

void Playback::wake_resting() {
    if (silent_chunks >= long_silence) wake();
}

bool Playback::mix(std::span<float, 480> left, std::span<float, 480> right, float gain,
                   std::array<float, 480>* recorded, bool needs_silence) {
    // Mix the sound and count the silent blocks under the same lock. Otherwise another thread could add a
    // sound in between. It would not wake the loudspeaker, because that is still running. But after the count
    // the loudspeaker could rest, and nobody would hear the sound.
    std::lock_guard guard(mixer_lock);
    bool sounds = mixer.mix(left, right, gain, recorded);
    silent_chunks = sounds || needs_silence ? 0 : std::min(silent_chunks + 1, long_silence);
    return silent_chunks < long_silence;
}

void Playback::run(const std::function<void()>& then) {
    std::vector<Arrival> batch;
    auto next_look = Clock::now();
    for (;;) {
        {
            std::unique_lock guard(arrivals_lock);
            if (arrivals.empty() && !stopped) arrived.wait_until(guard, next_look);
            if (stopped) return;
            batch.swap(arrivals);
        }
        for (Arrival& arrival : batch) take_in(arrival);
        if (!batch.empty()) {
            wake_resting();
            next_look = std::min(next_look, Clock::now() + 100ms);
        }
        batch.clear();
        then();
        if (Clock::now() < next_look) continue;
        next_look = Clock::now() + (silent_chunks < long_silence ? 100ms : 1000ms);
        std::vector<TalkUpdate> silent;
        {
            std::lock_guard guard(mixer_lock);
            silent = mixer.end_silent_talkers(Clock::now());
        }
        for (TalkUpdate& update : silent) talk(std::move(update));
    }
}

// Takes the lock separately for each packet, because the loudspeaker's thread also needs it.
void Playback::take_in(Arrival& arrival) {
    std::vector<TalkUpdate> updates;
    {
        std::lock_guard guard(mixer_lock);
        if (!arrival.packet) {
            updates = mixer.remove_connection(arrival.connection_id);
        } else {
            mixer.set_client_audio(arrival.connection_id, arrival.packet->client_id, arrival.audio);
            if (auto update = mixer.receive(arrival.connection_id, *arrival.packet, Clock::now()))
                updates.push_back(std::move(*update));
        }
    }
    for (TalkUpdate& update : updates) talk(std::move(update));
}

void Playback::stop() {
    {
        std::lock_guard guard(arrivals_lock);
        stopped = true;
    }
    arrived.notify_all();
}

}  // namespace kq
