#pragma once

#include <memory>
#include <span>

namespace kq {

// Acoustic echo cancellation: removes the loudspeaker's sound from the microphone's sound. It works on blocks
// of 10 ms of mono sound at 48 kHz.
class EchoCanceller {
  public:
    EchoCanceller();
    ~EchoCanceller();

    // call this with all sound that the loudspeaker plays, in order
    void played(std::span<const float, 480> chunk);
    void process(std::span<float, 480> chunk);

  private:
    struct State;
    std::unique_ptr<State> state;
};

}  // namespace kq
