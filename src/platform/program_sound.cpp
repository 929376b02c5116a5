#include "platform/program_sound.h"

#include <pulse/pulseaudio.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <map>
#include <string>
#include <vector>

#include "base/log.h"
#include "base/numbers.h"
#include "platform/sound_surplus.h"
#include "platform/sound_thread.h"

namespace kq {
namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr std::size_t block = 2 * 960;  // samples in 20 ms of stereo sound
constexpr auto block_time = 20ms;
// The recorded sound of each program goes into a separate buffer. No sound is taken from a buffer until it
// contains `reserve` samples, so that there is no gap if the next sound arrives a little late. `most_kept` is
// the largest size of a buffer. It is much larger than `reserve`, because some programs send their sound
// seconds before it is heard.
constexpr std::size_t reserve = 2 * block, most_kept = 250 * block;
constexpr auto patience = 3 * PA_USEC_PER_SEC;
constexpr pa_sample_spec format{PA_SAMPLE_FLOAT32NE, 48000, 2};

void done(pa_operation* operation) {
    if (operation) pa_operation_unref(operation);
}

// Whether a process belongs to this program. The browser plays the pages' sound from child processes.
bool is_ours(std::int64_t process) {
    for (int steps = 0; process > 1 && steps < 20; ++steps) {
        if (process == ::getpid()) return true;
        std::ifstream file("/proc/" + std::to_string(process) + "/stat");
        std::string line;
        std::getline(file, line);
        // The line begins like "12 (name) S 7": the process's id, its name, its state and its parent's id.
        auto name_end = line.rfind(") ");
        if (name_end == std::string::npos || name_end + 4 > line.size()) return false;
        auto parent = line.substr(name_end + 4);
        process = parse_integer(parent.substr(0, parent.find(' '))).value_or(0);
    }
    return false;
}

// Records each program separately. A recording of the loudspeaker would also contain the voices of other
// users, who would then hear themselves.
class ProgramRecordings : public ProgramSound {
  public:
    ProgramRecordings() : loop(pa_threaded_mainloop_new()) {}
    ~ProgramRecordings() override {
        pa_threaded_mainloop_stop(loop);
        close();
        pa_threaded_mainloop_free(loop);
    }

    Result<> connect() {
        auto api = pa_threaded_mainloop_get_api(loop);
        pa_mainloop_api_once(
            api, [](pa_mainloop_api*, void*) { begin_sound_thread("kq-loopback"); }, nullptr);
        if (!open()) return fail(reason());

        pa_threaded_mainloop_lock(loop);
        auto end = pa_context_rttime_new(
            context, pa_rtclock_now() + patience,
            [](pa_mainloop_api*, pa_time_event*, const timeval*, void* self) {
                static_cast<ProgramRecordings*>(self)->is_late = true;
                pa_threaded_mainloop_signal(static_cast<ProgramRecordings*>(self)->loop, 0);
            },
            this);
        pa_threaded_mainloop_start(loop);
        while (!is_late && PA_CONTEXT_IS_GOOD(state()) && state() != PA_CONTEXT_READY)
            pa_threaded_mainloop_wait(loop);
        api->time_free(end);
        bool works = state() == PA_CONTEXT_READY;
        pa_threaded_mainloop_unlock(loop);
        if (!works) return fail(is_late ? "Systemton: keine Antwort" : reason());
        return {};
    }

    void start(SoundBlock to_take) override {
        pa_threaded_mainloop_lock(loop);
        take = std::move(to_take);
        next_block = Clock::now() + block_time;
        wait_for_block();
        pa_threaded_mainloop_unlock(loop);
    }

  private:
    struct Program {
        explicit Program(pa_stream* made) : stream(made) {}
        Program(const Program&) = delete;
        ~Program() {
            pa_stream_set_read_callback(stream, nullptr, nullptr);
            pa_stream_disconnect(stream);
            pa_stream_unref(stream);
        }

        void read() {
            while (pa_stream_readable_size(stream) > 0) {
                const void* data = nullptr;
                std::size_t size = 0;
                if (pa_stream_peek(stream, &data, &size) < 0 || size == 0) return;
                auto first = static_cast<const float*>(data);
                if (data)
                    kept.insert(kept.end(), first, first + size / sizeof(float));
                else
                    // fills a gap in the recording with silence
                    kept.resize(kept.size() + size / sizeof(float));
                pa_stream_drop(stream);
            }
            if (kept.size() > most_kept) drop(kept.size() - reserve);
        }

        void mix_into(std::span<float> mixed) {
            plays = kept.size() >= (plays ? mixed.size() : reserve);
            if (!plays) return surplus.begin_again();
            for (std::size_t i = 0; i < mixed.size(); ++i) mixed[i] += kept[i];
            drop(mixed.size());
            // The other program's clock may run faster than ours. Then more sound goes into the buffer than
            // we take out. So drop what is too much.
            drop(surplus.after_turn(kept.size()));
        }
        void drop(std::size_t samples) {
            kept.erase(kept.begin(), kept.begin() + std::ptrdiff_t(samples & ~std::size_t(1)));
        }

        pa_stream* const stream;
        std::vector<float> kept;
        SoundSurplus surplus{int(1s / block_time)};
        bool plays = false;
        bool is_there = true;
    };

    pa_context_state_t state() const { return pa_context_get_state(context); }
    std::string reason() const { return pa_strerror(pa_context_errno(context)); }

