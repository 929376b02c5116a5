/*
 * Removes private data from log text. Each line passes through a chain of regular expressions that
 * replace home folders and secrets by fixed words, and servers and IP addresses by numbered
 * labels. The labels live in the RedactionContext, which calls extend, so texts that belong
 * together must share one context to get matching labels. If an expression gives up on a line,
 * that line is withheld, because it may be only partly redacted. The order of the chain matters:
 * later rules rely on what earlier ones have replaced or left alone.
 */
#include "features/reports/redaction.h"

#include <arpa/inet.h>

#include <QUrl>
#include <functional>

#include "base/text.h"

namespace kq {
namespace {

using Match = QRegularExpressionMatch;

constexpr std::size_t largest_log = 10 << 20;
constexpr std::string_view shortened_mark = "[log shortened: only the end of this session is included]\n";

// The characters that a word can contain. The regular expressions below use them to find where an address
// begins and ends.
#define W "0-9A-Za-z_"
// The rule `domain` accepts only names with one of these endings, so "main.cpp" stays readable. A
// host with another ending is replaced only where its surroundings show that it is one, as in
// "host=...".
#define TOP_LEVEL                                                                                          \
    "com|net|org|info|biz|xyz|dev|io|gg|me|tv|cc|eu|online|site|club|pro|live|cloud|host|network|tech|lan" \
    "|local|internal|fun|games|icu|top|vip|store|shop|space|website|world|de|at|ch|nl|be|fr|uk|us|ca|au|"  \
    "ru|ua|by|pl|cz|sk|hu|ro|bg|hr|si|tr|ir|es|pt|it|se|dk|fi|br|ar|mx|jp|kr|cn|co|app|chat|li|lu|rocks|"  \
    "team|zone|berlin|hamburg|koeln|cologne|bayern|nrw|ruhr|saarland|wien|swiss"
// A quoted value, which may contain escaped quotes. It may also end with the line instead of a
// quote, so a value that was cut off is still matched whole. The possessive "*+" keeps the
// expression from trying shorter matches again and again.
#define QUOTED R"("(?:[^"\\]|\\.)*+(?:"|\\?$)|'(?:[^'\\]|\\.)*+(?:'|\\?$))"

// `redact_line` reads the groups of these expressions by number, so a new capturing group in front
// of others shifts the numbers used there.
struct RedactionRules {
    using Rule = QRegularExpression;
    Rule time_prefix{R"(^\[\d{4}-\d{2}-\d{2} \d{2}:\d{2}:\d{2}(?:\.\d+)?\] )"};
    // In the split raw strings, the ")" right before a closing quote ends the literal and is not
    // part of the expression. So "(?:" is opened here and closed in a later piece.
    Rule domain{"(?i)(?<![" W R"(\p{L}.\\/-])(?:[\p{L}\d](?:[\p{L}\d-]*[\p{L}\d])?\.)+(?:)" TOP_LEVEL
                ")(?![" W R"(-]|\.[)" W "])"};
    // Group 1 is the scheme and group 2 the host. A user name or password before "@" is matched
    // but not captured, so it disappears with the replacement. The port and path are not matched
    // and stay.
    Rule url{R"re((?i)\b([a-z][a-z0-9+.-]*)://(?:[^\s/@]+@)?(\[[^\]]+\]|[^\s/:?#'"),;]+))re"};
    Rule connect_target{R"((?i)\b(connect target|connecting to|connect to|resolve host:|DNS)\s+)"
                        R"((\[[^\]]+\]|[^\s:()\],]+)(:\d+)?)"};
    // Two forms: host=value, with or without quotes, in groups 2 and 3, and host: "value", only
    // with quotes, in groups 4 and 5.
    Rule host_key{R"re((?i)\b(host|hostname|address|addr|server|serverAddress|remote))re"
                  R"re((?:=(['"]?)([^\s'",;)}\]]+)\2|:\s*(['"])([^'"]+)\4))re"};
    // Values that name no server, such as "unknown" or a plain number. They keep their text, since
    // it helps to understand the log.
    Rule placeholder_value{R"((?i)^(?:\?|\d+|unknown|undefined|null|none)$)"};
    // Finds secrets like passwords in a log, also after "server_password=", and in JSON like "password":
    // "...".
    Rule secret_value{
        R"re((?i)(?<![\w-])([\w-]*(?:password|passwd|pwd|cpw|token|secret|api_?key|privilege_?key|)re"
        R"re(private_?key|channelkey))(?:(=)(?:)re" QUOTED R"re(|[^\s&'",;)]*)|(["']?\s*:\s*)(?:)re" QUOTED
        "))"};
    // A hardware id: two numbers with a comma between them.
    Rule hwid_value{R"re((?i)[ \t]*\bhwid["']?\s*[=:]\s*(?:)re" QUOTED
                    R"re(|[^\s,;)]*(?:,[0-9a-f]+)?)|\b[0-9a-f]{32},[0-9a-f]{32}\b)re"};
    // Deliberately wide: it also matches a time like 12:30:05. `is_address` then decides whether
    // the match is replaced.
    Rule ipv6{"(?i)(?<![" W ":.])[0-9a-f]*:[0-9a-f:.]*[0-9a-f](?:%[" W ".-]+)?(?![" W ":])"};
    Rule ipv4{"(?<![" W R"(.])(?:\d{1,3}\.){3}\d{1,3}(?![)" W R"(]|\.\d))"};
    Rule windows_home{R"re((?i)\b[a-z]:[\\/]+Users[\\/]+[^\\/\r\n'"<>|?*:]+)re"};
    // Ends after the user's folder, so the rest of a path stays: "/home/user/a.log" becomes
    // "<home>/a.log".
    Rule unix_home{"(?:(?<=file://)|(?<![" W R"re(.:/\\-]))/(?:home|Users|(?:run/)?media)/[^/\s'"]+)re"};
    Rule input_paren{R"re(\(input=([^)]*)\))re"};
    // Skips a value that starts with "<server-", because `input_paren` runs earlier and its labels
    // would otherwise be labelled again.
    Rule input_value{R"re(\binput=("[^"]*"|'[^']*'|(?!<server-)[^\s,;)]+))re"};
    Rule host_port{R"(^(.*?)(:\d+)?$)"};
    Rule hwid_fingerprint{R"((?i)\bhwid fingerprint\b)"};
    Rule resolution_arrow{"(?i)\u2192|->|resolv"};
};

