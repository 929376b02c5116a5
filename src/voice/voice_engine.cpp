#include "voice/voice_engine.h"

#include <fmt/format.h>

#include <cmath>
#include <limits>
#include <numbers>

#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "platform/sound_thread.h"
#include "voice/wav.h"

namespace kq {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr std::string_view prefs_file = "audio-device-prefs.json";
constexpr std::size_t most_recorded = longest_recording.count() * 48000;  // samples
constexpr std::size_t longest_local_sound = 60 * 48000;                   // samples; nobody can stop it
constexpr int long_silence = 200;                                         // chunks: 2 s
constexpr std::size_t most_arrivals = 5000;  // packets; more only come when something floods us

Result<std::vector<float>> read_sound(const std::filesystem::path& file) {
    auto content = read_file(file);
    if (!content) return fail("Sounddatei nicht lesbar: " + content.error().text);
    return read_wav(*content);
}

std::int16_t to_16_bit(float sample) {
    return saturate<std::int16_t>(double(sample) * 32767);
}

std::vector<std::int16_t> both(std::vector<std::int16_t> take, std::vector<std::int16_t> other) {
    if (take.size() < other.size()) take.swap(other);
    for (std::size_t i = 0; i < other.size(); ++i)
        take[i] = saturate<std::int16_t>(double(take[i]) + other[i]);
    return take;
}

}  // namespace

VoiceEngine::VoiceEngine(AudioSystem& audio_, std::filesystem::path data_dir_, VoiceOutlets outlets_)
    : audio(audio_), data_dir(std::move(data_dir_)), outlets(std::move(outlets_)) {
    AudioPrefs prefs;
    auto file = read_file(data_dir / prefs_file);
    std::error_code ignored;
    auto stored = file ? parse_audio_prefs(*file) : fail(file.error().text);
    if (stored)
        prefs = *stored;
    else  // whoever spoke by key must not be heard without it, only because the file is damaged
        prefs.push_to_talk = std::filesystem::exists(data_dir / prefs_file, ignored);
    // Written as null, it would make the whole file unreadable.
    if (!std::isfinite(prefs.activation_threshold)) prefs.activation_threshold = 50;
    stored_prefs = std::make_shared<AudioPrefs>(std::move(prefs));
    if (file && !stored)  // the damaged one is kept aside
        (void)update_json_file(
            data_dir, prefs_file, [&](Json& settings) { settings = audio_prefs_json(*stored_prefs); },
            [](const Json&) { return false; });

    auto start = [&](const char* name, void (VoiceEngine::*body)()) {
        threads.emplace_back([this, name, body] {
            begin_sound_thread(name);
            (this->*body)();
        });
    };
    start("kq-audio-device", &VoiceEngine::run_devices);
    start("kq-voice-tx", &VoiceEngine::run_microphone);
    start("kq-talk", &VoiceEngine::run_listening);
}

VoiceEngine::~VoiceEngine() {
    stopping = true;
    // Whoever has just looked at the flag is waiting by the time the lock is free.
    for (std::mutex* lock : {&arrivals_lock, &wake_lock}) std::lock_guard guard(*lock);
    captured.close();
    arrived.notify_all();
    device_work.notify_all();
    for (std::thread& thread : threads) thread.join();
}

// --- connections ---

void VoiceEngine::apply_routing(const VoiceRouting& routing) {
    {
        std::lock_guard guard(mixer_lock);
        mixer.set_deafened(routing.deafened_connections);
    }
    {
        std::lock_guard guard(whisper_lock);
        transmit = routing.transmit;
    }
    if (connected.exchange(routing.any_connected) != routing.any_connected) wake_devices();
    can_transmit = !routing.transmit.empty();
}

void VoiceEngine::receive(std::string connection_id, VoicePacket packet, ClientAudio client_audio) {
    {
        std::lock_guard guard(arrivals_lock);
        if (arrivals.size() >= most_arrivals) return;
        arrivals.push_back({std::move(connection_id), std::move(packet), client_audio});
    }
    arrived.notify_one();
}

void VoiceEngine::remove_connection(const std::string& connection_id) {
    {
        std::lock_guard guard(arrivals_lock);
        arrivals.push_back({.connection_id = connection_id});
    }
    arrived.notify_one();
}

std::set<std::uint16_t> VoiceEngine::talking_clients(const std::string& connection_id) const {
    std::lock_guard guard(mixer_lock);
    return mixer.talking_clients(connection_id);
}

