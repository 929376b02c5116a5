#include "protocol/command.h"

#include <cstdint>

#include "base/numbers.h"
#include "base/text.h"

namespace kq {
namespace {

// A character and the letter that stands for it after a backslash.
constexpr std::pair<char, char> escapes[] = {
    {'\\', '\\'}, {'/', '/'},  {' ', 's'},  {'|', 'p'},  {'\a', 'a'}, {'\b', 'b'},
    {'\t', 't'},  {'\n', 'n'}, {'\v', 'v'}, {'\f', 'f'}, {'\r', 'r'},
};

// What a text about several people says once, for all of them.
constexpr std::string_view inherited[] = {"cfid",      "ctid",        "reasonid",  "reasonmsg",
                                          "invokerid", "invokername", "invokeruid"};

// No server has that many of anything; a hostile text of nothing but separators ends here.
constexpr std::size_t max_entries = 100'000;
constexpr std::size_t max_properties = 1'000,
                      longest_name = 256;  // of one entry; honest ones have some dozens
// Each entry gets a copy of the name and of what it inherits: a long first one must not fill the memory.
constexpr std::size_t max_copied_bytes = 32 << 20;

std::string_view cut(std::string_view& text, char separator) {
    auto end = text.find(separator);
    auto piece = text.substr(0, end);
    text.remove_prefix(end == text.npos ? text.size() : end + 1);
    return piece;
}

PropertyMap parse_entry(std::string_view text) {
    PropertyMap params;
    while (!text.empty() && params.size() < max_properties) {
        auto word = cut(text, ' ');
        if (word.empty()) continue;
        auto key = cut(word, '=');
        if (key.size() > longest_name) continue;
        params.insert_or_assign(std::string(key), unescape_value(word));
    }
    return params;
}

void append_escaped(std::string& text, std::string_view value) {
    for (char c : value) {
        auto found = std::ranges::find(escapes, c, &std::pair<char, char>::first);
        if (found == std::end(escapes)) {
            text += c;
        } else {
            text += '\\';
            text += found->second;
        }
    }
}

}  // namespace

std::vector<Command> parse_commands(std::string_view text) {
    std::vector<Command> commands;
    auto first = cut(text, '|');
    std::string name(cut(first, ' '));
    if (name.empty()) return commands;
    commands.push_back({name, parse_entry(first)});

    Parameters common;
    for (auto key : inherited)
        if (auto found = commands[0].params.find(std::string(key));
            found != commands[0].params.end() && !found->second.empty())
            common.emplace_back(*found);

    // Which request all of them answer.
    std::string code;
    if (auto found = commands[0].params.find("return_code"); found != commands[0].params.end())
        code = found->second;

    auto copied = name.size() + code.size();
    for (auto& [key, value] : common) copied += value.size();
    auto most = std::min(max_entries, max_copied_bytes / copied);

    while (!text.empty() && commands.size() < most) {
        auto entry = cut(text, '|');
        if (entry.empty()) continue;
        commands.push_back({name, parse_entry(entry)});
        if (!code.empty()) commands.back().params.emplace("return_code", code);
        // In lists of other things each entry speaks for itself: who made the first ban has not made them
        // all.
        if (auto& params = commands.back().params; params.contains("clid"))
            params.insert(common.begin(), common.end());
    }
    return commands;
}

std::string build_command_text(std::string_view name, const Parameters& params,
                               const std::vector<std::string>& switches) {
    std::string text(name);
    bool starts_entry = false;
    for (auto& [key, value] : params) {
        if (key == "|") {
            text += '|';
            starts_entry = true;
            continue;
        }
        if (!std::exchange(starts_entry, false)) text += ' ';
        text += key;
        if (value.empty()) continue;
        text += '=';
        append_escaped(text, value);
    }
    for (auto& word : switches) text += " -" + word;
    return text;
}

std::string escape_value(std::string_view value) {
    std::string text;
    append_escaped(text, value);
    return text;
}

std::string unescape_value(std::string_view value) {
    if (value.find('\\') == value.npos) return std::string(value);
    std::string text;
    text.reserve(value.size());
    while (!value.empty()) {
        auto plain = value.substr(0, value.find('\\'));
        text += plain;
        value.remove_prefix(plain.size());
        if (value.empty()) break;
        auto found = value.size() < 2 ? std::end(escapes)
                                      : std::ranges::find(escapes, value[1], &std::pair<char, char>::second);
        if (found != std::end(escapes)) {
            text += found->first;
            value.remove_prefix(2);
        } else {
            text += '\\';
            value.remove_prefix(1);
        }
    }
    return text;
}

}  // namespace kq
