#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "features/reports/log_files.h"
#include "runtime/http.h"

namespace kq {

// Fills in and sends the web forms of the program's maker, as a browser does.

bool is_plausible_email(std::string_view text);  // like "a@b.c"
// Makes the "Cookie" header of the next request from the headers of an answer: "a=1; b=2".
std::string cookie_header(const HttpHeaders& headers);
// The value of the form's field "csrf_token".
std::optional<std::string> csrf_token(std::string_view page);

struct FormField {
    std::string name;
    std::string value;
};
struct ProblemReport {
    std::string email;
    std::string description;
    std::string system;     // "Linux 6.1.0 - Desktop"
    std::string log_names;  // names of the attached logs
};
std::vector<FormField> build_problem_report_form(const ProblemReport& report);

struct FeatureRequest {
    std::string title;
    std::string description;
    std::string name;
    std::string email;
};
std::vector<FormField> build_feature_request_form(const FeatureRequest& request);

std::string build_multipart_body(const std::vector<FormField>& fields, std::string_view boundary,
                                 const std::vector<ReportLogFile>& attachments);

// Reads from the site's answer whether the form has arrived: {ok: true, message, files}, or {ok: false,
// error, message}.
Json parse_report_answer(int status, const std::string& page, const Json& file_names);

// Sends the form of a web page. Loads that page first, for the cookies and the token that belong to the form.
// Fails if the site cannot be reached.
Task<Json> post_web_form(Http http, std::string page, std::vector<FormField> fields,
                         std::vector<ReportLogFile> attachments);

}  // namespace kq
