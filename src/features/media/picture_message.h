#pragma once

#include <chrono>
#include <cstdint>
#include <span>
#include <string>

#include "platform/capture.h"

namespace kq {

// The messages that a page gets: a head of 24 bytes with numbers in little endian, then the picture or the
// sound. README.md beside this file has the table.
enum class MessageKind : std::uint32_t { picture, sound };

struct PictureSize {
    int width = 0, height = 0;
    bool operator==(const PictureSize&) const = default;
};

// The size at which a picture is sent: the picture's own size, reduced if it is above the limit. Both sides
// are even, because the colour format needs that.
PictureSize fit_picture(PictureSize picture, PictureSize largest);

struct PictureLimits {
    PictureSize largest{1920, 1080};
    // If this is false, the width and the height of a picture must be within `largest`. If it is true, only
    // one of them must be, and the other may be up to twice its limit. This is for very wide or very high
    // screens: scaling them down further would blur every letter. A picture that is then too large for the
    // video encoder is reduced to the area of 3840 x 2160.
    bool by_one_side = false;
};
PictureSize fit_picture(PictureSize picture, const PictureLimits& limits);

// Turns pictures of a screen into messages. Use it on one thread.
class PictureWriter {
  public:
    explicit PictureWriter(PictureLimits limits) : limits(limits) {}

    // Makes a message from a picture. `memory` is an old message whose memory is used again.
    std::string write(Pixels pixels, std::chrono::steady_clock::time_point taken, std::string memory = {});

  private:
    PictureLimits limits;
    std::string full_size;  // buffer for a picture in full size, before it is scaled down
};

// `samples` are pairs of left and right, 48,000 in a second.
std::string sound_message(std::span<const float> samples, std::chrono::steady_clock::time_point begin);

void set_message_number(std::string& message, std::uint32_t number);

}  // namespace kq
