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

// One capture on its way to a page. The page confirms each message once it has copied it; a few are under way
// at most, and what comes meanwhile is dropped, but for the newest picture. A page that confirms nothing for
// 6 s ends it.
//
// The functions run on the thread of `runtime`, where this object lives.
class CaptureStream {
  public:
    struct Callbacks {
        std::function<void(std::string message)> send;
        std::function<void(std::string_view reason)> ended;  // once; the object may go within it
        std::function<void(bool hidden)> hidden;
    };

    CaptureStream(Runtime& runtime, std::unique_ptr<Capture> capture, PictureLimits limits,
                  unsigned pictures_per_second, Callbacks callbacks);
    ~CaptureStream();

    void confirmed(MessageKind kind);
    // Pairs of left and right, 960 of them. Dropped when the page is late, and until something is heard:
    // silence costs more than all else of a picture that stands. Later it goes along, or the words after it
    // would be heard stretched.
    void add_sound(std::span<const float> block, std::chrono::steady_clock::time_point begin);

  private:
    void send_newest();
    void look_for_stall();
    void end(std::string_view reason);

    Runtime& runtime;
    Callbacks callbacks;
    std::shared_ptr<CaptureStream*> self;  // none any more for work that comes late

    PictureWriter writer;  // of the capture's thread, as is the memory
    std::string memory;
    Newest<std::string> newest;

    int pictures_under_way = 0, sounds_under_way = 0;
    bool is_heard = false;  // something since the beginning
    std::uint32_t picture_number = 0, sound_number = 0;
    std::optional<Time> blocked_since;

    std::unique_ptr<Capture> capture;  // ends first
};

}  // namespace kq
