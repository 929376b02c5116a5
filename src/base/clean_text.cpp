#include "base/clean_text.h"

namespace kq {

std::string without_steering(std::string_view text) {
    std::string kept;
    kept.reserve(text.size());
    while (!text.empty()) {
        auto starts = [&](std::string_view lead, char first, char last) {
            return text.size() > lead.size() && text.starts_with(lead) && text[lead.size()] >= first &&
                   text[lead.size()] <= last;
        };
        bool is_control = (text[0] >= 0 && text[0] < ' ') || text[0] == 0x7f;
        if (is_control) {
            if (text[0] == '\n' || text[0] == '\t') kept += ' ';
            text.remove_prefix(1);
        } else if (starts("\xc2", '\x80', '\x9f') || text.starts_with("\u061c")) {
            text.remove_prefix(2);
        } else if (starts("\xe2\x80", '\x8e', '\x8f') || starts("\xe2\x80", '\xa8', '\xae') ||
                   starts("\xe2\x81", '\xa6', '\xa9')) {
            text.remove_prefix(3);
        } else {
            kept += text[0];
            text.remove_prefix(1);
        }
    }
    return kept;
}

std::string clean_property(std::string_view key, const std::string& value) {
    return key.ends_with("name") ? without_steering(value) : value;
}

}  // namespace kq
