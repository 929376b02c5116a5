#pragma once

#include <memory>
#include <span>

namespace kq {

// Takes the noise out of speech, noise suppression: a small trained network that works on 10 ms at 48 kHz.
class Denoiser {
  public:
    Denoiser();
    ~Denoiser();

    // Replaces the chunk by its clean form and tells how likely it holds a voice, 0 to 1.
    float process(std::span<float, 480> chunk);

  private:
    struct State;
    std::unique_ptr<State> state;
};

}  // namespace kq
