/*
 * Paces the downloads of pictures from a voice server, and prepares pictures for upload. Each tab
 * has one `PictureQueue`: its semaphores let one picture of each size class through at a time,
 * while both classes share the two times that decide when the next may start. A ban reported by a
 * download moves `not_before`, which also delays turns that are already waiting.
 */
#include "features/pictures/server_pictures.h"

#include "base/text.h"
#include "features/files/transfers.h"
#include "features/pictures/picture_bytes.h"
#include "ipc/payload_bytes.h"
#include "protocol/wire.h"
#include "session/refusals.h"

namespace kq {
namespace {

constexpr milliseconds between_starts(350);
constexpr std::size_t largest = 4 << 20;

// The queues for the pictures of one server.
struct PictureQueue {
    Semaphore small{1}, large{1};
    Time last_start;
    Time not_before;
};

}  // namespace

bool is_temporary(const Error& error) {
    return error.kind == failure::transfer || error.kind == failure::silence;
}

boost::asio::awaitable<std::shared_ptr<void>> take_picture_turn(std::shared_ptr<Tab> tab,
                                                                PictureSizeClass kind, Priority priority) {
    auto& queue = tab->of<PictureQueue>();
    auto& runtime = tab->registry.runtime;
    auto turn =
        co_await (kind == PictureSizeClass::small ? queue.small : queue.large).take(runtime, priority);
    // Checks again after each sleep, because the other queue may have started a picture or a pause
    // may have begun meanwhile. After a start at 1000 ms the next is due at 1350 ms, or at
    // `not_before` if that is later. A lost connection ends the wait, and the caller still gets
    // its turn.
    while (tab->session.is_connected()) {
        auto start = std::max(queue.not_before, queue.last_start + between_starts);
        if (start <= runtime.now()) break;
        co_await runtime.sleep_until(start);
    }
    // No `co_await` may come between the last check and this line, or both queues could pick the
    // same start.
    queue.last_start = runtime.now();
    co_return turn;
}

void hold_pictures_back(Tab& tab, Clock::duration duration) {
    auto& not_before = tab.of<PictureQueue>().not_before;
    not_before = std::max(not_before, tab.registry.runtime.now() + duration);
}

Task<std::string> fetch_from_server(std::shared_ptr<Tab> tab, std::string path) {
    auto bytes = co_await download_bytes(tab, {.path = path}, largest);
    if (!bytes && is_temporary(bytes.error())) {
        co_await tab->registry.runtime.sleep_for(milliseconds(200));
        bytes = co_await download_bytes(tab, {.path = path}, largest);
    }
    // Looks at the final result, so a ban that only the second try reports also starts the pause.
    if (!bytes && refusal_kind(bytes.error()) == refusal::banned) hold_pictures_back(*tab, seconds(60));
    co_return bytes;
}

// Bytes in the payload win over the path. The file is read on a thread of its own call, and the
// metadata is removed on the pool.
Task<std::string> picture_to_upload(Runtime& runtime, const Json& payload, std::string_view path_key) {
    auto bytes = payload_bytes(payload);
    if (!bytes) {
        auto path = text_at(payload, path_key);
        if (path.empty()) co_return fail("failure.fileNone");
        bytes = CO_TRY(co_await runtime.on_thread([&] { return read_file(path); }));
    }
    if (bytes->empty()) co_return fail("failure.fileEmpty");
    co_return co_await runtime.on_pool([&] { return without_metadata(std::move(*bytes)); });
}

}  // namespace kq
