#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <vector>

#include "base/result.h"
#include "platform/program_sound.h"

namespace kq {

// Points on a screen that lie in somebody else's memory: blue, green, red, and a fourth byte.
struct Pixels {
    const std::uint8_t* first = nullptr;
    int stride = 0;  // bytes from one row to the next
    int width = 0, height = 0;
};

struct Image {
    int width = 0, height = 0;
    std::vector<std::uint8_t> bytes;  // row after row; the fourth byte says how opaque a point is
    Pixels pixels() const { return {bytes.data(), 4 * width, width, height}; }
};

// A screen by its place in the list, or a window by its handle.
struct CaptureTarget {
    enum Kind { screen, window } kind = screen;
    std::int64_t number = 0;
    bool operator==(const CaptureTarget&) const = default;
};

// What the user can choose.
struct CaptureSource {
    CaptureTarget target;
    std::string title;  // of a window, or of what only the desktop knows; empty = a screen
    Image picture;      // what `shrink` has made of it; empty when there is none
    Image icon;         // of a window, in any size
};

namespace failure {
constexpr std::string_view capture_source_gone = "native-capture-source-gone";  // the window was closed
}

enum class CaptureEnd { source_closed, failed };

// These functions run on the thread of the capture and must not end it there.
struct CaptureEvents {
    // The pixels are only lent. The time says when they were on the screen.
    std::function<void(Pixels, std::chrono::steady_clock::time_point)> frame;
    std::function<void(bool hidden)> hidden;  // a minimised window shows its last picture
    std::function<void(CaptureEnd)> closed;   // once, and nothing afterwards
};

// A screen or a window that can be watched: by itself, without what lies over it, and with the mouse pointer.
// It ends when it is destroyed; afterwards none of its functions is called any more.
class Capture {
  public:
    virtual ~Capture() = default;
    virtual int width() const = 0;  // of the first picture
    virtual int height() const = 0;
    // The first picture comes at once; from then on one whenever something has changed, but no more than so
    // many in a second. A still source costs nothing.
    virtual void start(unsigned pictures_per_second, CaptureEvents events) = 0;
};

// Called with a whole picture, says what is kept of it.
using Shrink = std::function<Image(Pixels)>;

// What this desktop shows, and plays. Any thread; may take a moment.
class CaptureSystem {
  public:
    virtual ~CaptureSystem() = default;
    // The screens, the main one first, then the windows of other programs, the topmost first. Without
    // `shrink` no pictures are taken, which is faster.
    virtual std::vector<CaptureSource> sources(const Shrink& shrink) = 0;
    // Where the desktop itself asks the user what he wants to show, that lasts until he has decided.
    virtual Result<std::unique_ptr<Capture>> open(CaptureTarget target, std::stop_token stop = {}) = 0;
    virtual Result<std::unique_ptr<ProgramSound>> open_sound() { return open_program_sound(); }
};

std::unique_ptr<CaptureSystem> make_capture_system();
std::unique_ptr<CaptureSystem> make_desktop_capture_system();  // the desktop asks: on Wayland

}  // namespace kq
