#include "protocol/command.h"

#include <algorithm>
#include <cstdint>
#include <numeric>
#include <ranges>

#include "base/numbers.h"
#include "base/text.h"

namespace kq {
namespace {

// Pairs of a special character and the letter that replaces it after a backslash.
constexpr std::pair<char, char> escapes[] = {
    {'\\', '\\'}, {'/', '/'},  {' ', 's'},  {'|', 'p'},  {'\a', 'a'}, {'\b', 'b'},
    {'\t', 't'},  {'\n', 'n'}, {'\v', 'v'}, {'\f', 'f'}, {'\r', 'r'},
};

// Properties that only the first entry of a command contains, although they apply to all entries. This is so
// if the command is about several people.
constexpr std::string_view inherited[] = {"cfid",      "ctid",        "reasonid",  "reasonmsg",
                                          "invokerid", "invokername", "invokeruid"};

// The largest number of entries in a command. Real servers never send this many. The limit protects against a
// hostile text that contains only separators.
constexpr std::size_t max_entries = 100'000;
// The limits for one entry of a command. Real entries have only some dozens of properties.
constexpr std::size_t max_properties = 1'000, longest_name = 256;
// Each entry gets a copy of the command's name and of some properties of the first entry. If the first entry
// is long and there are many others, these copies could fill the memory. This is the limit for all copies
// together.
constexpr std::size_t max_copied_bytes = 32 << 20;

std::string_view cut(std::string_view& text, char separator) {
    auto end = text.find(separator);
    auto piece = text.substr(0, end);
    text.remove_prefix(end == text.npos ? text.size() : end + 1);
    return piece;
}

// Reads the entries of a command text. Most entries have the same names in the same order. So the names are
// only sorted again if they differ from those of the previous entry.
class EntryReader {
  public:
    PropertyMap read(std::string_view text) {
        words.clear();
        while (!text.empty() && words.size() < max_properties) {
            auto word = cut(text, ' ');
            if (word.empty()) continue;
            auto name = cut(word, '=');
            if (name.size() <= longest_name) words.emplace_back(name, word);
        }
        if (!std::ranges::equal(words | std::views::keys, names)) sort();
        PropertyMap params;
        for (auto i : order)  // if a name occurs twice, its last value is used
            params.insert_or_assign(params.end(), std::string(names[i]), unescape_value(words[i].second));
        return params;
    }

  private:
    void sort() {
        names.assign(std::views::keys(words).begin(), std::views::keys(words).end());
        order.resize(names.size());
        std::iota(order.begin(), order.end(), 0);
        std::ranges::sort(order, [&](auto a, auto b) {
            return names[a] == names[b] ? a < b : ShorterName()(names[a], names[b]);
        });
    }

    std::vector<std::pair<std::string_view, std::string_view>> words;  // names and values of this entry
    // the names that were sorted last; `order` contains their indexes in sorted order
    std::vector<std::string_view> names;
    std::vector<std::size_t> order;
};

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
    EntryReader entries;
    commands.push_back({name, entries.read(first)});

    Parameters common;
    for (auto key : inherited)
        if (auto found = commands[0].params.find(key);
            found != commands[0].params.end() && !found->second.empty())
            common.emplace_back(*found);

    // The first entry of an answer contains the return code of the request. It is copied into all entries of
    // the answer.
    std::string code;
    if (auto found = commands[0].params.find("return_code"); found != commands[0].params.end())
        code = found->second;

    auto copied = name.size() + code.size();
    for (auto& [key, value] : common) copied += value.size();
    auto most = std::min(max_entries, max_copied_bytes / copied);

    while (!text.empty() && commands.size() < most) {
        auto entry = cut(text, '|');
        if (entry.empty()) continue;
        commands.push_back({name, entries.read(entry)});
        if (!code.empty()) commands.back().params.emplace("return_code", code);
        // Only entries about people inherit properties. In a list of bans, for example, the author of the
        // first ban is not the author of all bans.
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
