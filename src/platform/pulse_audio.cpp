#include <pulse/pulseaudio.h>

#include <algorithm>
#include <optional>
#include <span>

#include "platform/audio.h"
#include "platform/device_names.h"
#include "platform/sound_thread.h"

namespace kq {
namespace {

constexpr std::uint32_t sample_rate = 48000;  // the sound server converts other rates, better than we would
// in place of a buffer's size: the sound server chooses the size
constexpr auto any = std::uint32_t(-1);
constexpr pa_usec_t patience = PA_USEC_PER_SEC;
// If a microphone delivers no samples for this long, it has failed. In silence it still delivers samples.
constexpr pa_usec_t longest_break = 3 * PA_USEC_PER_SEC;

// The size of the playback buffer. A small buffer plays speech with little delay, but it runs empty if the
// computer is too slow to fill it in time. So the buffer is small at first, and grows by `buffer_step` each
// time it has run empty. If it has not run empty for the time `calm`, it shrinks by one step when the next
// word begins.
// `smallest_buffer` also determines how often the sound server passes sound to the device: every 512 samples
// (11 ms). With a smaller buffer, every program with sound would have to wake up more often, and whenever one
// of them is late, a piece of a word is lost. PipeWire calculates these 11 ms as (smallest_buffer - 2 *
// portion) / 2, and rounds them down to a power of two in samples. `portion` is how much sound the server
// requests at a time.
constexpr pa_usec_t smallest_buffer = 32 * PA_USEC_PER_MSEC;
constexpr pa_usec_t buffer_step = 10 * PA_USEC_PER_MSEC;
constexpr pa_usec_t largest_buffer = 100 * PA_USEC_PER_MSEC;
constexpr pa_usec_t calm = 600 * PA_USEC_PER_SEC;
constexpr pa_usec_t portion = 5 * PA_USEC_PER_MSEC;
// while the user speaks, the microphone delivers sound in blocks of this length
constexpr pa_usec_t speech_portion = 20 * PA_USEC_PER_MSEC;
// while the user is silent, the microphone delivers sound in blocks of this length
constexpr pa_usec_t pause_portion = 3 * speech_portion;

// While only silence is played, the playback buffer holds about a second of it, so that the processor can
// sleep. The buffer has the size of two portions of half a second, plus 43 ms. The additional 43 ms determine
// how often the sound server passes sound to the device: every 1024 samples. Without them, it would do so as
// often as possible.
constexpr pa_usec_t silence_portion = 500 * PA_USEC_PER_MSEC;
constexpr pa_usec_t silence_buffer = 2 * silence_portion + 43 * PA_USEC_PER_MSEC;

void done(pa_operation* operation) {
    if (operation) pa_operation_unref(operation);
}

// After a timeout, this closes the connection to the sound server, and a new one is opened later. The server
// may have hung. When it works again, it would carry out all old requests, although nobody waits for them any
// more. Closing the connection makes the server drop them.
bool leave_after_timeout(pa_context* context) {
    if (pa_context_errno(context) != PA_ERR_TIMEOUT) return false;
    pa_context_disconnect(context);
    return true;
}

struct Device {
    std::string id;    // the sound server's own name for the device
    std::string name;  // the name that users see
    pa_channel_map channels;
    std::uint32_t index;  // unique: the server never uses it again for another device
    bool is_plugged_in = true;
    bool is_muted = false;
    // If a device has several sockets: those with something plugged in, the active one first.
    std::vector<std::string> plugs = {};
};

struct DeviceList {
    std::vector<Device> inputs, outputs;
    std::string default_input, default_output;  // device ids
    // The index of the default input, if that is a monitor: a device that records the sound of a loudspeaker.
    // Usually the default input is a microphone, and this is not set.
    std::uint32_t default_speaker = PA_INVALID_INDEX;
};

template <class Value>
const Device* find_by(const std::vector<Device>& devices, Value Device::* field,
                      const std::type_identity_t<Value>& value) {
    auto found = std::ranges::find(devices, value, field);
    return found == devices.end() ? nullptr : &*found;
}

// `Info` is the server's description of a sink or a source.
template <class Info>
void add_device(std::vector<Device>& devices, const Info& info) {
    std::string name = info.description && *info.description ? info.description : info.name;
    bool is_plugged_in = !info.active_port || info.active_port->available != PA_PORT_AVAILABLE_NO;
    bool is_muted = info.mute || pa_cvolume_is_muted(&info.volume);
    devices.push_back({info.name, name, info.channel_map, info.index, is_plugged_in, is_muted});
    if (info.n_ports < 2 || !info.active_port || !is_plugged_in) return;
    auto& plugs = devices.back().plugs;
    plugs.push_back(info.active_port->description);
    for (auto port : std::span(info.ports, info.n_ports))
        if (port != info.active_port && port->available != PA_PORT_AVAILABLE_NO)
            plugs.push_back(port->description);
}

// Returns the Bluetooth address from an id like "bluez_output.00_11_22_33_44_55.1", or "" for other devices.
// Some servers write the addresses of microphones with colons.
std::string bluetooth_address(const std::string& id) {
    constexpr std::size_t length = 17;
    if (!id.starts_with("bluez_")) return {};
    std::string address = id.substr(std::min(id.find('.'), id.size() - 1) + 1, length);
    std::ranges::replace(address, ':', '_');
    return address;
}

// Pauses the thread on which libpulse runs its main loop. Objects of libpulse may only be used under this
// lock, or on that thread.
class Lock {
  public:
    explicit Lock(pa_threaded_mainloop* loop_) : loop(loop_) { pa_threaded_mainloop_lock(loop); }
    ~Lock() { pa_threaded_mainloop_unlock(loop); }
    Lock(const Lock&) = delete;

