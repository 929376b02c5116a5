#include "features/voice/recording.h"

#include "base/log.h"

namespace kq {
namespace {

std::string_view text_of(const std::vector<std::uint8_t>& bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

}  // namespace

Recording::Recording(Runtime& runtime_, VoiceEngine& engine_, const fs::path& data_dir)
    : runtime(runtime_), engine(engine_), kept_file(data_dir / "unsaved-recording.wav") {
    std::error_code ignored;
    waits = fs::exists(kept_file, ignored);
}

Result<> Recording::start() {
    if (waits) return fail("Die letzte Aufnahme ist noch nicht gespeichert");
    if (engine.is_recording()) return {};
    engine.start_recording();
    started = runtime.now();
    return {};
}

Task<> Recording::finish() {
    if (!engine.is_recording()) co_return Result<>();
    auto bytes = CO_TRY(co_await runtime.on_pool([&engine = engine] { return engine.stop_recording(); }));
    if (bytes.empty()) co_return Result<>();
    take = std::make_shared<const std::vector<std::uint8_t>>(std::move(bytes));
    waits = true;
    auto kept = co_await runtime.on_pool([file = kept_file, take = take] {
        std::error_code ignored;
        fs::create_directories(file.parent_path(), ignored);
        return write_file(file, text_of(*take));
    });
    // It is not lost yet: the disk may have room where the user wants it.
    if (!kept) log_warning("recording not kept in " + kept_file.string() + ": " + kept.error().text);
    if (kept) take.reset();
    co_return Result<>();
}

Task<> Recording::store(std::string path) {
    if (!waits) co_return fail("Es gibt keine Aufnahme");
    CO_TRY(co_await runtime.on_pool([path, file = kept_file, take = take]() -> Result<> {
        if (take) return write_file(path, text_of(*take));
        return write_file(path, TRY(read_file(file, 1 << 30)));
    }));
    co_return co_await discard();
}

Task<> Recording::discard() {
    if (engine.is_recording())
        CO_TRY(co_await runtime.on_pool([&engine = engine] { return engine.stop_recording(); }));
    take.reset();
    waits = false;
    co_await runtime.on_pool([file = kept_file] {
        std::error_code ignored;
        fs::remove(file, ignored);
    });
    co_return Result<>();
}

Task<Json> Recording::take_out() {
    auto bytes = CO_TRY(co_await runtime.on_pool([&engine = engine] { return engine.stop_recording(); }));
    if (bytes.empty()) co_return Json{{"empty", true}};
    co_return Json{{"empty", false}, {"data", Json::binary(std::move(bytes))}};
}

double Recording::seconds() const {
    return engine.is_recording() ? std::chrono::duration<double>(runtime.now() - started).count() : 0;
}

void add_recording_requests(Router& router, VoiceEngine& engine, Recording& recording) {
    auto state = [&] {
        return Json{{"recording", engine.is_recording()},
                    {"seconds", recording.seconds()},
                    {"mostSeconds", longest_recording.count()},
                    {"waiting", recording.is_waiting()}};
    };
    router.add("voice:is-recording", [state](IpcRequest&) -> Task<Json> { co_return state(); });
    router.add("voice:start-recording", [state, &recording](IpcRequest&) -> Task<Json> {
        CO_TRY(recording.start());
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
    // The take in one piece, for whoever stores it himself.
    router.add("voice:stop-recording", [&recording](IpcRequest& request) -> Task<Json> {
        if (!request.flag("discard")) co_return co_await recording.take_out();
        CO_TRY(co_await recording.discard());
        co_return Json{{"empty", true}};
    });
}

}  // namespace kq
