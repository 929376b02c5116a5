#include "features/content/archives.h"
#include "support/temporary_folder.h"

// Unpacks untrusted archives. Afterwards the target folder contains either all files, within the limits, or
// none.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace kq;
    static const TemporaryFolder scratch;
    auto folder = scratch.path / "unpacked";
    ArchiveLimits limits{.size = 1 << 20, .entries = 100};
    bool unpacked(
        unpack_archive_bytes(std::string_view(reinterpret_cast<const char*>(data), size), folder, limits));
    if (unpacked != fs::exists(folder)) __builtin_trap();
    std::uintmax_t written = 0;
    for (const auto& entry : fs::recursive_directory_iterator(scratch.path)) {
        if (!entry.path().string().starts_with(folder.string())) __builtin_trap();
        if (entry.is_symlink() || !(entry.is_directory() || entry.is_regular_file())) __builtin_trap();
        if (entry.is_regular_file()) written += entry.file_size();
    }
    if (written > limits.size) __builtin_trap();
    fs::remove_all(folder);
    return 0;
}
