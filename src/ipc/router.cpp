/*
 * Finds the handler for a page's request by its channel, and the provider for a file by its URL
 * scheme. Before a handler runs, `dispatch` adds the page's scope and the tab's id to the request,
 * using the two look-up functions if they are set.
 */
#include "ipc/router.h"

#include <stdexcept>

#include "base/log.h"

namespace kq {

void Router::add(std::string channel, Handler handler) {
    // `emplace` keeps the first handler if the channel is taken. The message reads the name from
    // the entry, because `channel` has been moved.
    auto [entry, is_new] = handlers.emplace(std::move(channel), std::move(handler));
    if (!is_new) throw std::logic_error("two handlers for " + entry->first);
}

void Router::serve(std::string scheme, FileProvider provider) {
    auto [entry, is_new] = providers.emplace(std::move(scheme), std::move(provider));
    if (!is_new) throw std::logic_error("two providers for " + entry->first);
}

void Router::set_window_connection(std::function<std::string(const std::string&)> look_up) {
    window_connection = std::move(look_up);
}

void Router::set_page_scope(std::function<Scope(const std::string&)> look_up) {
    page_scope = std::move(look_up);
}

Task<Json> Router::dispatch(std::string channel, Json payload, std::string window) {
    return dispatch(
        {.channel = std::move(channel), .payload = std::move(payload), .window = std::move(window)});
}

Task<Json> Router::dispatch(IpcRequest request) {
    if (page_scope) request.page = page_scope(request.window);
    request.connection_id = request.text("connectionId");
    if (request.connection_id.empty() && window_connection)
        request.connection_id = window_connection(request.window);

    if (auto found = handlers.find(request.channel); found != handlers.end())
        co_return co_await found->second(request);

    // The insertion succeeds only once for each channel, so repeated requests do not fill the log.
    if (unknown_channels.insert(request.channel).second)
        log_record({LogLevel::warning, "talvori_kq::ipc",
                    "ipc channel not implemented in Talvori KQ: " + request.channel});
    // "plugin:list" gets an empty array, while "voice:list" gets null.
    if (!request.channel.starts_with("voice:") && request.channel.contains("list")) co_return Json::array();
    co_return nullptr;
}

Task<PageFile> Router::load(FileRequest request) {
    auto found = providers.find(request.address.substr(0, request.address.find(':')));
    if (found == providers.end()) co_return fail("no such file");
    co_return co_await found->second(std::move(request));
}

}  // namespace kq
