#pragma once

#include <atomic>
#include <condition_variable>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "platform/audio.h"
#include "voice/audio_prefs.h"
#include "voice/capture_queue.h"
#include "voice/device_streams.h"
#include "voice/microphone.h"
#include "voice/mixer.h"
#include "voice/voice_types.h"

namespace kq {

// Where the engine's results go. Called on its own threads, never on the sound system's; must not wait.
struct VoiceOutlets {
    std::function<void(UplinkFrame)> uplink = [](auto) {};
    std::function<void(TalkUpdate)> talk = [](auto) {};
    std::function<void()> changed = [] {};                      // what the engine tells about itself
    std::function<void(float)> microphone_level = [](auto) {};  // while set_microphone_test is on
};

constexpr std::chrono::seconds longest_recording = std::chrono::minutes(30);  // what comes later is missing

// Lets the user talk and listen: owns the sound devices, the way from the microphone to packets and the way
// from packets to the loudspeakers, on threads of its own. It knows neither servers nor pages.
//
// Every function may be called from any thread and returns at once, unless it says that it reads or writes
// files.
class VoiceEngine {
  public:
    VoiceEngine(AudioSystem& audio, std::filesystem::path data_dir, VoiceOutlets outlets);
    ~VoiceEngine();
    VoiceEngine(const VoiceEngine&) = delete;

    // Connections.
    void apply_routing(const VoiceRouting& routing);
    void receive(std::string connection_id, VoicePacket packet, ClientAudio audio = {});
    void remove_connection(const std::string& connection_id);
    std::set<std::uint16_t> talking_clients(const std::string& connection_id) const;
    bool is_transmitting() const { return talking; }

    // Keys and whispers.
    void set_ptt_held(bool held);
    bool is_ptt_held() const { return ptt_held; }
    void start_whisper(std::shared_ptr<const Audience> audience);  // from now on only these hear the user
    void stop_whisper();
    bool is_whispering() const { return whisper_held; }
    // Who hears the user while no whisper is held; null = the channel.
    void set_whisper_list(std::shared_ptr<const Audience> list);

    // What the user hears.
    // Reads the file; the volume is in percent.
    Result<> play_local_sound(const std::filesystem::path& file, double volume = 100,
                              SoundTurn turn = SoundTurn::beside);

    void play_test_sound();  // two soft notes, so that the user hears where his sound goes

    // What the others hear: a sound that goes out with the microphone, or in its place. Reads the file.
    Result<> play_transmit_sound(const std::filesystem::path& file, double gain, bool hear_local,
                                 bool mute_microphone);
    void stop_transmit_sound();

    // Both sides of the conversation.
    void start_recording();
    // Gives a WAV file, or nothing when there was only silence. Takes a while.
    std::vector<std::uint8_t> stop_recording();
    bool is_recording() const { return recording; }
    // The next samples of the take, from this one on; none when there are no more that will stay as they are.
    std::vector<std::int16_t> recorded_from(std::size_t first);

    // Settings. save_prefs writes the newest ones; call it on the pool.
    AudioPrefs prefs() const { return *current_prefs(); }
    void change_prefs(const std::function<void(AudioPrefs&)>& change);
    Result<> save_prefs();
    AudioDevices devices() { return audio.devices(); }  // may take a second
    void reopen_devices();
    void set_microphone_test(bool on);
    Error device_error() const;  // for the user; without text all is well

  private:
    std::shared_ptr<const AudioPrefs> current_prefs() const;
    void set_audio_error(const Error& error);

    void run_devices();
    void run_microphone();
    void run_listening();

    void wake_playback();  // something is to be heard
    void wake_devices();
    float loudness_of_interest();
    bool mix(std::span<float, 480> left, std::span<float, 480> right);
    TalkControls talk_controls(Frame& sound);
    void finish(MicrophoneFrame frame);
    void send(std::vector<UplinkFrame> packets);

    AudioSystem& audio;
    const std::filesystem::path data_dir;
    const VoiceOutlets outlets;

    // Locks are held for moments only, one at a time.
    mutable std::mutex prefs_lock;
    std::shared_ptr<const AudioPrefs> stored_prefs;
    std::mutex saving;

    std::atomic<bool> can_transmit = false, connected = false;
    std::atomic<bool> ptt_held = false, whisper_held = false;
    std::atomic<bool> talking = false, recording = false, microphone_test = false;
    std::atomic<unsigned> device_generation = 1;

    mutable std::mutex whisper_lock;
    std::shared_ptr<const Audience> whisper, whisper_list;
    std::string transmit;

    mutable std::mutex error_lock;
    Error audio_error;

    // From the microphone.
    CaptureQueue captured;
    std::atomic<bool> capture_active = false;
    std::mutex sound_lock;
    struct TransmitSound {
        std::vector<float> samples;  // mono, 48 kHz
        std::size_t position = 0;
        float gain = 1;
        bool replaces_microphone = false;
    };
    std::optional<TransmitSound> transmit_sound;
    std::uint64_t frames = 0;

    // To the loudspeakers.
    mutable std::mutex mixer_lock;
    Mixer mixer;
    std::mutex arrivals_lock;
    std::condition_variable arrived;
    struct Arrival {
        std::string connection_id;
        std::optional<VoicePacket> packet;  // none = the connection has gone
        ClientAudio audio;
    };
    std::vector<Arrival> arrivals;
    std::atomic<int> silent_chunks = 0;  // played in a row
    std::mutex wake_lock;
    std::condition_variable device_work;
    bool wake_wanted = false;
    std::mutex played_lock;
    SampleQueue played{48000};  // for the echo canceller

    std::mutex recording_lock;
    std::vector<std::int16_t> recorded_microphone, recorded_playback;

    std::atomic<bool> stopping = false;
    std::vector<std::thread> threads;
};

}  // namespace kq
