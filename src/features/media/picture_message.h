#pragma once

#include <chrono>
#include <cstdint>
#include <span>
#include <string>

#include "platform/capture.h"

namespace kq {

// What a page gets, each in one message: 24 bytes that say what it is, all numbers with the lowest byte
// first, then the picture or the sound. README.md beside this file has the table.
enum class MessageKind : std::uint32_t { picture, sound };

struct PictureSize {
    int width = 0, height = 0;
    bool operator==(const PictureSize&) const = default;
};

// As large as it is, unless that is too large; both sides are even, as the colours need it.
PictureSize fit_picture(PictureSize picture, PictureSize largest);

struct PictureLimits {
    PictureSize largest{1920, 1080};
    // It is enough when one side is within them, and the other within twice its own: a screen of another
    // shape need not be made smaller, which would blur every letter.
    bool by_one_side = false;
};
PictureSize fit_picture(PictureSize picture, const PictureLimits& limits);

// Turns pictures of a screen into messages. One thread.
class PictureWriter {
  public:
    explicit PictureWriter(PictureLimits limits) : limits(limits) {}

    // `memory` of an old message is used again.
    std::string write(Pixels pixels, std::chrono::steady_clock::time_point taken, std::string memory = {});

  private:
    PictureLimits limits;
    std::string full_size;  // for what has to be made smaller
};

// `samples` are pairs of left and right, 48,000 in a second.
std::string sound_message(std::span<const float> samples, std::chrono::steady_clock::time_point begin);

void set_message_number(std::string& message, std::uint32_t number);

}  // namespace kq
