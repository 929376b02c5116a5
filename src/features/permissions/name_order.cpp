#include "features/permissions/name_order.h"

#include <QList>
#include <QString>

namespace kq {

NameKey name_key(std::string_view name) {
    // In the sort key, one of these numbers is added to the code point of each digit and letter. Both numbers
    // are larger than every code point. So punctuation comes first, then digits, then letters.
    constexpr char32_t digit = 1 << 24, letter = 2 << 24;
    NameKey key{{}, std::string(name)};
    for (char32_t c : QString::fromUtf8(name.data(), qsizetype(name.size())).toUcs4())
        key.first += (c >= '0' && c <= '9'         ? digit
                      : QChar::isLetterOrNumber(c) ? letter
                                                   : 0) |
                     QChar::toLower(c);
    return key;
}

}  // namespace kq
