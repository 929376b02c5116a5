#include "voice/denoiser.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

extern "C" {
#include "rnnoise.h"
}

// The denoiser was compiled to WebAssembly, and that was converted to C. This file contains the functions
// that the C code needs from the program. The program aborts if the C code reports an error or uses an
// invalid address. That can only happen if the build is broken, because the C code is trusted and its memory
// has a fixed size.
extern "C" {
void kq_rnnoise_is_broken(wasm_rt_trap_t) {
    std::abort();
}

struct w2c_a {
    wasm_rt_memory_t* memory;
};
// Called when the denoiser needs more memory. Returning 0 refuses it.
u32 w2c_a_a(w2c_a*, u32) {
    return 0;
}
void w2c_a_b(w2c_a* host, u32 to, u32 from, u32 count) {
    wasm_rt_memory_t& memory = *host->memory;
    if (std::uint64_t(to) + count > memory.size || std::uint64_t(from) + count > memory.size) std::abort();
    std::memmove(memory.data + to, memory.data + from, count);
}
}

namespace kq {
namespace {

// The WebAssembly build has shortened the names of the denoiser's functions to single letters.
constexpr auto& initialise_module = w2c_rnnoise_d;
constexpr auto& create_network = w2c_rnnoise_f;
constexpr auto& allocate = w2c_rnnoise_g;
constexpr auto& process_frame = w2c_rnnoise_j;

}  // namespace

struct Denoiser::State {
    w2c_rnnoise module{};
    w2c_a host{};
    u32 network = 0;
    u32 samples = 0;  // address of a block of 480 floats in the memory of the WebAssembly module
};

Denoiser::Denoiser() : state(std::make_unique<State>()) {
    state->host.memory = &state->module.w2c_c;
    wasm2c_rnnoise_instantiate(&state->module, &state->host);
    initialise_module(&state->module);
    state->network = create_network(&state->module, 0);
    state->samples = allocate(&state->module, 480 * sizeof(float));
}

Denoiser::~Denoiser() {
    wasm2c_rnnoise_free(&state->module);
}

float Denoiser::process(std::span<float, 480> chunk) {
    constexpr float scale = 32768;  // the network was trained on 16-bit samples
    float scaled[480];
    std::ranges::transform(chunk, scaled, [](float sample) { return sample * scale; });
    auto shared = state->module.w2c_c.data + state->samples;
    std::memcpy(shared, scaled, sizeof scaled);
    float voice = process_frame(&state->module, state->network, state->samples, state->samples);
    std::memcpy(scaled, shared, sizeof scaled);
    std::ranges::transform(scaled, chunk.begin(), [](float sample) { return sample / scale; });
    return voice;
}

}  // namespace kq