#undef W
#undef TOP_LEVEL
#undef QUOTED

// The expressions are built at the first call and shared from then on. C++ makes sure that this
// happens once, even if several threads call at the same time.
const RedactionRules& rules() {
    static const RedactionRules all;
    return all;
}

// 16 bytes are enough for both families; an IPv4 address fills only 4 of them.
bool is_address(const QString& text, int family) {
    unsigned char bytes[16];
    return inet_pton(family, text.toUtf8().constData(), bytes) == 1;
}
bool is_address(const QString& text) {
    return is_address(text, AF_INET) || is_address(text, AF_INET6);
}

// The new entry is already counted when the label is made, so the first one ends in 1. Keys are
// compared exactly, so callers must bring them to one form, such as lower case, first.
QString assign_label(std::map<QString, QString>& labels, const char* kind, const QString& key) {
    auto [label, is_new] = labels.try_emplace(key);
    if (is_new) label->second = QString("<%1-%2>").arg(kind).arg(labels.size());
    return label->second;
}

// The port is not part of the key: "Example.org:9987" and "example.org:80" become
// "<server-1>:9987" and "<server-1>:80". A bare IPv6 address is not split, because the end of
// "::1" would be taken for a port.
QString label_server(RedactionContext& context, const QString& text) {
    QString host = text, port;
    if (!is_address(text, AF_INET6))
        if (Match parts = rules().host_port.match(text); parts.hasMatch()) {
            host = parts.captured(1);
            port = parts.captured(2);
        }
    return assign_label(context.server_labels, "server", host.toLower()) + port;
}

// Replaces a host name by a label. IP addresses are not changed here, because another rule replaces them
// later.
QString label_host_token(RedactionContext& context, const QString& token) {
    // Dots at the end, as after a sentence, are not part of the name. They are put back after the
    // label.
    qsizetype end = token.size();
    while (end > 0 && token[end - 1] == '.') --end;
    QString text = token.first(end);
    if (text.isEmpty()) return token;
    auto bare = [](QString host) {
        if (host.startsWith('[')) host.remove(0, 1);
        if (host.endsWith(']')) host.chop(1);
        return host;
    };
    Match parts = rules().host_port.match(text);
    // Checks the text both whole and without its port: "::1" is found by the first test,
    // "[::1]:80" by the second.
    if (is_address(bare(text)) || is_address(bare(parts.captured(1)))) return token;
    if (rules().placeholder_value.match(text).hasMatch()) return token;
    return label_server(context, text) + token.sliced(end);
}

