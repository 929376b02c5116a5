#include "features/reports/report_form.h"

#include <fmt/format.h>

#include <QRegularExpression>
#include <QStringDecoder>
#include <QUrl>
#include <algorithm>
#include <chrono>

#include "base/build_info.h"
#include "base/text.h"
#include "base/web_address.h"
#include "features/link_previews/page_head.h"

namespace kq {
namespace {

constexpr const char* agent = "TalvoriKQ-CrashReporter/1.0";

QString text_of(std::string_view utf8) {
    return QString::fromUtf8(utf8.data(), qsizetype(utf8.size()));
}

// Returns the text of a message box in a web page. `name` is the CSS class of the box.
std::optional<std::string> extract_div_text(const QString& page, const QString& name) {
    QRegularExpression box("(?is)<div class=\"" + name + "\"[^>]*>(.*?)</div>");
    auto found = box.match(page);
    if (!found.hasMatch()) return {};
    auto text = found.captured(1).remove(QRegularExpression("<[^>]+>")).trimmed();
    return decode_html_entities(text.toStdString());
}

std::string body_text(const HttpAnswer& answer) {
    QRegularExpression charset(R"re((?i)charset=["']?([\w.:-]+))re");
    auto name = charset.match(text_of(answer.header("content-type"))).captured(1).toLatin1();
    QStringDecoder decoder(name.constData());
    if (!decoder.isValid()) return valid_text(answer.body);
    QString text = decoder(QByteArrayView(answer.body.data(), qsizetype(answer.body.size())));
    return text.toStdString();
}

// The target of a redirect, but only if it is on the same site.
std::optional<std::string> target_on_site(const HttpAnswer& answer, const std::string& page) {
    QUrl here = read_address(page), there = read_address(answer.header("location"));
    if (answer.status < 300 || answer.status > 399 || there.isEmpty()) return {};
    there = here.resolved(there);
    auto port = [](const QUrl& url) { return url.port(url.scheme() == "https" ? 443 : 80); };
    if (!there.isValid() || there.scheme() != here.scheme() || there.host() != here.host() ||
        port(there) != port(here))
        return {};
    return there.toString(QUrl::FullyEncoded).toStdString();
}

}  // namespace

bool is_plausible_email(std::string_view text) {
    QString address = QString::fromUtf8(text.data(), qsizetype(text.size()));
    if (address.count('@') != 1 || std::ranges::any_of(address, [](QChar c) { return c.isSpace(); }))
        return false;
    QString host = address.section('@', 1);
    return !address.startsWith('@') && host.size() > 2 && host.sliced(1, host.size() - 2).contains('.');
}

std::string cookie_header(const HttpHeaders& headers) {
    auto is_visible = [](char c) { return c == '\t' || (c >= ' ' && c <= '~'); };
    std::string cookies;
    for (auto& [name, value] : headers) {
        if (name != "set-cookie" || !std::ranges::all_of(value, is_visible)) continue;
        auto cookie = trim(split(value, ';').front());
        if (cookie.empty()) continue;
        if (!cookies.empty()) cookies += "; ";
        cookies += cookie;
    }
    return cookies;
}

std::optional<std::string> csrf_token(std::string_view page) {
    QRegularExpression field(R"((?i)name=["']csrf_token["']\s+value=["']([^"']+)["'])");
    auto found = field.match(QString::fromUtf8(page.data(), qsizetype(page.size())));
    if (!found.hasMatch()) return {};
    return found.captured(1).toStdString();
}

std::vector<FormField> build_problem_report_form(const ProblemReport& report) {
    const std::string product(product_name);
    std::string problem =
        fmt::format("{} problem report (sent by the user from the client menu).\nClient version: {}\n\n{}",
                    product, client_version, report.description);
    return {
        {"guest_name", product + " User"},
        {"guest_email", report.email},
        {"os_platform", report.system},
        {"server_version", "n/a (client report)"},
        {"problem", first_characters(problem, 8000)},
        {"steps_1", "Used " + product + " normally."},
        {"steps_2", "Noticed the problem described in this report."},
        {"steps_3", "Sent this report from Extras > Problem melden in the client."},
        {"expected_behavior", product + " should work without problems during normal use."},
        {"actual_behavior", first_characters(report.description, 4000)},
        {"happens_every_time", "sometimes"},
        {"error_message", ""},
        {"logs_text", ""},
        {"additional_info",
         "Sent from the " + product + " problem dialog. Redacted logs: " + report.log_names},
    };
}

std::vector<FormField> build_feature_request_form(const FeatureRequest& request) {
    std::string description =
        fmt::format("{}\n\n(sent from {} {})", request.description, product_name, client_version);
    return {
        {"action", "submit"},
        {"guest_name", first_characters(trim(request.name), 80)},
        {"guest_email", request.email},
        {"category", "fnm2_client"},
        {"title", first_characters(request.title, 160)},
        {"description", first_characters(description, 8000)},
    };
}

std::string build_multipart_body(const std::vector<FormField>& fields, std::string_view boundary,
                                 const std::vector<ReportLogFile>& attachments) {
    std::string body;
    for (const FormField& field : fields)
        body += fmt::format("--{}\r\nContent-Disposition: form-data; name=\"{}\"\r\n\r\n{}\r\n", boundary,
                            field.name, field.value);
    for (const ReportLogFile& file : attachments) {
        std::string name = file.name;
        std::ranges::replace_if(name, [](unsigned char c) { return c == '"' || c < ' ' || c == 127; }, '_');
        bool is_text = name.size() > 3 && (name.ends_with(".log") || name.ends_with(".txt"));
        body += fmt::format(
            "--{}\r\nContent-Disposition: form-data; name=\"log_files[]\"; filename=\"{}\"\r\n"
            "Content-Type: {}\r\n\r\n",
            boundary, name, is_text ? "text/plain" : "application/octet-stream");
        body += file.content;
        body += "\r\n";
    }
    return body + fmt::format("--{}--\r\n", boundary);
}

Json parse_report_answer(int status, const std::string& page, const Json& file_names) {
    QString text = text_of(page);
    auto sent = [&](Json message) {
        return Json{{"ok", true}, {"message", std::move(message)}, {"files", file_names}};
    };
    const Json unknown{{"ok", false},
                       {"error", "unknown"},
                       {"message", fmt::format("HTTP {}", status)},
                       {"files", file_names}};
    if (auto box = extract_div_text(text, "fr-error"))
        return {{"ok", false}, {"error", "server"}, {"message", first_characters(*box, 300)}};
    // If the HTTP status is an error, the form has not arrived, no matter what the page says.
    if (status >= 400) return unknown;
    if (auto box = extract_div_text(text, "fr-success")) return sent(*box);
    static const QRegularExpression arrived(
        "(?i)bug_success_title|bug-success|Danke, ist raus|Your report is in|Report is in|"
        "ist bei uns angekommen");
    if (text.contains(arrived)) {
        auto thanks = QRegularExpression("(?i)>([^<]*Danke[^<]*)<").match(text);
        return sent(thanks.hasMatch() ? thanks.captured(1).trimmed().toStdString() : "Report submitted");
    }
    text = text.toLower();
    if (text.contains("fr-error")) return unknown;
    for (auto word : {"danke", "thank you", "erfolgreich", "submitted"})
        if (text.contains(word)) return sent(nullptr);
    return unknown;
}

Task<Json> post_web_form(Http http, std::string page, std::vector<FormField> fields,
                         std::vector<ReportLogFile> attachments) {
    const Json refused{{"ok", false}, {"error", "csrf_failed"}};
    auto form =
        CO_TRY(co_await http({.url = page, .headers = {{"Accept", "text/html"}, {"User-Agent", agent}}}));
    std::string cookies = cookie_header(form.headers);
    auto token = csrf_token(body_text(form));
    if (!token || cookies.empty()) co_return refused;

    fields.insert(fields.begin(), {{"csrf_token", *token}, {"website", ""}});
    auto now = std::chrono::system_clock::now().time_since_epoch();
    auto boundary = fmt::format(
        "----FNMBugReport{}",
        std::max<std::int64_t>(std::chrono::duration_cast<std::chrono::milliseconds>(now).count(), 0));
    Json names = Json::array();
    for (const ReportLogFile& file : attachments) names.push_back(file.name);

    auto answer =
        CO_TRY(co_await http({.url = page,
                              .headers = {{"Accept", "text/html"},
                                          {"Content-Type", "multipart/form-data; boundary=" + boundary},
                                          {"Cookie", cookies},
                                          {"User-Agent", agent},
                                          {"Referer", page}},
                              .body = build_multipart_body(fields, boundary, attachments)}));
    if (auto target = target_on_site(answer, page)) {
        if (auto newer = cookie_header(answer.headers); !newer.empty()) cookies = newer;
        answer = CO_TRY(co_await http(
            {.url = *target,
             .headers = {{"Accept", "text/html"}, {"Cookie", cookies}, {"User-Agent", agent}}}));
    }
    co_return parse_report_answer(answer.status, body_text(answer), names);
}

}  // namespace kq
