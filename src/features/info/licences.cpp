/*
 * Finds out the licence class of a server by asking a web service after login, and writes it to
 * the tab's session. Two callbacks in the connections share one store of answers: one reads it,
 * the other starts a lookup if it has no fresh answer. A finished lookup fills the store, updates
 * the session and then publishes its state. Failed lookups are not stored, so the next login asks
 * again.
 */
#include "features/info/licences.h"

#include "base/json.h"
#include "base/log.h"
#include "base/moment.h"
#include "base/services.h"
#include "base/text.h"
#include "session/publication.h"
#include "session/server_properties.h"

namespace kq {
namespace {

using namespace std::chrono_literals;

struct Licences {
    Http http;
    std::string service;
    struct Entry {
        std::int64_t licence_class;
        Time asked;
    };
    // The key is the address, trimmed and in lower case. Reading and writing must both form it
    // this way, or answers would not be found again.
    std::unordered_map<std::string, Entry> known;  // the service's answers, by the address of the server

    std::optional<std::int64_t> find(const std::string& address, Time now) const {
        auto found = known.find(lower(trim(address)));
        // An answer counts as missing from exactly ten minutes on. It stays in the map until a new
        // one replaces it.
        if (found == known.end() || now - found->second.asked >= 10min) return {};
        return found->second.licence_class;
    }
};

// `address` is a copy because the coroutine uses it after it may have been suspended. `licences`
// is a reference, kept alive by the shared pointer in `look_up`.
Task<std::int64_t> ask_licence_service(const Licences& licences, std::string address) {
    auto url = CO_TRY(service_url(licences.service, "/admin/api/voip/license?address="));
    auto answer = CO_TRY(co_await licences.http({.url = url + percent_encode(trim(address)),
                                                 .headers = {{"Accept", "application/json"}},
                                                 .timeout = 5s,
                                                 .body_limit = 64 << 10,
                                                 .redirects = 5}));
    // The status only serves the error texts; the body decides whether the answer counts.
    auto status = " (" + std::to_string(answer.status) + ")";
    auto body = parse_json(answer.body);
    if (!body) co_return fail("ungültige Antwort" + status);
    auto licence_class = read_licence(*body, unix_milliseconds());
    if (!licence_class) co_return fail("unerwartete Antwort" + status);
    co_return *licence_class;
}

// The shared pointers are taken by value, so that the store and the tab outlive the wait for the
// answer.
Task<> look_up(std::shared_ptr<Licences> licences, std::shared_ptr<Tab> tab) {
    auto address = tab->session.address;
    auto answer = co_await ask_licence_service(*licences, address);
    if (answer)
        licences->known[lower(trim(address))] = {*answer, tab->registry.runtime.now()};
    else
        log_warning("[license] check failed (input=" + address + "): " + answer.error().text);
    // A failed lookup gives class 0, the same as a server without a licence. Both fields must be
    // set before the state is published.
    tab->session.license_class = answer.value_or(0);
    tab->session.license = license_class_code(tab->session.license_class);
    publish_session_state(*tab);
    co_return Result<>();
}

}  // namespace

std::optional<std::int64_t> read_licence(const Json& answer, std::int64_t now) {
    auto licensed = member(answer, "licensed");
    if (!licensed || !licensed->is_boolean()) return {};
    auto blacklist = text_at(answer, "blacklist");
    auto expires = lenient_integer_at(answer, "expires").value_or(0);
    // A missing or zero expiry means that the licence does not run out. With a valid licence, type
    // 3 gives 3, while 7 is out of range and gives 0.
    if (!licensed->get<bool>() || (!blacklist.empty() && blacklist != "none") ||
        (expires > 0 && expires < now))
        return 0;
    auto type = lenient_integer_at(answer, "type").value_or(0);
    return type >= 0 && type <= 4 ? type : 0;
}

void look_up_licences(Connections& connections, Http http, std::string service) {
    if (service.empty()) return;
    // The callbacks and the running lookups share the ownership of this store. The runtime is
    // captured by reference, so it must outlive both callbacks.
    auto licences = std::make_shared<Licences>(std::move(http), std::move(service));
    auto& runtime = connections.registry.runtime;
    connections.registry.cached_license = [licences, &runtime](const std::string& address) {
        return licences->find(address, runtime.now()).value_or(0);
    };
    connections.login_hooks.push_back([licences, &runtime](std::shared_ptr<Tab> tab) {
        if (!licences->find(tab->session.address, runtime.now())) runtime.spawn(look_up(licences, tab));
    });
}

}  // namespace kq
