#pragma once

#include <memory>
#include <string>

#include "features/media/picture_message.h"
#include "runtime/newest.h"
#include "runtime/runtime.h"

namespace kq {

namespace capture_end {
constexpr std::string_view stopped = "stopped", window_closed = "window-closed", stalled = "stalled",
                           failed = "failed", source_closed = "source-closed", disconnected = "disconnected";
}

// Sends the pictures and the sound of one capture to a page. The page confirms each message once it has
// copied it. If too many pictures are unconfirmed, the page is too slow: then only the newest picture waits,
// and older ones are dropped. If the page then confirms nothing for 6 s, the capture ends. Use this object on
// the thread of `runtime`.
class CaptureStream {
  public:
    struct Callbacks {
        std::function<void(std::string message)> send;
        std::function<void(std::string_view reason)> ended;  // called once; may destroy this object
        std::function<void(bool hidden)> hidden;
    };

    CaptureStream(Runtime& runtime, std::unique_ptr<Capture> capture, PictureLimits limits,
                  unsigned pictures_per_second, Callbacks callbacks);
    ~CaptureStream();

    void confirmed(MessageKind kind);
    // Sends a block of sound: 960 pairs of left and right samples. If the page is too slow, the block is
    // dropped. Silence before the first sound is not sent, because sending silence costs more than sending an
    // unchanged picture. Silence after the first sound is sent. Otherwise the page would play the next words
    // stretched.
    void add_sound(std::span<const float> block, std::chrono::steady_clock::time_point begin);
    bool is_heard = false;  // the capture has had some sound; set it to true to send all silence, too

  private:
    void send_newest();
    void look_for_stall();
    void end(std::string_view reason);

    Runtime& runtime;
    Callbacks callbacks;
    // Tasks keep a weak pointer to `self`. If the pointer has expired, this object was deleted.
    std::shared_ptr<CaptureStream*> self;

    PictureWriter writer;  // `writer` and `memory` are used only on the capture's thread
    std::string memory;
    Newest<std::string> newest;

    int pictures_under_way = 0, sounds_under_way = 0;
    std::uint32_t picture_number = 0, sound_number = 0;
    std::optional<Time> blocked_since;

    // must be the last member, so that it is destroyed first: the capture's thread uses the other members
    std::unique_ptr<Capture> capture;
};

}  // namespace kq
