#pragma once

#include <memory>
#include <span>

namespace kq {

// Noise suppression: a small neural network removes noise from speech. It works on blocks of 10 ms at 48 kHz.
class Denoiser {
  public:
    Denoiser();
    ~Denoiser();

    // Removes the noise from the block. Returns the probability that it contains a voice, 0 to 1.
    float process(std::span<float, 480> chunk);

  private:
    struct State;
    std::unique_ptr<State> state;
};

}  // namespace kq
