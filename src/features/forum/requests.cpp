#include "features/features.h"
#include "features/forum/forum.h"
#include "features/program.h"
#include "ipc/router.h"
#include "runtime/next_second.h"

namespace kq {
namespace {

Result<std::vector<std::int64_t>> badges_in(const IpcRequest& request) {
    auto list = member(request.payload, "badgeIds");
    if (!list || !list->is_array()) return fail("badgeIds fehlt");
    auto ids = integers_at(request.payload, "badgeIds");
    if (ids.size() != list->size() || std::ranges::count(ids, 0)) return fail("Ungültige Abzeichen-ID");
    if (ids.size() > 8) return fail("Zu viele Abzeichen");
    return ids;
}

}  // namespace

void add_forum(Program& program) {
    auto& account = program.keep<AccountFile>(program.runtime, program.settings, program.secrets);
    auto& forum = program.keep<Forum>(account, program.tabs, program.http, program.services);
    program.runtime.spawn([&account, &runtime = program.runtime]() -> Task<> {
        for (;;) {
            co_await account.read();
            co_await runtime.sleep_until(next_second(runtime));
        }
    });
    program.connections.forum_identity = [&forum] { return forum.identity(); };
    program.connections.login_hooks.push_back(
        [&forum](std::shared_ptr<Tab> tab) { forum.show_badges(std::move(tab)); });

    Router& router = program.router;
    router.add("forum:get-service", [&forum](IpcRequest&) -> Task<Json> { co_return forum.service(); });
    router.add("forum:login", [&forum](IpcRequest& request) {
        return forum.log_in(request.text("username"), request.text("password"));
    });
    router.add("forum:logout", [&account](IpcRequest&) -> Task<Json> {
        co_await account.write(nullptr);
        co_return nullptr;
    });
    router.add("forum:get-identity",
               [&forum](IpcRequest&) -> Task<Json> { co_return co_await forum.user(); });
    router.add("forum:get-badges-state",
               [&forum](IpcRequest&) -> Task<Json> { co_return co_await forum.badges(); });
    router.add("forum:verify-payload", [&forum](IpcRequest& request) -> Task<Json> {
        co_return forum.has_signed(request.text("payload"), request.text("signature"));
    });
    router.add("forum:sync-badges", [&forum](IpcRequest&) { return forum.sync_badges(); });
    router.add("forum:redeem-badge", [&forum](IpcRequest& request) -> Task<Json> {
        auto code = trimmed_text_at(request.payload, "code");
        if (code.empty()) co_return fail("Code fehlt");
        co_return co_await forum.redeem_badge(code);
    });
    router.add("forum:equip-badges", [&forum](IpcRequest& request) -> Task<Json> {
        co_return co_await forum.choose_badges(CO_TRY(badges_in(request)));
    });
}

}  // namespace kq
