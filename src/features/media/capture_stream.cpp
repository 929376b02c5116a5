/*
 * Passes pictures from the capture's thread to the runtime thread and sends them, with blocks of
 * sound, to a page at the speed at which the page confirms them. The capture's thread writes each
 * picture into `newest`, and a task on the runtime thread takes it out if fewer than three
 * pictures are unconfirmed. Each confirmation frees a place and tries again. When all places stay
 * taken for the whole of `patience`, a timer ends the stream.
 */
#include "features/media/capture_stream.h"

#include "base/log.h"

namespace kq {
namespace {

constexpr int most_pictures = 3, most_sounds = 16;
constexpr auto patience = seconds(6);

}  // namespace

CaptureStream::CaptureStream(Runtime& runtime_, std::unique_ptr<Capture> opened, PictureLimits limits,
                             unsigned pictures_per_second, Callbacks callbacks_)
    : runtime(runtime_),
      callbacks(std::move(callbacks_)),
      self(std::make_shared<CaptureStream*>(this)),
      writer(limits),
      capture(std::move(opened)) {
    // Wraps `work` so that the capture may call it on its own thread: the call is posted to the
    // runtime thread, and dropped there if the stream has been deleted by then.
    auto later = [&](auto work) {
        return [this, work, alive = std::weak_ptr(self)](auto... values) {
            runtime.post([=] {
                if (auto stream = alive.lock()) work(**stream, values...);
            });
        };
    };
    auto arrived = later([](CaptureStream& stream) { stream.send_newest(); });
    capture->start(
        pictures_per_second,
        {.frame =
             [this, arrived](Pixels pixels, Time taken) {
                 // put() hands back the message it replaced, if one was still waiting. In that
                 // case no new task is needed, because the waiting place was already announced.
                 // The replaced message's memory is used again for the next picture.
                 auto dropped = newest.put(writer.write(pixels, taken, std::move(memory)));
                 if (!dropped) arrived();
                 memory = std::move(dropped).value_or("");
             },
         .hidden = later([](CaptureStream& stream, bool hidden) { stream.callbacks.hidden(hidden); }),
         .closed = later([](CaptureStream& stream, CaptureEnd reason) {
             stream.end(reason == CaptureEnd::source_closed ? capture_end::source_closed
                                                            : capture_end::failed);
         })});
}

CaptureStream::~CaptureStream() {
    log_info("[capture] " + std::to_string(picture_number) + " pictures and " + std::to_string(sound_number) +
             " blocks of sound sent");
}

void CaptureStream::confirmed(MessageKind kind) {
    int& under_way = kind == MessageKind::picture ? pictures_under_way : sounds_under_way;
    // Stops at 0, so that surplus confirmations from a page cannot make room for more messages
    // than the limit.
    under_way = std::max(under_way - 1, 0);
    if (kind == MessageKind::picture) send_newest();
}

void CaptureStream::send_newest() {
    if (pictures_under_way >= most_pictures) {
        // Only the first picture that finds no place starts the timer. Later ones must not restart
        // it, or a steady flow of pictures would postpone the end forever.
        if (!blocked_since) look_for_stall();
        return;
    }
    blocked_since.reset();
    auto picture = newest.take();
    if (!picture) return;
    // Numbered only when sent, so dropped pictures leave no gap in the numbers.
    set_message_number(*picture, ++picture_number);
    ++pictures_under_way;
    callbacks.send(std::move(*picture));
}

void CaptureStream::look_for_stall() {
    auto since = runtime.now();
    blocked_since = since;
    runtime.spawn([this, since, alive = std::weak_ptr(self)]() -> Task<> {
        co_await runtime.sleep_until(since + patience);
        auto stream = alive.lock();
        // `stream` is tested first, because the members may be gone. `since` identifies one
        // blockage: if the page was blocked at 10 s, confirmed at 12 s and was blocked again at 13
        // s, the timer that fires at 16 s finds another time and does nothing.
        if (!stream || blocked_since != since) co_return Result<>();
        log_warning("[capture] page stopped reading frames — ending capture");
        end(capture_end::stalled);
        co_return Result<>();
    });
}

void CaptureStream::end(std::string_view reason) {
    // The callback is taken out before the call, so a second reason has no effect. The call may
    // destroy this object, so nothing may use a member after it.
    if (auto ended = std::exchange(callbacks.ended, nullptr)) ended(reason);
}

void CaptureStream::add_sound(std::span<const float> block, Time begin) {
    is_heard = is_heard || std::ranges::any_of(block, [](float each) { return each != 0; });
    if (!is_heard) return;
    if (sounds_under_way >= most_sounds) return;
    auto message = sound_message(block, begin);
    set_message_number(message, ++sound_number);
    ++sounds_under_way;
    callbacks.send(std::move(message));
}

}  // namespace kq