// Replaces all parts of the text that match the regular expression `rule`. If `replacement` returns nullopt
// for a part, that part stays as it is. Returns false if the text is too complex for the regular expression.
bool replace_matches(QString& text, const QRegularExpression& rule,
                     const std::function<std::optional<QString>(const Match&)>& replacement) {
    // `result` holds the finished text up to `done`, and `from` is where the next search starts. A
    // match that is left alone moves only `from`, so its text is copied later together with what
    // follows it. Replacements are not searched again by the same rule.
    QString result;
    qsizetype done = 0, from = 0;
    while (from <= text.size()) {
        // The regular expression need not check the text for invalid characters: there are none, and the
        // check would take most of the time.
        Match match = rule.match(text, from, QRegularExpression::NormalMatch,
                                 QRegularExpression::DontCheckSubjectStringMatchOption);
        // The text is still unchanged here, because it is assigned only after the last match.
        if (!match.isValid()) return false;
        if (!match.hasMatch()) break;
        if (auto now = replacement(match)) {
            result += QStringView(text).sliced(done, match.capturedStart() - done);
            result += *now;
            done = match.capturedEnd();
        }
        // An empty match would otherwise be found at the same place forever.
        from = std::max(match.capturedEnd(), match.capturedStart() + 1);
    }
    if (done > 0) text = result + text.sliced(done);
    return true;
}

// Addresses with these schemes lead to no server, so the rule `url` leaves them as they are. The
// rules after it still see them.
bool is_own_scheme(const QString& scheme) {
    static const QStringList own = {"ipc",   "file",   "node",    "data",     "about",   "kq",
                                    "asset", "chrome", "fnm-app", "electron", "devtools"};
    return own.contains(scheme.toLower());
}

// Changes the text in place, rule by rule. After false, some rules have not run, so the caller
// must not use the text.
bool redact_line(RedactionContext& context, QString& text) {
    using Replaced = std::optional<QString>;
    const RedactionRules& rule = rules();
    auto by = [](QString word) { return [word](const Match&) -> Replaced { return word; }; };
    // `server` labels whatever it gets, even an IP address. `host` leaves addresses and
    // placeholder values alone.
    auto server = [&](const QString& value) { return label_server(context, value); };
    auto host = [&](const QString& value) { return label_host_token(context, value); };

    // Keeps the name and the separator: "password=abc" becomes "password=<removed>". Group 2 is
    // set for "=", group 3 for a colon with the quote and spaces around it.
    auto secret = [](const Match& match) -> Replaced {
        return match.captured(1) + (match.hasCaptured(2) ? match.captured(2) : match.captured(3)) +
               "<removed>";
    };
    auto input_paren = [&](const Match& match) -> Replaced {
        QString value = match.captured(1).trimmed();
        if (value.isEmpty()) return {};
        return "(input=" + server(value) + ")";
    };
    auto input_value = [&](const Match& match) -> Replaced {
        // Quotes and outer spaces are removed first, so a server gets the same label whether or
        // not it was quoted.
        QString value = match.captured(1);
        auto is_quote = [](QChar c) { return c == '"' || c == '\''; };
        while (!value.isEmpty() && is_quote(value.front())) value.remove(0, 1);
        if (!value.isEmpty() && is_quote(value.back())) value.chop(1);
        value = value.trimmed();
        if (value.isEmpty()) return {};
        return "input=" + server(value);
    };
    auto url = [&](const Match& match) -> Replaced {
        if (is_own_scheme(match.captured(1))) return {};
        return match.captured(1) + "://" + host(match.captured(2));
    };
    auto connect_target = [&](const Match& match) -> Replaced {
        // Without a dot or a port, the word may be ordinary text: "connecting to server" stays,
        // while "connecting to myhost:9987" gets a label.
        if (!match.captured(2).contains('.') && !match.hasCaptured(3)) return {};
        return match.captured(1) + " " + host(match.captured(2)) + match.captured(3);
    };
    auto host_key = [&](const Match& match) -> Replaced {
        bool is_equation = match.hasCaptured(3);
        QString quote = match.captured(is_equation ? 2 : 4);
        return match.captured(1) + (is_equation ? "=" : ": ") + quote +
               host(match.captured(is_equation ? 3 : 5)) + quote;
    };
    auto ipv6 = [&](const Match& match) -> Replaced {
        // inet_pton does not accept a zone such as "%eth0", so it is cut off for the test and the
        // key. The label still replaces the whole match, zone included.
        QString address = match.captured().section('%', 0, 0);
        if (!is_address(address, AF_INET6)) return {};
        return assign_label(context.ip_labels, "ip", address.toLower());
    };
    auto ipv4 = [&](const Match& match) -> Replaced {
        if (!is_address(match.captured(), AF_INET)) return {};
        return assign_label(context.ip_labels, "ip", match.captured());
    };

    // The user's own home folder comes first, as it may lie where the general patterns do not
    // look. Secrets go before the host rules, which could otherwise change a part of a secret and
    // leave the rest. The IP rules follow the host rules, which leave addresses to them, and
    // `domain` last picks up names that no other rule has caught. The chain stops at the first
    // rule that fails.
    return (!context.home_pattern || replace_matches(text, *context.home_pattern, by("<home>"))) &&
           replace_matches(text, rule.windows_home, by("<home>")) &&
           replace_matches(text, rule.unix_home, by("<home>")) &&
           replace_matches(text, rule.secret_value, secret) &&
           replace_matches(text, rule.hwid_value, by("")) &&
           replace_matches(text, rule.input_paren, input_paren) &&
           replace_matches(text, rule.input_value, input_value) && replace_matches(text, rule.url, url) &&
           replace_matches(text, rule.connect_target, connect_target) &&
           replace_matches(text, rule.host_key, host_key) && replace_matches(text, rule.ipv6, ipv6) &&
           replace_matches(text, rule.ipv4, ipv4) &&
           replace_matches(text, rule.domain,
                           [&](const Match& match) -> Replaced { return server(match.captured()); });
}