    bool open() {
        context = pa_context_new(pa_threaded_mainloop_get_api(loop), "Talvori KQ");
        pa_context_set_state_callback(
            context, [](pa_context*, void* self) { static_cast<ProgramRecordings*>(self)->changed(); }, this);
        return pa_context_connect(context, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) >= 0;
    }
    void close() {
        programs.clear();
        if (!context) return;
        pa_context_set_state_callback(context, nullptr, nullptr);
        pa_context_disconnect(context);
        pa_context_unref(context);
    }

    // Connects again after a second. The sound server may have restarted, for example because of an update.
    void begin_again_later() {
        pa_context_rttime_new(
            context, pa_rtclock_now() + PA_USEC_PER_SEC,
            [](pa_mainloop_api* api, pa_time_event* event, const timeval*, void* data) {
                api->time_free(event);
                auto self = static_cast<ProgramRecordings*>(data);
                self->close();
                self->is_looking = self->has_to_look_again = false;
                self->open();
            },
            this);
    }

    void changed() {
        pa_threaded_mainloop_signal(loop, 0);
        if (state() == PA_CONTEXT_FAILED) {
            if (has_worked) log_warning("[capture] loopback ended: " + reason());
            has_worked = false;
            begin_again_later();
        }
        if (state() != PA_CONTEXT_READY) return;
        has_worked = true;
        pa_context_set_subscribe_callback(
            context,
            [](pa_context*, pa_subscription_event_type_t, std::uint32_t, void* self) {
                static_cast<ProgramRecordings*>(self)->look();
            },
            this);
        done(pa_context_subscribe(context, PA_SUBSCRIPTION_MASK_SINK_INPUT, nullptr, nullptr));
        look();
    }

    // Asks the sound server which programs play now.
    void look() {
        if (std::exchange(is_looking, true)) {
            has_to_look_again = true;
            return;
        }
        for (auto& [index, program] : programs) program->is_there = false;
        done(pa_context_get_sink_input_info_list(
            context,
            [](pa_context*, const pa_sink_input_info* info, int end, void* self) {
                auto recordings = static_cast<ProgramRecordings*>(self);
                if (info)
                    recordings->found(*info);
                else if (end)
                    recordings->looked();
            },
            this));
    }

    void found(const pa_sink_input_info& info) {
        // A stream without a client belongs to the sound server itself, which uses it to pass on the sound of
        // other programs. That sound is already recorded from the programs' own streams, so ignore this
        // stream.
        if (info.client == PA_INVALID_INDEX) return;
        auto process = pa_proplist_gets(info.proplist, PA_PROP_APPLICATION_PROCESS_ID);
        if (process && is_ours(parse_integer(process).value_or(0))) return;
        auto known = programs.find(info.index);
        // If this stream is already being recorded, there is nothing to do. But its recording ends if the
        // sound server moves the stream to another loudspeaker. In that case, start a new recording.
        if (known != programs.end() && PA_STREAM_IS_GOOD(pa_stream_get_state(known->second->stream))) {
            known->second->is_there = true;
            return;
        }
        auto stream = pa_stream_new(context, "Screen sharing", &format, nullptr);
        if (!stream) return;
        auto program = std::make_unique<Program>(stream);
        pa_stream_set_monitor_stream(stream, info.index);
        pa_stream_set_read_callback(
            stream, [](pa_stream*, std::size_t, void* data) { static_cast<Program*>(data)->read(); },
            program.get());
        constexpr auto any = std::uint32_t(-1);
        pa_buffer_attr buffer{any, any, any, any, std::uint32_t(block * sizeof(float) / 2)};
        auto flags = pa_stream_flags_t(PA_STREAM_ADJUST_LATENCY | PA_STREAM_DONT_MOVE);
        if (pa_stream_connect_record(stream, nullptr, &buffer, flags) == 0)
            programs.insert_or_assign(info.index, std::move(program));
    }

    void looked() {
        is_looking = false;
        if (std::exchange(has_to_look_again, false)) return look();
        std::erase_if(programs, [](auto& each) { return !each.second->is_there; });
    }

    void wait_for_block() {
        auto left = std::chrono::duration_cast<std::chrono::microseconds>(next_block - Clock::now()).count();
        pa_context_rttime_new(
            context, pa_rtclock_now() + pa_usec_t(std::max<std::int64_t>(left, 0)),
            [](pa_mainloop_api* api, pa_time_event* event, const timeval*, void* self) {
                api->time_free(event);
                static_cast<ProgramRecordings*>(self)->send_blocks();
            },
            this);
    }

    void send_blocks() {
        auto now = Clock::now();
        // If the computer has slept, send no blocks for that time.
        if (now - next_block > 1s) next_block = now;
        for (; next_block <= now; next_block += block_time) {
            std::vector<float> mixed(block);
            for (auto& [index, program] : programs) program->mix_into(mixed);
            for (auto& sample : mixed) sample = clamp_finite(sample, -1.0f, 1.0f);
            constexpr auto age = block_time * int(reserve / block);
            take(mixed, next_block - age);
        }
        wait_for_block();
    }

    SoundBlock take;
    pa_threaded_mainloop* const loop;
    pa_context* context = nullptr;
    // All programs that are playing sound. The key is the sound server's index of their stream.
    std::map<std::uint32_t, std::unique_ptr<Program>> programs;
    bool is_looking = false, has_to_look_again = false, is_late = false, has_worked = false;
    Clock::time_point next_block;
};

}  // namespace

Result<std::unique_ptr<ProgramSound>> open_program_sound() {
    auto recordings = std::make_unique<ProgramRecordings>();
    if (auto connected = recordings->connect(); !connected) {
        log_warning("[capture] system sound unavailable: " + connected.error().text);
        return std::unexpected(connected.error());
    }
    return recordings;
}

}  // namespace kq
