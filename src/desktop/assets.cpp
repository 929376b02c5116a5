#include "desktop/assets.h"

#include <brotli/decode.h>

#include <algorithm>

namespace kq {
namespace {

std::string content_type(std::string_view path) {
    static constexpr std::pair<std::string_view, std::string_view> types[] = {
        {".html", "text/html"},        {".js", "text/javascript"}, {".css", "text/css"},
        {".json", "application/json"}, {".svg", "image/svg+xml"},  {".png", "image/png"},
        {".jpg", "image/jpeg"},        {".webp", "image/webp"},    {".ico", "image/x-icon"},
        {".woff2", "font/woff2"},      {".wav", "audio/wav"},      {".ogg", "audio/ogg"},
        {".wasm", "application/wasm"}, {".txt", "text/plain"},
    };
    for (auto [ending, type] : types)
        if (path.ends_with(ending)) return std::string(type);
    return "application/octet-stream";
}

std::optional<std::string> unpack(const PackedFile& file) {
    auto* decoder = BrotliDecoderCreateInstance(nullptr, nullptr, nullptr);
    auto* next = reinterpret_cast<const std::uint8_t*>(file.begin);
    auto left = static_cast<std::size_t>(file.end - file.begin);
    std::string content;
    BrotliDecoderResult result = BROTLI_DECODER_RESULT_NEEDS_MORE_OUTPUT;
    while (result == BROTLI_DECODER_RESULT_NEEDS_MORE_OUTPUT) {
        std::size_t no_room = 0;
        result = BrotliDecoderDecompressStream(decoder, &left, &next, &no_room, nullptr, nullptr);
        while (BrotliDecoderHasMoreOutput(decoder)) {
            // If `size` is 0, `BrotliDecoderTakeOutput` returns all decoded bytes, and sets `size` to their
            // number.
            std::size_t size = 0;
            auto* piece = BrotliDecoderTakeOutput(decoder, &size);
            content.append(reinterpret_cast<const char*>(piece), size);
        }
    }
    BrotliDecoderDestroyInstance(decoder);
    if (result != BROTLI_DECODER_RESULT_SUCCESS) return {};
    return content;
}

}  // namespace

std::optional<std::string> Assets::read(std::string_view path) const {
    auto found = std::ranges::lower_bound(files, path, {},
                                          [](const PackedFile& file) { return std::string_view(file.path); });
    if (found == files.end() || found->path != path) return {};
    return unpack(*found);
}

std::optional<PageFile> Assets::page_file(std::string_view address_path) const {
    while (address_path.starts_with('/')) address_path.remove_prefix(1);
    if (address_path.ends_with('/')) address_path.remove_suffix(1);
    std::string path = "/" + std::string(address_path.empty() ? "index.html" : address_path);
    for (const std::string& candidate :
         {path, path + ".html", path + "/index.html", std::string("/index.html")})
        if (auto content = read(candidate)) return PageFile{std::move(*content), content_type(candidate)};
    return {};
}

}  // namespace kq