  private:
    pa_threaded_mainloop* loop;
};

class PulseStream;

// What all open streams share. A stream calls `look_at_devices` when the list of devices must be read again.
struct OpenStreams {
    std::vector<PulseStream*> all;
    std::function<void()> look_at_devices;
    // Whether the server reports that a stream plays again after its buffer was empty. PipeWire does,
    // PulseAudio does not.
    bool tells_starts = false;
};

// A stream that plays or records sound. If its device is unplugged, the server moves the stream to another
// device. If there is no second microphone, a recording may then get the sound of a loudspeaker, with the
// voices of all other users. So a recording only uses the requested device, another microphone, or a device
// that the user has chosen in the system's mixer.
class PulseStream : public AudioStream {
  public:
    PulseStream(pa_threaded_mainloop* loop_, OpenStreams& streams_, pa_stream* stream_, AudioFormat format,
                StreamLost lost_)
        : loop(loop_), streams(streams_), stream(stream_), used_format(format), lost(std::move(lost_)) {
        streams.all.push_back(this);
        pa_stream_set_state_callback(
            stream, [](pa_stream*, void* self) { static_cast<PulseStream*>(self)->changed(); }, this);
        pa_stream_set_moved_callback(
            stream,
            [](pa_stream*, void* data) {
                auto self = static_cast<PulseStream*>(data);
                self->moved();
                if (self->records()) self->pause_soon();
            },
            this);
    }

    ~PulseStream() override {
        Lock lock(loop);
        std::erase(streams.all, this);
        // If the server is still creating this stream, it cannot be closed yet. Then `close_late` closes it
        // as soon as it is ready. Otherwise the microphone would stay open.
        const bool comes_late = state() == PA_STREAM_CREATING;
        pa_stream_set_state_callback(stream, comes_late ? close_late : nullptr, nullptr);
        pa_stream_set_moved_callback(stream, nullptr, nullptr);
        pa_stream_set_write_callback(stream, nullptr, nullptr);
        pa_stream_set_read_callback(stream, nullptr, nullptr);
        pa_stream_set_underflow_callback(stream, nullptr, nullptr);
        pa_stream_set_started_callback(stream, nullptr, nullptr);
        cancel_pause();
        stop_waiting_for_start();
        if (shrinking) pa_operation_cancel(shrinking);
        done(shrinking);
        pa_stream_disconnect(stream);
        pa_stream_unref(stream);
    }

