#include "voice/denoiser.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

extern "C" {
#include "rnnoise.h"
}

// What the converted module asks of its surroundings. It is one trusted module with a fixed memory, so a trap
// can only mean a broken build.
extern "C" {
bool wasm_rt_is_initialized() {
    return true;
}
void wasm_rt_trap(wasm_rt_trap_t) {
    std::abort();
}
uint32_t wasm_rt_register_func_type(uint32_t, uint32_t, ...) {
    return 1;
}

void wasm_rt_allocate_memory(wasm_rt_memory_t* memory, uint32_t pages, uint32_t max_pages) {
    constexpr uint32_t page = 65536;
    auto data = static_cast<uint8_t*>(std::calloc(pages, page));
    if (!data) std::abort();
    *memory = {data, pages, max_pages, pages * page};
}
void wasm_rt_free_memory(wasm_rt_memory_t* memory) {
    std::free(memory->data);
}

void wasm_rt_allocate_funcref_table(wasm_rt_funcref_table_t* table, uint32_t elements,
                                    uint32_t max_elements) {
    *table = {new wasm_rt_funcref_t[elements](), max_elements, elements};
}
void wasm_rt_free_funcref_table(wasm_rt_funcref_table_t* table) {
    delete[] table->data;
}

struct Z_a_instance_t {
    wasm_rt_memory_t* memory;
};
u32 Z_aZ_a(Z_a_instance_t*, u32) {
    return 0;
}  // more memory: refused
void Z_aZ_b(Z_a_instance_t* host, u32 to, u32 from, u32 count) {
    wasm_rt_memory_t& memory = *host->memory;
    if (std::uint64_t(to) + count > memory.size || std::uint64_t(from) + count > memory.size) std::abort();
    std::memmove(memory.data + to, memory.data + from, count);
}
}

namespace kq {

struct Denoiser::State {
    Z_rnnoise_instance_t module{};
    Z_a_instance_t host{};
    u32 network = 0;
    u32 samples = 0;  // address of 480 floats in the module's memory
};

Denoiser::Denoiser() : state(std::make_unique<State>()) {
    static const bool module_ready = (Z_rnnoise_init_module(), true);
    (void)module_ready;
    state->host.memory = &state->module.w2c_c;
    Z_rnnoise_instantiate(&state->module, &state->host);
    Z_rnnoiseZ_d(&state->module);
    state->network = Z_rnnoiseZ_f(&state->module, 0);
    state->samples = Z_rnnoiseZ_g(&state->module, 480 * sizeof(float));
}

Denoiser::~Denoiser() {
    Z_rnnoise_free(&state->module);
}

float Denoiser::process(std::span<float, 480> chunk) {
    constexpr float scale = 32768;  // the network was trained on 16-bit samples
    float scaled[480];
    std::ranges::transform(chunk, scaled, [](float sample) { return sample * scale; });
    auto shared = state->module.w2c_c.data + state->samples;
    std::memcpy(shared, scaled, sizeof scaled);
    float voice = Z_rnnoiseZ_j(&state->module, state->network, state->samples, state->samples);
    std::memcpy(scaled, shared, sizeof scaled);
    std::ranges::transform(scaled, chunk.begin(), [](float sample) { return sample / scale; });
    return voice;
}

}  // namespace kq
