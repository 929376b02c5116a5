/*
 * Checks an e-mail address roughly, and takes from a web answer what the next request must send
 * back: the cookies and the form's token.
 */
#include "features/shell/report_form.h"

#include <QRegularExpression>
#include <algorithm>

#include "base/text.h"

namespace kq {

bool is_plausible_email(std::string_view text) {
    QString address = QString::fromUtf8(text.data(), qsizetype(text.size()));
    if (address.count('@') != 1 || std::ranges::any_of(address, [](QChar c) { return c.isSpace(); }))
        return false;
    QString host = address.section('@', 1);
    // The dot must lie inside the host: "b.c" is cut to "." and passes, ".bc" to "b" and fails.
    // The size is tested first because sliced() must not get a negative length.
    return !address.startsWith('@') && host.size() > 2 && host.sliced(1, host.size() - 2).contains('.');
}

std::string cookie_header(const HttpHeaders& headers) {
    auto is_visible = [](char c) { return c == '\t' || (c >= ' ' && c <= '~'); };
    std::string cookies;
    for (auto& [name, value] : headers) {
        if (name != "set-cookie" || !std::ranges::all_of(value, is_visible)) continue;
        // Attributes are cut off: "a=1; Path=/" gives "a=1".
        auto cookie = trim(split(value, ';').front());
        if (cookie.empty()) continue;
        if (!cookies.empty()) cookies += "; ";
        cookies += cookie;
    }
    return cookies;
}

std::optional<std::string> csrf_token(std::string_view page) {
    // The value must follow the name directly, and an empty value is no match.
    QRegularExpression field(R"((?i)name=["']csrf_token["']\s+value=["']([^"']+)["'])");
    auto found = field.match(QString::fromUtf8(page.data(), qsizetype(page.size())));
    if (!found.hasMatch()) return {};
    return found.captured(1).toStdString();
}

}  // namespace kq
