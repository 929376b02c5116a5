#pragma once

#include <QRegularExpression>
#include <QString>
#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace kq {

// What one report replaces by a label: a server or an address has the same one in all of its logs.
struct RedactionContext {
    std::optional<QRegularExpression> home_pattern;
    std::map<QString, QString> ip_labels;
    std::map<QString, QString> server_labels;
};
RedactionContext new_redaction_context(std::string_view home_folder);

// Takes out of one line what is nobody else's business: the user's folders, secrets, the hardware id, and
// which servers and addresses the client has had to do with. None when that cannot be done.
std::optional<std::string> redact_text(RedactionContext& context, std::string_view text);

// The same for a whole log. Entries that are of no use without such things are left out, and so are lines
// that cannot be redacted.
std::string redact_log_text(std::string_view text, RedactionContext& context);

std::string shorten_log_for_report(std::string text);  // its last 10 MiB

}  // namespace kq
