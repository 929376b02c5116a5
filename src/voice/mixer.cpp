#include "voice/mixer.h"

#include <cmath>
#include <utility>

#include "base/numbers.h"

namespace kq {

using std::chrono::seconds;

namespace {

constexpr std::size_t chunk = 480;
constexpr std::size_t most_sounds = 16;
// The next spoken announcement waits until this one has ended, but at most 2.5 s. A sound that takes longer
// is a tune and not speech, so the next announcement may begin while it is still playing.
constexpr std::size_t longest_word = 120'000;
constexpr std::size_t longest_wait = 144'000;  // 3 s
constexpr std::size_t between_words = 7200;    // a pause of 150 ms after each announcement
// The largest number of people who can talk at the same time. Without a limit, a hostile server could invent
// any number of talkers.
constexpr std::size_t most_talkers = 128;
constexpr std::size_t fade = 120;  // 2.5 ms, to fade a word out without a click
// how many samples of a video are buffered before it plays: 40 ms for the left and the right channel
constexpr std::size_t video_store = 2 * 1920;
constexpr std::size_t most_of_a_video = 2 * 9600, most_videos = 32;
constexpr int chunks_until_forgotten = 500;  // a video is forgotten after 5 s of silence
// How long the program's own sounds wait if no loudspeaker plays them, for example because it is still
// starting. After that they are dropped, because they would only confuse the user.
constexpr seconds longest_without_loudspeaker{5};

float soft_clip(float sample) {
    if (!std::isfinite(sample)) return 0;
    float size = std::abs(sample);
    return size <= 0.8f ? sample : std::copysign(0.8f + 0.2f * std::tanh((size - 0.8f) / 0.2f), sample);
}

}  // namespace

std::optional<TalkUpdate> Mixer::receive(const std::string& connection_id, const VoicePacket& packet,
                                         Time now) {
    if (!packet.payload.empty() && packet.codec != Codec::opus_voice && packet.codec != Codec::opus_music)
        return {};
    Client& client = connections[connection_id].clients[packet.client_id];
    if (!client.talker) {
        if (!make_room()) return {};
        client.talker.emplace(client.wanted_store(), now);
    }
    if (!client.talker->receive(packet, now)) return {};
    return TalkUpdate{connection_id, packet.client_id, true, packet.whisper};
}

// Makes room for another talker by removing the one who has been silent for longest. Returns false if too
// many people are talking.
bool Mixer::make_room() {
    std::size_t count = 0;
    Client* oldest = nullptr;
    for (auto& [id, connection] : connections)
        for (auto& [client_id, client] : connection.clients) {
            if (!client.talker) continue;
            ++count;
            if (!client.talker->is_talking() &&
                (!oldest || client.talker->last_heard_of() < oldest->talker->last_heard_of()))
                oldest = &client;
        }
    if (count < most_talkers) return true;
    if (oldest) oldest->talker.reset();
    return oldest != nullptr;
}

void Mixer::mix_talker(Client& client, std::span<float, 480> left, std::span<float, 480> right, float gain) {
    std::array<float, chunk> samples;
    std::size_t count = client.talker->play(samples);
    for (std::size_t i = 0; i < count; ++i) {
        left[i] += samples[i] * client.position.left * gain;
        right[i] += samples[i] * client.position.right * gain;
    }
}

bool Mixer::mix(std::span<float, 480> left, std::span<float, 480> right, float gain,
                std::array<float, 480>* recorded) {
    std::ranges::fill(left, 0.0f);
    std::ranges::fill(right, 0.0f);
    untaken_since.reset();
    bool sounds_follow = !sounds.empty();
    for (auto& [id, connection] : connections)
        for (auto& [client_id, client] : connection.clients) {
            if (!client.talker) continue;
            sounds_follow |= client.talker->will_be_heard();
            mix_talker(client, left, right, client.muted || connection.deafened ? 0 : client.volume);
        }
    for (auto& [number, video] : videos) {
        auto connection = connections.find(video.connection_id);
        bool deafened = connection != connections.end() && connection->second.deafened;
        mix_video(video, left, right, deafened ? 0 : 1);
        sounds_follow |= !video.buffering;
    }
    speaking -= std::min(speaking, chunk);
    std::array<float, chunk> own{};  // the program's own sounds; `gain` does not apply to them
    for (Sound& sound : sounds) {
        if (sound.is_over()) continue;
        if (sound.wait > 0) {
            sound.wait -= std::min(sound.wait, chunk);
            continue;
        }
        std::size_t count = std::min(chunk, sound.samples.size() - sound.position);
        for (std::size_t i = 0; i < count; ++i) own[i] += sound.samples[sound.position + i] * sound.gain;
        sound.position += count;
    }
    for (std::size_t i = 0; i < chunk; ++i) {
        if (recorded) (*recorded)[i] = (soft_clip(left[i] + own[i]) + soft_clip(right[i] + own[i])) / 2;
        left[i] = soft_clip(left[i] * gain + own[i]);
        right[i] = soft_clip(right[i] * gain + own[i]);
    }
    return sounds_follow;
}

std::vector<TalkUpdate> Mixer::end_silent_talkers(Time now) {
    std::vector<TalkUpdate> updates;
    for (auto& [id, connection] : connections)
        for (auto& [client_id, client] : connection.clients) {
            if (!client.talker) continue;
            if (client.talker->end_if_silent(now)) updates.push_back({id, client_id, false, false});
            if (!client.talker->is_talking() && now - client.talker->last_heard_of() >= seconds(60))
                client.talker.reset();
        }
    forget_unused();
    if (sounds.empty()) {
        untaken_since.reset();
    } else if (!untaken_since) {
        untaken_since = now;
    } else if (now - *untaken_since >= longest_without_loudspeaker) {
        sounds.clear();
        speaking = 0;
    }
    return updates;
}

void Mixer::forget_unused() {
    for (auto& [id, connection] : connections)
        std::erase_if(connection.clients, [](const auto& each) { return each.second.is_forgettable(); });
    std::erase_if(connections,
                  [](const auto& each) { return each.second.clients.empty() && !each.second.deafened; });
    std::erase_if(sounds, [](const Sound& sound) { return sound.is_over(); });
    std::erase_if(videos,
                  [](const auto& each) { return each.second.silent_chunks > chunks_until_forgotten; });
}

std::vector<TalkUpdate> Mixer::remove_connection(const std::string& connection_id) {
    std::vector<TalkUpdate> updates;
    auto found = connections.find(connection_id);
    if (found == connections.end()) return updates;
    for (auto& [client_id, client] : found->second.clients) {
        if (client.talker) updates.push_back({connection_id, client_id, false, false});
        client.talker.reset();
    }
    return updates;
}

std::set<std::uint16_t> Mixer::talking_clients(const std::string& connection_id) const {
    std::set<std::uint16_t> talking;
    if (auto found = connections.find(connection_id); found != connections.end())
        for (auto& [client_id, client] : found->second.clients)
            if (client.talker && client.talker->is_talking()) talking.insert(client_id);
    return talking;
}

void Mixer::set_client_audio(const std::string& connection_id, std::uint16_t client_id,
                             const ClientAudio& change) {
    Client& client = connections[connection_id].clients[client_id];
    // The limit of a million percent only prevents an infinite volume. Much lower volumes are already far too
    // loud.
    if (change.volume) client.volume = float(clamp_finite(*change.volume, 0.0, 1e6) / 100);
    if (change.muted) client.muted = *change.muted;
    if (change.position) client.position = *change.position;
    if (change.latency_ms)
        client.latency_ms = saturate<std::uint32_t>(clamp_finite(*change.latency_ms, 0.0, 2000.0));
    if (client.talker) client.talker->set_wanted_store(client.wanted_store());
}

void Mixer::set_deafened(const std::vector<std::string>& connection_ids) {
    for (auto& [id, connection] : connections) connection.deafened = false;
    for (const std::string& id : connection_ids) connections[id].deafened = true;
}

void Mixer::play_video(const std::string& connection_id, std::uint64_t number, std::span<const float> pairs) {
    auto known = videos.find(number);
    if (known == videos.end()) {
        if (videos.size() >= most_videos) return;
        known = videos.emplace(number, Video{connection_id, SampleQueue(most_of_a_video)}).first;
    }
    known->second.queue.push(pairs.first(pairs.size() & ~std::size_t(1)));
}

void Mixer::mix_video(Video& video, std::span<float, 480> left, std::span<float, 480> right, float gain) {
    video.buffering = video.queue.size() < (video.buffering ? video_store : 2 * chunk);
    video.silent_chunks = video.buffering ? video.silent_chunks + 1 : 0;
    if (video.buffering) return video.surplus.begin_again();
    std::array<float, 2 * chunk> pairs;
    video.queue.pop(pairs);
    video.queue.drop(video.surplus.after_turn(video.queue.size()));
    for (std::size_t i = 0; i < chunk; ++i) {
        left[i] += pairs[2 * i] * gain;
        right[i] += pairs[2 * i + 1] * gain;
    }
}

void Mixer::play(std::vector<float> samples, float gain, SoundTurn turn, std::stop_token stop) {
    if (turn == SoundTurn::now) cut_words_short();
    if (turn == SoundTurn::next && speaking > longest_wait) return;
    std::erase_if(sounds, [](const Sound& sound) { return sound.is_over(); });
    if (sounds.size() >= most_sounds) sounds.pop_front();
    bool is_word = turn != SoundTurn::beside;
    std::size_t length = std::min(samples.size(), longest_word) + between_words;
    sounds.push_back({std::move(samples), 0, gain, is_word ? speaking : 0, is_word, std::move(stop)});
    if (is_word) speaking += length;
}

void Mixer::cut_words_short() {
    speaking = 0;
    std::erase_if(sounds, [](const Sound& sound) { return sound.is_word && sound.position == 0; });
    for (auto& [samples, position, gain, wait, is_word, stop] : sounds) {
        if (!is_word || samples.size() - position <= fade) continue;
        samples.resize(position + fade);
        for (std::size_t i = 0; i < fade; ++i) samples[position + i] *= 1 - float(i) / float(fade);
    }
}

}  // namespace kq
