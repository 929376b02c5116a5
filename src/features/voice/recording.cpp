#include "features/voice/recording.h"

#include <fcntl.h>
#include <unistd.h>

#include "base/data_folder.h"
#include "base/log.h"
#include "base/write_all.h"
#include "voice/wav.h"

namespace kq {
namespace {

constexpr seconds between_writes(5), between_whole_takes(30);

std::string_view text_of(std::span<const std::uint8_t> bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// The file into which a running recording is written. It stays open between writes. Another task can delete
// or replace the file at any time, even during a write: later writes then go to the deleted file and do no
// harm.
class Draft {
  public:
    explicit Draft(const fs::path& path) : file(::open(path.c_str(), O_WRONLY | O_CLOEXEC)) {}
    Draft(const Draft&) = delete;
    ~Draft() {
        if (file >= 0) ::close(file);
    }

    // If a write fails, for example on a full disk, the next call writes the same samples again.
    Result<> add_from(Recorder& recorder) {
        for (;;) {
            auto sound = recorder.samples_from(samples);
            if (sound.empty()) return {};
            TRY(write_at(wav_header(0).size() + samples * sizeof sound[0], sound));
            // Write the header after the samples, because it must only count samples that are in the file.
            TRY(write_at(0, wav_header(samples + sound.size())));
            samples += sound.size();
        }
    }

  private:
    Result<> write_at(std::size_t place, auto&& values) {
        if (::lseek(file, off_t(place), SEEK_SET) < 0) return system_error();
        auto bytes = std::as_bytes(std::span(values));
        return write_all(file, {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    }

    const int file;
    std::size_t samples = 0;
};

}  // namespace

Recording::Recording(Runtime& runtime_, Events& events_, Recorder& recorder_, const fs::path& data_dir)
    : runtime(runtime_), events(events_), recorder(recorder_), kept_file(data_dir / "unsaved-recording.wav") {
    std::error_code error;
    auto size = fs::file_size(kept_file, error);
    waits = !error && size > wav_header(0).size();
}

Task<> Recording::start() {
    if (waits) co_return fail("failure.recordingWaits");
    if (recorder.is_running()) co_return Result<>();
    // Writes an empty file first, and starts the recording only when that is done. Otherwise the empty file
    // could overwrite a recording that has already ended.
    auto begun =
        co_await runtime.on_pool([file = kept_file] { return write_file(file, text_of(wav_header(0))); });
    if (recorder.is_running()) co_return Result<>();
    recorder.start();
    started = runtime.now();
    if (begun) runtime.spawn(save_while_recording());
    set_write_result(begun);
    co_return Result<>();
}

Task<> Recording::save_while_recording() {
    auto draft = std::make_shared<Draft>(kept_file);
    const Time own = started;
    for (;;) {
        co_await runtime.sleep_for(between_writes);
        if (!is_running() || started != own) co_return Result<>();
        auto added = co_await runtime.on_pool([draft, file = kept_file, &recorder = recorder]() -> Result<> {
            TRY(draft->add_from(recorder));
            // The write also succeeds if the user's data folder was deleted, because the file is still open.
            // But nobody could find the recording then, so report an error.
            return expect_data_folder(file);
        });
        if (!is_running() || started != own) co_return Result<>();
        set_write_result(added);
    }
}

void Recording::set_write_result(const Result<>& kept) {
    why_in_memory = kept ? Words() : Words(kept.error());
    if (std::exchange(is_in_memory_only, !kept) == !kept) return;
    if (!kept) log_warning("the recording is kept in memory only: " + kept.error().text);
    emit_event(events, "voice:on-recording-changed", state());
}

Task<> Recording::finish() {
    co_return co_await endings.get(runtime, [this] { return keep(); });
}

Task<> Recording::keep() {
    const bool is_new = recorder.is_running();
    if (is_new) {
        auto bytes = CO_TRY(co_await runtime.on_pool([&recorder = recorder] { return recorder.stop(); }));
        if (bytes.empty()) co_return co_await discard();
        take = std::make_shared<const std::vector<std::uint8_t>>(std::move(bytes));
        waits = true;
    }
    CO_TRY(co_await write_take());
    if (is_new && take) runtime.spawn(retry_write_take(take));
    co_return Result<>();
}

// Writes the finished recording to the disk. If that fails, the caller gets no error, because the recording
// is still in memory. The disk may have room later, or the user may store the recording on another disk.
Task<> Recording::write_take() {
    auto turn = co_await writing.take(runtime);
    if (!take) co_return Result<>();
    auto kept = co_await runtime.on_pool([file = kept_file, take = take]() -> Result<> {
        TRY(make_folder(file.parent_path()));
        return write_file(file, text_of(*take));
    });
    if (kept) take.reset();
    set_write_result(kept);
    co_return Result<>();
}

Task<> Recording::retry_write_take(Take own) {
    while (take == own) {
        co_await runtime.sleep_for(between_whole_takes);
        if (take == own) co_await write_take();
    }
    co_return Result<>();
}

Task<> Recording::store(std::string path) {
    if (!waits) co_return fail("failure.recordingMissing");
    const Time own = started;
    auto written = co_await runtime.on_thread([path, file = kept_file, take = take]() -> Result<> {
        if (take) return write_document(path, text_of(*take));
        return write_document(path, TRY(read_file(file, 1 << 30)));
    });
    // While this function wrote the recording, the user may have stored or discarded it with another request,
    // or made a new one. Then do not call `discard`, because it could delete the new recording.
    if (!waits || started != own) co_return Result<>();
    CO_TRY(std::move(written));
    co_return co_await discard();
}

Task<> Recording::discard() {
    if (recorder.is_running())
        CO_TRY(co_await runtime.on_pool([&recorder = recorder] { return recorder.stop(); }));
    // Another task may be writing the recording to its file. Wait until it has finished, because it could
    // create the file again after the file is deleted here.
    auto turn = co_await writing.take(runtime);
    take.reset();
    waits = false;
    co_await runtime.on_pool([file = kept_file] {
        std::error_code ignored;
        fs::remove(file, ignored);
    });
    set_write_result({});
    co_return Result<>();
}

Task<Json> Recording::take_out() {
    if (!recorder.is_running()) co_return Json{{"empty", true}};
    auto bytes = CO_TRY(co_await runtime.on_pool([&recorder = recorder] { return recorder.stop(); }));
    CO_TRY(co_await discard());
    if (bytes.empty()) co_return Json{{"empty", true}};
    co_return Json{{"empty", false}, {"data", Json::binary(std::move(bytes))}};
}

double Recording::seconds() const {
    return recorder.is_running() ? std::chrono::duration<double>(runtime.now() - started).count() : 0;
}

Json Recording::state() const {
    return {{"recording", is_running()},
            {"seconds", seconds()},
            {"mostSeconds", longest_recording.count()},
            {"waiting", waits},
            {"inMemoryOnly", is_in_memory_only},
            {"whyInMemory", words_json(why_in_memory)}};
}

void add_recording_requests(Router& router, Recording& recording) {
    auto state = [&] { return recording.state(); };
    router.add("voice:is-recording", [state](IpcRequest&) -> Task<Json> { co_return state(); });
    router.add("voice:start-recording", [state, &recording](IpcRequest&) -> Task<Json> {
        CO_TRY(co_await recording.start());
        co_return state();
    });
    router.add("voice:finish-recording", [state, &recording](IpcRequest&) -> Task<Json> {
        CO_TRY(co_await recording.finish());
        co_return state();
    });
    router.add("voice:store-recording", [&recording](IpcRequest& request) -> Task<Json> {
        CO_TRY(co_await recording.store(request.text("path")));
        co_return nullptr;
    });
    // Returns the whole recording to a page that stores it itself.
    router.add("voice:stop-recording", [&recording](IpcRequest& request) -> Task<Json> {
        if (!request.flag("discard")) co_return co_await recording.take_out();
        CO_TRY(co_await recording.discard());
        co_return Json{{"empty", true}};
    });
}

}  // namespace kq