    AudioFormat format() const override { return used_format; }
    bool runs() const override {
        Lock lock(loop);
        bool has_stopped = records() && pa_rtclock_now() > recorded_at + longest_break;
        return state() == PA_STREAM_READY && !has_stopped;
    }

    // Call this when there is new sound after a silence. The playback buffer is then large and still contains
    // about a second of silence. This function first makes the buffer smaller, and then deletes the silence,
    // so that the new sound is played without delay. In the other order, the server would fill the large
    // buffer with silence again.
    void wake() override {
        Lock lock(loop);
        if (!resting || shrinking) return;
        if (std::exchange(sleeps, false)) pause(false);
        if (buffer_time > smallest_buffer && pa_rtclock_now() > dry_at + calm) buffer_time -= buffer_step;
        pa_buffer_attr buffer = sound_buffer();
        shrinking = pa_stream_set_buffer_attr(
            stream, &buffer, [](pa_stream*, int, void* self) { static_cast<PulseStream*>(self)->shrunk(); },
            this);
    }

    // If `allowed`, pauses this stream while it contains only silence. The server switches a device off if no
    // program plays sound on it. The stream is paused two seconds after the silence has begun, so that the
    // last sound is still played.
    void allow_sleep(bool allowed) override {
        Lock lock(loop);
        bool is_over = resting && !shrinking && pa_rtclock_now() > resting_since + 2 * PA_USEC_PER_SEC;
        if (bool wanted = allowed && is_over; std::exchange(sleeps, wanted) != wanted) pause(wanted);
    }

    bool connect_output(const Device& wanted, Play play_) {
        device = wanted.index;
        play = std::move(play_);
        pa_stream_set_write_callback(
            stream,
            [](pa_stream*, std::size_t bytes, void* self) { static_cast<PulseStream*>(self)->write(bytes); },
            this);
        pa_stream_set_underflow_callback(
            stream, [](pa_stream*, void* self) { static_cast<PulseStream*>(self)->ran_dry(); }, this);
        pa_stream_set_started_callback(
            stream, [](pa_stream*, void* self) { static_cast<PulseStream*>(self)->stop_waiting_for_start(); },
            this);
        pa_buffer_attr buffer = sound_buffer();
        return pa_stream_connect_playback(stream, wanted.id.c_str(), &buffer, PA_STREAM_ADJUST_LATENCY,
                                          nullptr, nullptr) == 0;
    }

    bool connect_input(const Device& wanted, Record record_) {
        device = wanted.index;
        record = std::move(record_);
        pa_stream_set_read_callback(
            stream, [](pa_stream*, std::size_t, void* self) { static_cast<PulseStream*>(self)->read(); },
            this);
        pa_buffer_attr buffer = input_buffer();
        return pa_stream_connect_record(stream, wanted.id.c_str(), &buffer, PA_STREAM_ADJUST_LATENCY) == 0;
    }

    pa_stream_state_t state() const { return pa_stream_get_state(stream); }

    // Call this when the stream is open. If it fails later, `lost` is called. Earlier errors are returned by
    // the function that opens the stream.
    void has_started() {
        started = true;
        moved();
    }

    bool records() const { return bool(record); }
    std::uint32_t index() const { return pa_stream_get_index(stream); }

    void device_removed(std::uint32_t index) {
        if (device == index) device = PA_INVALID_INDEX;
    }

    // Call this when the server has moved the stream to another device. `devices` are all devices of the same
    // kind.
    // If the user has moved the stream in the system's mixer, it stays on the new device. Otherwise it counts
    // as lost. A recording also counts as lost if its new device records a loudspeaker, because nobody wants
    // to transmit that sound.
    void follow_move(const std::vector<Device>& devices, std::uint32_t default_speaker) {
        if (state() != PA_STREAM_READY || is_in_place()) return;
        auto is_there = [&](std::uint32_t index) {
            const Device* found = find_by(devices, &Device::index, index);
            return found && found->is_plugged_in;
        };
        std::uint32_t now_at = pa_stream_get_device_index(stream);
        bool hears_speaker = records() && now_at == default_speaker;
        bool moved_by_user = is_there(device) && !hears_speaker;
        if (moved_by_user || is_there(now_at)) device = now_at;
        if (!moved_by_user) lose("its device has gone");
    }

