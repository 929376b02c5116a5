#pragma once

#include <gtest/gtest.h>

#include <deque>
#include <filesystem>
#include <fstream>
#include <thread>

#include "platform/fake_audio.h"
#include "support/temporary_folder.h"
#include "voice/sound.h"
#include "voice/voice_engine.h"

namespace kq {

inline bool wait_until(auto condition) {
    for (int i = 0; i < 1000; ++i) {
        if (condition()) return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return false;
}

// Sends sound to the microphones in small blocks, like a real device.
inline void speak(FakeAudio& audio, std::span<const float> sound) {
    for (; sound.size() >= 480; sound = sound.subspan(480)) {
        audio.speak(sound.first(480));
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
}

// Runs a voice engine with fake devices, and stores everything that the engine sends.
struct EngineRoom {
    EngineRoom() {
        audio.plug({{"mic"}, {"speaker"}, "mic", "speaker"});
        engine.emplace(audio, VoiceSettings(),
                       VoiceOutlets{.uplink = [this](UplinkFrame frame) { note(uplink, std::move(frame)); },
                                    .talk = [this](TalkUpdate update) { note(talk, std::move(update)); },
                                    .changed = [this] { note(changes, true); }});
    }

    // Waits up to five seconds for the next item. Returns nullopt if none arrives.
    template <class T>
    std::optional<T> next(std::deque<T>& queue) {
        std::unique_lock guard(lock);
        if (!arrived.wait_for(guard, std::chrono::seconds(5), [&] { return !queue.empty(); })) return {};
        T first = std::move(queue.front());
        queue.pop_front();
        return first;
    }

    void speak(std::span<const float> sound) { kq::speak(audio, sound); }

    TemporaryFolder folder;
    FakeAudio audio;
    std::deque<UplinkFrame> uplink;
    std::deque<TalkUpdate> talk;
    std::deque<bool> changes;

  private:
    template <class T>
    void note(std::deque<T>& queue, T item) {
        std::lock_guard guard(lock);
        queue.push_back(std::move(item));
        arrived.notify_all();
    }
    std::mutex lock;
    std::condition_variable arrived;

  public:
    std::optional<VoiceEngine> engine;  // the last member, so that it is destroyed first
};

}  // namespace kq
