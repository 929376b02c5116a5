#include "voice/talker.h"

#include <opus/opus.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

namespace kq {

using std::chrono::milliseconds;

// README.md explains why these limits and durations were chosen.
namespace {

constexpr std::size_t chunk = 480;            // samples: 10 ms
constexpr int frame = 960;                    // samples: 20 ms, one packet
constexpr std::size_t longest_packet = 5760;  // the largest number of samples in an Opus packet
constexpr int first_packets = 5;  // clients mark this many packets after a pause as the beginning of speech
// If the numbers of two successive packets differ by at most this, generated sound replaces the lost packets
// between them. So at most four lost packets in a row are replaced.
constexpr int longest_made_up = 5;
constexpr int most_concealed = 5;  // how many frames of sound are generated at most while no packet arrives
// If the numbers of two successive packets differ by more than this, no packet is late or lost: the client
// has restarted its packet counter.
constexpr int furthest = 100;
constexpr milliseconds longest_silence(400);  // a longer pause ends the speech
// if no new packet arrives for this time, the waiting packets are decoded even if earlier ones are missing
constexpr milliseconds longest_wait_alone(60);
// the buffer may have this many samples more than wanted; then the oldest are dropped
constexpr std::size_t spare = 14400;
constexpr std::size_t fade = 120;  // samples to fade speech in and out without a click
// The shortest and the longest pitch period of a voice, in samples. After one period, the sound of a voice
// repeats itself.
constexpr std::size_t shortest_period = 120, longest_period = 600;
constexpr int chunks_between_cuts = 3, chunks_of_a_pause = 8, chunks_of_a_beginning = 15;
// to catch up, the program leaves out sound only if at least this many samples are buffered
constexpr std::size_t least_left = 2400;

// Returns how many packets `to` is after `from`. After 65535 the counter begins again at 0.
int distance(std::uint16_t from, std::uint16_t to) {
    return std::int16_t(to - from);
}

int channels(Codec codec) {
    return codec == Codec::opus_music ? 2 : 1;
}

bool is_quiet(float sample) {
    return std::abs(sample) < 0.003f;
}

// Returns the pitch period of a voice: the number of samples after which the sound repeats itself best. A
// repetition only counts if it differs from the original by less than `difference` (0 = equal). If there is
// none, returns 0.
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

// Whether the packet also contains the previous frame in lower quality (forward error correction).
bool holds_frame_before(std::string_view payload) {
    auto data = reinterpret_cast<const unsigned char*>(payload.data());
    bool one_speech_frame = payload.size() > 1 && (data[0] & 0x83) == 0;
    return one_speech_frame && opus_packet_get_samples_per_frame(data, 48000) == frame && (data[1] & 0x40);
}

}  // namespace

void Talker::Arrivals::begin(float ahead) {
    usual = ahead;
    count = 1;
}

void Talker::Arrivals::add(float ahead) {
    count = std::min(count + 1, 25);
    usual += (ahead - usual) / float(count);
    known = std::min(known + 1, 50);
    uneven += (std::abs(ahead - usual) - uneven) / float(known);
}

// Returns how many samples should still be buffered when a packet arrives on time. If the next packet is
// late, the user hears these samples meanwhile. The result is at least `in_store`, the number that the caller
// wants, and more if the packets' delays vary much.
float Talker::Arrivals::needed(float in_store) const {
    return std::max(in_store, 8 * uneven);
}

std::size_t Talker::Arrivals::surplus(float in_store) const {
    return std::size_t(std::max(usual + 3.6f * uneven - needed(in_store), 0.0f));
}

Talker::Talker(std::size_t wanted_, Time now)
    : wanted(wanted_),
      store(4800 + spare + 2 * frame),
      decoder(nullptr, opus_decoder_destroy),
      last_packet(now) {}

// --- packets that arrive ---

bool Talker::receive(const VoicePacket& packet, Time now) {
    // After a pause the packet counter may begin with any number.
    if (packet.starts_spurt && (!talking || ended)) last_sequence.reset();
    if (counts_anew(packet, now)) {
        decode_waiting(true);
        last_sequence.reset();
    }
    if (!put_in_order(packet)) return false;
    update_due(packet, now);
    decode_waiting();
    if (packet.payload.empty()) return false;
    // Measure how regularly the network delivers packets. The first packets after a pause cannot show that,
    // because they are sent together. Also ignore a packet if the packet counter has jumped.
    if (!buffering && last_sequence && !packet.starts_spurt)
        if (int ahead = distance(*last_sequence, packet.sequence); ahead <= furthest)
            arrivals.add(float(store.size()) + float(ahead * frame));

    last_packet = now;
    bool known = talking && whispering == packet.whisper;
    talking = true;
    whispering = packet.whisper;
    return !known;
}

// Some clients restart their packet counter without notice, even while the user is talking. So if a packet's
// number is much too low, or too low after a long silence, the packet is not late: the counter is new.
bool Talker::counts_anew(const VoicePacket& packet, Time now) const {
    int behind = last_sequence ? distance(packet.sequence, *last_sequence) : 0;
    return behind > furthest || (behind > 0 && now - last_packet > longest_silence);
}

// Inserts the packet into `waiting`, which is sorted by packet number. Returns false if the packet is too
// late or a duplicate.
bool Talker::put_in_order(const VoicePacket& packet) {
    if (last_sequence && distance(*last_sequence, packet.sequence) <= 0) return false;
    auto place = std::ranges::find_if(
        waiting, [&](const VoicePacket& other) { return distance(packet.sequence, other.sequence) >= 0; });
    if (place != waiting.end() && place->sequence == packet.sequence) return false;
    waiting.insert(place, packet);
    return true;
}

// Updates `due`: how many samples would be buffered now if no packet were late. After a pause, speech begins
// to play when `due` is large enough. So late packets do not delay the beginning. Some clients send the first
// five packets after a pause all at once, because these contain the sound from just before the microphone
// opened. For such a client, `due` counts all five as soon as one of them arrives.
void Talker::update_due(const VoicePacket& packet, Time now) {
    if (beginning && !packet.starts_spurt) {
        // Find out whether this client sends the first five packets after a pause together. If so, the sixth
        // packet arrives about 20 ms after them. Otherwise it arrives about 100 ms after the first one.
        begins_at_once = now - *beginning < (first_packets - 1) * milliseconds(20);
        beginning.reset();
    }
    if (!buffering) return;
    if (packet.starts_spurt && !due) beginning = now;
    // `place` is how many frames of sound the buffer gets from the waiting packets up to this one. If a few
    // packets are missing before or between them, these count, too, because generated sound replaces them. A
    // long gap before the waiting packets is not filled, so it does not count.
    auto first = waiting.front().sequence;
    bool goes_on = last_sequence && distance(*last_sequence, first) <= longest_made_up;
    int place = goes_on ? distance(*last_sequence, packet.sequence) : distance(first, packet.sequence) + 1;
    if (packet.starts_spurt && begins_at_once) place = std::max(place, first_packets);
    due = std::max(due, float(store.size()) + float(place * frame));
}

// Decodes the waiting packets in their order. Stops at a gap, because the missing packet may still arrive.
// When the buffer is empty, the packets after the gap are decoded anyway.
void Talker::decode_waiting(bool all) {
    std::size_t done = 0;
    for (; done < waiting.size(); ++done) {
        auto first = waiting[done].sequence;
        int left = distance(first, waiting.back().sequence) + 1;
        bool has_turn = last_sequence && distance(*last_sequence, first) == 1;
        bool complete = waiting.back().payload.empty() && left == int(waiting.size() - done);
        // The first packets after a pause are sent together. If one is late or lost, the others must not wait
        // for it.
        bool begins = buffering && done == 0 && store.size() + std::size_t(left) * frame >= wanted;
        bool too_many = (waiting.size() - done) * frame > wanted + spare;
        if (!all && !has_turn && !complete && !begins && !too_many) break;
        decode_packet(waiting[done]);
        begun |= begins;
    }
    waiting.erase(waiting.begin(), waiting.begin() + std::ptrdiff_t(done));
}

bool Talker::end_if_silent(Time now) {
    auto silence = now - last_packet;
    if (silence > longest_wait_alone) decode_waiting(true);
    bool finished = ended && store.empty() && waiting.empty();
    if (!talking || (silence <= longest_silence && !finished)) return false;
    talking = false;
    // count the speech as ended even if its last packet is lost, so that a short word is still played
    ended = true;
    return true;
}

// --- decoding packets to sound ---

void Talker::decode_packet(const VoicePacket& packet) {
    int step = last_sequence ? distance(*last_sequence, packet.sequence) : 1;
    bool new_spurt = !last_sequence || ended;
    last_sequence = packet.sequence;
    ended = packet.payload.empty();
    if (ended) return;

    std::size_t most = wanted + spare;
    store.grow(most + 2 * frame);
    if (new_spurt) decoder.reset();
    if (!prepare_decoder(packet.codec)) return;
    // Fill the gap if packets before this one were lost. `prepare_chunk` may already have generated sound for
    // the first `concealed` of them, so skip these. `packet` may contain a copy of the last lost packet. The
    // copy has a lower quality, but sounds better than generated sound.
    if (!new_spurt && step <= longest_made_up)
        for (int lost = concealed + 1; lost < step; ++lost)
            decode(lost == step - 1 ? std::string_view(packet.payload) : "", true);
    if (new_spurt && holds_frame_before(packet.payload)) decode(packet.payload, true);
    concealed = 0;
    decode(packet.payload, false);
    if (store.size() > most) store.drop(store.size() - most);
}

void Talker::take_first() {
    decode_packet(waiting.front());
    waiting.erase(waiting.begin());
}

bool Talker::prepare_decoder(Codec wanted_codec) {
    if (decoder && codec == wanted_codec) return true;
    decoder.reset(opus_decoder_create(48000, channels(wanted_codec), nullptr));
    codec = wanted_codec;
    return decoder != nullptr;
}

// Decodes a packet and adds its sound to the buffer. With `lost`, the function replaces a lost packet
// instead. `payload` is then the next packet, which may contain a copy of the lost one in lower quality. If
// `payload` is empty, the function generates sound that continues the previous sound.
bool Talker::decode(std::string_view payload, bool lost) {
    std::array<std::int16_t, 2 * longest_packet> decoded;
    std::array<float, longest_packet> mono;
    int sides = channels(codec);
    auto data = payload.empty() ? nullptr : reinterpret_cast<const unsigned char*>(payload.data());
    int count = opus_decode(decoder.get(), data, opus_int32(payload.size()), decoded.data(),
                            lost ? frame : int(longest_packet), lost && data);
    if (count < 0) return false;
    for (auto i = 0uz; i < std::size_t(count); ++i)
        mono[i] = sides == 1 ? float(decoded[i]) / 32768 : float(decoded[2 * i] + decoded[2 * i + 1]) / 65536;
    store.push(std::span(mono).first(std::size_t(count)));
    return true;
}

// --- when to play the sound ---

std::size_t Talker::play(std::span<float, chunk> samples) {
    bool starts = buffering;
    if (!prepare_chunk()) return 0;
    if (starts) begin_to_play();
    catch_up();
    std::size_t count = store.pop(samples);
    auto heard = samples.first(count);
    silent_chunks = std::ranges::all_of(heard, is_quiet) ? silent_chunks + 1 : 0;
    // The speech ends if the person has stopped talking and all sound was played, or if too many packets in a
    // row are missing. Fade out its end to avoid a click. The buffer may still contain a few samples, which
    // are too few for a fade of their own: drop them.
    bool ends =
        ended ? store.size() < fade : concealed >= most_concealed && waiting.empty() && store.size() < chunk;
    if (ends) store.clear();
    buffering = ends;  // after the end of the speech, wait until enough sound of the next speech is buffered
    std::size_t faded = std::min(fade, count);
    if (starts)
        for (std::size_t i = 0; i < faded; ++i) heard[i] *= float(i) / fade;
    if (ends)
        for (std::size_t i = 0; i < faded; ++i) heard[count - 1 - i] *= float(i) / float(faded);
    return count;
}

// Whether to play the waiting packets now, even if an earlier packet is still missing. That is the case when
// `due` has reached the number of samples that should be buffered. If the buffer and the waiting packets
// contain less sound than `wanted`, `due` must be higher by the difference, so playing begins later.
bool Talker::is_due() const {
    if (waiting.empty()) return false;
    int frames = distance(waiting.front().sequence, waiting.back().sequence) + 1;
    float missing = std::max(float(wanted) - float(store.size()) - float(frames * frame), 0.0f);
    return due >= arrivals.needed(float(wanted)) + missing;
}

// Begins to play the speech if enough sound is buffered. Returns false if the buffer must still be filled.
bool Talker::try_to_begin() {
    if (is_due()) {
        take_first();
        decode_waiting();
        begun = true;
    }
    buffering = !std::exchange(begun, false) && store.size() < wanted && (!ended || store.empty());
    // The packet that ends the speech contains no sound. If it arrives alone, there is nothing to play.
    if (store.empty() && waiting.empty()) due = 0;
    if (buffering && due > 0) due += chunk;
    return !buffering;
}

bool Talker::prepare_chunk() {
    if (buffering && !try_to_begin()) return false;
    while (store.size() < chunk && !ended && !waiting.empty()) take_first();
    if (store.size() >= chunk || ended) return true;
    if (talking && concealed < most_concealed && decoder && decode("", true)) ++concealed;
    buffering = store.size() < chunk;
    return !buffering;
}

void Talker::begin_to_play() {
    std::size_t there = store.size();
    if (last_sequence && !waiting.empty()) {
        int behind = distance(*last_sequence, waiting.back().sequence);
        // Count the sound in the waiting packets, too. If the client has restarted its packet counter,
        // `behind` can be negative. It then does not tell how many packets are waiting, so use 0.
        there += std::size_t(std::max(behind, 0)) * frame;
    }
    arrivals.begin(std::max(float(there), std::exchange(due, 0.0f)));
    silent_chunks = chunks_of_a_pause;
    chunks = last_cut = 0;
}

// If the first packets after a pause are late, or the network becomes faster, more sound is buffered than
// necessary. The user would then hear everything later. To catch up, leave out sound that nobody misses: a
// part of a pause, or one of two similar periods of the voice.
void Talker::catch_up() {
    ++chunks;
    std::size_t surplus = arrivals.surplus(float(wanted));
    // If little sound is buffered, skip nothing. Otherwise the next late packet would soon cause a gap, which
    // must be filled with generated sound.
    if (store.size() + waiting.size() * frame < least_left) return;
    std::array<float, 2 * longest_period> ahead;
    if (ended || !surplus || store.peek(ahead) < ahead.size()) return;
    if (!leave_out_pause(ahead, surplus)) leave_out_period(ahead, surplus);
}

bool Talker::leave_out_pause(std::span<const float> ahead, std::size_t surplus) {
    if (silent_chunks < chunks_of_a_pause) return false;
    auto pause = ahead.first(std::min(surplus, ahead.size() - chunk));
    auto left_out = std::size_t(std::ranges::find_if_not(pause, is_quiet) - pause.begin());
    store.drop(left_out);
    arrivals.usual -= float(left_out);
    return true;
}

// Leaves out one of two similar periods of the voice. If much sound is buffered, they may be less similar.
void Talker::leave_out_period(std::span<float> ahead, std::size_t surplus) {
    // If speech is played late, skip some sound to catch up. Skip most often in the first moments after a
    // pause, because a short word is soon over. Skip less in music: users would notice nearly every cut, but
    // a delay does not disturb them.
    bool is_music = codec == Codec::opus_music;
    bool begins = !is_music && chunks <= chunks_of_a_beginning;
    if (surplus < shortest_period || chunks - last_cut < (begins ? 1 : chunks_between_cuts)) return;
    float late = float(surplus) / float(chunk);
    float difference = is_music ? 0.005f + 0.00002f * late * late * late : 0.05f + 0.1f * late;
    std::size_t period =
        repeated_period(ahead, std::min(longest_period, surplus), std::min(difference, begins ? 0.7f : 0.5f));
    if (!period) return;
    for (std::size_t i = 0; i < period; ++i)
        ahead[i] += (ahead[i + period] - ahead[i]) * float(i) / float(period);
    store.drop(period);
    store.replace(ahead.first(period));
    last_cut = chunks;
    arrivals.usual -= float(period);
}

}  // namespace kq