// Decodes what arrives, and notices who has stopped.
void VoiceEngine::run_listening() {
    std::vector<Arrival> batch;
    auto next_look = Clock::now();
    while (!stopping) {
        {
            std::unique_lock guard(arrivals_lock);
            if (arrivals.empty() && !stopping) arrived.wait_until(guard, next_look);
            batch.swap(arrivals);
        }
        for (Arrival& arrival : batch) {
            std::vector<TalkUpdate> updates;
            {
                // One packet at a time: the loudspeakers wait for this lock.
                std::lock_guard guard(mixer_lock);
                if (!arrival.packet) {
                    updates = mixer.remove_connection(arrival.connection_id);
                } else {
                    mixer.set_client_audio(arrival.connection_id, arrival.packet->client_id, arrival.audio);
                    if (auto update = mixer.receive(arrival.connection_id, *arrival.packet, Clock::now()))
                        updates.push_back(std::move(*update));
                }
            }
            for (TalkUpdate& update : updates) outlets.talk(std::move(update));
        }
        if (!batch.empty()) {
            wake_playback();
            next_look = std::min(next_look, Clock::now() + 100ms);
        }
        batch.clear();
        if (Clock::now() < next_look) continue;
        next_look = Clock::now() + (silent_chunks < long_silence ? 100ms : 1000ms);
        std::vector<TalkUpdate> silent;
        {
            std::lock_guard guard(mixer_lock);
            silent = mixer.find_silent(Clock::now());
        }
        for (TalkUpdate& update : silent) outlets.talk(std::move(update));
    }
}

// --- keys and whispers ---

void VoiceEngine::set_ptt_held(bool held) {
    if (ptt_held.exchange(held) != held) outlets.changed();
}

void VoiceEngine::start_whisper(std::shared_ptr<const Audience> audience) {
    {
        std::lock_guard guard(whisper_lock);
        whisper = std::move(audience);
        whisper_held = true;
    }
    outlets.changed();
}

void VoiceEngine::stop_whisper() {
    if (whisper_held.exchange(false)) outlets.changed();
}

void VoiceEngine::set_whisper_list(std::shared_ptr<const Audience> list) {
    {
        std::lock_guard guard(whisper_lock);
        whisper_list = std::move(list);
    }
    outlets.changed();
}

// --- what the user hears ---

Result<> VoiceEngine::play_local_sound(const std::filesystem::path& file, double volume, SoundTurn turn) {
    auto samples = TRY(read_sound(file));
    if (samples.size() > longest_local_sound) {
        samples.resize(longest_local_sound);
        samples.shrink_to_fit();
    }
    {
        std::lock_guard guard(mixer_lock);
        mixer.play(std::move(samples), float(clamp_finite(volume, 0.0, 200.0) / 100), turn);
    }
    wake_playback();
    return {};
}

