#include "voice/transmit_sound.h"

#include <algorithm>

namespace kq {

void TransmitSound::play(std::vector<float> sound, float loudness, bool in_place_of_microphone,
                         std::stop_token stop_) {
    std::lock_guard guard(lock);
    samples.swap(sound);
    position = 0;
    gain = loudness;
    replaces_microphone = in_place_of_microphone;
    stop = std::move(stop_);
}

void TransmitSound::clear() {
    play({}, 1, false);
}

bool TransmitSound::is_playing() const {
    std::lock_guard guard(lock);
    return !samples.empty();
}

void TransmitSound::add_to(TalkControls& controls, Frame& part) {
    std::lock_guard guard(lock);
    auto rest = std::span(samples).subspan(position);
    if (rest.empty() || stop.stop_requested()) {
        std::vector<float>().swap(samples);
        position = 0;
        return;
    }
    auto next = rest.first(std::min(rest.size(), part.size()));
    position += next.size();
    part.fill(0);
    std::ranges::transform(next, part.begin(), [&](float sample) { return sample * gain; });
    controls.sound = &part;
    controls.sound_replaces_microphone = replaces_microphone;
}

}  // namespace kq