  private:
    static void close_late(pa_stream* stream, void*) {
        if (pa_stream_get_state(stream) == PA_STREAM_READY)
            pa_stream_disconnect(stream);
        else if (pa_stream_get_state(stream) == PA_STREAM_FAILED)
            leave_after_timeout(pa_stream_get_context(stream));
    }

    std::uint32_t bytes_of(pa_usec_t time) const {
        return std::uint32_t(pa_usec_to_bytes(time, pa_stream_get_sample_spec(stream)));
    }
    pa_buffer_attr input_buffer() const {
        return {any, any, any, any, bytes_of(resting ? pause_portion : speech_portion)};
    }
    pa_buffer_attr output_buffer(pa_usec_t length, pa_usec_t each) const {
        return {any, bytes_of(length), 0, bytes_of(each), any};
    }
    pa_buffer_attr sound_buffer() const { return output_buffer(buffer_time, portion); }
    void use_buffer(pa_buffer_attr buffer) {
        done(pa_stream_set_buffer_attr(stream, &buffer, nullptr, nullptr));
    }

    void pause(bool pauses) { done(pa_stream_cork(stream, pauses, nullptr, nullptr)); }

    void shrunk() {
        done(std::exchange(shrinking, nullptr));
        done(pa_stream_flush(stream, nullptr, nullptr));
        resting = false;
        settled_at = pa_rtclock_now() + PA_USEC_PER_SEC;
    }

    void changed() {
        pa_threaded_mainloop_signal(loop, 0);
        if (state() == PA_STREAM_READY) {
            recorded_at = pa_rtclock_now();
            settled_at = recorded_at + PA_USEC_PER_SEC;
            moved();
        } else if (!PA_STREAM_IS_GOOD(state())) {
            cancel_pause();
            stop_waiting_for_start();
            pa_context* context = pa_stream_get_context(stream);
            lose(pa_strerror(pa_context_errno(context)));
            if (state() == PA_STREAM_FAILED) leave_after_timeout(context);
        }
    }

    void lose(const char* reason) {
        if (std::exchange(started, false)) lost(reason);
    }

    bool is_in_place() const { return pa_stream_get_device_index(stream) == device; }
    void moved() {
        if (state() == PA_STREAM_READY && !is_in_place()) streams.look_at_devices();
    }

    // After PipeWire 0.3 has moved a recording to another device, the sound arrives in bursts or not at all.
    // Pausing and resuming the stream repairs that, but sometimes only after several attempts.
    void pause_soon() {
        cancel_pause();
        next_pause = pa_context_rttime_new(
            pa_stream_get_context(stream), pa_rtclock_now() + PA_USEC_PER_SEC / 2,
            [](pa_mainloop_api*, pa_time_event*, const timeval*, void* data) {
                auto self = static_cast<PulseStream*>(data);
                for (bool pauses : {true, false}) self->pause(pauses);
                self->pause_soon();
                self->paused_at = pa_rtclock_now();
            },
            this);
    }
    void cancel_pause() {
        if (next_pause) pa_threaded_mainloop_get_api(loop)->time_free(std::exchange(next_pause, nullptr));
        paused_at = 0;
    }

    void write(std::size_t wanted) {
        while (wanted > 0) {
            void* data = nullptr;
            std::size_t size = wanted;
            if (pa_stream_begin_write(stream, &data, &size) < 0 || !data) return;
            size = std::min(size, wanted);
            std::span samples(static_cast<float*>(data), size / sizeof(float));
            if (resting) {
                std::ranges::fill(samples, 0.0f);
            } else if (!play(samples, used_format)) {
                resting = true;
                resting_since = pa_rtclock_now();
                stop_waiting_for_start();
                use_buffer(output_buffer(silence_buffer, silence_portion));
            }
            pa_stream_write(stream, data, size, nullptr, 0, PA_SEEK_RELATIVE);
            wanted -= size;
        }
    }

