#pragma once

#include <QRegularExpression>
#include <QString>
#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace kq {

// The labels that replace servers and addresses in a problem report. In all logs of a report the same server
// has the same label.
struct RedactionContext {
    std::optional<QRegularExpression> home_pattern;
    std::map<QString, QString> ip_labels;
    std::map<QString, QString> server_labels;
};
RedactionContext new_redaction_context(std::string_view home_folder);

// Removes private data from a line: the user's folders, secrets, the hardware id, and all servers and
// addresses that the client has had to do with. nullopt = the line cannot be redacted.
std::optional<std::string> redact_text(RedactionContext& context, std::string_view text);

// Like `redact_text`, for a whole log. Left out are entries that are useless without their private data, and
// lines that cannot be redacted.
std::string redact_log_text(std::string_view text, RedactionContext& context);

std::string shorten_log_for_report(std::string text);  // its last 10 MiB

}  // namespace kq
