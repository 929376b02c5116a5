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

// Removes private data from a line: the user's folders, secrets, the hardware id, and the names and addresses
// of all servers. nullopt = the line cannot be redacted.
std::optional<std::string> redact_text(RedactionContext& context, std::string_view text);

// Like `redact_text`, for a whole log. Removes lines that cannot be redacted, and entries that are useless
// without their private data.
std::string redact_log_text(std::string_view text, RedactionContext& context);

std::string shorten_log_for_report(std::string text);  // returns the last 10 MiB of the log

}  // namespace kq