    // If PipeWire's main thread is delayed, PipeWire may lose count of the buffered sound. It then reports an
    // empty buffer, but never asks for more sound, because it thinks that there is enough. So flush the
    // buffer several times a second until the stream plays again.
    void wait_for_start() {
        stop_waiting_for_start();
        missed_start = pa_context_rttime_new(
            pa_stream_get_context(stream), pa_rtclock_now() + PA_USEC_PER_SEC / 4,
            [](pa_mainloop_api*, pa_time_event*, const timeval*, void* data) {
                auto self = static_cast<PulseStream*>(data);
                if (self->state() != PA_STREAM_READY) return self->stop_waiting_for_start();
                // The flush empties the buffer. This must not count as a sign that the buffer is too small,
                // so ignore an empty buffer during the next second.
                self->settled_at = pa_rtclock_now() + PA_USEC_PER_SEC;
                done(pa_stream_flush(self->stream, nullptr, nullptr));
                self->wait_for_start();
            },
            this);
    }
    void stop_waiting_for_start() {
        if (missed_start) pa_threaded_mainloop_get_api(loop)->time_free(std::exchange(missed_start, nullptr));
    }

    void ran_dry() {
        if (!started || resting) return;
        if (streams.tells_starts) wait_for_start();
        if (pa_rtclock_now() < settled_at) return;
        dry_at = pa_rtclock_now();
        if (buffer_time >= largest_buffer) return;
        buffer_time += buffer_step;
        use_buffer(sound_buffer());
    }

    void read() {
        recorded_at = pa_rtclock_now();
        // The recording was paused and resumed to repair it. Sound that arrives within the next 100 ms proves
        // nothing, because it may have been recorded before the pause. But if sound arrives later, the
        // recording works again.
        if (paused_at && recorded_at > paused_at + PA_USEC_PER_SEC / 10) cancel_pause();
        while (pa_stream_readable_size(stream) > 0) {
            const void* data = nullptr;
            std::size_t size = 0;
            if (pa_stream_peek(stream, &data, &size) < 0 || size == 0) return;
            bool rests = resting;
            if (data && is_in_place())
                rests = !record({static_cast<const float*>(data), size / sizeof(float)}, used_format);
            pa_stream_drop(stream);
            if (std::exchange(resting, rests) != rests) use_buffer(input_buffer());
        }
    }

    pa_threaded_mainloop* loop;
    OpenStreams& streams;
    pa_stream* stream;
    // The device for which the stream was opened. The server may have moved the stream to another one since.
    std::uint32_t device = PA_INVALID_INDEX;
    AudioFormat used_format;
    StreamLost lost;
    Play play;
    Record record;
    pa_usec_t recorded_at = 0;  // when the last sound arrived
    pa_usec_t buffer_time = smallest_buffer;
    pa_usec_t dry_at = 0;  // when the buffer last ran empty because it was too small
    bool started = false;
    pa_usec_t settled_at = 0;  // until this time, the buffer does not grow when it runs empty
    bool resting = false, sleeps = false;
    pa_usec_t resting_since = 0;            // since when the loudspeaker has played only silence
    pa_operation* shrinking = nullptr;      // the request that shrinks the buffer after `wake`
    pa_time_event* missed_start = nullptr;  // timer that flushes the buffer until the stream plays again
    pa_time_event* next_pause = nullptr;    // timer that pauses and resumes a recording to repair it
    pa_usec_t paused_at = 0;
};

// The connection to the sound server, which is opened again after a failure, and the server's list of
// devices.
class PulseAudio : public AudioSystem {
  public:
    PulseAudio(const Json& names, std::function<void(Json)> keep)
        : loop(pa_threaded_mainloop_new()), kept_names(names), keep_names(std::move(keep)) {
        for (auto [list, key] : {std::pair(&input_names, "inputs"), {&output_names, "outputs"}})
            if (auto kept = member(names, key); kept && kept->is_object())
                for (auto& [name, id] : kept->items())
                    if (id.is_string()) list->owners[name] = id;
        Lock lock(loop);
        pa_mainloop_api_once(
            pa_threaded_mainloop_get_api(loop),
            [](pa_mainloop_api*, void*) { begin_sound_thread("kq-sound"); }, nullptr);
        pa_threaded_mainloop_start(loop);
        connect(PA_CONTEXT_NOFLAGS);
    }

