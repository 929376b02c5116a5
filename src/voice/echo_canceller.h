#pragma once

#include <memory>
#include <span>

namespace kq {

// Takes out of the microphone what the loudspeakers play: acoustic echo cancellation. Works on 10 ms of mono
// sound at 48 kHz.
class EchoCanceller {
  public:
    EchoCanceller();
    ~EchoCanceller();

    void played(std::span<const float, 480> chunk);  // what the loudspeakers got, in order
    void process(std::span<float, 480> chunk);

  private:
    struct State;
    std::unique_ptr<State> state;
};

}  // namespace kq
