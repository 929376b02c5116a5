/*
 * Works through the text byte by byte, remembering only whether the last byte was replaced.
 */
#include "base/file_name_from.h"

namespace kq {

std::string file_name_from(std::string_view text) {
    std::string name;
    bool replaced = false;
    for (char letter : text) {
        bool stays = (letter >= '0' && letter <= '9') || (letter >= 'a' && letter <= 'z') ||
                     (letter >= 'A' && letter <= 'Z') || letter == '-' || letter == '.' || letter == '_';
        // A "_" in the text itself stays: "a/ _b" gives "a__b".
        if (stays || !replaced) name += stays ? letter : '_';
        replaced = !stays;
    }
    return name;
}

}  // namespace kq