    ~PulseAudio() override {
        {
            Lock lock(loop);
            auto api = pa_threaded_mainloop_get_api(loop);
            if (retry) api->time_free(retry);
            close();
        }
        pa_threaded_mainloop_stop(loop);
        pa_threaded_mainloop_free(loop);
    }

    AudioDevices devices() override {
        Lock lock(loop);
        wait([&] { return known.has_value(); });
        return described();
    }

    void follow_devices(std::function<void()> changed) override {
        Lock lock(loop);
        devices_changed = std::move(changed);
    }

    Result<std::unique_ptr<AudioStream>> open_input(const std::string& device, Record record,
                                                    StreamLost lost) override {
        return open(device, &DeviceList::inputs, std::move(lost),
                    [&](PulseStream& stream, const Device& found) {
                        return stream.connect_input(found, std::move(record));
                    });
    }

    Result<std::unique_ptr<AudioStream>> open_output(const std::string& device, Play play,
                                                     StreamLost lost) override {
        return open(device, &DeviceList::outputs, std::move(lost),
                    [&](PulseStream& stream, const Device& found) {
                        return stream.connect_output(found, std::move(play));
                    });
    }

  private:
    AudioDevices described() const {
        AudioDevices result{.program_is_muted = program_is_muted};
        if (!known) return result;
        for (const Device& device : known->inputs) {
            result.inputs.push_back(device.name);
            if (device.is_muted) result.muted_inputs.insert(device.name);
            if (!device.is_plugged_in) result.unplugged_inputs.insert(device.name);
            if (!device.plugs.empty()) result.microphones[device.name] = device.plugs;
        }
        for (const Device& device : known->outputs) {
            result.outputs.push_back(device.name);
            if (!device.is_plugged_in) result.unplugged_outputs.insert(device.name);
            auto address = bluetooth_address(device.id);
            if (!address.empty() && std::ranges::none_of(known->inputs, [&](const Device& input) {
                    return bluetooth_address(input.id) == address;
                }))
                result.bluetooth_outputs_alone.insert(device.name);
        }
        if (auto device = find_by(known->inputs, &Device::id, known->default_input))
            result.default_input = device->name;
        if (auto device = find_by(known->outputs, &Device::id, known->default_output))
            result.default_output = device->name;
        return result;
    }

    // Calls `devices_changed` if the devices have really changed. The server also sends an event for each
    // step of a volume, and such events are ignored.
    void tell_changes() {
        auto now = described();
        if (std::exchange(told, now) != now && devices_changed) devices_changed();
    }

    Result<std::unique_ptr<AudioStream>> open(const std::string& name, std::vector<Device> DeviceList::* side,
                                              StreamLost lost, auto connect_stream) {
        // Declare the stream before the lock. Variables are destroyed in reverse order, so if this function
        // fails, the lock is released before the stream is destroyed.
        std::unique_ptr<PulseStream> stream;
        Lock lock(loop);
        const Device* device = known ? find_by(*known.*side, &Device::name, name) : nullptr;
        if (!device || !context) return fail("failure.deviceMissing");
        AudioFormat format{sample_rate, device->channels.channels};
        pa_sample_spec spec{PA_SAMPLE_FLOAT32NE, format.rate, std::uint8_t(format.channels)};
        pa_stream* made = pa_stream_new(context, "Voice", &spec, &device->channels);
        if (!made) return fail(reason());
        stream = std::make_unique<PulseStream>(loop, streams, made, format, std::move(lost));
        if (!connect_stream(*stream, *device)) return fail(reason());
        wait([&] { return stream->state() != PA_STREAM_CREATING; });
        if (!PA_STREAM_IS_GOOD(stream->state())) return fail(reason());
        stream->has_started();
        if (stream->records()) look_at_recording(stream->index());
        return stream;
    }

    std::string reason() const {
        return context ? pa_strerror(pa_context_errno(context)) : "no sound server";
    }

