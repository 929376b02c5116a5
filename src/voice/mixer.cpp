#include "voice/mixer.h"

#include <opus/opus.h>

#include <cmath>
#include <utility>

#include "base/numbers.h"

namespace kq {

using std::chrono::milliseconds;
using std::chrono::seconds;

namespace {

constexpr std::size_t chunk = 480;
constexpr int frame = 960;
constexpr int first_packets = 5;              // of a spurt, which are marked
constexpr int longest_made_up = 5;            // packets from the last one before a gap to the first behind it
constexpr int most_concealed = 5;             // packets in a row
constexpr int furthest = 100;                 // packets from the last one, or he counts anew
constexpr milliseconds longest_silence(400);  // within a spurt
constexpr std::size_t spare = 14400;          // 300 ms beyond what is wanted in store, then the oldest goes
constexpr std::size_t most_sounds = 16;
constexpr std::size_t longest_word = 120'000;  // 2.5 s; whatever is longer is a tune, and others may begin
constexpr std::size_t longest_wait = 144'000;  // 3 s
constexpr std::size_t between_words = 7200;    // 150 ms
constexpr std::size_t most_talkers = 128;      // at once; a server can make up any number
constexpr std::size_t fade = 120;              // 2.5 ms, so that speech begins and ends without a click
constexpr std::size_t shortest_period = 120, longest_period = 600;  // of a voice: 2.5 to 12.5 ms
constexpr int chunks_between_cuts = 3, chunks_of_a_pause = 8, chunks_of_a_beginning = 15;
constexpr std::size_t least_left = 2400;       // 50 ms, before something is left out
constexpr std::size_t video_store = 2 * 1920;  // samples: 40 ms of both sides
constexpr std::size_t most_of_a_video = 2 * 9600, most_videos = 32;
constexpr int chunks_until_forgotten = 500;  // 5 s

// How many packets later; the counter begins anew after 65535.
int distance(std::uint16_t from, std::uint16_t to) {
    return std::int16_t(to - from);
}

int channels(Codec codec) {
    return codec == Codec::opus_music ? 2 : 1;
}

float soft_clip(float sample) {
    if (!std::isfinite(sample)) return 0;
    float size = std::abs(sample);
    return size <= 0.8f ? sample : std::copysign(0.8f + 0.2f * std::tanh((size - 0.8f) / 0.2f), sample);
}

bool is_quiet(float sample) {
    return std::abs(sample) < 0.003f;
}

// After how many samples the sound repeats itself best; 0 when it never does so with less `difference` than
// this.
std::size_t repeated_period(std::span<const float> sound, std::size_t longest, float difference) {
    std::size_t best = 0;
    for (std::size_t period = shortest_period; period <= longest; period += 4) {
        float apart = 0, energy = 0;
        for (std::size_t i = 0; i < period; i += 4) {
            float one = sound[i], next = sound[i + period];
            apart += (one - next) * (one - next);
            energy += one * one + next * next;
        }
        if (apart >= difference * energy) continue;
        difference = apart / energy;
        best = period;
    }
    return best;
}

// Whether the frame before is also in there, in a coarser form.
bool holds_frame_before(std::string_view payload) {
    auto data = reinterpret_cast<const unsigned char*>(payload.data());
    bool one_speech_frame = payload.size() > 1 && (data[0] & 0x83) == 0;
    return one_speech_frame && opus_packet_get_samples_per_frame(data, 48000) == frame && (data[1] & 0x40);
}

}  // namespace

Mixer::Talker::Talker() : queue(4800 + spare + 2 * frame), decoder(nullptr, opus_decoder_destroy) {}

std::optional<TalkUpdate> Mixer::receive(const std::string& connection_id, const VoicePacket& packet,
                                         Time now) {
    bool ends = packet.payload.empty();
    if (!ends && packet.codec != Codec::opus_voice && packet.codec != Codec::opus_music) return {};
    Client& client = connections[connection_id].clients[packet.client_id];
    if (!client.talker) {
        if (!make_room()) return {};
        client.talker.emplace().last_packet = now;
    }
    Talker& talker = *client.talker;

    // A new spurt may count from anywhere.
    if (packet.starts_spurt && (!talker.talking || talker.ended)) talker.last_sequence.reset();
    if (counts_anew(talker, packet, now)) {
        settle(client, true);
        talker.last_sequence.reset();
    }
    if (talker.last_sequence && distance(*talker.last_sequence, packet.sequence) <= 0) return {};  // too late
    auto place = std::ranges::find_if(talker.waiting, [&](const VoicePacket& other) {
        return distance(packet.sequence, other.sequence) >= 0;
    });
    if (place != talker.waiting.end() && place->sequence == packet.sequence) return {};
    talker.waiting.insert(place, packet);
    expect(talker, packet, now);
    settle(client);
    if (ends) return {};
    // The first packets of a spurt leave together, and say nothing about the way; nor does a jump in the
    // count.
    if (!talker.buffering && talker.last_sequence && !packet.starts_spurt)
        if (int ahead = distance(*talker.last_sequence, packet.sequence); ahead <= furthest)
            talker.arrivals.add(float(talker.queue.size()) + float(ahead * frame));

    talker.last_packet = now;
    bool known = talker.talking && talker.whispering == packet.whisper;
    talker.talking = true;
    talker.whispering = packet.whisper;
    if (known) return {};
    return TalkUpdate{connection_id, packet.client_id, true, packet.whisper};
}

// Some programs begin to count anew without a word, in the middle of a spurt too. What is this far behind, or
// comes after such a silence, is not late.
bool Mixer::counts_anew(const Talker& talker, const VoicePacket& packet, Time now) {
    int behind = talker.last_sequence ? distance(packet.sequence, *talker.last_sequence) : 0;
    return behind > furthest || (behind > 0 && now - talker.last_packet > longest_silence);
}

// When a word is heard depends on when it was said, and not on which of its packets are late: whoever sends
// along what came before his gate opened has sent all of that as soon as the first of it is there.
void Mixer::expect(Talker& talker, const VoicePacket& packet, Time now) {
    if (talker.beginning && !packet.starts_spurt) {
        // The next one leaves 20 ms after them, or 100 ms after the first.
        talker.begins_at_once = now - *talker.beginning < (first_packets - 1) * milliseconds(20);
        talker.beginning.reset();
    }
    if (!talker.buffering) return;
    if (packet.starts_spurt && !talker.due) talker.beginning = now;
    // What is lost for good with a long gap is not waited for, and would never be in store.
    auto first = talker.waiting.front().sequence;
    bool goes_on = talker.last_sequence && distance(*talker.last_sequence, first) <= longest_made_up;
    int place =
        goes_on ? distance(*talker.last_sequence, packet.sequence) : distance(first, packet.sequence) + 1;
    if (packet.starts_spurt && talker.begins_at_once) place = std::max(place, first_packets);
    talker.due = std::max(talker.due, float(talker.queue.size()) + float(place * frame));
}

// For one more talker: who has been silent for longest makes way. false when too many talk.
bool Mixer::make_room() {
    std::size_t count = 0;
    Client* oldest = nullptr;
    for (auto& [id, connection] : connections)
        for (auto& [client_id, client] : connection.clients) {
            if (!client.talker) continue;
            ++count;
            if (!client.talker->talking &&
                (!oldest || client.talker->last_packet < oldest->talker->last_packet))
                oldest = &client;
        }
    if (count < most_talkers) return true;
    if (oldest) oldest->talker.reset();
    return oldest != nullptr;
}

// Decodes what has its turn. A packet that is missing has time until what is in store runs out.
void Mixer::settle(Client& client, bool all) {
    Talker& talker = *client.talker;
    std::vector<VoicePacket>& waiting = talker.waiting;
    std::size_t done = 0;
    for (; done < waiting.size(); ++done) {
        auto first = waiting[done].sequence;
        int left = distance(first, waiting.back().sequence) + 1;
        bool has_turn = talker.last_sequence && distance(*talker.last_sequence, first) == 1;
        bool complete = waiting.back().payload.empty() && left == int(waiting.size() - done);
        // The first packets of a spurt leave together, and one that is late or lost holds up none of them.
        bool begins = talker.buffering && done == 0 &&
                      talker.queue.size() + std::size_t(left) * frame >= client.wanted_store();
        bool too_many = (waiting.size() - done) * frame > client.wanted_store() + spare;
        if (!all && !has_turn && !complete && !begins && !too_many) break;
        take(client, waiting[done]);
        talker.begun |= begins;
    }
    waiting.erase(waiting.begin(), waiting.begin() + std::ptrdiff_t(done));
}

void Mixer::take(Client& client, const VoicePacket& packet) {
    Talker& talker = *client.talker;
    int step = talker.last_sequence ? distance(*talker.last_sequence, packet.sequence) : 1;
    bool new_spurt = !talker.last_sequence || talker.ended;
    talker.last_sequence = packet.sequence;
    talker.ended = packet.payload.empty();
    if (talker.ended) return;

    std::size_t most = client.wanted_store() + spare;
    talker.queue.grow(most + 2 * frame);
    if (new_spurt) talker.decoder.reset();
    if (!prepare_decoder(talker, packet.codec)) return;
    // Lost packets are made up, except those that the mixer has made up already. The last of them still lies
    // in this packet, in a coarser form.
    if (!new_spurt && step <= longest_made_up)
        for (int lost = talker.concealed + 1; lost < step; ++lost)
            decode(talker, lost == step - 1 ? std::string_view(packet.payload) : "", true);
    if (new_spurt && holds_frame_before(packet.payload)) decode(talker, packet.payload, true);
    talker.concealed = 0;
    decode(talker, packet.payload, false);
    if (talker.queue.size() > most) talker.queue.drop(talker.queue.size() - most);
}

bool Mixer::prepare_decoder(Talker& talker, Codec codec) {
    if (talker.decoder && talker.codec == codec) return true;
    talker.decoder.reset(opus_decoder_create(48000, channels(codec), nullptr));
    talker.codec = codec;
    return talker.decoder != nullptr;
}

// With `lost`, the frame before the payload; without a payload, a guess from what came before.
bool Mixer::decode(Talker& talker, std::string_view payload, bool lost) {
    int sides = channels(talker.codec);
    auto data = payload.empty() ? nullptr : reinterpret_cast<const unsigned char*>(payload.data());
    int count = opus_decode(talker.decoder.get(), data, opus_int32(payload.size()), decoded.data(),
                            lost ? frame : int(decoded.size()) / sides, lost && data);
    if (count < 0) return false;
    for (int i = 0; i < count; ++i)
        mono[std::size_t(i)] =
            sides == 1 ? float(decoded[std::size_t(i)]) / 32768
                       : float(decoded[std::size_t(2 * i)] + decoded[std::size_t(2 * i + 1)]) / 65536;
    talker.queue.push(std::span(mono).first(std::size_t(count)));
    return true;
}

// Whether it is time for what waits to be heard. Each frame that is missing in store is waited for as long as
// it lasts.
bool Mixer::is_due(const Client& client) const {
    const Talker& talker = *client.talker;
    if (talker.waiting.empty()) return false;
    auto wanted = float(client.wanted_store());
    int waiting = distance(talker.waiting.front().sequence, talker.waiting.back().sequence) + 1;
    float missing = std::max(wanted - float(talker.queue.size()) - float(waiting * frame), 0.0f);
    return talker.due >= talker.arrivals.needed(wanted) + missing;
}

bool Mixer::has_chunk(Client& client) {
    Talker& talker = *client.talker;
    if (talker.buffering) {
        if (is_due(client)) {
            take(client, talker.waiting.front());
            talker.waiting.erase(talker.waiting.begin());
            settle(client);
            talker.begun = true;
        }
        talker.buffering = !std::exchange(talker.begun, false) &&
                           talker.queue.size() < client.wanted_store() &&
                           (!talker.ended || talker.queue.empty());
        // A last packet that comes late brings nothing to hear.
        if (talker.queue.empty() && talker.waiting.empty()) talker.due = 0;
        if (talker.buffering && talker.due > 0) talker.due += chunk;
        if (talker.buffering) return false;
    }
    while (talker.queue.size() < chunk && !talker.ended && !talker.waiting.empty()) {
        take(client, talker.waiting.front());
        talker.waiting.erase(talker.waiting.begin());
    }
    if (talker.queue.size() >= chunk || talker.ended) return true;
    if (talker.talking && talker.concealed < most_concealed && talker.decoder && decode(talker, "", true))
        ++talker.concealed;
    talker.buffering = talker.queue.size() < chunk;
    return !talker.buffering;
}

// When the first packets of a spurt are late, or the way becomes shorter, more is in store than is wanted,
// and all that follows is heard later. That time is made good by leaving out what nobody misses: a part of a
// pause, or one of two periods of the voice that are alike. The more there is in store, the less alike they
// need to be.
void Mixer::catch_up(Client& client) {
    Talker& talker = *client.talker;
    ++talker.chunks;
    std::size_t surplus = talker.arrivals.surplus(float(client.wanted_store()));
    // The less is left, the sooner something must be made up when the next packet is late.
    if (talker.queue.size() + talker.waiting.size() * frame < least_left) return;
    std::array<float, 2 * longest_period> ahead;
    if (talker.ended || !surplus || talker.queue.peek(ahead) < ahead.size()) return;
    if (talker.silent_chunks >= chunks_of_a_pause) {
        auto pause = std::span(ahead).first(std::min(surplus, ahead.size() - chunk));
        auto left_out = std::size_t(std::ranges::find_if_not(pause, is_quiet) - pause.begin());
        talker.queue.drop(left_out);
        talker.arrivals.usual -= float(left_out);
        return;
    }
    // A word is short: its first moments are the time to do it. In music nearly all would be missed, and
    // nobody waits for an answer.
    bool is_music = talker.codec == Codec::opus_music;
    bool begins = !is_music && talker.chunks <= chunks_of_a_beginning;
    if (surplus < shortest_period || talker.chunks - talker.last_cut < (begins ? 1 : chunks_between_cuts))
        return;
    float late = float(surplus) / float(chunk);
    float difference = is_music ? 0.005f + 0.00002f * late * late * late : 0.05f + 0.1f * late;
    std::size_t period =
        repeated_period(ahead, std::min(longest_period, surplus), std::min(difference, begins ? 0.7f : 0.5f));
    if (!period) return;
    for (std::size_t i = 0; i < period; ++i)
        ahead[i] += (ahead[i + period] - ahead[i]) * float(i) / float(period);
    talker.queue.drop(period);
    talker.queue.replace(std::span(ahead).first(period));
    talker.last_cut = talker.chunks;
    talker.arrivals.usual -= float(period);
}

void Mixer::mix_talker(Client& client, std::span<float, 480> left, std::span<float, 480> right, float gain) {
    Talker& talker = *client.talker;
    bool starts = talker.buffering;
    if (!has_chunk(client)) return;
    if (starts) {
        std::size_t store = talker.queue.size();
        if (talker.last_sequence && !talker.waiting.empty()) {
            int waiting = distance(*talker.last_sequence, talker.waiting.back().sequence);
            store += std::size_t(std::max(waiting, 0)) * frame;  // numbers without order may go back
        }
        talker.arrivals.begin(std::max(float(store), std::exchange(talker.due, 0.0f)));
        talker.silent_chunks = chunks_of_a_pause;
        talker.chunks = talker.last_cut = 0;
    }
    catch_up(client);
    std::array<float, chunk> samples;
    std::size_t count = talker.queue.pop(samples);
    talker.silent_chunks =
        std::ranges::all_of(std::span(samples).first(count), is_quiet) ? talker.silent_chunks + 1 : 0;
    // A rest that is shorter than the fade would end with a click, and so would what is made up.
    bool ends = talker.ended ? talker.queue.size() < fade
                             : talker.concealed >= most_concealed && talker.waiting.empty() &&
                                   talker.queue.size() < chunk;
    if (ends) talker.queue.clear();
    talker.buffering = ends;  // the next spurt begins with a store of its own
    if (starts)
        for (std::size_t i = 0; i < std::min(fade, count); ++i) samples[i] *= float(i) / fade;
    if (std::size_t end = std::min(fade, count); ends)
        for (std::size_t i = 0; i < end; ++i) samples[count - 1 - i] *= float(i) / float(end);
    for (std::size_t i = 0; i < count; ++i) {
        left[i] += samples[i] * client.position.left * gain;
        right[i] += samples[i] * client.position.right * gain;
    }
}

bool Mixer::mix(std::span<float, 480> left, std::span<float, 480> right, float gain) {
    std::ranges::fill(left, 0.0f);
    std::ranges::fill(right, 0.0f);
    bool sounds_follow = !sounds.empty();
    for (auto& [id, connection] : connections)
        for (auto& [client_id, client] : connection.clients) {
            if (!client.talker) continue;
            sounds_follow |= client.talker->talking || !client.talker->queue.empty();
            mix_talker(client, left, right, client.muted || connection.deafened ? 0 : gain * client.volume);
        }
    for (auto& [number, video] : videos) {
        auto connection = connections.find(video.connection_id);
        bool deafened = connection != connections.end() && connection->second.deafened;
        mix_video(video, left, right, deafened ? 0 : gain);
        sounds_follow |= !video.buffering;
    }
    speaking -= std::min(speaking, chunk);
    for (Sound& sound : sounds) {
        if (sound.is_over()) continue;
        if (sound.wait > 0) {
            sound.wait -= std::min(sound.wait, chunk);
            continue;
        }
        std::size_t count = std::min(chunk, sound.samples.size() - sound.position);
        for (std::size_t i = 0; i < count; ++i) {
            float sample = sound.samples[sound.position + i] * sound.gain;
            left[i] += sample;
            right[i] += sample;
        }
        sound.position += count;
    }
    std::ranges::transform(left, left.begin(), soft_clip);
    std::ranges::transform(right, right.begin(), soft_clip);
    return sounds_follow;
}

std::vector<TalkUpdate> Mixer::find_silent(Time now) {
    std::vector<TalkUpdate> updates;
    for (auto& [id, connection] : connections)
        for (auto& [client_id, client] : connection.clients) {
            if (!client.talker) continue;
            Talker& talker = *client.talker;
            auto silence = now - talker.last_packet;
            if (silence > milliseconds(60)) settle(client, true);
            bool finished = talker.ended && talker.queue.empty() && talker.waiting.empty();
            if (talker.talking && (silence > longest_silence || finished)) {
                talker.talking = false;
                talker.ended = true;  // a short word without its last packet is still heard
                updates.push_back({id, client_id, false, false});
            }
            if (!talker.talking && silence >= seconds(60)) client.talker.reset();
        }
    forget_unused();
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
            if (client.talker && client.talker->talking) talking.insert(client_id);
    return talking;
}

void Mixer::set_client_audio(const std::string& connection_id, std::uint16_t client_id,
                             const ClientAudio& change) {
    Client& client = connections[connection_id].clients[client_id];
    // A factor beyond this says nothing; it must only stay finite.
    if (change.volume) client.volume = float(clamp_finite(*change.volume, 0.0, 1e6) / 100);
    if (change.muted) client.muted = *change.muted;
    if (change.position) client.position = *change.position;
    if (change.latency_ms)
        client.latency_ms = saturate<std::uint32_t>(clamp_finite(*change.latency_ms, 0.0, 2000.0));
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
