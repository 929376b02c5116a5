/*
 * Lets a test push pictures, state changes and sound by hand in place of a real screen. The
 * objects from open and open_sound register their callbacks here when started and remove them when
 * destroyed, so one that was never started receives nothing. show, hide, close and play run the
 * registered callbacks on the calling thread while they hold the shared lock. That lock is not
 * recursive, so a callback must not start or destroy one of these objects. They refer back to this
 * object, which must outlive them.
 */
#pragma once

#include <atomic>
#include <map>
#include <mutex>

#include "platform/capture.h"

namespace kq {

// Fake screens and windows. A test decides what they show and when they close.
class MadeUpScreen : public CaptureSystem {
  public:
    int width = 64, height = 32;
    std::atomic<int> running = 0;  // the number of running captures
    unsigned pictures_per_second = 0;
    std::vector<CaptureSource> list;

    // Sends a picture that has a single grey, as if the screen had changed.
    void show(std::uint8_t grey) {
        // Four bytes per point: 64 x 32 points make 8192 bytes in rows of 256. The buffer ends
        // with this call, so its address must not be kept.
        std::vector<std::uint8_t> points(std::size_t(4 * width * height), grey);
        with_events([&](CaptureEvents& told) {
            told.frame({points.data(), 4 * width, width, height}, std::chrono::steady_clock::now());
        });
    }
    void hide(bool hidden) {
        with_events([&](CaptureEvents& told) { told.hidden(hidden); });
    }
    void close(CaptureEnd reason) {
        with_events([&](CaptureEvents& told) { told.closed(reason); });
    }

    std::vector<CaptureSource> sources(const Shrink& shrink) override {
        auto found = list;
        // Only the copy loses its pictures. With a shrink function they come back as the test
        // stored them, because it is not called here.
        if (!shrink)
            for (auto& source : found) source.picture = {};
        return found;
    }
    Result<std::unique_ptr<Capture>> open(CaptureTarget target, std::stop_token = {}) override {
        // Number 9 is the way to test a failure. Other numbers open, even if list does not have
        // them.
        if (target.number == 9) return fail("Bildschirm nicht gefunden");
        return std::make_unique<Open>(*this);
    }

    // Sends 20 ms of sound with this loudness, as if another program played it.
    void play(float loudness) {
        // 960 samples for each of two channels, which is 20 ms at 48000 per second.
        std::vector<float> block(2 * 960, loudness);
        std::lock_guard guard(lock);
        for (auto& [sound, take] : listeners) take(block, std::chrono::steady_clock::now());
    }
    Result<std::unique_ptr<ProgramSound>> open_sound() override { return std::make_unique<Sound>(*this); }

  private:
    struct Sound : ProgramSound {
        explicit Sound(MadeUpScreen& made_up) : screen(made_up) {}
        ~Sound() override {
            std::lock_guard guard(screen.lock);
            screen.listeners.erase(this);
        }
        void start(SoundBlock take) override {
            std::lock_guard guard(screen.lock);
            screen.listeners[this] = std::move(take);
        }
        MadeUpScreen& screen;
    };
    struct Open : Capture {
        explicit Open(MadeUpScreen& made_up) : screen(made_up) {}
        ~Open() override {
            // A capture that was never started was not counted either. Without this check, running
            // would drop to -1.
            if (!started) return;
            std::lock_guard guard(screen.lock);
            screen.events.erase(this);
            --screen.running;
        }
        int width() const override { return screen.width; }
        int height() const override { return screen.height; }
        void start(unsigned rate, CaptureEvents to_tell) override {
            std::lock_guard guard(screen.lock);
            started = true;
            screen.pictures_per_second = rate;
            screen.events[this] = std::move(to_tell);
            ++screen.running;
        }
        MadeUpScreen& screen;
        bool started = false;
    };

    void with_events(auto work) {
        std::lock_guard guard(lock);
        for (auto& [capture, told] : events) work(told);
    }
    std::mutex lock;
    std::map<Capture*, CaptureEvents> events;
    std::map<ProgramSound*, SoundBlock> listeners;
};

}  // namespace kq