    // Waits until the condition is true, while the loop's thread works. There is a timeout, because the
    // server may hang.
    void wait(auto condition) {
        if (condition() || !context) return;
        struct Timeout {
            pa_threaded_mainloop* loop;
            bool over = false;
        } timeout{loop};
        auto timer = pa_context_rttime_new(
            context, pa_rtclock_now() + patience,
            [](pa_mainloop_api*, pa_time_event*, const timeval*, void* data) {
                static_cast<Timeout*>(data)->over = true;
                pa_threaded_mainloop_signal(static_cast<Timeout*>(data)->loop, 0);
            },
            &timeout);
        while (!condition() && !timeout.over) pa_threaded_mainloop_wait(loop);
        pa_threaded_mainloop_get_api(loop)->time_free(timer);
    }

    void connect(pa_context_flags_t flags) {
        // The sound server remembers a volume for each application id, or for each program name if there is
        // no id. The pages play their sound under the same name. So the voices have an id of their own, and
        // stay audible if the user turns down a video in the system's mixer.
        auto* properties = pa_proplist_new();
        pa_proplist_sets(properties, PA_PROP_APPLICATION_ID, "com.talvori.kq.voice");
        context = pa_context_new_with_proplist(pa_threaded_mainloop_get_api(loop), "Talvori KQ", properties);
        pa_proplist_free(properties);
        pa_context_set_state_callback(
            context, [](pa_context*, void* self) { static_cast<PulseAudio*>(self)->context_changed(); },
            this);
        pa_context_set_subscribe_callback(
            context,
            [](pa_context*, pa_subscription_event_type_t event, std::uint32_t index, void* self) {
                static_cast<PulseAudio*>(self)->device_changed(event, index);
            },
            this);
        if (pa_context_connect(context, nullptr, flags, nullptr) < 0) context_changed();
    }

    void close() {
        if (!context) return;
        pa_context_set_state_callback(context, nullptr, nullptr);
        pa_context_set_subscribe_callback(context, nullptr, nullptr);
        pa_context_disconnect(context);
        pa_context_unref(context);
        context = nullptr;
    }

    void context_changed() {
        pa_context_state_t state = pa_context_get_state(context);
        if (state == PA_CONTEXT_READY) {
            auto wanted = pa_subscription_mask_t(PA_SUBSCRIPTION_MASK_SINK | PA_SUBSCRIPTION_MASK_SOURCE |
                                                 PA_SUBSCRIPTION_MASK_CARD | PA_SUBSCRIPTION_MASK_SERVER |
                                                 PA_SUBSCRIPTION_MASK_SOURCE_OUTPUT);
            done(pa_context_subscribe(context, wanted, nullptr, nullptr));
            look_at_devices();
        } else if (!PA_CONTEXT_IS_GOOD(state)) {
            known.emplace();
            looking = look_again = program_is_muted = false;
            tell_changes();
            try_again_later();
        }
        pa_threaded_mainloop_signal(loop, 0);
    }

    void try_again_later() {
        if (retry) return;
        timeval time;
        pa_timeval_add(pa_gettimeofday(&time), PA_USEC_PER_SEC);
        auto api = pa_threaded_mainloop_get_api(loop);
        retry = api->time_new(
            api, &time,
            [](pa_mainloop_api* loop_api, pa_time_event* event, const timeval*, void* data) {
                auto self = static_cast<PulseAudio*>(data);
                loop_api->time_free(event);
                self->retry = nullptr;
                self->close();
                self->connect(PA_CONTEXT_NOAUTOSPAWN);
            },
            this);
    }

    void device_changed(pa_subscription_event_type_t event, std::uint32_t index) {
        auto kind = event & PA_SUBSCRIPTION_EVENT_FACILITY_MASK;
        if (kind == PA_SUBSCRIPTION_EVENT_SOURCE_OUTPUT) {
            bool is_ours = std::ranges::any_of(streams.all, [&](const PulseStream* stream) {
                return stream->records() && stream->index() == index;
            });
            if (is_ours) look_at_recording(index);
            return;
        }
        if ((event & PA_SUBSCRIPTION_EVENT_TYPE_MASK) == PA_SUBSCRIPTION_EVENT_REMOVE) {
            for (PulseStream* stream : streams.all)
                if (kind == (stream->records() ? PA_SUBSCRIPTION_EVENT_SOURCE : PA_SUBSCRIPTION_EVENT_SINK))
                    stream->device_removed(index);
        }
        look_at_devices();
    }

