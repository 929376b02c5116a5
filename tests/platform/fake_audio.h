/*
 * Simulates a sound system in memory: each opened stream registers itself in a list of inputs or
 * of outputs, and the test drives the streams by hand. Samples given to speak go to the input
 * callbacks, and hear asks the output callbacks for samples, both on the caller's thread. One
 * mutex guards the lists and the plugged devices. Streams remove themselves from their list when
 * they are destroyed, so this object must outlive them.
 */
#pragma once

#include <algorithm>
#include <atomic>
#include <mutex>

#include "platform/audio.h"

namespace kq {

// Fake audio devices. Tests can plug them in, speak into the microphones and hear the loudspeakers.
class FakeAudio : public AudioSystem {
  public:
    AudioDevices devices() override {
        std::lock_guard guard(lock);
        return plugged;
    }
    void plug(AudioDevices devices) {
        std::lock_guard guard(lock);
        // Notifies only if the new devices differ from the old ones. The callback runs with the
        // lock held, so it must not call devices() or anything else here that locks.
        if (std::exchange(plugged, devices) != devices && changed) changed();
    }
    void follow_devices(std::function<void()> changed_) override {
        std::lock_guard guard(lock);
        changed = std::move(changed_);
    }

    Result<std::unique_ptr<AudioStream>> open_input(const std::string& device, Record record,
                                                    StreamLost lost) override {
        return open(device, inputs, std::move(record), std::move(lost));
    }
    Result<std::unique_ptr<AudioStream>> open_output(const std::string& device, Play play,
                                                     StreamLost lost) override {
        return open(device, outputs, std::move(play), std::move(lost));
    }

    // Sends samples to all open microphones. Returns false if none is open.
    bool speak(std::span<const float> samples) {
        std::lock_guard guard(lock);
        // The lock is held during these calls, so a callback must not open or destroy a stream.
        for (auto& stream : inputs) stream->function(samples, format);
        return !inputs.empty();
    }
    // Returns the next samples that the loudspeakers would play.
    std::vector<float> hear(std::size_t frames) {
        std::lock_guard guard(lock);
        // For 480 frames and 2 channels this makes 960 zeros, which stay zero if no output is
        // open.
        std::vector<float> samples(frames * format.channels);
        for (auto& stream : outputs) is_quiet = !stream->function(samples, format);
        return samples;
    }
    void break_streams(const std::string& reason) {
        // Copies the callbacks and calls them after unlocking, because a callback may destroy its
        // stream, and that destructor takes the same lock.
        std::vector<StreamLost> broken;
        {
            std::lock_guard guard(lock);
            for (auto& stream : inputs) broken.push_back(stream->lost);
            for (auto& stream : outputs) broken.push_back(stream->lost);
        }
        for (auto& lost : broken) lost(reason);
    }

    std::vector<std::string> open_inputs() { return names(inputs); }
    std::vector<std::string> open_outputs() { return names(outputs); }

    AudioFormat format;
    std::string refusal;             // if not empty, opening a device fails with this error
    // Changes only what runs() returns; speak and hear still call the streams.
    std::atomic<bool> slow = false;  // true = open devices do not run: they hang, or are still starting
    // Counts successful opens; closing a stream does not lower it.
    int opened = 0;
    bool is_quiet = false;  // true = the program has reported silence, so a real device would sleep now
    std::atomic<int> woken = 0;

  private:
    template <class Function>
    struct Stream : AudioStream {
        Stream(FakeAudio& fake_, std::vector<Stream*>& all_, std::string device_, Function function_,
               StreamLost lost_)
            : fake(fake_),
              all(all_),
              device(std::move(device_)),
              function(std::move(function_)),
              lost(std::move(lost_)) {
            // Needs no lock of its own, because open() already holds it while it constructs the
            // stream.
            all.push_back(this);
        }
        ~Stream() override {
            std::lock_guard guard(fake.lock);
            std::erase(all, this);
        }
        AudioFormat format() const override { return fake.format; }
        bool runs() const override { return !fake.slow; }
        void wake() override { ++fake.woken; }
        FakeAudio& fake;
        std::vector<Stream*>& all;
        std::string device;
        Function function;
        StreamLost lost;
    };

    template <class Function>
    Result<std::unique_ptr<AudioStream>> open(const std::string& device, std::vector<Stream<Function>*>& all,
                                              Function function, StreamLost lost) {
        std::lock_guard guard(lock);
        // A refused open creates no stream and is not counted.
        if (!refusal.empty()) return fail(refusal);
        ++opened;
        return std::make_unique<Stream<Function>>(*this, all, device, std::move(function), std::move(lost));
    }
    template <class Function>
    std::vector<std::string> names(const std::vector<Stream<Function>*>& all) {
        std::lock_guard guard(lock);
        std::vector<std::string> result;
        for (auto& stream : all) result.push_back(stream->device);
        return result;
    }

    std::mutex lock;
    AudioDevices plugged;
    std::function<void()> changed;
    std::vector<Stream<Record>*> inputs;
    std::vector<Stream<Play>*> outputs;
};

}  // namespace kq
