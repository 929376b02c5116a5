/*
 * Feeds the same bytes to two request readers, once whole and once cut in two, and traps when they
 * disagree or when a request breaks the rules for its target and size.
 */
#include "runtime/local_request.h"

// A request can arrive in several pieces. The result must be the same, however it is split.
extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
    using namespace kq;
    if (size == 0 || size > 60'000) return 0;
    std::string_view bytes(data + 1, size - 1);
    // The first byte of the input chooses the cut, from 0 to 255, but not beyond the end.
    auto cut = std::min(bytes.size(), std::size_t(std::uint8_t(data[0])));

    LocalRequestReader whole(1000), pieces(1000);
    int status = whole.take(bytes);
    int first = pieces.take(bytes.substr(0, cut));
    if (!first && !pieces.is_complete()) {
        first = pieces.take(bytes.substr(cut));
        // Compared only here, because a request that the first piece completes leaves the second
        // piece untaken.
        if (whole.rest != pieces.rest) __builtin_trap();
    }
    auto& request = pieces.request;
    if (first != status || whole.request.headers != request.headers || whole.request.body != request.body ||
        whole.is_complete() != pieces.is_complete())
        __builtin_trap();
    if (pieces.has_head() && (!request.target.starts_with('/') || request.body.size() > 1000))
        __builtin_trap();
    return 0;
}