    // Finds out whether the user has muted this program's recording in the system's mixer. The sound server
    // remembers this setting even after a restart.
    void look_at_recording(std::uint32_t index) {
        done(pa_context_get_source_output_info(
            context, index,
            [](pa_context*, const pa_source_output_info* info, int, void* data) {
                if (!info) return;
                auto self = static_cast<PulseAudio*>(data);
                self->program_is_muted =
                    info->mute || (info->has_volume && pa_cvolume_is_muted(&info->volume));
                self->tell_changes();
            },
            this));
    }

    // Asks the server for three things: its default devices, its loudspeakers and its microphones. The
    // answers arrive in this order, so the list of devices is complete after the last microphone.
    void look_at_devices() {
        if (std::exchange(looking, true)) {
            look_again = true;
            return;
        }
        found = {};
        done(pa_context_get_server_info(
            context,
            [](pa_context*, const pa_server_info* info, void* data) {
                auto self = static_cast<PulseAudio*>(data);
                DeviceList& list = self->found;
                if (info && info->server_name)
                    self->streams.tells_starts = std::string_view(info->server_name).contains("PipeWire");
                if (info && info->default_source_name) list.default_input = info->default_source_name;
                if (info && info->default_sink_name) list.default_output = info->default_sink_name;
            },
            this));
        done(pa_context_get_sink_info_list(
            context,
            [](pa_context*, const pa_sink_info* info, int, void* self) {
                // Skips "auto_null", a dummy device that plays nothing. The server offers it if there is no
                // real loudspeaker.
                if (info && info->name != std::string_view("auto_null"))
                    add_device(static_cast<PulseAudio*>(self)->found.outputs, *info);
            },
            this));
        done(pa_context_get_source_info_list(
            context,
            [](pa_context* server, const pa_source_info* info, int end, void* data) {
                auto self = static_cast<PulseAudio*>(data);
                if (end < 0 && leave_after_timeout(server)) return;
                if (end) return self->devices_known();
                bool records_a_speaker = info->monitor_of_sink != PA_INVALID_INDEX;
                if (!records_a_speaker)
                    add_device(self->found.inputs, *info);
                else if (info->name == self->found.default_input)
                    self->found.default_speaker = info->index;
            },
            this));
    }

    void devices_known() {
        looking = false;
        input_names.make_names_unique(found.inputs);
        output_names.make_names_unique(found.outputs);
        Json names{{"inputs", input_names.owners}, {"outputs", output_names.owners}};
        if (keep_names && names != kept_names) keep_names(kept_names = std::move(names));
        known = std::move(found);
        // PipeWire 1 may use a loudspeaker's sound as the default input, even if there is a microphone. In
        // that case, use the microphone.
        if (known->default_speaker != PA_INVALID_INDEX)
            if (auto microphone = find_by(known->inputs, &Device::is_plugged_in, true))
                known->default_input = microphone->id;
        if (std::exchange(look_again, false))
            look_at_devices();
        else
            for (PulseStream* stream : streams.all)
                stream->follow_move(stream->records() ? known->inputs : known->outputs,
                                    known->default_speaker);
        tell_changes();
        pa_threaded_mainloop_signal(loop, 0);
    }

    pa_threaded_mainloop* loop;
    pa_context* context = nullptr;
    pa_time_event* retry = nullptr;
    OpenStreams streams{{}, [this] { look_at_devices(); }};
    // The server's devices. nullopt until the server has answered for the first time, or until it is clear
    // that there is no server.
    std::optional<DeviceList> known;
    DeviceList found;
    DeviceNames input_names, output_names;
    Json kept_names;
    std::function<void(Json)> keep_names;
    AudioDevices told;
    std::function<void()> devices_changed;
    bool looking = false;
    bool look_again = false;
    bool program_is_muted = false;  // the system's mixer mutes everything that this program records
};

}  // namespace

std::unique_ptr<AudioSystem> make_audio_system(const Json& names, std::function<void(Json)> keep) {
    return std::make_unique<PulseAudio>(names, std::move(keep));
}

}  // namespace kq
