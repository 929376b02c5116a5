#include "protocol/command.h"

// Reads a command, writes it and reads it again. The result must be the same command.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace kq;
    std::string_view input(reinterpret_cast<const char*>(data), size);
    if (unescape_value(escape_value(input)) != input) __builtin_trap();
    for (auto& command : parse_commands(input)) {
        auto text = build_command_text(command.name, {command.params.begin(), command.params.end()});
        auto again = parse_commands(text);
        // A command without a name, or with a parameter that has no name, can be read but not written.
        if (command.params.contains("") || command.name.empty()) continue;
        if (again.size() != 1 || again[0].name != command.name || again[0].params != command.params)
            __builtin_trap();
    }
    return 0;
}