// Whether a line is removed from the problem report, because it does not help the program's developers or
// contains only private data.
bool is_left_out(const QString& line) {
    return line.contains("[ft]") || rules().hwid_fingerprint.match(line).hasMatch() ||
           (line.contains("[voip-blacklist]") && rules().resolution_arrow.match(line).hasMatch());
}

}  // namespace

RedactionContext new_redaction_context(std::string_view home_folder) {
    QStringList pieces = QString::fromUtf8(home_folder.data(), qsizetype(home_folder.size()))
                             .replace('\\', '/')
                             .split('/', Qt::SkipEmptyParts);
    auto is_drive = [](const QString& piece) {
        return piece.size() == 2 && piece[1] == ':' && piece[0].toLatin1() && piece[0].isLetter();
    };
    RedactionContext context;
    // The root folder or a bare drive such as "C:" gives no pattern, because it would match the
    // start of nearly every path.
    if (pieces.isEmpty() || (pieces.size() == 1 && is_drive(pieces[0]))) return context;
    // A Unix path must begin with a separator, while a Windows path begins with its drive letter.
    QString prefix = is_drive(pieces[0]) ? "" : R"([\\/])";
    for (QString& piece : pieces) {
        QString plain = QRegularExpression::escape(piece);
        // A folder can also appear in percent-encoded form, so "my folder" is found as
        // "my%20folder", too.
        QString in_address = QRegularExpression::escape(
            QString::fromLatin1(QUrl::toPercentEncoding(piece, ";,/?:@&=+$-_.!~*'()#")));
        piece = plain == in_address ? plain : "(?:" + plain + "|" + in_address + ")";
    }
    // Either kind of slash, also doubled, may stand between the folders. The end of the pattern
    // requires that the name is complete: "/home/user" is not found in "/home/user2".
    QRegularExpression pattern("(?i)" + prefix + pieces.join(R"([\\/]+)") + R"re((?![^\\/\s'",;:)\]}>]))re");
    if (pattern.isValid()) context.home_pattern = pattern;
    return context;
}

// Returns nothing if a rule failed, never the partly redacted text.
std::optional<std::string> redact_text(RedactionContext& context, std::string_view text) {
    QString line = QString::fromUtf8(text.data(), qsizetype(text.size()));
    if (!redact_line(context, line)) return {};
    return line.toStdString();
}

std::string redact_log_text(std::string_view text, RedactionContext& context) {
    std::string kept;
    bool is_first = true, drops = false;
    for (std::string_view piece : split(text, '\n')) {
        QString line = QString::fromUtf8(piece.data(), qsizetype(piece.size()));
        // A line without a time continues the previous entry. If that entry was removed, this line is
        // removed, too.
        if (drops && !rules().time_prefix.match(line).hasMatch()) continue;
        // A line that cannot be fully redacted is dropped like one that is left out, and so are
        // the lines that continue it.
        drops = is_left_out(line) || !redact_line(context, line);
        if (drops) continue;
        // The newline goes before each kept line except the first, so dropped lines leave no gaps.
        if (!std::exchange(is_first, false)) kept += '\n';
        kept += line.toStdString();
    }
    return kept;
}

std::string shorten_log_for_report(std::string text) {
    if (text.size() <= largest_log) return text;
    // Leaves room for the mark, so the result is never larger than `largest_log`.
    std::string_view end = std::string_view(text).substr(text.size() - (largest_log - shortened_mark.size()));
    // The cut can fall inside a line or even a character, so the text starts after the next
    // newline. If there is none, only the mark remains.
    auto line_end = end.find('\n');
    end = line_end == end.npos ? "" : end.substr(line_end + 1);
    return std::string(shortened_mark) + std::string(end);
}

}  // namespace kq
