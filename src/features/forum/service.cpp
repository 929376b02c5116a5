#include "features/forum/service.h"

#include "base/clean_text.h"
#include "base/log.h"
#include "base/text.h"
#include "base/web_address.h"

namespace kq {

Task<ServiceAnswer> ask_service(Http http, HttpRequest question, Words name, EmptyAnswer empty) {
    if (!is_secure_address(question.url)) co_return fail("failure.serviceNotSecret", {{"service", name}});
    question.redirects = 0;
    question.body_limit = 1 << 20;
    // If the answer is too long, read only its beginning. It then counts as an invalid answer.
    question.accepts_partial_body = true;
    auto answer = co_await http(std::move(question));
    if (!answer && answer.error() == http_timeout) co_return fail("failure.serviceSlow", {{"service", name}});
    if (!answer) {
        log_warning("[service] no answer: " + answer.error().text);
        co_return fail("failure.serviceSilent", {{"service", name}});
    }
    ServiceAnswer read{.status = answer->status};
    const bool is_empty = empty == EmptyAnswer::is_empty_object && trim(answer->body).empty();
    auto body = parse_json(is_empty ? "{}" : answer->body);
    if (!body) co_return fail("failure.serviceAnswer", {{"service", name}, {"status", read.status_text()}});
    read.body = std::move(*body);
    co_return read;
}

Result<HttpRequest> question_with_key(std::string url, const std::string& key, const Json& body) {
    if (std::ranges::any_of(key, [](unsigned char c) { return c <= ' ' || c >= 127; }))
        return fail("failure.forumLoginDamaged");
    return HttpRequest{.url = std::move(url),
                       .headers = {{"Content-Type", "application/json"},
                                   {"Accept", "application/json"},
                                   {"X-Forum-Auth", key},
                                   {"Authorization", "Bearer " + key}},
                       .body = json_text(body)};
}

std::string without_secret(std::string text, const std::string& secret) {
    for (auto& form : {secret, percent_encode(secret)}) replace_all(text, form, "…");
    return text;
}

std::unexpected<Error> refused(const Json& answer, const std::string& secret, Error otherwise) {
    for (auto name : {"error_message", "error", "message"})
        if (auto reason = clean_line(trimmed_text_at(answer, name)); !reason.empty()) {
            // A reason that contains the secret is not shown at all. Removing only the secret is not enough:
            // the gaps in the words would reveal a short password.
            if (without_secret(reason, secret) != reason) break;
            return fail(first_characters(reason, 300));
        }
    return std::unexpected(std::move(otherwise));
}

}  // namespace kq
