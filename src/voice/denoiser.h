#pragma once

#include <memory>
#include <span>

namespace kq {

// Noise suppression: a small neural network takes the noise out of speech, in chunks of 10 ms at 48 kHz.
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