void VoiceEngine::play_test_sound() {
    // Two soft notes, a quarter of a second apart.
    std::vector<float> samples(48'000);
    for (auto [start, frequency] : {std::pair<std::size_t, double>(0, 523.25), {12'000, 783.99}})
        for (std::size_t i = 0; start + i < samples.size(); ++i) {
            double loudness = 0.25 * std::min(1.0, double(i) / 240) * std::exp(-double(i) / 8'000);
            samples[start + i] +=
                float(loudness * std::sin(2 * std::numbers::pi * frequency * double(i) / 48'000));
        }
    {
        std::lock_guard guard(mixer_lock);
        mixer.play(std::move(samples), 1);
    }
    wake_playback();
}

void VoiceEngine::wake_playback() {
    if (silent_chunks >= long_silence) wake_devices();
}

void VoiceEngine::wake_devices() {
    {
        std::lock_guard guard(wake_lock);
        wake_wanted = true;
    }
    device_work.notify_one();
}

// Runs on the sound system's thread.
bool VoiceEngine::mix(std::span<float, 480> left, std::span<float, 480> right) {
    bool echo_matters;
    float gain;
    {
        std::lock_guard guard(prefs_lock);
        gain = float(stored_prefs->playback_boost) * (float(stored_prefs->master_volume) / 100) / 100;
        echo_matters = stored_prefs->echo_cancellation && capture_active;
    }
    bool is_listened_to = echo_matters || recording;
    {
        // Counted within the lock: whoever adds a sound is either heard here, or sees that he must wake us.
        std::lock_guard guard(mixer_lock);
        bool sounds = mixer.mix(left, right, gain);
        silent_chunks = sounds || is_listened_to ? 0 : std::min(silent_chunks + 1, long_silence);
        if (!is_listened_to) return silent_chunks < long_silence;
    }
    std::array<float, 480> mono;
    for (std::size_t i = 0; i < mono.size(); ++i) mono[i] = (left[i] + right[i]) / 2;
    if (echo_matters) {
        std::lock_guard guard(played_lock);
        played.push(mono);
    }
    if (recording) {
        std::lock_guard guard(recording_lock);
        // The room was taken at the start.
        if (recorded_playback.size() + mono.size() <= recorded_playback.capacity())
            std::ranges::transform(mono, std::back_inserter(recorded_playback), to_16_bit);
    }
    return true;
}

// --- what the others hear ---

Result<> VoiceEngine::play_transmit_sound(const std::filesystem::path& file, double gain, bool hear_local,
                                          bool mute_microphone) {
    auto samples = TRY(read_sound(file));
    auto factor = float(clamp_finite(gain, 0.0, 2.0));
    if (hear_local) {
        std::lock_guard guard(mixer_lock);
        mixer.play(samples, factor);
    }
    wake_playback();
    std::lock_guard guard(sound_lock);
    transmit_sound = TransmitSound{std::move(samples), 0, factor, mute_microphone};
    return {};
}

void VoiceEngine::stop_transmit_sound() {
    std::lock_guard guard(sound_lock);
    transmit_sound.reset();
}

// Runs on the sound system's thread. See CaptureQueue::push.
float VoiceEngine::loudness_of_interest() {
    if (talking || microphone_test || recording) return 0;
    {
        std::lock_guard guard(sound_lock);
        if (transmit_sound) return 0;
    }
    std::lock_guard guard(prefs_lock);
    if (stored_prefs->echo_cancellation) return 0;  // it must hear all that the loudspeakers play
    if (!can_transmit) return std::numeric_limits<float>::infinity();
    return whisper_held ? 0 : opening_amplitude(*stored_prefs, ptt_held);
}

void VoiceEngine::run_microphone() {
    Microphone microphone;
    if (!microphone.works()) return log_error("[audio] opus encoder unavailable");
    Resampler resampler;
    CaptureQueue::Sound taken;
    std::vector<float> converted;
    while (!stopping) {
        captured.take(taken, talking ? 100ms : 1000ms);
        bool is_closed = taken.samples.empty() && !capture_active;
        if (is_closed || taken.after_gap) {
            if (auto end = microphone.stop()) send({std::move(*end)});
            converted.clear();
            std::lock_guard guard(played_lock);
            played.clear();
        }
        if (is_closed) stop_transmit_sound();  // nobody is there to hear it; later it would be a surprise
        if (resampler.from != taken.rate) resampler = {.from = double(std::max(taken.rate, 1u))};
        resampler.convert(taken.samples, converted);

        std::span<const float> left(converted);
        for (; left.size() >= chunk_samples; left = left.subspan(chunk_samples)) {
            auto prefs = current_prefs();
            if (prefs->echo_cancellation) {
                std::array<float, chunk_samples> heard;
                auto next = [&] {
                    std::lock_guard guard(played_lock);
                    return played.size() >= heard.size() && played.pop(heard);
                };
                while (next()) microphone.played(heard);
            }
            if (!microphone.add(left.first<chunk_samples>(), *prefs)) continue;
            Frame sound;
            finish(microphone.finish_frame(*prefs, talk_controls(sound)));
        }
        converted.erase(converted.begin(), converted.end() - std::ptrdiff_t(left.size()));
    }
}

// `sound` takes this frame's part of the transmit sound, if there is one.
TalkControls VoiceEngine::talk_controls(Frame& sound) {
    TalkControls controls{.can_transmit = can_transmit, .ptt_held = ptt_held};
    {
        std::lock_guard guard(whisper_lock);
        controls.connection_id = transmit;
        controls.whisper_held = whisper_held;
        controls.whisper = controls.whisper_held ? whisper : whisper_list;
    }
    std::lock_guard guard(sound_lock);
    if (!transmit_sound) return controls;
    auto rest = std::span(transmit_sound->samples).subspan(transmit_sound->position);
    if (rest.empty()) {
        transmit_sound.reset();
        return controls;
    }
    auto part = rest.first(std::min(rest.size(), sound.size()));
    transmit_sound->position += part.size();
    sound.fill(0);
    std::ranges::transform(part, sound.begin(), [&](float sample) { return sample * transmit_sound->gain; });
    controls.sound = &sound;
    controls.sound_replaces_microphone = transmit_sound->replaces_microphone;
    return controls;
}

void VoiceEngine::finish(MicrophoneFrame frame) {
    if (++frames % 2 == 0 && microphone_test) outlets.microphone_level(frame.level);
    if (recording) {
        std::lock_guard guard(recording_lock);
        std::vector<std::int16_t>& take = recorded_microphone;
        std::size_t held_back = frame.sent.size() > 1 ? (frame.sent.size() - 1) * frame_samples : 0;
        if (take.size() + frame_samples <= take.capacity()) {
            take.resize(take.size() - std::min(held_back, take.size()));
            for (const Frame& sent : frame.sent)
                std::ranges::transform(sent, std::back_inserter(take), to_16_bit);
            if (frame.sent.empty()) take.resize(take.size() + frame_samples);
        }
    }
    send(std::move(frame.packets));
}

void VoiceEngine::send(std::vector<UplinkFrame> packets) {
    for (UplinkFrame& packet : packets) {
        bool starts = packet.starts_spurt, ends = packet.payload.empty(),
             whispers = packet.whisper != nullptr;
        outlets.uplink(std::move(packet));
        if (!starts && !ends) continue;
        talking = starts;
        outlets.talk({.talking = starts, .whispering = starts && whispers});
        outlets.changed();
    }
}

void VoiceEngine::start_recording() {
    std::lock_guard guard(recording_lock);
    for (auto take : {&recorded_microphone, &recorded_playback}) {
        take->clear();
        take->reserve(most_recorded);  // address space; memory is used as the take grows
    }
    recording = true;
    wake_devices();
}

std::vector<std::uint8_t> VoiceEngine::stop_recording() {
    recording = false;
    std::vector<std::int16_t> microphone, playback;
    {
        std::lock_guard guard(recording_lock);
        microphone.swap(recorded_microphone);
        playback.swap(recorded_playback);
    }
    auto take = both(std::move(microphone), std::move(playback));
    if (std::ranges::all_of(take, [](std::int16_t sample) { return sample == 0; })) return {};
    return encode_wav(take);
}

std::vector<std::int16_t> VoiceEngine::recorded_from(std::size_t first) {
    constexpr std::size_t second = 48000;
    std::unique_lock guard(recording_lock);
    // The microphone and the loudspeakers bring their parts at different times.
    std::size_t length = std::max(recorded_microphone.size(), recorded_playback.size());
    std::size_t end = std::min(length - std::min(length, 2 * second), first + 10 * second);
    auto part = [&](const std::vector<std::int16_t>& side) {
        auto at = [&](std::size_t sample) {
            return side.begin() + std::ptrdiff_t(std::min(sample, side.size()));
        };
        return first < end ? std::vector(at(first), at(end)) : std::vector<std::int16_t>();
    };
    auto microphone = part(recorded_microphone), playback = part(recorded_playback);
    guard.unlock();
    return both(std::move(microphone), std::move(playback));
}

// --- devices and settings ---

void VoiceEngine::run_devices() {
    DeviceStreams streams(
        audio,
        [this](auto samples, auto format) { return captured.push(samples, format, loudness_of_interest()); },
        [this] { captured.clear(); }, [this](auto left, auto right) { return mix(left, right); });
    Clock::time_point warned{};
    while (!stopping) {
        bool wanted = microphone_test || recording || connected;
        streams.keep(*current_prefs(), device_generation, wanted, Clock::now());
        capture_active = streams.microphone_runs();
        set_audio_error(streams.error());
        if (auto lost = Clock::now() - warned > 10s ? captured.take_lost() : 0) {
            warned = Clock::now();
            log_warning(fmt::format(
                "[audio] capture overflow: {} samples dropped (transmit processing too slow)", lost));
        }
        std::unique_lock guard(wake_lock);
        device_work.wait_for(guard, 500ms, [&] { return wake_wanted || stopping; });
        bool wakes = std::exchange(wake_wanted, false);
        guard.unlock();
        if (wakes) {
            silent_chunks = 0;
            streams.wake();
        }
    }
}

void VoiceEngine::set_audio_error(const Error& error) {
    {
        std::lock_guard guard(error_lock);
        if (error == audio_error) return;
        audio_error = error;
    }
    if (!error.text.empty()) log_warning("[audio] " + error.text);
    outlets.changed();
}

std::shared_ptr<const AudioPrefs> VoiceEngine::current_prefs() const {
    std::lock_guard guard(prefs_lock);
    return stored_prefs;
}

void VoiceEngine::change_prefs(const std::function<void(AudioPrefs&)>& change) {
    std::lock_guard guard(prefs_lock);
    auto changed = std::make_shared<AudioPrefs>(*stored_prefs);
    change(*changed);
    stored_prefs = std::move(changed);
}

Result<> VoiceEngine::save_prefs() {
    // Read within the lock: whoever writes last writes the newest.
    std::lock_guard guard(saving);
    std::error_code ignored;
    std::filesystem::create_directories(data_dir, ignored);
    return write_file(data_dir / prefs_file, audio_prefs_text(*current_prefs()));
}

void VoiceEngine::reopen_devices() {
    ++device_generation;
    wake_devices();
}

void VoiceEngine::set_microphone_test(bool on) {
    microphone_test = on;
    wake_devices();
}

Error VoiceEngine::device_error() const {
    std::lock_guard guard(error_lock);
    return audio_error;
}

}  // namespace kq
