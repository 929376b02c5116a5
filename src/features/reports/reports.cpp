#include "features/reports/reports.h"

#include <sys/utsname.h>

#include <algorithm>
#include <cstdlib>

#include "base/data_folder.h"
#include "base/log.h"
#include "base/services.h"
#include "base/text.h"
#include "features/features.h"
#include "features/program.h"
#include "features/windows/windows.h"

namespace kq {
namespace {

std::string home_folder_path() {
    for (auto name : {"USERPROFILE", "HOME"})
        if (const char* value = std::getenv(name)) return value;
    return "";
}

std::string os_platform_text() {
    utsname system{};
    ::uname(&system);
    return std::string("Linux ") + system.release + " - Desktop";
}

std::size_t characters(std::string_view text) {
    return std::size_t(std::ranges::count_if(text, [](char c) { return (c & 0xC0) != 0x80; }));
}

Json refusal(std::string_view reason) {
    return {{"ok", false}, {"error", reason}};
}

boost::asio::awaitable<std::vector<ReportLogFile>> logs_for_report(const Reports& reports) {
    auto logs = co_await reports.runtime.on_pool(
        [folder = reports.log_folder] { return read_report_logs(folder, home_folder_path()); });
    co_return std::move(*logs);
}

// Writes the logs of a report into a folder, and deletes the logs of the previous report there.
Result<> write_report_logs(const fs::path& folder, const std::vector<ReportLogFile>& logs) {
    std::error_code error;
    fs::remove_all(folder, error);
    TRY(make_folder(folder));
    for (const ReportLogFile& log : logs) TRY(write_file(folder / log.name, log.content));
    return {};
}

// Opens a folder with the logs, exactly as they would have been sent. The user can attach these files by
// hand.
boost::asio::awaitable<bool> show_logs(const Reports& reports, const std::vector<ReportLogFile>& logs) {
    auto folder = reports.log_folder / "report";
    if (!co_await reports.runtime.on_pool([&] { return write_report_logs(folder, logs); })) co_return false;
    co_return (co_await reports.desktop.open_folder(folder)).has_value();
}

// Sends a form, and returns the answer for the page. If the site has not accepted it, the site's page opens,
// so that the user can send the report by hand.
Task<Json> send(const Reports& reports, std::string_view area, std::string_view path,
                std::vector<FormField> form, std::vector<ReportLogFile> logs) {
    auto page = service_url(reports.site, path);
    if (!page) co_return refusal("no_service");
    auto sent = co_await post_web_form(reports.http, *page, std::move(form), logs);
    Json answer =
        sent ? std::move(*sent) : Json{{"ok", false}, {"error", "network"}, {"message", sent.error().text}};
    if (flag_at(answer, "ok")) {
        log_info("[" + std::string(area) + "] sent" +
                 (logs.empty() ? "" : " with " + std::to_string(logs.size()) + " log file(s)"));
        co_return answer;
    }
    log_warning("[" + std::string(area) + "] not sent: " + text_at(answer, "error"));
    answer.erase("files");
    if (!logs.empty()) answer["logsAreOpen"] = co_await show_logs(reports, logs);
    reports.desktop.open_with_system(*page);
    co_return answer;
}

Task<Json> send_problem_report(const Reports& reports, const IpcRequest& request) {
    std::string description(trim(request.text("description"))), email(trim(request.text("email")));
    if (description.empty()) co_return refusal("description_required");
    if (characters(description) > 7000) co_return fail("Beschreibung zu lang");
    if (!is_plausible_email(email)) co_return refusal("email_invalid");
    if (!request.flag("attachLogs")) co_return refusal("logs_required");
    auto logs = co_await logs_for_report(reports);
    if (logs.empty()) co_return refusal("no_files");
    std::string names;
    for (const ReportLogFile& log : logs) names += (names.empty() ? "" : ", ") + log.name;
    Json answer = CO_TRY(co_await send(
        reports, "problem-report", "/bug-report",
        build_problem_report_form({email, description, os_platform_text(), names}), std::move(logs)));
    if (flag_at(answer, "ok")) co_return Json{{"ok", true}, {"files", answer["files"]}};
    co_return answer;
}

Task<Json> send_feature_request(const Reports& reports, const IpcRequest& request) {
    auto text = [&](std::string_view key) { return std::string(trim(request.text(key))); };
    FeatureRequest wish{text("title"), text("description"), text("name"), text("email")};
    if (wish.description.empty() || wish.title.empty()) co_return refusal("description_required");
    if (characters(wish.title) > 160 || characters(wish.description) > 7800) co_return fail("Text zu lang");
    if (!wish.email.empty() && !is_plausible_email(wish.email)) co_return refusal("email_invalid");
    Json answer = CO_TRY(
        co_await send(reports, "feature-request", "/feature-requests", build_feature_request_form(wish), {}));
    if (flag_at(answer, "ok")) co_return Json{{"ok", true}};
    co_return answer;
}

Json log_list(const fs::path& folder, const fs::path& current) {
    Json files = Json::array();
    for (const LogFileInfo& file : list_client_logs(folder, current))
        files.push_back({{"name", file.name},
                         {"size", file.size},
                         {"modified", file.modified},
                         {"current", file.current}});
    return {{"dir", valid_text(folder)}, {"files", files}};
}

}  // namespace

void add_report_requests(Router& router, const Reports& reports) {
    router.add("app:list-client-logs", [&reports](IpcRequest&) -> Task<Json> {
        co_return co_await reports.runtime.on_pool(
            [&reports] { return log_list(reports.log_folder, reports.current_log()); });
    });
    router.add("app:read-client-log", [&reports](IpcRequest& request) -> Task<Json> {
        co_return co_await reports.runtime.on_pool([folder = reports.log_folder, payload = request.payload] {
            return read_client_log(folder, payload);
        });
    });
    router.add("app:open-logs-folder", [&reports](IpcRequest&) -> Task<Json> {
        co_await reports.runtime.on_pool([folder = reports.log_folder] {
            std::error_code ignored;
            fs::create_directories(folder, ignored);
        });
        CO_TRY(co_await reports.desktop.open_folder(reports.log_folder));
        co_return nullptr;
    });
    router.add("app:can-send-reports",
               [&reports](IpcRequest&) -> Task<Json> { co_return !reports.site.empty(); });
    router.add("app:preview-problem-report-logs", [&reports](IpcRequest&) -> Task<Json> {
        Json files = Json::array();
        for (ReportLogFile& log : co_await logs_for_report(reports))
            files.push_back({{"name", std::move(log.name)}, {"content", std::move(log.content)}});
        co_return Json{{"files", std::move(files)}};
    });
    router.add("app:send-problem-report",
               [&reports](IpcRequest& request) { return send_problem_report(reports, request); });
    router.add("app:send-feature-request",
               [&reports](IpcRequest& request) { return send_feature_request(reports, request); });
}

void add_reports(Program& program) {
    add_report_requests(program.router, program.keep<Reports>(program.runtime, program.desktop, program.http,
                                                              program.services.reports, program.data / "logs",
                                                              program.log_file));
    program.windows.add({"dialog-problem-report", {700, 680}, {560, 480}, "window.problemReport"});
    program.windows.add({"dialog-feature-request", {660, 600}, {540, 440}, "window.featureRequest"});
    program.windows.add({"dialog-client-log", {980, 660}, {640, 420}, "window.clientLog"});
}

}  // namespace kq
