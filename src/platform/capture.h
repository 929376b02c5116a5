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

// A view of pixels that does not own their memory. Each pixel has four bytes: blue, green, red and one more.
struct Pixels {
    const std::uint8_t* first = nullptr;
    int stride = 0;  // bytes from one row to the next
    int width = 0, height = 0;
};

struct Image {
    int width = 0, height = 0;
    std::vector<std::uint8_t> bytes;  // row by row; the fourth byte of each pixel is its opacity
    Pixels pixels() const { return {bytes.data(), 4 * width, width, height}; }
};

// A screen, identified by its position in the list, or a window, identified by its handle.
struct CaptureTarget {
    enum Kind { screen, window } kind = screen;
    std::int64_t number = 0;
    bool operator==(const CaptureTarget&) const = default;
};

// A screen or a window that the user can choose to share.
struct CaptureSource {
    CaptureTarget target;
    std::string title;  // title of a window or of the desktop's own dialog; empty = a screen
    Image picture;      // a preview from `shrink`; may be empty
    Image icon;         // icon of a window, in any size
};

namespace failure {
// the captured window was closed
constexpr std::string_view capture_source_gone = "native-capture-source-gone";
}  // namespace failure

enum class CaptureEnd { source_closed, failed };

// Callbacks on the capture's thread. They must not destroy the capture, because its destructor waits for this
// thread.
struct CaptureEvents {
    // Called with each new picture, and with the time when it was visible on the screen. The pixels are valid
    // only during the call.
    std::function<void(Pixels, std::chrono::steady_clock::time_point)> frame;
    // called when a window is minimised or restored; a minimised window keeps its last picture
    std::function<void(bool hidden)> hidden;
    std::function<void(CaptureEnd)> closed;  // called once, as the last callback
};

// Captures a screen or a single window, with the mouse pointer. Other windows in front of a captured window
// are not in the picture. The destructor ends the capture, and after that none of its callbacks is called any
// more.
class Capture {
  public:
    virtual ~Capture() = default;
    virtual int width() const = 0;  // size of the first picture
    virtual int height() const = 0;
    // Sends the first picture at once, and a new one after each change, but at most `pictures_per_second`. If
    // the source does not change, the capture uses no processor time.
    virtual void start(unsigned pictures_per_second, CaptureEvents events) = 0;
};

// Makes the preview of a screen or window: gets its picture in full size and returns a smaller one.
using Shrink = std::function<Image(Pixels)>;

// Captures the screens, windows and sound of this computer. Thread-safe; calls may take a moment.
class CaptureSystem {
  public:
    virtual ~CaptureSystem() = default;
    // Returns the screens, the main one first, and then the windows of other programs, the topmost first.
    // Without `shrink` there are no previews, which is faster.
    virtual std::vector<CaptureSource> sources(const Shrink& shrink) = 0;
    // Some desktops ask the user what to share. Then this function waits for the user's decision.
    virtual Result<std::unique_ptr<Capture>> open(CaptureTarget target, std::stop_token stop = {}) = 0;
    virtual Result<std::unique_ptr<ProgramSound>> open_sound() { return open_program_sound(); }
};

std::unique_ptr<CaptureSystem> make_capture_system();
// For Wayland, where the desktop itself asks the user what to share.
std::unique_ptr<CaptureSystem> make_desktop_capture_system();

}  // namespace kq
