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

// A view of pixels in memory that it does not own: blue, green, red, and a fourth byte for each pixel.
struct Pixels {
    const std::uint8_t* first = nullptr;
    int stride = 0;  // bytes from one row to the next
    int width = 0, height = 0;
};

struct Image {
    int width = 0, height = 0;
    std::vector<std::uint8_t> bytes;  // row after row; the fourth byte of a pixel is its opacity
    Pixels pixels() const { return {bytes.data(), 4 * width, width, height}; }
};

// A screen by its place in the list, or a window by its handle.
struct CaptureTarget {
    enum Kind { screen, window } kind = screen;
    std::int64_t number = 0;
    bool operator==(const CaptureTarget&) const = default;
};

// A screen or a window that the user can choose to share.
struct CaptureSource {
    CaptureTarget target;
    std::string title;  // of a window, or of a choice that the desktop offers itself; empty = a screen
    Image picture;      // a preview made by `shrink`; may be empty
    Image icon;         // of a window, in any size
};

namespace failure {
constexpr std::string_view capture_source_gone = "native-capture-source-gone";  // the window was closed
}

enum class CaptureEnd { source_closed, failed };

// Callbacks on the thread of the capture. They must not destroy the capture: that would wait for this same
// thread.
struct CaptureEvents {
    // The pixels are valid only during the call. The time says when they were on the screen.
    std::function<void(Pixels, std::chrono::steady_clock::time_point)> frame;
    std::function<void(bool hidden)> hidden;  // a minimised window shows its last picture
    std::function<void(CaptureEnd)> closed;   // called once, and no other callback after it
};

// Captures a screen, or a window without the others that lie over it, with the mouse pointer. It ends when it
// is destroyed; afterwards none of its functions is called any more.
class Capture {
  public:
    virtual ~Capture() = default;
    virtual int width() const = 0;  // the size of the first picture
    virtual int height() const = 0;
    // Sends the first picture at once, then one whenever something has changed, but at most
    // `pictures_per_second`. A source that does not change costs nothing.
    virtual void start(unsigned pictures_per_second, CaptureEvents events) = 0;
};

// Gets a whole picture and returns the smaller one that is kept.
using Shrink = std::function<Image(Pixels)>;

// Captures what this desktop shows and plays. Any thread may call it; calls may take a moment.
class CaptureSystem {
  public:
    virtual ~CaptureSystem() = default;
    // The screens, the main one first, then the windows of other programs, the topmost first. Without
    // `shrink` no pictures are taken, which is faster.
    virtual std::vector<CaptureSource> sources(const Shrink& shrink) = 0;
    // If the desktop itself asks the user what to share, this waits until they have decided.
    virtual Result<std::unique_ptr<Capture>> open(CaptureTarget target, std::stop_token stop = {}) = 0;
    virtual Result<std::unique_ptr<ProgramSound>> open_sound() { return open_program_sound(); }
};

std::unique_ptr<CaptureSystem> make_capture_system();
// For Wayland, where the desktop asks the user what to share.
std::unique_ptr<CaptureSystem> make_desktop_capture_system();

}  // namespace kq
